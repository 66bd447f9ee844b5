import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Locator } from 'playwright-core';
import { beUnhurried, openScripted } from '../../../test/kit/demo.ts';
import { eventually } from '../../../test/kit/eventually.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';
import { toast } from '../../../test/kit/toasts.ts';

declare const talvero: any;
declare const letTimePass: () => void;
declare const sent: string[];
declare const tell: (stream: string, payload: unknown) => void;

/** Keeps the texts that were sent, of tasks and of issues in Jira. */
function keepSent() {
  const sent: string[] = [];
  Object.assign(globalThis, { sent });
  const { updateTask, jiraUpdateIssue } = talvero;
  talvero.setUnsaved = async (isUnsaved: boolean) => sent.push(isUnsaved ? 'unsent' : 'nothing unsent');
  talvero.quit = async () => sent.push('quit');
  talvero.updateTask = (chatId: string, change: any) => {
    sent.push(change.title ?? change.description ?? change.deadline);
    return updateTask(chatId, change);
  };
  talvero.jiraUpdateIssue = async (key: string, change: any) => {
    await new Promise(answer => setTimeout(answer, 50));
    sent.push(change.summary ?? change.description);
    return jiraUpdateIssue(key, change);
  };
}

test('a text of a task is sent once, when its field is left', { skip: withoutBrowser }, async t => {
  const { page, tell: tellPage } = await openScripted(t, keepSent);
  const texts = () => page.evaluate(() => sent.splice(0));
  /** The same events reach a field whose window goes to the back; it keeps the focus there. */
  const useOtherWindow = () =>
    page.evaluate(() => {
      for (const type of ['change', 'blur', 'focusout'])
        document.activeElement!.dispatchEvent(new FocusEvent(type, { bubbles: type !== 'blur' }));
    });
  await page.click('#railTasks');
  const rows = page.locator('.task-row');
  for (const [kind, title, text] of [
    ['chat', '#taskTitle', '#taskText'],
    ['jira', '#jiraTitle', '#jiraText'],
  ] as const) {
    await page.click(`[data-source="${kind}"]`);
    await rows.first().click();
    for (const field of [title, text]) {
      await page.fill(field, 'Nửa');
      await useOtherWindow();
      await page.fill(field, 'Nửa câu');
      await useOtherWindow();
      assert.deepEqual(await texts(), [], field);
      await page.locator(field).blur();
      await eventually(async () => assert.deepEqual(await texts(), ['Nửa câu'], field));
      await page.fill(field, 'Nửa câu '); // nothing new
      await page.locator(field).blur();
      await eventually(async () => assert.equal(await page.inputValue(field), 'Nửa câu'));
    }
  }

  await page.click('[data-source="chat"]');
  await rows.first().click();
  await page.fill('#taskTitle', 'Một');
  await tellPage('onCallSignal', { type: 'CALL_OFFER', callId: 'c', from: '4', sdp: 'v=0' });
  await page.click('#callReject');
  await page.keyboard.type(' việc');
  assert.deepEqual(await texts(), [], 'who declines a call goes on');
  await page.locator('#taskTitle').blur();
  await eventually(async () => assert.deepEqual(await texts(), ['Một việc']));

  await page.evaluate(() => Object.assign(document, { hasFocus: () => false }));
  await page.fill('#taskDue', '5/5');
  await useOtherWindow();
  assert.deepEqual(await texts(), [], 'the month may have a second digit');
  await page.locator('#taskDue').blur();
  await eventually(async () => assert.equal((await texts()).length, 1));

  // Jira is slow, and the user has the old text back before the new one is there.
  await page.click('[data-source="jira"]');
  await rows.first().click();
  const before = await page.inputValue('#jiraText');
  await page.evaluate(() => {
    const { jiraUpdateIssue } = talvero;
    talvero.jiraUpdateIssue = async (...args: unknown[]) => {
      talvero.jiraUpdateIssue = jiraUpdateIssue;
      await new Promise(answer => Object.assign(globalThis, { answer }));
      return jiraUpdateIssue(...args);
    };
  });
  for (const text of ['Sai', before]) {
    await page.fill('#jiraText', text);
    await page.locator('#jiraText').blur();
  }
  await page.evaluate('answer()');
  await eventually(async () => assert.deepEqual(await page.evaluate(() => sent), ['Sai', before]));
  await texts();
  assert.equal(await page.inputValue('#jiraText'), before);

  // Another task takes its place, or the window closes.
  await page.fill('#jiraText', 'Cả câu');
  await tellPage('onOpenTasks', (await rows.nth(1).getAttribute('data-key'))!);
  await eventually(async () => assert.deepEqual(await texts(), ['Cả câu']));

  // The program is ended from elsewhere, such as the notification area: Jira has the text first.
  await page.fill('#jiraText', 'Câu cuối');
  await page.evaluate(() => dispatchEvent(new FocusEvent('blur')));
  await tellPage('onQuitting');
  await page.waitForFunction(() => sent.includes('quit'));
  assert.deepEqual(await texts(), ['unsent', 'nothing unsent', 'Câu cuối', 'quit']);

  await page.click('[data-source="chat"]');
  await rows.first().click();
  for (const [text, close] of [
    ['Cả câu', () => page.evaluate(() => dispatchEvent(new Event('pagehide')))],
    ['Câu sau', () => tellPage('onWindowShown', false)],
  ] as const) {
    await page.fill('#taskText', text);
    await close();
    assert.deepEqual(await texts(), [text]);
  }

  // What couldn't be sent is still there, and goes out the next time.
  await page.evaluate(() => {
    const { updateTask } = talvero;
    talvero.updateTask = async () => {
      talvero.updateTask = updateTask;
      sent.push('refused');
      return null;
    };
  });
  await page.fill('#taskText', 'Không gửi được');
  await page.locator('#taskText').blur();
  await eventually(async () => assert.deepEqual(await texts(), ['refused']));
  assert.equal(await page.inputValue('#taskText'), 'Không gửi được');
  await page.focus('#taskText');
  await page.locator('#taskText').blur();
  await eventually(async () => assert.deepEqual(await texts(), ['Không gửi được']));

  // Who only looks at a text, or takes back a letter, leaves what a colleague has made of it meanwhile.
  const changeElsewhere = async (title: string) => {
    await page.evaluate(async title => {
      const { task: taskId } = document.querySelector<HTMLElement>('#taskDetail [data-task]')!.dataset;
      const task = (await talvero.getTasks()).find((task: { taskId: string }) => task.taskId === taskId);
      tell('onMessageNew', await talvero.updateTask(task.chatId, { taskId, title }));
    }, title);
    await rows.filter({ hasText: title }).waitFor();
    assert.deepEqual(await texts(), [title]);
  };
  for (const [keys, theirs] of [
    [[], 'Của Bình'],
    [['x', 'Backspace'], 'Của Bình 2'],
  ] as const) {
    await page.focus('#taskTitle');
    for (const key of keys) await page.keyboard.press(key);
    await changeElsewhere(theirs);
    await page.locator('#taskTitle').blur();
    assert.equal(await page.inputValue('#taskTitle'), theirs);
    assert.deepEqual(await texts(), []);
  }

  // Who has written there, too, is asked, as often as it would go out; and the program ends after that.
  const question = page.getByRole('dialog', { name: 'This text has been changed' });
  const discard = page.getByRole('button', { name: 'Discard changes' });
  await page.fill('#taskTitle', 'Của An');
  await changeElsewhere('Của Châu');
  for (let time = 1; time <= 2; time++) {
    await page.focus('#taskTitle');
    await page.locator('#taskTitle').blur();
    await question.getByText('Của Châu').waitFor();
    await question.getByRole('button', { name: 'Cancel' }).click();
    await discard.waitFor();
    assert.equal(await page.inputValue('#taskTitle'), 'Của An');
  }
  await discard.click();
  assert.equal(await page.inputValue('#taskTitle'), 'Của Châu');
  assert.deepEqual(await texts(), []);
  await page.fill('#taskTitle', 'Của An');
  await changeElsewhere('Của Dũng');
  await tellPage('onQuitting');
  await question.getByRole('button', { name: 'Overwrite' }).click();
  await page.waitForFunction(() => sent.includes('quit'));
  assert.deepEqual(await texts(), ['Của An', 'quit']);
});

