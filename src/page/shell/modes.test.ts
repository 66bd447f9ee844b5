import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openDemo, openScripted } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';

declare const ui: typeof import('./modes.ts');
declare const told: string[];

test('the window changes what it shows', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t, ['shell/modes.ts']);
  const mode = () => page.getAttribute('#app', 'data-mode');

  await t.test('unsaved work asks before it is left', async () => {
    const left = await page.evaluate(async () => {
      let mayLeave = false;
      ui.addScreen('files', { mayLeave: async () => mayLeave });
      ui.setRailNow('files');
      const answers = [await ui.setRail('files'), await ui.setRail('calendar')];
      mayLeave = true;
      return [...answers, await ui.setRail('chat')];
    });
    assert.deepEqual(left, [true, false, true]);
    assert.equal(await mode(), 'chat');
  });

  await t.test('chats and notes keep their own search text', async () => {
    const search = page.locator('#searchInput');
    await page.click('#railChat');
    await search.fill('kế toán');
    await page.click('#railSaved');
    assert.equal(await search.inputValue(), '');
    await search.fill('wifi');
    for (const [button, wanted] of [
      ['#railChat', 'kế toán'],
      ['#railSaved', 'wifi'],
    ] as const) {
      await page.click(button);
      assert.equal(await search.inputValue(), wanted);
    }
  });

  await t.test('Ctrl+F goes to the search field that is in view', async () => {
    for (const [button, field] of [
      ['#railTasks', '#taskHubSearch'],
      ['#railCalendar', '#calSearch'],
      ['#railFiles', '#filesSearch'],
    ] as const) {
      await page.click(button);
      await page.keyboard.press('Control+f');
      await page.locator(`${field}:focus`).waitFor();
    }
  });

  await t.test('whoever opens another screen by the keyboard goes on there', async () => {
    await page.click('#railToday');
    await page.getByRole('button', { name: 'Mở lịch' }).press('Enter');
    await page.locator('[data-day][aria-selected="true"]:focus').waitFor();
    const day = await page.locator('[data-day]:focus').getAttribute('data-day');
    await page.keyboard.press('ArrowDown');
    await page.locator(`[data-day]:focus:not([data-day="${day}"])`).waitFor();
  });

  await t.test('chats with colleagues are not seen beside those with the assistant', async () => {
    await page.click('#railChat');
    await page.fill('#searchInput', '');
    await page.locator('#chatList [data-chat]').first().click();
    await page.click('#railAssistant');
    await page.getByText('chỉ dùng được trong ứng dụng').waitFor();
    assert.equal(await page.isVisible('#chatView'), false);
    assert.equal(await page.locator('#chatList [data-chat]').count(), 0);
    await page.click('#railChat');
    await page.locator('#chatView').waitFor();
  });
});

test('whoever left a text by the mouse, or for a notice, writes on there', {
  skip: withoutBrowser,
}, async t => {
  const { page, tell } = await openScripted(t);
  await page.click('#railTasks');
  await page.locator('.task-row').first().click();
  await page.fill('#taskText', '');
  for (const leave of [
    () => page.click('#railToday'),
    () => page.click('#taskOpenChat'),
    () => tell('onOpenChat', '7'),
  ]) {
    await page.keyboard.type(' Gọi');
    await leave();
    await page.locator('#taskText').waitFor({ state: 'hidden' });
    await page.click('#railTasks');
    await page.locator('#taskText:focus').waitFor();
  }
  assert.equal(await page.inputValue('#taskText'), 'Gọi Gọi Gọi');
  // Whoever did something else meanwhile has left it for that. Among the tasks, letters are keys.
  for (const other of ['.task-row >> nth=0', '[data-filter="assigned"]']) {
    await page.click('#taskHubSearch');
    await page.click(other);
    await page.click('#railToday');
    await page.click('#railTasks');
    await page.locator('#railTasks:focus').waitFor();
    await page.waitForTimeout(100);
    await page.locator('#railTasks:focus').waitFor();
  }
  // Whoever has searched writes the answer, and not on in the search.
  await page.click('#railChat');
  for (const search of ['#searchInput', '#chatSearchBtn']) {
    await page.click(search);
    await page.click('#railTasks');
    await page.click('#railChat');
    await page.locator('#msgInput:focus').waitFor();
  }
  await page.click('#railTasks');
  // What else leads there isn't about the text that was left.
  await page.click('#taskText');
  await page.click('#railToday');
  await page.locator('#todayView [data-shows="tasks"]').first().click();
  await page.locator('#railTasks:focus').waitFor();
  await page.waitForTimeout(100);
  await page.locator('#railTasks:focus').waitFor();
});

test('the end of the page asks about a form that is being filled in', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t, () => {
    const told: string[] = [];
    Object.assign(globalThis, { told });
    Object.assign((globalThis as any).talvero, {
      setUnsaved: async (isUnsaved: boolean) => told.push(isUnsaved ? 'unsaved' : 'nothing unsaved'),
      quit: async () => told.push('quit'),
    });
  });
  const toldNow = () => page.evaluate(() => told.splice(0));
  const dialogs = page.locator('.dialog');
  const begin = async () => {
    await page.click('#railCalendar');
    await page.click('.bar [data-do="create"]');
    await page.fill('[name="name"]', 'Sửa thang máy');
    assert.deepEqual(await toldNow(), ['unsaved']);
  };
  await begin();
  await page.getByRole('button', { name: 'Cancel' }).click();
  await dialogs.waitFor({ state: 'detached' });
  assert.deepEqual(await toldNow(), ['nothing unsaved']);

  await begin();
  const [question] = await Promise.all([
    page.waitForEvent('dialog'),
    page.evaluate(() => void setTimeout(() => location.reload())),
  ]);
  assert.equal(question.type(), 'beforeunload');
  await question.dismiss();
  await tell('onQuitting');
  await page.getByRole('button', { name: 'Keep editing' }).click();
  assert.equal(await page.inputValue('[name="name"]'), 'Sửa thang máy');
  assert.deepEqual(await toldNow(), []);
  await tell('onQuitting');
  await page.getByRole('button', { name: 'Discard', exact: true }).click();
  await page.waitForFunction(() => told.includes('quit'));
  assert.deepEqual(await toldNow(), ['nothing unsaved', 'quit']);
});
