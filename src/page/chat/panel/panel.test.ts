import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted } from '../../../../test/kit/demo.ts';
import { eventually } from '../../../../test/kit/eventually.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';
import { toast } from '../../../../test/kit/toasts.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';

declare const talvero: any;

const DAY_MS = 86_400_000;

test('the right panel', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t, () => {
    const answers = new Map<string, (fingerprint: string) => void>();
    Object.assign(globalThis, { answers });
    talvero.getPeerFingerprint = (id: string) => new Promise(resolve => answers.set(id, resolve));
  });
  const open = (chatId: string) => page.click(`#chatList [data-chat="${chatId}"]`);
  const tab = (name: string) => page.getByRole('tab', { name }).click();
  const content = page.locator('#rpTab');
  await open('4');
  await page.click('#panelToggle');

  await t.test('shows no fingerprint beside another name', async () => {
    await page.waitForFunction(() => (globalThis as any).answers.has('4'));
    await open('5');
    await page.waitForFunction(() => (globalThis as any).answers.has('5'));
    await page.evaluate(() => {
      const { answers } = globalThis as any;
      answers.get('5')('5'.repeat(64));
      answers.get('4')('4'.repeat(64));
    });
    await page.locator('#rpSecurity code', { hasText: '55555555 55555555' }).waitFor();
    assert.equal(await page.getByText('44444444').count(), 0);
    await page.evaluate(() => {
      talvero.getPeerFingerprint = async () => null;
    });
  });

  await t.test('shows long lists a page at a time', async () => {
    await page.evaluate(async () => {
      const links = Array.from({ length: 31 }, (_, i) => `(https://kho.example/${i})`);
      await talvero.send('7', links.join(' '));
    });
    await open('7');
    await tab('Links');
    assert.equal(await content.locator('[data-url]').count(), 30);
    await content.getByText('Show more (1)').click();
    assert.equal(await content.locator('[data-url]').count(), 31);
    assert.equal(await content.locator('.panel-more').count(), 0);
    await tab('Files');
    await tab('Links');
    assert.equal(await content.locator('[data-url]').count(), 30);
  });

  await t.test('looks through older messages before it says that there is nothing', async () => {
    await page.evaluate(() => {
      const message = (id: string, more: object) => ({
        id,
        peerId: '6',
        ts: 1,
        kind: 'text',
        text: id,
        ...more,
      });
      const file = { fileId: 'f', name: 'plan.dwg', size: 1, fstate: 'offered', received: 0 };
      const pages = [
        Array.from({ length: 60 }, (_, i) => message(`new ${i}`, {})),
        [message('talk', {})],
        [message('plan', { kind: 'file', text: '', file })],
      ];
      const { getMessages } = talvero;
      talvero.getMessages = async (...asked: unknown[]) =>
        pages.length ? { items: pages.shift(), hasMore: pages.length > 0 } : getMessages(...asked);
    });
    await open('6');
    await tab('Files');
    assert.equal(await content.getByText('No files yet').count(), 0);
    await content.getByRole('button', { name: 'Look further back' }).press('Enter');
    await content.getByText('plan.dwg').waitFor();
    assert.equal(await page.evaluate(() => document.activeElement!.textContent), 'Files');
    assert.equal(await content.locator('.panel-older').count(), 0);
  });

  await t.test('keeps the chosen sort of file as long as the chat is open', async () => {
    await open('3');
    await tab('Files');
    const chip = content.getByRole('button', { name: 'Spreadsheets 1' });
    await chip.click();
    await tab('Tasks');
    await tab('Files');
    assert.equal(await chip.getAttribute('aria-pressed'), 'true');
    await open('5');
    await open('3');
    assert.equal(await chip.getAttribute('aria-pressed'), 'false');
  });

  await t.test('tells files of one name apart by who sent them, and when', async () => {
    await tab('Files');
    const [ts, other] = [2, 3].map(day => new Date(2020, 0, day).getTime());
    for (const [id, more] of Object.entries({
      own: { ts, out: true },
      corrected: { ts: other, from: 'lan', senderName: 'Nguyễn Thị Lan' },
    }))
      await tell('onMessageNew', {
        id,
        peerId: '3',
        kind: 'file',
        text: '',
        file: { name: 'Budget.xlsx', size: 5000, fstate: 'offered' },
        ...more,
      } as StoredMessage);
    const facts = content.locator('.panel-row', { hasText: 'Budget.xlsx' }).locator('small');
    await eventually(async () =>
      assert.deepEqual(await facts.allTextContents(), [
        'Nguyễn Thị Lan · 03/01/2020 · 4.9 KB',
        'You · 02/01/2020 · 4.9 KB',
      ]),
    );
  });

  await t.test('has one stop for the Tab key, from which the arrow keys go on', async () => {
    await tab('Files');
    for (const [key, at] of [
      ['End', 'links'],
      ['ArrowRight', 'media'],
      ['ArrowLeft', 'links'],
      ['Enter', 'links'],
      ['Shift+Tab', ''],
      ['Tab', 'links'],
    ]) {
      await page.keyboard.press(key!);
      const focused = await page.evaluate(() => (document.activeElement as HTMLElement).dataset.tab ?? '');
      assert.equal(focused, at, key);
    }
    assert.equal(await page.getByRole('tab', { name: 'Links' }).getAttribute('aria-selected'), 'true');
  });

  await t.test('has pins that are older than what is loaded', async () => {
    await page.evaluate(() => {
      const pin = { id: 'old', peerId: '5', ts: 1, kind: 'text', text: 'Mật khẩu Wi-Fi', pinned: true };
      talvero.getPins = async (chatId: string) => (chatId === '5' ? [pin] : []);
    });
    await open('5');
    await page.locator('#rpPins [data-goto="old"]').waitFor();
  });

  await t.test('asks for them again only when a message has changed', async () => {
    await page.evaluate(() => {
      talvero.getPins = async () => [{ id: 'new', peerId: '5', ts: 2, kind: 'text', text: 'Tầng 7' }];
    });
    await tell('onTyping', { peerId: '5', from: '5' });
    await page.locator('#chatHead', { hasText: 'typing' }).waitFor();
    assert.equal(await page.locator('#rpPins [data-goto="new"]').count(), 0);
    await tell('onPinned', { chatId: '5', refId: 'new', on: true });
    await page.locator('#rpPins [data-goto="new"]').waitFor();
  });

  await t.test('shows the pictures as they came, whatever the clock of their author says', async () => {
    await open('8');
    await tab('Media');
    const now = Date.now();
    const times = { before: { ts: now - 70 * DAY_MS }, last: { ts: 0, heardTs: now } };
    for (const [id, time] of Object.entries(times)) {
      const file = { name: `${id}.png`, size: 1, fstate: 'done' };
      await tell('onMessageNew', {
        id,
        peerId: '8',
        kind: 'image',
        text: '',
        file,
        ...time,
      } as StoredMessage);
    }
    await content.locator('[data-photo="last"]').waitFor();
    const shown = await content
      .locator('.panel-photos > *')
      .evaluateAll(all => all.map(one => (one as HTMLElement).dataset.photo ?? 'a month'));
    assert.deepEqual(shown, ['last', 'a month', 'before']);
  });

  await t.test('counts only what is still to come, except in notes', async () => {
    const place = { toString: null }; // whatever a peer's program sends
    const party = { title: 'Liên hoan', at: Date.now() - DAY_MS, place };
    for (const chatId of ['8', 'note:demo-note']) {
      const made = await page.evaluate(args => talvero.createEvent(...args), [chatId, party]);
      await tell('onMessageNew', made);
    }
    await open('8');
    await tab('Calendar');
    await content.getByText('No upcoming events').waitFor();
    await page.click('#railSaved');
    await page.click('#notesColumn [data-chat]');
    await content.getByText('Liên hoan').waitFor();
    await page.getByRole('tab', { name: 'Calendar 1' }).waitFor();
  });

  await t.test('leaves room to write, or goes when another chat is opened', async () => {
    const panel = page.locator('#rightPanel');
    await page.click('#railChat');
    await open('5');
    await page.setViewportSize({ width: 1120, height: 740 });
    await page.click('#chatSearchBtn');
    await page.click('#sendBtn', { trial: true });
    await page.focus('#panelToggle');
    for (const key of ['Escape', 'Enter']) {
      assert.equal(await panel.isVisible(), key === 'Escape');
      await page.keyboard.press(key);
    }
    assert.ok(await panel.isVisible());

    await page.setViewportSize({ width: 1000, height: 740 });
    await tab('Files');
    await page.keyboard.press('Escape');
    await panel.waitFor({ state: 'hidden' });
    await page.keyboard.press('Enter'); // the focus is where the panel was opened
    await panel.waitFor();
    await page.keyboard.press('Escape');
    await panel.waitFor({ state: 'hidden' });
    await page.click('#panelToggle');
    await panel.waitFor();
    await open('8');
    await panel.waitFor({ state: 'hidden' });
    await page.setViewportSize({ width: 1280, height: 800 });
    await page.click('#panelToggle');
  });

  await t.test('stays away from the other screens, and comes back', async () => {
    await page.click('#railCalendar');
    await page.locator('#rightPanel').waitFor({ state: 'hidden' });
    await page.click('#railChat');
    await page.locator('#rightPanel').waitFor();
  });

  await t.test('tells who was removed, the way back, and who still writes to them', async () => {
    await open('3');
    async function remove(name: string) {
      const member = page.locator('#rightPanel .member', { hasText: name });
      await member.locator('[data-manage]').click();
      await page.getByRole('menuitem', { name: 'Remove from group' }).click();
      return `${name} was removed. To take them back, choose “Add members”.`;
    }
    const told = await remove('Phạm Hoàng Gia Bảo');
    const notice = page.getByRole('dialog');
    await notice.getByText(`${told} Not told yet, since their computers are off: Công Tằng`).waitFor();
    await notice.getByRole('button').click();
    await toast(page, await remove('Công Tằng Tôn Nữ Quỳnh Trang'));
  });

  await t.test('tells what else goes with the history, and with the group', async () => {
    await page.evaluate(
      DAY_MS =>
        Object.assign(talvero, {
          getTasks: async () =>
            ['open', 'doing', 'done', 'cancelled'].map(status => ({ taskId: status, chatId: '3', status })),
          getEvents: async () => [-1, 1].map(days => ({ chatId: '3', at: Date.now() + days * DAY_MS })),
        }),
      DAY_MS,
    );
    await open('3');
    const question = page.getByRole('dialog').filter({ hasText: '2 open tasks, 1 upcoming event' });
    for (const button of ['#rpClearLocal', '#rpLeaveGroupBtn']) {
      await page.click(button);
      await question.getByRole('button', { name: 'Cancel' }).click();
      await question.waitFor({ state: 'detached' });
    }
  });

  await t.test('tells two members of one name apart, also while one is about to be removed', async () => {
    const name = 'Nguyễn Thị Phương Thảo';
    const peer = { name, ip: '', chatPort: 1, online: true, lastSeen: 1 };
    await tell('onPeerUpdated', { ...peer, deviceId: '2', code: 'AFAA-0000' });
    await tell('onPeerUpdated', { ...peer, deviceId: 'new', code: '8EC3-0000' });
    const member = page.locator('#rightPanel .member', { hasText: name });
    await member.locator('[data-manage]').hover();
    assert.ok(await member.getByText('AFAA').isVisible());
    assert.equal(await member.locator('.row > .meta').isVisible(), false);
  });
});