test('a deadline is typed, or picked by whoever stays in its field, and changes the one that everybody has', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t);
  await page.clock.setFixedTime(new Date('2027-01-02T10:00'));
  await page.click('#railTasks');
  await page.click('[data-source="chat"]');
  await page.locator('.task-row').first().click();
  const due = page.locator('#taskDue');
  const becomes = (text: string) =>
    eventually(async () => {
      const everybodys = await page.evaluate(async () => {
        const { task: taskId } = document.querySelector<HTMLElement>('#taskDetail [data-task]')!.dataset;
        return new Date((await talvero.getTasks([taskId]))[0].deadline).getTime();
      });
      assert.equal(everybodys, new Date(text).getTime());
    });

  await due.click(); // which chooses all that stands there
  for (const [text, time] of [
    ['6/5/2027 9:10', '2027-05-06T09:10'],
    ['5/5', '2027-05-05T09:10'], // that was the wrong day
  ] as const) {
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
    await becomes(time);
  }
  await toast(page, 'Task updated');
  assert.equal(await due.inputValue(), 'Wednesday, 05/05/2027 09:10');
  for (const time of ['9:20', '9:10']) {
    await due.click(); // so does each one
    for (const text of ['chiều', time]) {
      await page.keyboard.type(text); // whoever wasn't understood goes on at once
      await page.keyboard.press('Enter');
    }
    await becomes(`2027-05-05T0${time}`);
  }
  await due.focus();
  for (const key of ['ArrowUp', 'ArrowUp', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  await becomes('2027-05-06T09:10');

  await due.click();
  await page.locator('#taskDue ~ [type="date"]').evaluate((picker: HTMLInputElement) => {
    picker.value = '2027-05-12';
    picker.dispatchEvent(new Event('change', { bubbles: true }));
  });
  await becomes('2027-05-12T09:10');
  await due.fill('5/5/27'); // that was the wrong day
  await due.blur();
  await becomes('2027-05-05T09:10');

  // A colleague changes it: only what somebody is typing there stays.
  const changeElsewhere = (day: string) =>
    page.evaluate(async day => {
      const { task: taskId } = document.querySelector<HTMLElement>('#taskDetail [data-task]')!.dataset;
      const [{ chatId }] = await talvero.getTasks([taskId]);
      const deadline = new Date(`${day}T10:00`).getTime();
      tell('onMessageNew', await talvero.updateTask(chatId, { taskId, deadline }));
    }, day);
  await due.focus();
  await page.keyboard.press('Enter');
  await changeElsewhere('2027-06-05');
  await eventually(async () => assert.equal(await due.inputValue(), 'Saturday, 05/06/2027 10:00'));
  await page.keyboard.type('11:00');
  await changeElsewhere('2027-06-04');
  await page.locator('#taskDetail .chip[title*="04/06"]').waitFor();
  assert.equal(await due.inputValue(), '11:00');
  await page.keyboard.press('Enter');
  await becomes('2027-06-05T11:00');
  await changeElsewhere('2027-06-06');
  await due.blur();
  await eventually(async () => assert.equal(await due.inputValue(), 'Sunday, 06/06/2027 10:00'));

  await due.fill('31/6'); // which June doesn't have
  await due.blur();
  await toast(page, "“31/6” isn't clear");
  assert.equal(await due.inputValue(), '31/6');
  assert.equal(await page.locator('#taskDue[aria-invalid]').count(), 1);
  await becomes('2027-06-06T10:00');
  await due.fill('15h');
  await page.keyboard.press('Tab'); // to the next field, not to a button for another day
  assert.equal(await page.locator('#taskDetail [data-due]:focus').count(), 0);
  await becomes('2027-06-06T15:00');

  await page.fill('#taskTitle', 'Gọi');
  await page.keyboard.press('Enter');
  await toast(page, 'Task updated');
  await page.keyboard.type(' ngay');
  assert.equal(await page.inputValue('#taskTitle'), 'Gọi ngay');
});

