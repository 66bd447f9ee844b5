import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openDemo, openScripted } from '../../../../test/kit/demo.ts';
import { eventually } from '../../../../test/kit/eventually.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';
import { toast } from '../../../../test/kit/toasts.ts';
import type { Reminder } from '../../../shared/bridge/shell.ts';

declare const talvero: any;
declare const reminders: Reminder[];
declare const ui: typeof import('./task.ts') & typeof import('./event.ts') & typeof import('../../state.ts');

const HOUR_MS = 3_600_000;

test('a reminder of a message', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t, () => {
    Object.assign(globalThis, { reminders: [] });
    talvero.addReminder = async (reminder: Reminder) => [
      reminders.push({ ...reminder, id: `${reminders.length}` }),
    ];
    talvero.listReminders = async () => reminders;
    talvero.removeReminder = async (id: string) => void reminders.splice(Number(id), 1);
  });
  await page.click('#chatList [data-chat="4"]');
  const message = page.locator('#messages .msg-row[data-id]').last();
  const open = async () => {
    await message.locator('.bubble').click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Remind me' }).click();
  };
  const set = () => page.getByRole('button', { name: 'Set reminder' }).click();
  const given = () => page.evaluate(() => reminders.splice(0));

  await open();
  await page.getByRole('button', { name: '1 hour' }).click();
  await page.locator('#chStatus', { hasText: /Will remind at (\w\w )?[\d:]{5}$/ }).waitFor();
  await open();
  await page.getByRole('dialog').getByText('Will remind at').waitFor(); // or a second one would be set
  await page.keyboard.press('Escape');
  const [reminder] = await given();
  assert.ok(Math.abs(reminder!.at - Date.now() - HOUR_MS) < HOUR_MS / 2);
  assert.equal(reminder!.msgId, await message.getAttribute('data-id'));
  assert.match(reminder!.text, /^You → Trần Quốc Đạt: ./);

  // A wrong time can be taken back.
  for (const name of ['30 minutes', '1 hour']) {
    await open();
    await page.getByRole('button', { name }).click();
  }
  await open();
  await page.getByRole('button', { name: 'Remove this reminder' }).first().click();
  await eventually(async () => assert.equal(await page.getByText('Will remind at').count(), 1));
  await page.keyboard.press('Escape');
  const left = await given();
  assert.ok(left.length === 1 && left[0]!.at - Date.now() > HOUR_MS / 2);

  await page.locator('#messages .msg-row:not(.out)[data-id] > .bubble').last().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Remind me' }).click();
  await page.getByRole('button', { name: '1 hour' }).click();
  await eventually(async () => assert.match((await given())[0]?.text ?? '', /^Trần Quốc Đạt: ./));

  await open();
  const own = page.getByLabel('Or pick a time');
  for (const moment of ['12', '1/1/2020 8:00', '']) {
    await own.fill(moment); // nobody can tell, it's over, or there is none
    assert.equal(await page.locator('.dialog [aria-invalid]').count(), 0);
    await set();
    assert.equal(await page.locator('.dialog [aria-invalid]').count(), 1);
  }
  assert.equal(await page.getByText('That time is over').count(), 1);
  // Whoever still writes a word with an input method hasn't answered yet.
  await own.fill('thư');
  await own.dispatchEvent('keydown', { key: 'Enter', isComposing: true });
  assert.equal(await page.locator('.dialog [aria-invalid]').count(), 0);
  assert.deepEqual(await given(), []);

  // Typed at once: the blank presses no button.
  await own.fill('');
  await page.keyboard.press('Escape');
  await open();
  await own.waitFor();
  await page.keyboard.type('9:30 2/3/2040');
  await page.keyboard.press('Enter');
  await page.locator('.dialog').waitFor({ state: 'detached' });
  assert.deepEqual(
    (await given()).map(({ at }) => at),
    [new Date('2040-03-02T09:30').getTime()],
  );

  // A click on a notice opens another chat below the dialog.
  await open();
  await tell('onOpenChat', '2');
  await page.locator('#chatList [data-chat="2"][aria-current="true"]').waitFor();
  await page.getByRole('button', { name: '1 hour' }).click();
  await toast(page, 'Will remind at'); // it wouldn't be true of the open chat
  assert.deepEqual(
    (await given()).map(({ chatId, text }) => [chatId, text.split(':')[0]]),
    [['4', 'You → Trần Quốc Đạt']],
  );
});

