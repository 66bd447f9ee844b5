import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted } from '../../test/kit/demo.ts';
import { eventually } from '../../test/kit/eventually.ts';
import { withoutBrowser } from '../../test/kit/page.ts';
import type { StoredMessage } from '../shared/messages/kinds.ts';
import type { GroupInfo } from '../shared/people.ts';

declare const talvero: any;
declare const answerSummary: () => void;

const group = (groupId: string, name: string): GroupInfo => ({
  groupId,
  name,
  createdBy: '2',
  createdTs: 0,
  members: [],
});
const message = (peerId: string, id: string, more: object = {}) =>
  ({ id, peerId, out: false, ts: 1, kind: 'text', text: id, state: 'read', ...more }) as StoredMessage;

test('what happens while the page reads its lists is not lost', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t, () => {
    talvero.getSummary = () =>
      new Promise(resolve => Object.assign(globalThis, { answerSummary: () => resolve([]) }));
  });
  await page.waitForFunction(() => 'answerSummary' in globalThis);
  await tell('onGroupUpdated', group('new', 'Founded just now'));
  await tell('onMessageNew', message('new', 'first'));
  await tell('onUnread', { peerId: 'new', unread: 1 });
  await page.evaluate(() => answerSummary());
  const row = page.locator('#chatList >> text=Founded just now');
  await row.waitFor();
  assert.equal(await page.textContent('#railChat .badge'), '1');
});

test('a new user says what to be called, instead of staying the account', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, () => {
    const { getMe, setName } = talvero;
    talvero.getMe = async () => ({ ...(await getMe()), name: 'nvan02', unnamed: !sessionStorage.named });
    talvero.setName = (name: string) => {
      sessionStorage.named = name;
      return setName(name);
    };
  });
  const question = page.getByRole('dialog', { name: "What's your name?" });
  await question.getByRole('button', { name: 'Cancel' }).click();
  await question.waitFor({ state: 'detached' });
  await page.reload(); // as at the next start
  await question.waitFor();
  const field = question.getByRole('textbox');
  await field.fill(' ');
  await page.keyboard.press('Enter');
  await eventually(async () => assert.equal(await field.inputValue(), 'nvan02'));
  await page.keyboard.type('Nguyễn Văn An');
  await page.keyboard.press('Enter');
  await question.waitFor({ state: 'detached' });
  await page.click('#railAvatar');
  await page.locator('#drawer').getByText('Nguyễn Văn An').waitFor();
});