test('Escape gives a field of a task back what was there before', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t, keepSent);
  const texts = () => page.evaluate(() => sent.splice(0));
  await page.click('#railTasks');
  for (const [kind, fields] of [
    ['chat', ['#taskTitle', '#taskText', '#taskDue']],
    ['jira', ['#jiraTitle', '#jiraText', '#taskDue']],
  ] as const) {
    await page.click(`[data-source="${kind}"]`);
    await page.locator('.task-row').first().click();
    for (const field of fields)
      for (const before of ['20/1/2030', '']) {
        if (!before && field.endsWith('Title')) continue;
        await page.fill(field, before);
        await page.locator(field).blur();
        await eventually(async () => assert.equal((await texts()).length, 1, `${field} ${before}`));
        const there = await page.inputValue(field);
        await page.fill(field, '21/1/2030');
        await page.keyboard.press('Escape');
        assert.equal(await page.inputValue(field), there);
        await page.keyboard.press('Control+z');
        assert.equal(await page.inputValue(field), '21/1/2030', 'and can be asked for it');
        await page.keyboard.press('Escape');
        await page.keyboard.press('Tab');
        assert.equal(await page.inputValue(field), there);
      }
    assert.deepEqual(await texts(), []);
  }

  await page.click('[data-source="chat"]');
  await page.locator('.task-row').first().click();
  await page.fill('#taskDue', '20/1/2030 9:00');
  for (const key of ['Enter', 'ArrowUp', 'Escape']) await page.keyboard.press(key);
  await page.locator('#taskDue').fill('10:00');
  await page.keyboard.press('Enter');
  assert.match(await page.inputValue('#taskDue'), /20\/01\/2030 10:00/);
});

