import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted, stopClock } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';

declare const talvero: any;
declare const calls: string[][];

test('notes', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t, () => {
    Object.assign(globalThis, { calls: [] });
    const { send } = talvero;
    talvero.send = async (chatId: string, text: string) => {
      calls.push([chatId, text]);
      return text === 'again' && calls.length === 1 ? null : send(chatId, text);
    };
  });
  const called = () => page.evaluate(() => calls.splice(0));
  const rows = page.locator('#notesColumn [data-chat]');
  await page.click('#railSaved');

  await t.test('open their menu under a finger that stays', async () => {
    const { x, y } = (await rows.first().boundingBox())!;
    const hand = await page.context().newCDPSession(page);
    const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', dx = 0) =>
      hand.send('Input.dispatchTouchEvent', {
        type,
        touchPoints: type === 'touchEnd' ? [] : [{ x: x + 50 + dx, y: y + 20 }],
      });
    const menu = page.getByRole('menu');
    await stopClock(page);
    await touch('touchStart');
    await page.clock.fastForward(550);
    await menu.waitFor();
    await touch('touchEnd');
    assert.equal(await page.isVisible('#chatView'), false, 'the note stays closed');
    await page.keyboard.press('Escape');

    await touch('touchStart');
    await touch('touchMove', 13);
    await page.clock.fastForward(550);
    assert.equal(await menu.count(), 0);
    await touch('touchEnd');
    await page.clock.fastForward(900); // until then clicks still count as the end of the first touch
    await page.clock.resume();
  });

  await t.test('take what is captured, and the line is not lost when that fails', async () => {
    await tell('onQuickCapture', undefined);
    await tell('onQuickCapture', undefined);
    await page.keyboard.type('again');
    await page.keyboard.press('Enter');
    await page.getByText("Couldn't save that").waitFor();
    assert.equal(await page.inputValue('#modalInput'), 'again');
    await page.keyboard.press('Enter');
    await rows.getByText('again').waitFor();
    assert.deepEqual(await called(), [
      ['note:demo-note', 'again'],
      ['note:demo-note', 'again'],
    ]);
    assert.equal(await page.getByRole('dialog').count(), 0, 'the second press asked for nothing');
  });

  await t.test('are made when there is none to capture into', async () => {
    await rows.click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Delete' }).click();
    await page.getByRole('button', { name: 'Delete' }).click();
    await page.getByText('Select + to create your first note.').waitFor();
    await tell('onQuickCapture', undefined);
    await page.keyboard.type('Mua pin');
    await page.keyboard.press('Enter');
    await rows.getByText('Quick notes').waitFor();
    await rows.getByText('Mua pin').waitFor();
  });

  await t.test('leave the focus in their list when one of them is deleted', async () => {
    await page.click('#newChatBtn');
    await page.keyboard.type('Đà Lạt');
    await page.keyboard.press('Enter');
    await rows.first().getByText('Đà Lạt').click({ button: 'right' }); // the newest stands first
    await page.getByRole('menuitem', { name: 'Delete' }).click();
    await page.getByRole('button', { name: 'Delete' }).last().click();
    await page.locator('#notesColumn [data-chat]:focus', { hasText: 'Quick notes' }).waitFor();
  });

  await t.test('are found by what is still to be added', async () => {
    await rows.first().click();
    await page.fill('#msgInput', 'Mã két sắt 5521');
    for (const search of ['KÉT sắt', '5521 két', 'két bạc']) {
      await page.fill('#searchInput', search);
      await rows
        .getByText('Mã két sắt 5521')
        .waitFor({ state: search === 'két bạc' ? 'detached' : 'visible' });
    }
    await page.fill('#searchInput', '');
    await page.fill('#msgInput', '');
  });

  await t.test('give back the chat that was open before them', async () => {
    await page.click('#railChat');
    await page.click('#chatList [data-chat="4"]');
    await page.click('#railSaved');
    await rows.click();
    await page.locator('#chatInfo', { hasText: 'Quick notes' }).waitFor();
    await page.click('#railChat');
    await page.locator('#chatInfo', { hasText: 'Trần Quốc Đạt' }).waitFor();
    await page.locator('#msgInput:focus').waitFor();
    // By keys, too.
    await page.click('#railSaved');
    await page.focus('#railChat');
    await page.keyboard.press('Enter');
    await page.locator('#chatInfo', { hasText: 'Trần Quốc Đạt' }).waitFor();
    await page.locator('#msgInput:focus').waitFor();
  });

  await t.test('go on where they were left for the chats', async () => {
    const field = page.locator('#msgInput');
    await page.click('#railSaved');
    await rows.click();
    await field.fill('Hỏi giá');
    await page.click('#railChat');
    await page.locator('#chatInfo', { hasText: 'Trần Quốc Đạt' }).waitFor();
    await page.click('#railSaved');
    await page.locator('#chatInfo', { hasText: 'Quick notes' }).waitFor();
    await page.locator('#msgInput:focus').waitFor();
    await page.keyboard.type(' ghế');
    assert.equal(await field.inputValue(), 'Hỏi giá ghế');
    await field.fill('');
  });

  await t.test('stay open when they were found from the chats', async () => {
    await page.click('#railChat');
    await page.evaluate(() => {
      talvero.searchMessages = talvero.searchNotes;
    });
    await page.fill('#searchInput', 'Mua pin');
    await page.click('#msgResults [data-hit]');
    await page.click('#taskBtn');
    await page.keyboard.press('Escape');
    await page.locator('#chatInfo', { hasText: 'Quick notes' }).waitFor();
  });

  await t.test('take their tasks with them', async () => {
    await page.click('#railSaved');
    await page.click('#newChatBtn');
    await page.keyboard.type('Dọn kho');
    await page.keyboard.press('Enter');
    await page.locator('#chatInfo', { hasText: 'Dọn kho' }).waitFor();
    const open = page.locator('#railTasks .badge');
    const before = await open.textContent();
    await page.click('#taskBtn');
    await page.keyboard.type('Dán nhãn');
    await page.keyboard.press('Enter');
    await open.and(page.getByText(String(Number(before) + 1), { exact: true })).waitFor();
    await rows.filter({ hasText: 'Dọn kho' }).click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Delete' }).click();
    await page.getByText('This also removes 1 open task from this device.').waitFor();
    await page.getByRole('button', { name: 'Delete' }).last().click();
    await open.and(page.getByText(before!, { exact: true })).waitFor();
  });

  await t.test('give back the chat also when the open one of them was deleted', async () => {
    assert.equal(await page.isVisible('#chatInfo'), false);
    await page.click('#railChat');
    await page.locator('#chatInfo', { hasText: 'Trần Quốc Đạt' }).waitFor();
  });

  await t.test('tell colleagues what a forwarded text is about', async () => {
    const forward = async (text: string) => {
      await page.locator('#messages .msg-row', { hasText: text }).click({ button: 'right' });
      await page.getByRole('menuitem', { name: 'Forward' }).click();
      const hint = await page.locator('.dialog legend').textContent();
      await page.locator('.dialog .chat-choice', { hasText: 'Trần Quốc Đạt' }).click();
      await page.getByRole('button', { name: 'Send', exact: true }).last().click();
      await page.locator('.dialog').waitFor({ state: 'detached' });
      return hint!.split(':')[0];
    };
    await page.click('#railSaved');
    await rows.filter({ hasText: 'Quick notes' }).click();
    assert.equal(await forward('Mua pin'), 'Select a conversation', 'this name tells nothing');
    for (const [name, text, told] of [
      // The same name, from before the language was changed.
      ['Ghi chú nhanh', 'Gọi thợ điện', 'Select a conversation'],
      ['Họp công trường', 'Thép về thứ hai', "The note's name is sent along"],
    ] as const) {
      await page.click('#newChatBtn');
      await page.keyboard.type(name);
      await page.keyboard.press('Enter');
      await page.locator('#chatInfo', { hasText: name }).waitFor();
      await page.fill('#msgInput', text);
      await page.press('#msgInput', 'Control+Enter');
      assert.equal(await forward(text), told);
    }
    await page.click('#railChat');
    await page.locator('#chatInfo', { hasText: 'Trần Quốc Đạt' }).waitFor();
    for (const text of [/^Mua pin/, /^Họp công trường\sThép về thứ hai/])
      await page.locator('#messages .msg-text', { hasText: text }).waitFor();
  });

  await t.test('are opened by their name, though a newer one tells of it', async () => {
    await page.click('#railSaved');
    await page.click('#newChatBtn');
    await page.keyboard.type('Việc tuần');
    await page.keyboard.press('Enter');
    await page.locator('#chatInfo', { hasText: 'Việc tuần' }).waitFor();
    await page.fill('#msgInput', 'Xem lại Họp công trường');
    await page.press('#msgInput', 'Control+Enter');
    await page.fill('#searchInput', 'họp');
    await rows.getByText('Xem lại Họp công trường').waitFor();
    await page.press('#searchInput', 'Enter');
    await page.locator('#chatInfo', { hasText: 'Họp công trường' }).waitFor();
  });
});