test('a question says which chat it is about, since another one may open behind it', {
  skip: withoutBrowser,
}, async t => {
  const { page, tell } = await openScripted(t);
  const ask: Record<string, () => Promise<void>> = {
    task: () => page.click('#taskBtn'),
    poll: () => more('Create poll'),
    event: () => more('Create event'),
    members: () => more('Add members'),
    history: () => page.click('#rpClearLocal'),
  };
  async function more(name: string) {
    await page.click('#chatMenuBtn');
    await page.getByRole('menuitem', { name }).click();
  }
  await page.click('#chatList [data-chat="3"]');
  await page.click('#panelToggle');
  for (const question in ask) {
    await page.click('#chatList [data-chat="3"]');
    await ask[question]!();
    await tell('onOpenChat', '2');
    await page.locator('#chatList [data-chat="2"][aria-current="true"]').waitFor();
    assert.match(await page.getByRole('dialog').innerText(), /(Save to:\s|“)Dời văn phòng/, question);
    await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
  }
});

test('a poll with more options than it can have is not made with the first ones', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t);
  await page.click('#chatList [data-chat="3"]');
  await page.click('#chatMenuBtn');
  await page.getByRole('menuitem', { name: 'Create poll' }).click();
  await page.fill('#pollQuestion', 'Lunch?');
  const dishes = Array.from({ length: 11 }, (_, i) => `Dish ${i}`);
  await page.fill('#pollOptions', dishes.join('\n'));
  const make = page.getByRole('button', { name: 'Create', exact: true });
  await make.click();
  await page.locator('#pollOptions[aria-invalid="true"]').waitFor();
  await page.fill('#pollOptions', dishes.slice(1).join('\n'));
  await make.click();
  await page.locator('#messages').getByText('Dish 10', { exact: true }).waitFor();
});