test('in a small window the details of a pressed task come into sight', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t);
  await page.setViewportSize({ width: 747, height: 493 });
  await page.click('#railTasks');
  await page.locator('.task-row').first().click();
  await eventually(async () => assert((await page.locator('#taskDetailClose').boundingBox())!.y < 493));
});

test('Enter after a click has ended a task looks at it, and opens it for nobody again', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t);
  await page.click('#railTasks');
  await page.click('[data-source="chat"]');
  const row = page.locator('.task-row', { hasText: 'Gửi danh sách khách' });
  await row.locator('.check').click();
  await row.locator('.check[aria-checked="true"]').waitFor();
  await page.keyboard.press('Enter');
  await page.locator('#taskDetail [data-task]').waitFor();
  assert.equal(await row.locator('.check').getAttribute('aria-checked'), 'true');
});

test('a task that was ticked stays under the pointer, so that a second press means it again', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t);
  await page.click('#railTasks');
  for (const [mode, look] of [
    ['list', 'task-row'],
    ['board', 'task-card'],
  ]) {
    await page.click(`[data-mode="${mode}"]`);
    const open = page.locator(`.${look}:not(.done):has(button)`).first();
    const task = `.${look}[data-key="${await open.getAttribute('data-key')}"]`;
    const isDone = (value: boolean) => page.locator(`${task} [aria-checked="${value}"]`).waitFor();
    const place = () =>
      page.evaluate(task => document.querySelector(task)?.getBoundingClientRect().top, task);
    const before = await place();
    await page.click(`${task} .check`);
    await isDone(true);
    for (const value of [false, true]) {
      await page.mouse.down();
      await page.mouse.up();
      await isDone(value);
    }
    assert.equal(await place(), before, mode);
    await page.hover('#taskHubSearch');
    await eventually(async () => assert.notEqual(await place(), before, mode));
  }
});

test('the keys go on meaning the chosen task, whoever ends it', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t);
  await page.click('#railTasks');
  const ids = await page.evaluate(async () => {
    const ids: string[] = [];
    for (const [i, title] of ['Gọi ngân hàng', 'Đặt cà phê', 'Gửi thư'].entries()) {
      const message = await talvero.createTask('4', { title, deadline: new Date().setHours(23, 50 + i) });
      tell('onMessageNew', message);
      ids.push(message.task.taskId);
    }
    return ids;
  });
  await page.click('[data-filter="today"]');
  const row = (nth: number) => page.locator(`.task-row[data-key="${ids[nth]}"]`);
  const isDone = (nth: number, value: boolean) => row(nth).locator(`[aria-checked="${value}"]`).waitFor();
  const chosen = () => page.getAttribute('.task-row[aria-selected="true"]', 'data-key');
  await row(0).click();
  for (const value of [true, false, true]) {
    await page.keyboard.press('x');
    await isDone(0, value);
    await page.hover('#taskDetail'); // the pointer has no say in it
    await page.hover('#taskHubSearch');
    assert.equal(await chosen(), ids[0]);
  }
  await page.keyboard.press('j');
  await row(0).waitFor({ state: 'detached' });
  assert.equal(await chosen(), ids[1]);

  await page.evaluate(async taskId => {
    const message = await talvero.updateTask('4', { taskId, status: 'done' });
    tell('onMessageNew', { ...message, out: false });
  }, ids[1]!);
  await isDone(1, true);
  assert.equal(await chosen(), ids[1]);
  // One that isn't there any more leaves the keys none.
  await page.evaluate(async taskId => {
    const message = await talvero.updateTask('4', { taskId, status: 'cancelled' });
    tell('onMessageNew', { ...message, out: false });
  }, ids[1]!);
  await row(1).waitFor({ state: 'detached' });
  await page.keyboard.press('x');
  await page.waitForTimeout(300);
  await isDone(2, false);

  // While several are chosen, the frame isn't at the one that is open.
  await page.click('.row[data-filter="all"]');
  await page.locator(`.task-row.open:not([data-key="${ids[2]}"])`).first().click();
  await page.click('#taskBulk');
  await row(2).click();
  await page.keyboard.press('x');
  await page.locator(`.task-row.done[data-key="${ids[2]}"]`).waitFor();
});

