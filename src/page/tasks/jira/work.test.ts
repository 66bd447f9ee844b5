import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted } from '../../../../test/kit/demo.ts';
import { eventually } from '../../../../test/kit/eventually.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';
import { toast } from '../../../../test/kit/toasts.ts';

declare const talvero: any;

test('issues of Jira are worked on among the tasks', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t);
  const row = (key: string) => page.locator('.task-row', { hasText: key });
  const sheet = (key: string) => page.locator(`[data-issue="${key}"]`);
  const dialog = page.getByRole('dialog', { name: 'Connect Jira' });

  await t.test('what Jira refuses stays in its field, also while another issue is looked at', async () => {
    await page.click('#railTasks');
    await row('HCN-102').click();
    await sheet('HCN-102').getByRole('button', { name: 'In Progress' }).waitFor();
    await page.evaluate(() => {
      for (const change of ['jiraComment', 'jiraUpdateIssue']) {
        const accept = talvero[change];
        talvero[change] = async () => {
          talvero[change] = accept;
          return { ok: false, error: 'invalidInput', message: `No ${change} today` };
        };
      }
    });
    await page.fill('#jiraCommentText', '<b>Sáng mai</b>');
    await page.click('#jiraCommentSend');
    await toast(page, 'Jira refused the change: No jiraComment today');
    await page.fill('#jiraText', 'Cả thang hàng');
    await row('HCN-103').click();
    await sheet('HCN-103').waitFor();
    await toast(page, 'Jira refused the change: No jiraUpdateIssue today');
    assert.equal(await page.inputValue('#jiraCommentText'), '');
    await row('HCN-102').click();
    await sheet('HCN-102').waitFor();
    assert.equal(await page.inputValue('#jiraCommentText'), '<b>Sáng mai</b>');
    assert.equal(await page.inputValue('#jiraText'), 'Cả thang hàng');
    await page.getByRole('button', { name: 'Discard changes' }).click();
    assert.equal(await page.inputValue('#jiraText'), '');
    await page.press('#jiraCommentText', 'Control+Enter');
    await sheet('HCN-102').locator('li', { hasText: '<b>Sáng mai</b>' }).waitFor();
    await page.waitForFunction(() => !document.querySelector<HTMLInputElement>('#jiraCommentText')!.value);
  });

  await t.test('work is logged from now on, unless somebody has just chosen another start', async () => {
    const start = page.locator('#jiraLogStart');
    const lookElsewhere = async () => {
      await row('HCN-103').click();
      await sheet('HCN-103').waitFor();
      await row('HCN-102').click();
      await sheet('HCN-102').waitFor();
    };
    await start.fill('2/3/26 8h');
    await lookElsewhere();
    assert.equal(await start.inputValue(), 'Monday, 02/03/2026 08:00');
    await page.evaluate(() => {
      const { now } = Date;
      Date.now = () => now() + 7_200_000; // two hours later
    });
    await lookElsewhere();
    const now = await page.evaluate(() => Date.now());
    const [, d, m, y, time] = /(\d+)\/(\d+)\/(\d+) (.+)/.exec(await start.inputValue())!;
    assert.ok(now - new Date(`${y}-${m}-${d}T${time}`).getTime() < 120_000);
  });

  await t.test('who goes on writing while Jira is at it changes the own text', async () => {
    await page.evaluate(() => {
      const { jiraUpdateIssue } = talvero;
      const known: string[] = [];
      Object.assign(globalThis, { known });
      talvero.jiraUpdateIssue = async (key: string, change: object, from: { description: string }) => {
        known.push(from.description);
        if (known.length === 1) await new Promise(answer => Object.assign(globalThis, { answer }));
        else talvero.jiraUpdateIssue = jiraUpdateIssue;
        return jiraUpdateIssue(key, change);
      };
    });
    for (const text of ['Một', 'Một hai']) {
      await page.fill('#jiraText', text);
      await page.locator('#jiraText').blur();
    }
    await page.evaluate('answer()');
    await page.waitForFunction('known.length === 2');
    assert.deepEqual(await page.evaluate('known'), ['', 'Một']);
  });

  await t.test('nobody else has changed a text that Jira refused before', async () => {
    await page.evaluate(() => {
      const { jiraUpdateIssue, jiraDetail } = talvero;
      let isFirst = true;
      talvero.jiraUpdateIssue = async (key: string, change: object, from?: { description: string }) => {
        if (isFirst) {
          isFirst = false;
          await new Promise(answer => Object.assign(globalThis, { answer }));
          return { ok: false, error: 'invalidInput', message: 'Too short' };
        }
        const { issue } = await jiraDetail(key);
        if (from && issue.description !== from.description) return { ok: false, error: 'changed' };
        talvero.jiraUpdateIssue = jiraUpdateIssue;
        return jiraUpdateIssue(key, change);
      };
    });
    for (const text of ['Ba', 'Ba bốn']) {
      await page.fill('#jiraText', text);
      await page.locator('#jiraText').blur();
    }
    await page.evaluate('answer()');
    await toast(page, 'Jira refused the change: Too short');
    const described = () =>
      page.evaluate(async () => (await talvero.jiraDetail('HCN-102')).issue.description);
    await eventually(async () => assert.equal(await described(), 'Ba bốn'));
    await page.getByRole('button', { name: 'Discard changes' }).waitFor({ state: 'detached' });
  });

  await t.test("a colleague's text is overwritten only after a yes", async () => {
    await page.evaluate(() => {
      const { jiraUpdateIssue } = talvero;
      talvero.jiraUpdateIssue = async (key: string, change: object, from?: object) => {
        if (!from) return jiraUpdateIssue(key, change);
        await jiraUpdateIssue(key, { description: 'Của Bình' });
        return { ok: false, error: 'changed' };
      };
    });
    const question = page.getByRole('dialog', { name: 'This text has been changed' });
    for (const answer of ['Cancel', 'Overwrite']) {
      await page.fill('#jiraText', 'Của An');
      await page.locator('#jiraText').blur();
      await question.getByText('Của Bình').waitFor();
      await question.getByRole('button', { name: answer }).click();
      await toast(page, answer === 'Cancel' ? 'This text has been changed meanwhile.' : 'Task updated');
      assert.equal(await page.inputValue('#jiraText'), 'Của An');
    }
    await page.getByRole('button', { name: 'Discard changes' }).waitFor({ state: 'detached' });
  });

  await t.test('a finished issue leaves the list, and stays in sight', async () => {
    await sheet('HCN-102').getByRole('button', { name: 'Done' }).click();
    await toast(page, 'Moved to: Done');
    await tell('onJiraUpdated', { issues: [], total: 0 });
    await row('HCN-102').waitFor({ state: 'detached' });
    await sheet('HCN-102').getByRole('button', { name: 'In Progress' }).waitFor();
    await page.click('[data-filter="done"]');
    await page.locator('#taskResultsHead', { hasText: "Finished Jira tasks aren't listed here" }).waitFor();
    await page.click('#tasksColumn [data-filter="all"]');
  });

  await t.test('whom Jira has refused for a minute, such as without its directory, tries again', async () => {
    await page.evaluate(() => {
      const { jiraIssues } = talvero;
      talvero.jiraIssues = async () => {
        talvero.jiraIssues = jiraIssues;
        return { ok: false, error: 'unauthorized' };
      };
    });
    for (const line of ['.jira-bar.failed', '.jira-bar:not(.failed)']) {
      await page.click('#jiraRefresh');
      await page.locator(line).waitFor();
    }
  });

  await t.test('who chooses several reads that those of Jira stay out', async () => {
    await page.click('#jiraRefresh');
    await row('HCN-103').waitFor();
    await page.click('#taskBulk');
    await page.locator('#taskResultsHead', { hasText: 'Jira tasks are changed one at a time' }).waitFor();
    await page.click('#taskBulkEnd');
  });

  await t.test('its key in a chat leads to it', async () => {
    await tell('onOpenChat', '3');
    const said = { id: 'k', peerId: '3', out: false, ts: Date.now(), kind: 'text', state: 'read' } as const;
    await tell('onMessageNew', { ...said, text: 'HCN-106, and HCN-4' });
    const opened = page.evaluate(
      () => new Promise(told => Object.assign(talvero, { jiraOpen: async (key: string) => told(key) })),
    );
    await page.locator('.issue-key', { hasText: 'HCN-4' }).click();
    assert.equal(await opened, 'HCN-4'); // Jira tells nothing of it here

    // Until Jira answers, the user goes on writing.
    await page.evaluate(() => {
      const { jiraDetail } = talvero;
      talvero.jiraDetail = async (key: string) => {
        talvero.jiraDetail = jiraDetail;
        await new Promise(answer => Object.assign(globalThis, { answer }));
        return jiraDetail(key);
      };
    });
    await page.locator('.issue-key', { hasText: 'HCN-106' }).click();
    await page.click('#msgInput');
    await page.evaluate('answer()');
    await page.keyboard.type('Thanks');
    assert.equal(await page.inputValue('#msgInput'), 'Thanks');
    await page.locator('.issue-key', { hasText: 'HCN-106' }).click();
    await sheet('HCN-106').locator('[data-jira-key="HCN-101"]').click();
    await sheet('HCN-101').waitFor();
  });

  await t.test('so does an answer that cites it, whatever is listed', async () => {
    await page.click('[data-filter="done"]');
    const said = { id: 'a', out: false, ts: Date.now(), kind: 'text', state: 'read', text: '[1]' } as const;
    const source = { msgId: 'jira:HCN-103', peerId: 'self', snippet: 'HCN-103', plan: 'task' } as const;
    await page.evaluate(() => {
      talvero.listAiChats = async () => [{ id: 'ai:1', name: 'Plans', ts: 1 }];
    });
    await page.click('#railAssistant');
    await page.locator('#chatList [data-chat="ai:1"][aria-current="true"]').waitFor();
    await tell('onMessageNew', { ...said, peerId: 'ai:1', aiSources: [source] });
    await page.click('.answer-source');
    await row('HCN-103').waitFor();
    await sheet('HCN-103').waitFor();
  });

  await t.test('a card that is dropped on another column takes the step that leads there', async () => {
    await page.click('[data-page="sprint"]');
    const lane = (name: string) => page.getByRole('group', { name, exact: true });
    const summary = page.locator('.jira-summary');
    await summary.getByText('At risk').waitFor();
    await summary.getByText('13/39 points').waitFor();
    await page.locator('.sprint-card', { hasText: 'HCN-27' }).dragTo(lane('Done'));
    await lane('Done').locator('.sprint-card', { hasText: 'HCN-27' }).waitFor();
    await summary.getByText('18/39 points').waitFor();

    // What is carried is as wide as the card, with letters of any size.
    const card = lane('To Do').locator('.sprint-card').first();
    const [carried, own] = await card.evaluate(card => {
      document.documentElement.style.zoom = '1.5';
      const dataTransfer = new DataTransfer();
      card.dispatchEvent(new DragEvent('dragstart', { bubbles: true, dataTransfer }));
      const widths = [document.querySelector<HTMLElement>('.task-carried')!, card as HTMLElement].map(
        one => one.offsetWidth,
      );
      document.documentElement.style.zoom = '';
      card.dispatchEvent(new DragEvent('dragend', { bubbles: true }));
      return widths;
    });
    assert.equal(carried, own);

    // A colleague has finished another one, which this board doesn't know yet.
    const key = (await card.getAttribute('data-key'))!.slice('jira:'.length);
    await page.evaluate(async key => {
      const { transitions } = await talvero.jiraTransitions(key);
      await talvero.jiraTransition(
        key,
        transitions.find(({ toCat }: { toCat: string }) => toCat === 'done').id,
      );
    }, key);
    await card.dragTo(lane('In Progress'));
    await toast(page, `Somebody has just moved ${key} to: Done`);
    await lane('Done').locator('.sprint-card', { hasText: key }).waitFor();
  });

  await t.test('its issues are reached by keys, also once their details are closed', async () => {
    await page.locator('#tasksColumn [data-chat]').first().click();
    await page.click('[data-page="sprint"]');
    const cards = page.locator('.sprint-card');
    await cards.first().click();
    await page.click('#taskDetailClose');
    await page.keyboard.press('j');
    await cards.first().and(page.locator('[aria-current]')).waitFor();
    await page.keyboard.press('n');
    // Nobody sees any more which conversation was chosen among the tasks.
    assert.equal(await page.inputValue('.dialog [name="chat"]'), '');
    await page.keyboard.press('Escape');
    await page.click('[data-source="all"]');
  });

  await t.test('an issue that moves to the next page of a project stands there once', async () => {
    await page.evaluate(() => {
      const issue = (n: number) => ({
        key: `KHO-${n}`,
        summary: `No. ${n}`,
        statusCat: 'new',
        project: 'KHO',
      });
      talvero.jiraProjectIssues = async (_key: string, _tab: string, _query: string, at = 0) => ({
        ok: true,
        total: 60,
        startAt: at,
        issues: Array.from({ length: at ? 10 : 50 }, (_, i) => issue(at ? at + i : i + 1)),
      });
    });
    await page.click('[data-project="KHO"]');
    await page.getByRole('button', { name: 'Load more (50/60)' }).click();
    await page.locator('#projectRows', { hasText: 'No. 59' }).waitFor();
    assert.equal(await page.locator('#projectRows > .task-row').count(), 59);
    assert.equal(await page.getByRole('button', { name: 'Load more' }).count(), 0);
  });

  await t.test(
    'without encryption Jira is connected only after a yes, and nothing of it stays behind',
    async () => {
      await page.evaluate(() => {
        talvero.jiraConnect = async ({
          baseUrl,
          allowInsecure,
        }: {
          baseUrl: string;
          allowInsecure?: boolean;
        }) =>
          allowInsecure
            ? { ok: true, user: 'Demo' }
            : { ok: false, error: baseUrl.startsWith('http') ? 'insecureHttp' : 'network' };
      });
      await page.getByRole('button', { name: 'Jira settings' }).click();
      await dialog.getByLabel('Jira address').fill('jira.lan:8080');
      await page.keyboard.press('Enter');
      await dialog.getByText('begin the address with http://').waitFor();
      await dialog.getByLabel('Jira address').fill('http://jira.lan:8080');
      await dialog.getByLabel('Jira address').press('Enter');
      const question = page.getByRole('dialog', { name: 'without encryption' });
      await question.getByRole('button', { name: 'Cancel' }).click();
      await dialog.getByText('Unencrypted http address').waitFor();
      await dialog.getByRole('button', { name: 'Connect', exact: true }).click();
      await question.getByRole('button', { name: 'Connect' }).click();
      await toast(page, 'Jira connected: Demo');

      await page.getByRole('button', { name: 'Jira settings' }).click();
      await dialog.getByRole('button', { name: 'Disconnect' }).click();
      await page.locator('#modalOverlay').getByRole('button', { name: 'Disconnect' }).click();
      await page.locator('#tasksColumn').getByRole('button', { name: 'Connect Jira' }).waitFor();
      await row('HCN-').first().waitFor({ state: 'detached' });
      assert.equal(await page.locator('.jira-bar, [data-issue]').count(), 0);
    },
  );

  await t.test('nobody is told of a wrong login who has typed none yet', async () => {
    await page.locator('#tasksColumn').getByRole('button', { name: 'Connect Jira' }).click();
    await page.keyboard.type('jira.lan');
    await page.keyboard.press('Enter');
    await dialog.getByText('Still missing: Token / password').waitFor();
    await dialog.locator('[name="token"]:focus').waitFor();
    await page.keyboard.type('x');
    await dialog.getByText('Still missing').waitFor({ state: 'detached' });
    await page.keyboard.press('Backspace');
    await dialog.getByRole('button', { name: 'Cancel' }).click();
  });

  await t.test('a search shows its first results, wherever the list was before', async () => {
    await page.setViewportSize({ width: 1280, height: 480 });
    const list = page.locator('#taskList');
    await list.evaluate(list => list.scrollTo(0, 100));
    await page.fill('#taskHubSearch', 'a'); // stands in each of them
    await page.waitForFunction(() => !document.querySelector('#taskList')!.scrollTop);
    assert.ok(await list.evaluate(list => list.scrollHeight - list.clientHeight > 100));
    await page.fill('#taskHubSearch', '');
  });

  await t.test('a word typed outside the list changes no task, and the arrows lead there', async () => {
    await page.locator('.task-row:not(.done):has(.check)').first().click();
    for (const place of ['#taskDetail h2', '#railTasks']) {
      await page.click(place);
      await page.keyboard.type('xem');
      await page.waitForTimeout(100);
      assert.equal(await page.locator('[data-status="done"][aria-pressed="true"]').count(), 0, place);
    }
    await page.keyboard.press('ArrowDown');
    assert.equal(await page.evaluate(() => document.activeElement!.id), 'taskList');
  });

  await t.test('what is typed about a task that a colleague takes back changes no other', async () => {
    const theirs = page.locator('.task-row', { hasText: 'Gửi danh sách khách' });
    await theirs.click();
    const taskId = await theirs.getAttribute('data-key');
    await page.fill(`[data-task="${taskId}"] #taskClText`, 'Hỏi kế ');
    const { msgId, chatId } = await page.evaluate(
      async taskId => (await talvero.getTasks()).find((task: { taskId: string }) => task.taskId === taskId),
      taskId,
    );
    await page.evaluate(msgId => talvero.recall(msgId), msgId);
    await tell('onMessageDeleted', { id: msgId, peerId: chatId });
    await theirs.waitFor({ state: 'detached' });
    await page.keyboard.type('xem');
    await page.getByText('This task no longer exists').waitFor();
    await page.locator('#taskClText').blur();
    await page.waitForTimeout(100);
    assert.equal(await page.inputValue('#taskClText'), 'Hỏi kế xem');
    assert.match(await page.inputValue('#taskTitle'), /^Gửi danh sách khách/);
  });

  await t.test('also where no task is listed, a key makes one', async () => {
    await page.fill('#taskHubSearch', '?');
    await page.click('#taskNone');
    await page.keyboard.press('n');
    await page.locator('.dialog').waitFor();
    await page.keyboard.press('Escape');
    await page.fill('#taskHubSearch', '');
  });

  await t.test('who ends a task by key goes on with the next one', async () => {
    const [, second, third] = await page.locator('.task-row .task-title').allTextContents();
    await row(second!).click();
    await page.keyboard.press('x');
    await page.locator('#taskDetail [data-status="done"][aria-pressed="true"]').waitFor();
    await page.keyboard.press('j');
    await page.waitForFunction(
      title => document.querySelector<HTMLTextAreaElement>('#taskTitle')!.value === title,
      third,
    );
  });

  await t.test('on the board the arrows go from card to card, whatever was chosen in the list', async () => {
    await page
      .locator('.task-row:has(.check)')
      .first()
      .click({ modifiers: ['Control'] });
    await page.click('[data-mode="board"]');
    await page.locator('.task-card').first().click();
    const cards = page.locator('.task-card');
    for (const index of [1, 2]) {
      await page.keyboard.press('ArrowDown');
      await cards.nth(index).and(page.locator('[aria-current]')).waitFor();
    }
  });
});