test('tasks and events that are made elsewhere choose their chat', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t, ['state.ts', 'chat/dialogs/task.ts', 'chat/dialogs/event.ts']);
  const options = (name: string) => page.locator(`.dialog [name="${name}"] option`).allTextContents();
  await page.evaluate(() => ui.openTaskModal({}, null));
  await page.getByText('Hãy tạo một cuộc trò chuyện').waitFor();

  await page.evaluate(() => {
    const common = { color: 0, online: false, unread: 0, messages: null, preview: null };
    const members = ['Chi Mai', 'Chi', 'Bình', 'An'].map(name => ({
      deviceId: name.replace('ì', 'i').toLowerCase(),
      name,
    }));
    ui.state.chats.push(
      { ...common, id: 'binh', kind: 'person', name: 'Bình' },
      { ...common, id: 'group', name: 'Kế toán', kind: 'group', members },
      { ...common, id: 'old', name: 'Nhóm cũ', kind: 'group', left: true },
      { ...common, id: 'announce', name: 'Bảng tin', kind: 'announce' },
      { ...common, id: 'note:1', name: 'Ghi chú', kind: 'note' },
    );
    ui.openTaskModal({ assignee: 'CHI' }, null);
  });
  assert.deepEqual((await options('chat')).slice(1), ['Bình', 'Kế toán']);
  await page.fill('[name="title"]', 'Ghi cho riêng tôi');
  await page.keyboard.press('Enter');
  assert.equal(await page.locator('[name="chat"][aria-invalid]').count(), 1, 'no colleague was meant');
  await page.fill('[name="deadline"]', 't2 11h');
  await page.keyboard.press('Enter');
  await page.locator('[name="deadline"]:focus').waitFor(); // which is what the user is told of
  await page.fill('[name="deadline"]', '');
  await page.getByText('mọi người ở đó sẽ thấy').waitFor({ state: 'attached' });
  await page.selectOption('[name="chat"]', 'group');
  assert.deepEqual(await options('assignee'), ['Tôi', 'An', 'Bình', 'Chi', 'Chi Mai']);
  assert.equal(await page.inputValue('[name="assignee"]'), 'chi');
  await page.selectOption('[name="chat"]', 'binh');
  assert.equal(await page.inputValue('[name="assignee"]'), '', 'the one who was meant is not here');
  await page.selectOption('[name="assignee"]', 'binh');
  await page.selectOption('[name="chat"]', 'group');
  assert.equal(await page.inputValue('[name="assignee"]'), 'binh', 'the same person in another line');
  await page.getByRole('button', { name: 'Huỷ' }).click();
  await page.evaluate(() => ui.openTaskModal({}, null));
  assert.equal(await page.inputValue('[name="assignee"]'), '', 'nobody who goes with the choice of a chat');
  await page.selectOption('[name="chat"]', 'binh');
  await page.fill('[name="title"]', 'Gửi báo giá');
  await page.keyboard.press('Enter');
  await page.locator('[name="assignee"][aria-invalid]', { hasText: '– chọn –' }).waitFor();
  await page.selectOption('[name="chat"]', 'group');
  await page.selectOption('[name="assignee"]', 'chi');
  await page.selectOption('[name="chat"]', 'binh');
  assert.equal(await page.inputValue('[name="assignee"]'), '', 'whoever was chosen is not here');
  await page.getByRole('button', { name: 'Huỷ' }).click();
  await page.evaluate(() => ui.openTaskModal({}, null));
  await page.selectOption('[name="assignee"]', 'me');
  await page.selectOption('[name="chat"]', 'binh');
  assert.equal(await page.inputValue('[name="assignee"]'), 'me');
  await page.getByRole('button', { name: 'Huỷ' }).click();
  for (const [prefill, chat, assignee] of [
    [{}, 'binh', 'binh'],
    [{ chatId: 'binh' }, null, 'binh'],
    [{ title: 'Gửi báo giá', chatId: 'binh' }, null, ''],
    [{ title: 'Gửi báo giá' }, 'binh', ''], // found in a text: the colleague may have asked for it
    [{}, 'group', ''],
  ] as const) {
    await page.evaluate(([prefill, chat]) => ui.openTaskModal(prefill, chat), [prefill, chat] as const);
    assert.equal(await page.inputValue('[name="assignee"]'), assignee);
    await page.keyboard.press('Escape');
  }
  for (const [name, title, assignee] of [
    ['Minh Châu', 'Nhờ Châu kiểm tra hợp đồng', ''], // copied from what the colleague has asked for
    ['Lan Kế toán', 'Thanh toán', 'binh'],
    ['Mai Chi', 'Ghi chi phí, gửi Chinh', 'binh'],
    ['lan', 'lan dọn kho', ''],
  ] as const) {
    await page.evaluate(name => {
      ui.state.me = { deviceId: 'me', name } as typeof ui.state.me;
      ui.openTaskModal({}, 'binh');
    }, name);
    await page.fill('[name="title"]', title);
    assert.equal(await page.inputValue('[name="assignee"]'), assignee, title);
    await page.keyboard.press('Enter');
    if (!assignee) {
      await page.locator('[name="assignee"][aria-invalid]').waitFor();
      await page.selectOption('[name="assignee"]', 'me');
      await page.locator('.dialog-actions').getByRole('button', { name: 'Giao việc' }).click();
    }
    await page.locator('.dialog').waitFor({ state: 'detached' });
  }

  await page.evaluate(() => ui.openTaskModal({}, 'binh'));
  await page.focus('[name="deadline"]');
  await page.keyboard.press('ArrowDown');
  await page.locator('[type="date"]:open').waitFor({ state: 'attached' });
  assert.equal(await page.inputValue('[name="deadline"]'), '', 'nobody begins with yesterday');
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Huỷ' }).click();

  await page.evaluate(() => ui.openEventModal({ pickChat: true }));
  assert.deepEqual(await options('chat'), ['Lịch cá nhân', 'Bình', 'Kế toán 👥']);
  await page.getByText('Chỉ mình bạn thấy').waitFor();
  await page.selectOption('[name="chat"]', 'group');
  await page.getByText('để mọi người cùng theo dõi').waitFor();
  await page.selectOption('[name="chat"]', 'binh');
  await page.getByText('Chỉ bạn và Bình thấy').waitFor();
  await page.fill('[name="at"]', '9/3/2040 14:30');
  await page.getByRole('button', { name: 'Ngày mai' }).click();
  const tomorrow = new Date(new Date().setDate(new Date().getDate() + 1));
  const day = tomorrow.toLocaleDateString('en-GB'); // with its day first
  assert.match(await page.inputValue('[name="at"]'), new RegExp(`${day} 14:30$`));
  await page.press('[name="name"]', 'Enter');
  await page.getByText('Hãy nhập tên sự kiện').waitFor();
  assert.equal(await page.evaluate(() => document.activeElement?.getAttribute('name')), 'name');
});