test('what a colleague does moves no task and no event away from under the pointer', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, beUnhurried);
  const staysUntilAtRest = async (news: Locator) => {
    await page.waitForTimeout(300); // without a pointer there it would be seen by now
    assert.equal(await news.count(), 0);
    await page.evaluate(() => letTimePass());
    await news.first().waitFor();
  };
  await page.click('#railTasks');
  await page.locator('.task-row').first().hover();
  await page.evaluate(async () => {
    const task = await talvero.createTask('4', { title: 'Việc mới', deadline: 1 });
    tell('onMessageNew', { ...task, out: false });
  });
  await staysUntilAtRest(page.locator('.task-row', { hasText: 'Việc mới' }));

  await page.click('#railCalendar');
  await page.hover('#calSide');
  await page.evaluate(async () => {
    const event = await talvero.createEvent('4', { title: 'Họp mới', at: new Date().setHours(0, 0) });
    tell('onMessageNew', { ...event, out: false });
  });
  await staysUntilAtRest(page.locator('.cal-event', { hasText: 'Họp mới' }));
});

test('a choice opened by a key begins at what is chosen, and its letters are no commands', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t);
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  const entry = page.locator('.menu-item:focus');
  await page.click('#railTasks');
  await page.focus('#taskSort');
  await press('Enter', 'Enter'); // a second press is none of its own
  assert.equal(await entry.innerText(), 'Due date');
  await page.keyboard.type('ne');
  assert.equal(await entry.innerText(), 'Newest');
  await press('n');
  await page.locator('.menu').waitFor({ state: 'detached' });
  assert.equal(await page.locator('.dialog').count(), 0);
  assert.match(await page.innerText('#taskSort'), /Due date/);

  await press('Enter', 'ArrowDown', 'Enter');
  await page.locator('#taskSort', { hasText: 'Priority' }).waitFor();
  await press('Escape', 'Enter', 'd', 'a');
  assert.equal(await entry.innerText(), 'Due date', 'by its second word, as people are called');
});

test('Home and End take the chosen task along', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t);
  await page.click('#railTasks');
  const rows = page.locator('.task-row');
  await rows.nth(1).click();
  await page.focus('#taskList');
  const isChosen = page.locator('[aria-selected="true"]');
  for (const [key, row] of [
    ['End', rows.last()],
    ['Home', rows.first()],
  ] as const) {
    await page.keyboard.press(key);
    await row.and(isChosen).waitFor();
  }
});

test('a ring tells whether the keyboard is at the chosen task', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t);
  await page.click('#railTasks');
  for (const [mode, list] of [
    ['list', '#taskList'],
    ['board', '#taskBoard'],
  ] as const) {
    await page.click(`[data-mode="${mode}"]`);
    const chosen = page.locator(`${list} [aria-current="true"]`);
    const ring = () => chosen.evaluate(task => getComputedStyle(task).outlineStyle);
    await page.press('#taskHubSearch', 'ArrowLeft');
    assert.equal(await ring(), 'none');
    await page.focus(list);
    assert.equal(await ring(), 'solid');
  }
  for (const button of ['[data-mode="list"]', '#taskBulk', '[data-mode="board"]']) await page.click(button);
  await page.locator('#taskBoard [aria-current="true"]').waitFor();
  await page.press('#taskBoard', 'Enter');
  await page.locator('#taskDetail').waitFor();
  await page.keyboard.press('Escape'); // they cover a lane
  await page.locator('#taskDetail').waitFor({ state: 'hidden' });
  await page.click('[data-mode="list"]');
  await page.locator('#taskBulkBar').waitFor();
});

