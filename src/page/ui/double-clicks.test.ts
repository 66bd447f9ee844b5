import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted } from '../../../test/kit/demo.ts';
import { eventually } from '../../../test/kit/eventually.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';

declare const talvero: any;
declare const calls: string[];
declare const pressedAgain: Promise<unknown>;

test('a double click does what one click does', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t, () => {
    Object.assign(globalThis, { calls: [] });
    const { send, updateTask } = talvero;
    talvero.send = (...args: unknown[]) => {
      calls.push('send');
      return send(...args);
    };
    talvero.updateTask = (...args: unknown[]) => {
      calls.push('task');
      return updateTask(...args);
    };
    const { setStar } = talvero.fm;
    talvero.fm.setStar = async (...args: unknown[]) => {
      await new Promise(answer => setTimeout(answer, 200));
      return setStar(...args);
    };
    const getUserMedia = async () => void calls.push('microphone');
    Object.defineProperty(navigator, 'mediaDevices', {
      value: Object.assign(new EventTarget(), { getUserMedia }),
    });
  });
  const called = () => page.evaluate(() => calls.splice(0));
  const dblclick = (selector: string, delay = 30) => page.dblclick(selector, { delay });
  const days = page.locator('[data-day] > .cal-head'); // below it may stand an event
  await page.click('#chatList [data-chat="4"]');

  await t.test('on "Send": nothing is recorded, and writing goes on', async () => {
    await page.fill('#msgInput', 'một');
    await dblclick('#sendBtn');
    await page.keyboard.type(' hai');
    assert.equal(await page.inputValue('#msgInput'), ' hai');
    assert.deepEqual(await called(), ['send']);
    await page.fill('#msgInput', '');
  });

  await t.test(
    'on what opens a dialog: that takes texts and keys, also after a click beside it',
    async () => {
      await dblclick('#taskBtn');
      await page.keyboard.type('Báo giá');
      assert.equal(await page.locator('.dialog input').first().inputValue(), 'Báo giá');
      await page.mouse.click(5, 400);
      await page.keyboard.press('Escape');
      await page.getByRole('button', { name: 'Discard' }).click();
      await page.locator('.dialog').waitFor({ state: 'detached' });
    },
  );

  await t.test('on what opens a menu', async () => {
    await dblclick('#chatMenuBtn');
    await page.getByRole('menu').waitFor();
    await page.keyboard.press('Escape');
  });

  await t.test('on what is no button, too', async () => {
    await dblclick('#chatInfo .avatar');
    await page.locator('#rightPanel').waitFor();
    await page.click('#panelToggle');
  });

  await t.test('on a card, however fast it is', async () => {
    const task = { taskId: 't', title: 'Báo giá', status: 'open' };
    const ts = Date.now();
    await tell('onMessageNew', {
      id: 't',
      peerId: '4',
      out: false,
      ts,
      kind: 'task',
      text: '',
      task,
    } as never);
    for (const delay of [0, 60]) await dblclick('[data-id="t"] .task-act', delay);
    assert.deepEqual(await called(), ['task', 'task']);
    await page.locator('[data-id="t"] .chip.ok').waitFor(); // first taken, then done
  });

  await t.test('on Enter, which would also end the task that it has taken', async () => {
    const task = { taskId: 'u', title: 'Báo giá', status: 'open' };
    const from = { peerId: '4', out: false, ts: Date.now() };
    await tell('onMessageNew', { ...from, id: 'u', kind: 'task', text: '', task } as never);
    const button = page.locator('[data-id="u"] .task-act').first();
    await button.focus();
    await page.keyboard.down('Enter');
    await page.locator('[data-id="u"] .chip.ink').waitFor();
    await page.keyboard.down('Enter'); // held
    await page.keyboard.up('Enter');
    assert.deepEqual(await called(), ['task']);
    await button.press('Enter');
    await page.locator('[data-id="u"] .chip.ok').waitFor();
    await called();
  });

  await t.test('on the space bar, which would end it, too', async () => {
    const task = { taskId: 'v', title: 'Báo giá', status: 'open' };
    const from = { peerId: '4', out: false, ts: Date.now() };
    await tell('onMessageNew', { ...from, id: 'v', kind: 'task', text: '', task } as never);
    await page.locator('[data-id="v"] .task-act').first().press(' ');
    await page.locator('[data-id="v"] .chip.ink').waitFor();
    await page.keyboard.press(' ');
    await page.waitForTimeout(100);
    assert.deepEqual(await called(), ['task']);
  });

  await t.test('on a star, though it shines only once it is kept', async () => {
    await page.click('#railFiles');
    await page.locator('.file-row').first().click();
    const star = page.locator('#filesHead [data-do="star"]');
    const wasOn = await star.getAttribute('aria-pressed');
    await dblclick('#filesHead [data-do="star"]');
    const hasChanged = async () => assert.notEqual(await star.getAttribute('aria-pressed'), wasOn);
    await eventually(hasChanged);
    await page.waitForTimeout(400); // the second click would take it back
    await hasChanged();
  });

  await t.test('on what closes a layer: what lay below hears nothing of it', async () => {
    await page.click('#railCalendar');
    await days.nth(10).dblclick();
    await dblclick('.dialog-actions button >> nth=0');
    await page.waitForTimeout(100);
    assert.equal(await page.locator('.dialog').count(), 0);
    await page.click('#railAvatar');
    await page.locator('.veil').dblclick({ delay: 30, position: { x: 700, y: 500 } });
    await page.waitForTimeout(100);
    assert.equal(await page.locator('.veil').count(), 0);
  });

  await t.test('on an entry of a list, which closes at the first click', async () => {
    await page.click('#railChat');
    const cancel = page.locator('.dialog-actions button').first();
    const pick = async () => {
      await page.click('#taskBtn');
      await page.focus('.dialog [name="priority"]');
      await page.keyboard.press('ArrowDown'); // as a click on the next entry
    };
    await pick();
    await cancel.click();
    await page.waitForTimeout(500);
    assert.equal(await page.locator('.dialog').count(), 1);
    await cancel.click();
    await page.locator('.dialog').waitFor({ state: 'detached' });
    // Whoever is quick has gone on to the button.
    await pick();
    await page.mouse.move(9, 9);
    await cancel.click();
    await page.locator('.dialog').waitFor({ state: 'detached' });
    await page.click('#railCalendar');
  });

  await t.test('on the sign of a calendar, which closes at any click beside it', async () => {
    await page.click('#calBar [data-do="create"]');
    await dblclick('[data-pick-day]');
    await page.waitForTimeout(400);
    assert.ok(await page.locator('[type="date"]').evaluate(picker => picker.matches(':open')));
    await page.keyboard.press('Escape');
    await page.locator('.dialog-actions button').first().click();
  });

  await t.test('on Enter, which would open the dialog anew that it has ended', async () => {
    await page.click('#calBar [data-do="create"]');
    await page.keyboard.type('Giao ban');
    await page.evaluate(() => {
      const pressedAgain = new Promise(answer => {
        new MutationObserver((_, closing) => {
          if (document.querySelector('.dialog')) return;
          closing.disconnect();
          const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true });
          const button = document.activeElement!;
          answer([button.getAttribute('data-do'), button.dispatchEvent(enter)]);
        }).observe(document.getElementById('overlays')!, { childList: true, subtree: true });
      });
      Object.assign(globalThis, { pressedAgain });
    });
    await page.keyboard.press('Enter');
    assert.deepEqual(await page.evaluate(() => pressedAgain), ['create', false]);
  });

  await t.test('on Enter, which would send the half sentence of a chat that it has opened', async () => {
    await page.click('#railChat');
    const [chat, other] = [0, 1].map(i => page.locator('#chatList [data-chat]').nth(i));
    await other!.click();
    await page.fill('#msgInput', 'khoá này hỏng hẳn, phải');
    const name = await other!.locator('.chat-name').textContent();
    await chat!.click();
    await page.fill('#searchInput', name!.trim());
    await page.keyboard.press('Enter');
    await page.keyboard.press('Enter');
    await page.waitForTimeout(100);
    assert.equal(await page.inputValue('#msgInput'), 'khoá này hỏng hẳn, phải');
    await chat!.click();
    await page.fill('#searchInput', name!.trim());
    for (let i = 0; i < 4; i++) await page.keyboard.down('Enter'); // held
    await page.keyboard.up('Enter');
    await page.waitForTimeout(100);
    assert.equal(await page.inputValue('#msgInput'), 'khoá này hỏng hẳn, phải');
    // What was pasted in between is meant; before it goes to everybody they are asked.
    await chat!.click();
    await page.fill('#searchInput', name!.trim());
    await page.keyboard.press('Enter');
    await page.fill('#msgInput', 'Mai nghỉ');
    await page.keyboard.press('Enter');
    await page.locator('.dialog', { hasText: 'Send announcement' }).getByText('Cancel').click();
    await page.click('#railCalendar');
  });

  await t.test('on Enter, which would add the half note of a day that it has led back to', async () => {
    const note = page.locator('#calPlanForm [name="title"]');
    await note.fill('Gọi khách, nếu');
    await tell('onOpenChat', '7');
    await page.locator('#msgInput:focus').waitFor();
    await page.focus('#railCalendar');
    await page.keyboard.down('Enter');
    await page.locator('#calPlanForm [name="title"]:focus').waitFor();
    await page.keyboard.down('Enter'); // held
    await page.keyboard.up('Enter');
    await page.waitForTimeout(100);
    assert.equal(await note.inputValue(), 'Gọi khách, nếu');
  });

  await t.test('but each press is a step where there are steps', async () => {
    const title = page.locator('#calBar h1');
    const before = await title.textContent();
    await dblclick('[data-do="next"]');
    for (let months = 2; months > 0; months--) await page.click('[data-do="previous"]');
    await page.waitForTimeout(100);
    assert.equal(await title.textContent(), before);
  });

  await t.test('and a day takes an event, though the first click brings the side panel there', async () => {
    await page.setViewportSize({ width: 1000, height: 740 });
    for (let weekday = 0; weekday < 7; weekday++) {
      await days.nth(14 + weekday).dblclick({ delay: 30 });
      await page.locator('.dialog').waitFor();
      await page.keyboard.press('Escape');
      await page.click('[data-do="details"]');
    }
  });
});