test('whoever makes an event is reminded of it, at its beginning when that is near', {
  skip: withoutBrowser,
}, async t => {
  const page = await openDemo(t, ['state.ts', 'chat/dialogs/event.ts']);
  const inMinutes = (minutes: number) => (Math.floor(Date.now() / 60_000) + minutes) * 60_000;
  const [later, soon] = [inMinutes(60), inMinutes(10)];
  for (const at of [later, soon]) {
    await page.evaluate(at => ui.openEventModal({ title: 'Họp', at, pickChat: true }), at);
    await page.press('[name="name"]', 'Enter');
    await page.locator('.dialog').waitFor({ state: 'detached' });
  }
  const reminded = () => page.evaluate(async () => (await ui.API.listReminders()).map(({ at }) => at));
  await eventually(async () => assert.deepEqual(await reminded(), [later - 15 * 60_000, soon]));
});

test('whoever makes an event by Enter in its name is told the time that was proposed', {
  skip: withoutBrowser,
}, async t => {
  const page = await openDemo(t, ['chat/dialogs/event.ts']);
  const at = new Date(2040, 2, 9, 9).getTime();
  await page.evaluate(at => ui.openEventModal({ at, pickChat: true }), at);
  await page.keyboard.type('Thợ nước đến 8h');
  await page.keyboard.press('Enter');
  await toast(page, 'Đã tạo sự kiện: Thứ Sáu, 09/03/2040 09:00');
});

test('an event that is still made for today is not over', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t, ['chat/dialogs/event.ts']);
  await page.clock.setFixedTime(new Date('2027-01-02T11:27'));
  const next = new Date('2027-01-07T09:00').getTime();
  await page.evaluate(at => ui.openEventModal({ title: 'Gọi khách', at, pickChat: true }), next);
  const at = page.locator('[name="at"]');
  await page.getByRole('button', { name: 'Hôm nay', exact: true }).click();
  assert.equal(await at.inputValue(), 'Thứ Bảy, 02/01/2027 12:00');
  await at.fill('7/1 9h');
  await at.press('Tab');
  await at.fill('2/1');
  await at.press('Tab');
  assert.equal(await at.inputValue(), 'Thứ Bảy, 02/01/2027 12:00');
  // Somebody may want to write down what has been, and hears that it has.
  await page.click('[data-time="09:00"]');
  await page.press('[name="name"]', 'Enter');
  await toast(page, 'Thứ Bảy, 02/01/2027 09:00. Lúc đó đã qua rồi.');
});

test('a time that nobody can read is told of, unless the dialog was cancelled', {
  skip: withoutBrowser,
}, async t => {
  const page = await openDemo(t, ['chat/dialogs/event.ts']);
  const say = async (time: string) => {
    await page.evaluate(() => ui.openEventModal({ pickChat: true }));
    await page.fill('[name="at"]', time);
  };
  await say('lúc nào đó');
  await page.getByRole('button', { name: 'Huỷ' }).click();
  await say('31/6');
  await page.keyboard.press('Enter');
  await toast(page, '31/6');
  assert.equal(await page.locator('.toast', { hasText: 'lúc nào đó' }).count(), 0);

  // Whoever looks up later reads it in the form, as long as it is so.
  const reason = page.getByRole('alert');
  await page.fill('[name="name"]', 'Họp');
  await page.keyboard.press('Enter');
  await reason.getByText('Chưa rõ “31/6”').waitFor();
  await page.fill('[name="at"]', '30/6');
  assert.equal(await reason.count(), 0);
});