test('a step takes as much as it holds, and says that of a longer text', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t);
  await page.click('#railTasks');
  await page.click('[data-source="chat"]');
  await page.locator('.task-row').first().click();
  await page.fill('#taskHubSearch', 'x'.repeat(150));
  await page.press('#taskHubSearch', 'Control+a');
  await page.press('#taskHubSearch', 'Control+x');
  await page.press('#taskClText', 'Control+v');
  assert.equal((await page.inputValue('#taskClText')).length, 150);
  await page.press('#taskClText', 'Control+v');
  assert.equal((await page.inputValue('#taskClText')).length, 200);
  await toast(page, 'holds 200 characters');
});

test('what was begun waits in its task until it is sent, also after a restart', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t);
  await page.click('#railTasks');
  await page.click('[data-source="chat"]');
  const rows = page.locator('.task-row');
  const look = async (index: number, begun: string) => {
    await rows.nth(index).click();
    await eventually(async () => assert.equal(await page.inputValue('#taskClText'), begun));
  };
  await look(0, '');
  await page.fill('#taskClText', 'Gọi khách');
  await look(1, '');
  await look(0, 'Gọi khách');
  await page.evaluate(() => {
    const { updateTask } = talvero;
    talvero.updateTask = async () => {
      talvero.updateTask = updateTask;
      return null;
    };
  });
  await page.press('#taskClText', 'Enter');
  await page.getByText("That didn't work").waitFor();
  await eventually(async () => assert.equal(await page.inputValue('#taskClText'), 'Gọi khách'));
  const kept = () => page.evaluate(() => localStorage.getItem('talvero-task-drafts') ?? '');
  await eventually(async () => assert.match(await kept(), /Gọi khách/));
  await page.press('#taskClText', 'Enter');
  await page.locator('.task-steps', { hasText: 'Gọi khách' }).waitFor();
  assert.equal(await page.inputValue('#taskClText'), '');
  await eventually(async () => assert.doesNotMatch(await kept(), /Gọi khách/)); // not even after a power cut

  // The computer restarts while a comment is being written.
  const issue = page.locator('.task-row', { hasText: 'HCN-102' });
  await page.click('[data-source="jira"]');
  await issue.click();
  await page.locator('[data-issue="HCN-102"]').waitFor();
  await page.fill('#jiraCommentText', 'Hàng về rồi,\n');
  await page.fill('#jiraTitle', 'Giục  hàng');
  await page.reload();
  await page.click('#railTasks');
  await issue.click();
  await eventually(async () => assert.equal(await page.inputValue('#jiraCommentText'), 'Hàng về rồi,\n'));
  // The title was sent on leaving, which this back end has forgotten.
  assert.notEqual(await page.inputValue('#jiraTitle'), 'Giục  hàng');

  // The power goes before it is sent.
  await page.fill('#jiraTitle', 'Giục  hàng');
  await page.evaluate(() => dispatchEvent(new Event('blur')));
  await page.addInitScript(left => localStorage.setItem('talvero-task-drafts', left), await kept());
  await page.reload();
  await page.click('#railTasks');
  await issue.click();
  await eventually(async () => assert.equal(await page.inputValue('#jiraTitle'), 'Giục  hàng'));
  await page.click('#taskTakeBack');
  await eventually(async () => assert.notEqual(await page.inputValue('#jiraTitle'), 'Giục  hàng'));
});

test('what was being written when the computer went off is sent at the next start, over nothing that is newer', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, keepSent);
  const texts = () => page.evaluate(() => sent.filter(text => !text.endsWith('unsent')));
  const open = async () => {
    await page.click('#railTasks');
    await page.click('[data-source="chat"]');
    await page.locator('.task-row').first().click();
  };
  const unsaved = page.getByText("isn't saved yet");
  await open();
  await page.fill('#taskText', 'Chìa ở sảnh\n');
  const stored = await page.evaluate(() => {
    dispatchEvent(new Event('blur'));
    return localStorage.getItem('talvero-task-drafts')!;
  });
  /** Pulls the plug: what the page says last reaches nobody. */
  const restart = async (left: string) => {
    await page.addInitScript(left => localStorage.setItem('talvero-task-drafts', left), left);
    await page.reload();
  };
  await restart(stored);
  await eventually(async () => assert.deepEqual(await texts(), ['Chìa ở sảnh']));
  await open();
  assert.equal(await page.inputValue('#taskText'), 'Chìa ở sảnh');
  assert.equal(await unsaved.count(), 0);

  await restart(stored.replace('"from":"', '"from":"Cũ '));
  await open();
  await unsaved.waitFor();
  assert.equal(await page.inputValue('#taskText'), 'Chìa ở sảnh\n');
  assert.deepEqual(await texts(), []);
});