test('the page follows the back end', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t);

  await t.test('the window starts with today, and a clicked briefing shows it again', async () => {
    const today = page.locator('#todayView');
    await today.getByRole('button', { name: 'Mọi người nhớ dán tên' }).click();
    await page.locator('#chatView >> text=Dời văn phòng').first().waitFor();
    await tell('onOpenToday');
    await today.getByRole('button', { name: 'Open calendar' }).click();
    await today.waitFor({ state: 'hidden' });
  });

  await t.test('the figures of today open what they count, whatever was chosen there before', async () => {
    await page.click('#railTasks');
    await page.click('[data-filter="done"]');
    await page.fill('#taskHubSearch', 'nothing');
    await page.click('#railCalendar');
    await page.click('[data-do="previous"]');
    await page.fill('#calSearch', 'nothing');
    for (const [screen, items] of [
      ['tasks', '.task-row:not(.done)'],
      ['calendar', '.cal-event'],
    ]) {
      await tell('onOpenToday');
      const figure = page.locator(`.today-figures [data-shows="${screen}"]`);
      const count = Number(await figure.locator('b').textContent());
      assert.ok(count > 0);
      await figure.click();
      await page.locator(items!).first().waitFor();
      assert.equal(await page.locator(items!).count(), count, screen);
    }
    // What is late catches the eye first.
    await tell('onOpenToday');
    await page.click('.today-stamp');
    await page.locator('.task-row .overdue').first().waitFor();
    await page.click('#railCalendar');
  });

  await t.test('a search in the calendar finds in every month, and ends with its screen', async () => {
    const events = page.locator('#calBody [data-at]');
    const title = (await events.first().locator('visible=true').getAttribute('title'))!.split(' · ')[1]!;
    const month = page.locator('[data-mode="month"][aria-pressed="true"]');
    const found = page.locator('.cal-row').filter({ hasText: title }).first();
    await page.fill('#calSearch', title);
    await found.waitFor();
    await page.fill('#calSearch', '');
    await month.waitFor();
    for (const _ of Array(3)) await page.click('[data-do="next"]');
    await page.fill('#calSearch', title);
    await found.waitFor();
    await page.click('#railToday');
    await page.click('#railCalendar');
    await eventually(async () => assert.equal(await page.inputValue('#calSearch'), ''));
    await page.click('[data-do="today"]');
    await events.first().waitFor();
    await month.waitFor();
  });

  await t.test('in a small window no panel lies over the days until it is wanted there', async () => {
    const panel = page.locator('#calSide');
    await page.setViewportSize({ width: 1000, height: 700 });
    await panel.waitFor({ state: 'hidden' });
    await page.click('#calBody [data-day]');
    await panel.waitFor();
    await page.click('#railToday');
    await page.click('#railCalendar');
    await panel.waitFor({ state: 'hidden' });
    await page.setViewportSize({ width: 1280, height: 800 });
    await panel.waitFor();
  });

  await t.test('a clicked notice shows its chat, and only a known one', async () => {
    await page.click('#railCalendar');
    await tell('onOpenChat', 'nobody');
    assert.equal(await page.getAttribute('#railCalendar', 'aria-current'), 'true');
    await tell('onOpenChat', '3');
    await page.locator('#chatView >> text=Dời văn phòng').first().waitFor();
    assert.equal(await page.getAttribute('#railChat', 'aria-current'), 'true');
    await tell('onOpenChat', 'note:demo-note');
    await page.locator('#chatView >> text=Ghi chú riêng').first().waitFor();
  });

  await t.test('the menu of a message goes with its chat', async () => {
    const menu = page.getByRole('menu');
    for (const openElse of [() => tell('onOpenChat', '4'), () => tell('onOpenDay', Date.now())]) {
      await tell('onOpenChat', '3');
      await page.locator('#chatView >> text=Dời văn phòng').first().waitFor();
      await page.locator('#messages .msg-row.out[data-id]').last().click({ button: 'right' });
      await menu.waitFor();
      await openElse();
      await menu.waitFor({ state: 'detached' });
    }
  });

  await t.test('a message changes where it is shown', async () => {
    await tell('onOpenChat', '4');
    await tell('onMessageNew', message('4', 'x', { text: 'before' }));
    const timeline = page.locator('#messages');
    await timeline.getByText('before').waitFor();
    await tell('onMessageEdited', { id: 'x', peerId: '4', text: 'after', editedTs: 2 });
    await timeline.getByText('after').waitFor();
    await page.locator('#chatList').getByText('after').waitFor();
    const pin = (...pins: object[]) =>
      page.evaluate(pins => Object.assign(talvero, { getPins: async () => pins }), pins);
    await pin(message('4', 'x', { text: 'corrected' }));
    await tell('onMessageEdited', { id: 'x', peerId: '4', text: 'corrected', editedTs: 3 });
    await page.locator('#pinBar').getByText('corrected').waitFor();
    await pin();
    await tell('onMessageDeleted', { id: 'x', peerId: '4' });
    await page.locator('#pinBar').waitFor({ state: 'hidden' });
    await timeline.getByText('corrected').waitFor({ state: 'detached' });
  });

  await t.test('the window says that nothing can be saved, until it can again', async () => {
    const banner = page.locator('#storageBanner');
    await tell('onStorageNews', { fault: 'full', setAside: [] });
    await banner.getByText('The disk is full').waitFor();
    assert.equal(await banner.getByRole('button').count(), 0);
    await tell('onStorageNews', { fault: null, setAside: [] });
    await banner.waitFor({ state: 'hidden' });
  });

  await t.test('the update banner says what can be done now', async () => {
    const seen = async () =>
      (await page.locator('#updateBanner:visible').allInnerTexts()).join().split('\n').filter(Boolean);
    const update = { available: true, version: '2.0', url: 'http://talvero.lan', current: '1.0' } as const;
    await tell('onUpdateProgress', { status: 'idle' });
    assert.deepEqual(await seen(), [], 'nothing to say without an update');
    await tell('onUpdateAvailable', { ...update, mandatory: false });
    assert.deepEqual(await seen(), ['Talvero 2.0 is available', 'Update', 'Skip this version']);
    await page.click('#updateClose');
    assert.deepEqual(await seen(), []);
    for (const [state, wanted] of [
      [{ status: 'downloading', percent: 42 }, ['Downloading the update… 42%', 'Update']],
      [
        { status: 'ready', version: '2.0.1' },
        ['Talvero 2.0.1 is ready, restart to install it', 'Restart', 'Skip this version'],
      ],
    ] as const) {
      await tell('onUpdateProgress', state);
      assert.deepEqual(await seen(), wanted);
    }
    await tell('onUpdateAvailable', { ...update, mandatory: true });
    await tell('onUpdateProgress', { status: 'idle' });
    assert.deepEqual(await seen(), ['Update to Talvero 2.0 to keep talking to everyone', 'Update']);
    assert.equal(await page.isVisible('#updateClose'), false);
  });
});