test('a corrected hour keeps only a day that somebody typed', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t, ['chat/dialogs/task.ts']);
  await page.clock.setFixedTime(new Date('2027-01-02T10:00'));
  await page.evaluate(() => ui.openTaskModal({}, 'self'));
  const deadline = page.locator('[name="deadline"]');
  // The browser tells of a day that is picked only where another one was chosen.
  await page.locator('[data-pick-day]').click();
  await page.locator('[type="date"]:open').waitFor({ state: 'attached' });
  assert.equal(await page.inputValue('[type="date"]'), '');
  await page.keyboard.press('Escape');
  for (const [typed, meant] of [
    ['2h', 'Chủ Nhật, 03/01/2027 02:00'],
    ['14h', 'Thứ Bảy, 02/01/2027 14:00'],
    ['3/1', 'Chủ Nhật, 03/01/2027 14:00'],
    ['15h', 'Chủ Nhật, 03/01/2027 15:00'],
    ['1/1', 'Thứ Sáu, 01/01/2027 15:00'],
    ['16h', 'Thứ Bảy, 02/01/2027 16:00'], // nobody puts off to a day that is over
  ] as const) {
    await deadline.fill(typed);
    await page.keyboard.press('Tab');
    assert.equal(await deadline.inputValue(), meant);
  }
  // The hour that was typed stays beside a day that is picked.
  for (const [typed, meant] of [
    ['thứ Sáu tới 8:00', '08:00'],
    ['thứ Sáu tới', '08:00'],
    ['9h', '09:00'],
  ] as const) {
    await deadline.fill(typed);
    await page.locator('[type="date"]').fill('2027-01-22');
    assert.equal(await deadline.inputValue(), `Thứ Sáu, 22/01/2027 ${meant}`);
  }
});

test('whoever goes on from the time by Tab writes the place', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t, ['chat/dialogs/event.ts']);
  await page.evaluate(() => ui.openEventModal({ pickChat: true }));
  for (const [i, text] of ['Họp phòng', '7/1/2040 10:00', 'Phòng họp A'].entries()) {
    if (i) await page.keyboard.press('Tab');
    await page.keyboard.press('Control+a');
    await page.keyboard.type(text);
  }
  assert.equal(await page.inputValue('[name="place"]'), 'Phòng họp A');
  assert.match(await page.inputValue('[name="at"]'), / 07\/01\/2040 10:00$/);
});

test('the day and the hour outlast what nobody can read', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t);
  await page.clock.setFixedTime(new Date('2027-01-02T10:00'));
  await page.click('#railCalendar');
  await page.click('[data-do="create"]');
  const at = page.locator('[name="at"]');
  for (const [typed, meant] of [
    ['20/1 9h', 'Thứ Tư, 20/01/2027 09:00'],
    ['chiều 3h', 'chiều 3h'],
    ['15h', 'Thứ Tư, 20/01/2027 15:00'],
    ['30/2', '30/2'],
    ['mai', 'mai'],
    ['21/1', 'Thứ Năm, 21/01/2027 15:00'],
  ] as const) {
    await at.fill(typed);
    await page.keyboard.press('Tab');
    assert.equal(await at.inputValue(), meant);
  }
  await at.press('ArrowUp');
  await at.fill('8h');
  await page.keyboard.press('Tab');
  assert.equal(await at.inputValue(), 'Thứ Sáu, 22/01/2027 08:00');
  await at.fill('chiều');
  await page.click('[data-time="13:30"]');
  assert.equal(await at.inputValue(), 'Thứ Sáu, 22/01/2027 13:30');
});