test('a task says who no longer has it, and that cancelling it is for everybody', {
  skip: withoutBrowser,
}, async t => {
  const { page, tell: tellPage } = await openScripted(t);
  await page.click('#railTasks');
  const row = page.locator('.task-row', { hasText: 'Gửi danh sách khách' });
  await row.click();
  const group = await page.evaluate(async () => {
    const groups = await talvero.getGroups();
    return groups.find((group: { groupId: string }) => group.groupId === '6');
  });
  await tellPage('onGroupUpdated', {
    ...group,
    members: group.members.filter(({ deviceId }: { deviceId: string }) => deviceId !== '4'),
  });
  await page.locator('#taskAssignee', { hasText: 'left the group' }).waitFor();
  await row.locator('.task-nobody').waitFor();

  const question = page.locator('#modalOverlay');
  const isForAll = question.getByText('This applies to everyone');
  await page.click('#taskCancel');
  await isForAll.waitFor();
  await question.getByRole('button', { name: 'Keep' }).click();
  await row.click({ modifiers: ['Control'] });
  await page.click('#taskBulkCancel');
  await isForAll.waitFor();
});

test('work that was finished while the question was open is not cancelled unasked', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t);
  await page.click('#railTasks');
  const row = page.locator('.task-row', { hasText: 'Gửi danh sách khách' });
  const taskId = await row.getAttribute('data-key');
  await row.click();
  await page.locator(`#taskDetail [data-task="${taskId}"]`).first().waitFor();
  const status = () => page.evaluate(async id => (await talvero.getTasks([id]))[0].status, taskId);
  const question = page.locator('#modalOverlay');
  const cancel = () => question.getByRole('button', { name: 'Cancel task' }).click();

  await page.click('#taskCancel');
  await question.waitFor();
  await page.evaluate(async taskId => {
    const [{ chatId }] = await talvero.getTasks([taskId]);
    tell('onMessageNew', await talvero.updateTask(chatId, { taskId, status: 'done' }));
  }, taskId);
  await page.locator('#taskDetail [data-status="done"][aria-pressed="true"]').waitFor();
  await cancel();
  await question.getByText('Somebody has just finished: Gửi danh sách khách').waitFor();
  assert.equal(await status(), 'done');
  await cancel();
  await eventually(async () => assert.equal(await status(), 'cancelled'));
});

test('only who cancels a task is led to the next one', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t);
  await page.click('#railTasks');
  const row = page.locator('.task-row', { hasText: 'Gửi danh sách khách' });
  const taskId = (await row.getAttribute('data-key'))!;
  const shown = () => page.getAttribute('#taskDetail [data-task]', 'data-task');
  await row.click();
  await eventually(async () => assert.equal(await shown(), taskId));
  await page.click('#taskDetail h2');
  await page.evaluate(async taskId => {
    const [{ chatId }] = await talvero.getTasks([taskId]);
    const message = await talvero.updateTask(chatId, { taskId, status: 'cancelled' });
    tell('onMessageNew', { ...message, out: false });
  }, taskId);
  await page.locator('#taskDetail .chip', { hasText: 'cancelled' }).waitFor();
  assert.equal(await shown(), taskId);

  await page.click('[data-source="chat"]');
  await eventually(async () => assert.notEqual(await shown(), taskId));
  const next = await shown();
  await page.click('#taskCancel');
  const confirm = page.locator('#modalOverlay').getByRole('button', { name: 'Cancel task' });
  await confirm.click();
  await eventually(async () => assert.notEqual(await shown(), next));

  // It may be one of several.
  const first = await shown();
  await page.getByRole('button', { name: 'Select multiple' }).click();
  for (const i of [0, 1]) await page.locator('.task-row .check').nth(i).click();
  await page.click('#taskBulkCancel');
  await confirm.click();
  await eventually(async () => assert.notEqual(await shown(), first));
});
