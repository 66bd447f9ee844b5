import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted } from '../../../../test/kit/demo.ts';
import { eventually } from '../../../../test/kit/eventually.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';
import { timeText } from '../../../shared/clock.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';

declare const talvero: any;

const FETCHED = 5 * 1024 * 1024;
const message = (peerId: string, id: string, more: object = {}) =>
  ({
    id,
    peerId,
    out: false,
    ts: Date.now(),
    kind: 'text',
    text: id,
    state: 'delivered',
    ...more,
  }) as StoredMessage;
const picture = (id: string, more: object = {}, albumId?: string) =>
  message('4', id, {
    text: '',
    albumId,
    kind: 'image',
    file: {
      fileId: id,
      name: `${id}.png`,
      size: FETCHED,
      mime: 'image/png',
      fstate: 'offered',
      received: 0,
      ...more,
    },
  });

test('people, messages and downloads stay current', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t, () => {
    const calls: string[] = [];
    Object.assign(globalThis, { calls });
    for (const name of ['markRead', 'markAnnounceRead', 'acceptFile'])
      talvero[name] = async (id = '') => void calls.push(`${name} ${id}`.trim());
    const { setInterval } = globalThis;
    globalThis.setInterval = ((run: () => void, ms: number) => {
      if (ms === 60_000) Object.assign(globalThis, { passMinute: run });
      return setInterval(run, ms);
    }) as typeof setInterval;
  });
  const calls = () => page.evaluate(() => (globalThis as any).calls.splice(0));
  /** Nothing else, but perhaps only with the next frame. */
  const isCalled = async (wanted: string) => {
    await page.waitForFunction(wanted => (globalThis as any).calls.includes(wanted), wanted);
    assert.deepEqual(await calls(), [wanted]);
  };
  const row = (chatId: string) => page.locator(`#chatList [data-chat="${chatId}"]`);
  const timeline = page.locator('#messages');
  await row('4').click();
  await timeline.locator('.msg-row').first().waitFor();
  await calls();

  const arrive = async (peerId: string, id: string, unread: number, more: object = {}) => {
    await tell('onMessageNew', message(peerId, id));
    await tell('onUnread', { peerId, unread, ...more });
  };
  await t.test('a closed chat tells what waits in it', async () => {
    await arrive('7', 'one', 1);
    await arrive('7', 'two', 2, { mention: true });
    await row('7').getByText('@ 2', { exact: true }).waitFor();
    const question = message('7', 'two');
    await tell('onUnread', { peerId: '7', unread: 2, newest: question, seenTs: 1 });
    await tell(
      'onMessageNew',
      message('7', 'vote', { kind: 'poll-vote', pollVote: { pollId: 'x', choice: [] } }),
    );
    await row('7').locator('.chat-preview', { hasText: 'two' }).waitFor();
    const before = await row('announce').textContent();
    const announceRead = { refId: 'x' };
    await tell(
      'onMessageNew',
      message('announce', 'seen', { kind: 'announce-read', from: '2', announceRead }),
    );
    assert.equal(await row('announce').textContent(), before);
    assert.deepEqual(await calls(), []);
  });

  await t.test('rows change places only when nobody is about to press one', async () => {
    const order = () =>
      page.locator('#chatList [data-chat]').evaluateAll(rows => rows.map(one => (one as any).dataset.chat));
    const [aimed, last] = ['5', '6'];
    await row(aimed).hover();
    await page.mouse.down();
    const before = await order();
    await tell('onMessageNew', message(last, 'now'));
    await row(last).getByText('now').waitFor();
    assert.deepEqual(await order(), before);
    await page.mouse.up();
    await row(aimed).and(page.locator('[aria-current="true"]')).waitFor();
    await eventually(async () => assert.ok((await order()).indexOf(last) < (await order()).indexOf(aimed)));
    // A menu that a row has left still says whose it is.
    await row(aimed).click({ button: 'right' });
    await page
      .locator('.menu', { hasText: (await row(aimed).locator('.chat-name').innerText()).trim() })
      .waitFor();
    await page.keyboard.press('Escape');

    // Who reads one unread chat after the other finds the next one where it was.
    for (const id of ['6', '7']) await tell('onUnread', { peerId: id, unread: 1 });
    await page.click('[data-filter="unread"]');
    const [read, next] = (await order()).slice(0, 2) as [string, string];
    await row(next).hover();
    await page.mouse.down();
    await tell('onUnread', { peerId: read, unread: 0 });
    await row(read).locator('.badge').waitFor({ state: 'detached' });
    assert.deepEqual((await order()).slice(0, 2), [read, next]);
    await page.mouse.up();
    await row(next).and(page.locator('[aria-current="true"]')).waitFor();
    await row(read).waitFor({ state: 'detached' });
    await page.click('[data-filter="all"]');

    // So does what waits on the page of the day.
    for (const id of ['6', '7']) await tell('onUnread', { peerId: id, unread: 1 });
    await page.click('#railToday');
    const waiting = page.locator('#todayView [data-chat]:not([data-message])');
    await waiting.nth(1).hover();
    await page.mouse.down();
    const [first, second] = await waiting.evaluateAll(all => all.map(one => (one as any).dataset.chat));
    await tell('onMessageNew', message(second, 'later'));
    await row(second).getByText('later').waitFor();
    await page.mouse.up();
    assert.notEqual(first, second);
    await row(second).and(page.locator('[aria-current="true"]')).waitFor();
    await row('4').click();
    await calls();
  });

  await t.test('what the open chat shows is read at once', async () => {
    await arrive('4', 'seen', 1);
    assert.deepEqual(await calls(), ['markRead 4']);
    assert.equal(await row('4').locator('.badge').count(), 0);
  });

  await t.test('the open chat counts too while another screen is before it', async () => {
    await page.click('#railSaved');
    await arrive('4', 'behind', 1);
    await page.locator('#railChat .badge').waitFor();
    assert.deepEqual(await calls(), []);
    await page.click('#railChat');
    await row('4').locator('.badge').waitFor({ state: 'detached' });
    await isCalled('markRead 4');

    await page.click('#railSaved');
    await arrive('4', 'still behind', 1);
    await tell('onOpenChat', '7');
    await row('4').getByText('1', { exact: true }).waitFor();
    await isCalled('markRead 7');
    await row('4').click();
  });

  await t.test('nothing is read in a window that is minimised, closed or behind another one', async () => {
    const setHidden = (hidden: boolean) =>
      page.evaluate(hidden => {
        Object.defineProperty(document, 'hidden', { value: hidden, configurable: true });
        document.dispatchEvent(new Event('visibilitychange'));
      }, hidden);
    const setShown = (shown: boolean) => tell('onWindowShown', shown);
    const setFocused = (focused: boolean) =>
      page.evaluate(focused => {
        document.hasFocus = () => focused;
        dispatchEvent(new Event(focused ? 'focus' : 'blur'));
      }, focused);
    await calls();
    for (const [leave, comeBack] of [
      [() => setHidden(true), () => setHidden(false)],
      [() => setShown(false), () => setShown(true)],
      [() => setFocused(false), () => setFocused(true)],
    ] as const) {
      await leave();
      await arrive('4', 'unseen', 1);
      await row('4').locator('.badge').waitFor();
      assert.deepEqual(await calls(), []);
      await comeBack();
      await row('4').locator('.badge').waitFor({ state: 'detached' });
      await isCalled('markRead 4');
    }
  });

  await t.test('nothing is read in a window that a call has brought up, until somebody uses it', async () => {
    await page.mouse.move(5, 5);
    for (const use of [() => page.mouse.move(9, 9), () => page.keyboard.press('Shift')]) {
      await tell('onWindowUnused', true);
      await page.evaluate(() => dispatchEvent(new Event('focus')));
      // Windows and Linux tell a window that appears below the pointer of a move.
      await page.evaluate(() => dispatchEvent(new PointerEvent('pointermove', { screenX: 5, screenY: 5 })));
      await arrive('4', 'rung', 1);
      await row('4').locator('.badge').waitFor();
      assert.deepEqual(await calls(), []);
      await use();
      await row('4').locator('.badge').waitFor({ state: 'detached' });
      await isCalled('markRead 4');
    }
  });

  await t.test('what was changed is read once it is seen', async () => {
    const changed = { peerId: '4', unread: 0, changed: true as const };
    await tell('onUnread', changed);
    await isCalled('markRead 4');
    await page.click('#taskBtn');
    await tell('onUnread', changed);
    assert.deepEqual(await calls(), []);
    await page.keyboard.press('Escape');
    await isCalled('markRead 4');
  });

  await t.test('nothing is read below a dialog, a document or a photo', async () => {
    await page.click('#taskBtn');
    await arrive('4', 'below', 1);
    assert.deepEqual(await calls(), []);
    await page.keyboard.press('Escape');
    await row('4').locator('.badge').waitFor({ state: 'detached' });
    await isCalled('markRead 4');
  });

  await t.test('a task goes back to what it was when its change is taken back', async () => {
    await page.evaluate(() => {
      const task = { taskId: 't', title: 'Báo giá', assignee: 'demo-device', status: 'open' };
      talvero.getTasks = async () => {
        Object.assign(globalThis, { asked: true });
        return [task];
      };
    });
    const task = { taskId: 't', title: 'Báo giá', status: 'open' };
    const taskUpdate = { taskId: 't', status: 'done' };
    await tell('onMessageNew', message('4', 'task', { kind: 'task', text: '', task }));
    await tell('onMessageNew', message('4', 'done', { kind: 'task-update', text: '', taskUpdate }));
    const card = timeline.locator('[data-id="task"]');
    await card.getByText('done', { exact: true }).waitFor();
    await tell('onMessageDeleted', { id: 'done', peerId: '4' });
    await card.getByRole('button', { name: 'Take task' }).waitFor();

    await tell('onMessageNew', message('4', 'again', { kind: 'task-update', text: '', taskUpdate }));
    await timeline.locator('[data-id="again"]').click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Delete for me' }).click();
    await card.getByRole('button', { name: 'Take task' }).waitFor();

    // The count on the rail is asked for anew after the chat was cleared, but not for a text that isn't loaded.
    await page.evaluate(() => Object.assign(globalThis, { asked: false }));
    await tell('onMessageEdited', { id: 'old', peerId: '5', text: 'Sửa', editedTs: 2 });
    assert.equal(await page.evaluate(() => (globalThis as any).asked), false);
    await page.click('#panelToggle');
    await page.click('#rpClearLocal');
    await page.getByRole('button', { name: 'Clear history', exact: true }).click();
    await page.waitForFunction(() => (globalThis as any).asked);
    await page.click('#panelToggle');
  });

  await t.test('a voice message plays on beside a reaction, and not when it is taken back', async () => {
    await page.evaluate(() => {
      class Player extends EventTarget {
        paused = true;
        currentTime = 0;
        async play() {
          this.paused = false;
          Object.assign(globalThis, { player: this });
        }
        pause() {
          this.paused = true;
        }
      }
      Object.assign(globalThis, { Audio: Player });
    });
    const isPaused = () => page.evaluate(() => (globalThis as any).player.paused);
    const file = {
      fileId: 'v',
      name: 'v.webm',
      size: 9,
      mime: '',
      fstate: 'done',
      received: 9,
      duration: 60,
    };
    await tell('onMessageNew', message('4', 'voice', { kind: 'voice', text: '', file }));
    // Only for this moment: there are no files behind it.
    await page.evaluate(() => {
      document.documentElement.dataset.media = '/media/';
      document.querySelector<HTMLElement>('[data-voice-msg="voice"]')!.click();
      delete document.documentElement.dataset.media;
    });
    assert.equal(await isPaused(), false);
    await page.evaluate(() => {
      const { player } = globalThis as any;
      player.currentTime = 30;
      player.dispatchEvent(new Event('timeupdate'));
    });
    const card = timeline.locator('[data-id="voice"]');
    const half = card.locator('.voice-track > [style="width: 50%"]');
    await half.waitFor();
    const reaction = { refId: 'voice', emoji: '👍', on: true };
    await tell('onMessageNew', message('4', 'thanks', { kind: 'reaction', text: '', reaction }));
    await card.getByText('👍 1').waitFor();
    assert.equal(await half.count(), 1);
    await tell('onMessageDeleted', { id: 'voice', peerId: '4' });
    assert.equal(await isPaused(), true);
  });

  await t.test('the list forgets what was taken back, and who had answered it', async () => {
    const reacted = (chatId: string, on: boolean) =>
      message(chatId, `${chatId} ${on}`, { kind: 'reaction', reaction: { refId: 'x', emoji: '👍', on } });
    // One of the two chats hasn't been opened yet.
    for (const chatId of ['3', '4']) {
      const line = (hasText: string) => row(chatId).locator('.chat-preview', { hasText }).waitFor();
      const eventRsvp = { eventId: 'e', status: 'going' };
      const answer = message(chatId, `${chatId} comes`, { kind: 'event-rsvp', eventRsvp });
      for (const [said, shown, takeBack] of [
        [reacted(chatId, true), 'Reacted', () => tell('onMessageNew', reacted(chatId, false))],
        [answer, 'Going', () => tell('onMessageDeleted', { id: 'event', peerId: chatId })],
      ] as const) {
        await tell('onMessageNew', said);
        await line(shown);
        await page.evaluate(
          last => {
            const { getLast } = talvero;
            talvero.getLast = async () => {
              talvero.getLast = getLast;
              return last;
            };
          },
          message(chatId, 'Gửi anh bảng giá'),
        );
        await takeBack();
        await line('Gửi anh bảng giá');
      }
    }
  });

  await t.test('who writes after a line that was taken back is still named', async () => {
    await row('3').click();
    const [an, binh] = ['An', 'Bình'].map(senderName => ({ from: senderName, senderName }));
    await tell('onMessageNew', message('3', 'first', an));
    await tell(
      'onMessageNew',
      message('3', 'line', { ...an, kind: 'pin', pin: { refId: 'first', on: true } }),
    );
    await tell('onMessageNew', message('3', 'second', binh));
    await tell('onMessageDeleted', { id: 'line', peerId: '3' });
    await timeline.locator('[data-id="line"] .recalled').waitFor();
    assert.ok(await timeline.locator('[data-id="second"] .msg-sender').isVisible());
    await row('4').click();
  });

  await t.test('who is removed from a group can no longer answer its cards', async () => {
    await row('3').click();
    const task = { taskId: 'g', title: 'Gọi xe', status: 'open' };
    await tell('onMessageNew', message('3', 'group task', { kind: 'task', text: '', task }));
    const button = timeline.locator('[data-id="group task"]').getByRole('button', { name: 'Take task' });
    assert.ok(await button.isEnabled());
    await tell('onGroupKicked', { groupId: '3', groupName: 'Dời văn phòng lên tầng 7' });
    await button.and(page.locator(':disabled')).waitFor();
    await row('4').click();
  });

  await t.test('the first message of somebody unknown makes a person, that of a group a group', async () => {
    await tell('onMessageNew', message('new-peer', 'Chào'));
    await tell('onMessageNew', message('new-group', 'Chào', { from: '2', senderName: 'Thảo' }));
    await row('new-peer').getByText('Device on the network').waitFor();
    await row('new-group').getByText('Group', { exact: true }).waitFor();
    const peer = {
      deviceId: 'new-peer',
      name: 'Minh',
      online: true,
      ip: '10.0.0.9',
      chatPort: 1,
      lastSeen: 1,
    };
    await tell('onPeerUpdated', { ...peer, avatar: 'data:image/gif;base64,R0lGODlhAQABAAAAACw=' });
    await tell('onPeerUpdated', { ...peer, name: 'Minh Anh' });
    await row('new-peer').getByText('Minh Anh').waitFor();
    assert.equal(await row('new-peer').locator('.avatar.online img').count(), 1);
  });

  await t.test('a group shows a colleague by the new name at once', async () => {
    await row('3').click();
    await tell('onMessageNew', message('3', 'old name', { from: 'new-peer', senderName: 'Minh' }));
    const sender = timeline.locator('[data-id="old name"] .msg-sender');
    await sender.getByText('Minh Anh').waitFor();
    await tell('onPeerUpdated', {
      deviceId: 'new-peer',
      name: 'Mai',
      online: true,
      ip: '10.0.0.9',
      chatPort: 1,
      lastSeen: 1,
    });
    await sender.getByText('Mai').waitFor();
    await row('4').click();
  });

  await t.test('a file says that it comes only from a computer that is on', async () => {
    const file = { fileId: 'f', name: 'a.docx', size: 9, mime: '', fstate: 'offered', received: 0 };
    await tell('onMessageNew', message('4', 'report', { kind: 'file', text: '', file }));
    const peer = { deviceId: '4', name: 'Đạt', ip: '10.0.0.4', chatPort: 1, lastSeen: 1 };
    for (const [online, text] of [
      [true, 'click to download'],
      [false, 'sender is offline'],
      [true, 'click to download'],
    ] as const) {
      await tell('onPeerUpdated', { ...peer, online });
      await timeline.locator('[data-id="report"] .file-sub', { hasText: text }).waitFor();
    }
  });

  await t.test('a file of a group names who has yet to fetch it', async () => {
    await row('3').click();
    const file = { fileId: 'f', name: 'a.docx', size: 9999, mime: '', fstate: 'done', received: 9999 };
    const fetched = { ...file, remoteDone: true, fetchedBy: ['2', '5', '7'] };
    await tell('onMessageNew', message('3', 'plan', { kind: 'file', text: '', out: true, file: fetched }));
    const told = timeline.locator('[data-id="plan"] .file-sub', { hasText: 'not yet downloaded by' });
    assert.deepEqual(
      await told.evaluate(one => [one.scrollWidth - one.clientWidth, one.scrollHeight - one.clientHeight]),
      [0, 0],
      'the name is not cut off',
    );
    const isPointed = told.evaluate(one => {
      const { x, y } = one.getBoundingClientRect();
      return document.elementFromPoint(x + 5, y + 5) === one;
    });
    assert.ok(await isPointed, 'its hint tells all names, where there are more');
    await row('4').click();
    await calls();
  });

  await t.test('what comes late stands at its place by time, and what is seen stays in place', async () => {
    const times = [10, 20, 30].map(minutes => Date.now() + minutes * 60_000);
    for (const [i, ts] of times.entries()) await tell('onMessageNew', message('4', `in time ${i}`, { ts }));
    const lateTs = times[1]! - 1;
    await tell('onMessageNew', message('4', 'late', { ts: 1, lateTs }));
    await tell('onMessageNew', message('4', 'late, too', { ts: 1, lateTs }));
    await eventually(async () => {
      const shown = await timeline
        .locator('.msg-row')
        .evaluateAll(rows => rows.slice(-5).map(one => (one as HTMLElement).dataset.id));
      assert.deepEqual(shown, ['in time 0', 'late', 'late, too', 'in time 1', 'in time 2']);
    });
    // The author's clock says 1970.
    await timeline
      .locator('[data-id="late"] time')
      .getByText(timeText(new Date(lateTs)))
      .waitFor();
    assert.equal(await timeline.locator('.day', { hasText: '1970' }).count(), 0);
    await row('4').getByText('in time 2').waitFor();
  });

  await t.test('what comes late, far above what was read, is unread until it was looked at', async () => {
    await row('5').click();
    const begin = Date.now() + 40 * 60_000;
    for (let i = 0; i < 60; i++) await tell('onMessageNew', message('5', `read ${i}`, { ts: begin + i }));
    const arrive = async (id: string, at: number) => {
      const late = message('5', id, { ts: 1, lateTs: begin + at });
      await tell('onMessageNew', late);
      await tell('onUnread', { peerId: '5', unread: 1, late, seenTs: begin + 59 });
    };
    const isInView = (id = 'urgent') =>
      timeline.locator(`[data-id="${id}"]`).evaluate(one => {
        const { top, bottom } = one.closest('#messages')!.getBoundingClientRect();
        const row = one.getBoundingClientRect();
        return row.top >= top && row.bottom <= bottom;
      });
    const scrollToEnd = () =>
      timeline.evaluate(one => {
        one.dispatchEvent(new WheelEvent('wheel')); // else the found message comes back
        one.scrollTo(0, one.scrollHeight);
      });
    await timeline.locator('[data-id="read 59"]').waitFor();
    await calls();
    await arrive('urgent', 5);
    await row('5').getByText('urgent').waitFor();
    await row('5').locator('.badge', { hasText: '1' }).waitFor();
    assert.deepEqual([await isInView(), await calls()], [false, []]);
    await row('5').click();
    await isCalled('markRead 5');
    await eventually(async () => assert.ok(await isInView()));
    await row('5').locator('.badge').waitFor({ state: 'detached' });
    await row('5').getByText('read 59').waitFor();

    // Whoever scrolls there has seen it, too.
    await scrollToEnd();
    await arrive('urgent, too', 6);
    await row('5').locator('.badge').waitFor();
    await timeline.locator('[data-id="urgent, too"]').evaluate(one => one.scrollIntoView());
    await isCalled('markRead 5');
    // In sight it is read at once.
    await arrive('seen', 7);
    await isCalled('markRead 5');
    // Whoever has gone away from the open chat doesn't hear a reminder of what stands there.
    const remind = (id = 'read 3') =>
      tell('onUnread', { peerId: '5', unread: 1, again: message('5', id, { text: id }) });
    const mark = row('5').locator('.badge');
    await remind();
    await mark.waitFor();
    await page.evaluate(() => window.dispatchEvent(new Event('focus')));
    await page.waitForTimeout(100);
    assert.deepEqual([await mark.count(), await calls()], [1, []]);
    await row('5').click();
    await isCalled('markRead 5');
    await eventually(async () => assert.ok(await isInView('read 3')));
    await remind();
    await mark.waitFor();
    await page.keyboard.press('Shift');
    await isCalled('markRead 5');
    // Nor is it heard by whoever writes on far below it.
    await remind('read 50');
    await row('5').getByText('read 50').waitFor();
    await page.keyboard.press('Shift');
    await page.waitForTimeout(100);
    assert.deepEqual([await mark.count(), await calls()], [1, []]);
    await row('5').click();
    await isCalled('markRead 5');
    await eventually(async () => assert.ok(await isInView('read 50')));
    // What is called off far above it is told by a notice, and the chat leads there only whoever was away.
    const callOff = (id: string, told?: string) => {
      const late = message('5', id, { deleted: true });
      return tell('onUnread', { peerId: '5', unread: 1, late, told, seenTs: begin + 59 });
    };
    await callOff('read 3', 'read 3');
    await isCalled('markRead 5');
    await mark.waitFor({ state: 'detached' });
    await callOff('read 30'); // of a muted chat there is no notice
    await mark.waitFor();
    await page.waitForTimeout(100);
    assert.deepEqual([await mark.count(), await calls()], [1, []]);
    await row('5').click();
    await isCalled('markRead 5');
    await page.click('#railToday');
    await callOff('read 4');
    await mark.waitFor({ state: 'attached' });
    assert.deepEqual(await calls(), []);
    await page.click('#railChat');
    await row('5').click();
    await isCalled('markRead 5');
    await eventually(async () => assert.ok(await isInView('read 4')));
    // What follows is read by whoever comes back to the end.
    await scrollToEnd();
    await page.click('#railToday');
    const seen = message('5', 'after it', { ts: begin + 80 });
    const off = message('5', 'read 5', { deleted: true });
    await tell('onMessageNew', seen);
    await tell('onUnread', { peerId: '5', unread: 2, late: off, newest: seen, seenTs: begin + 59 });
    await page.click('#railChat');
    await isCalled('markRead 5');
    await tell('onUnread', { peerId: '5', unread: 1, late: off, seenTs: begin + 80 });
    await mark.getByText('1').waitFor();
    await tell('onMessageNew', message('5', 'answer', { ts: begin + 85, out: true }));
    await row('5').click();
    await isCalled('markRead 5');
    await eventually(async () => assert.ok(await isInView('read 5')));

    // Whoever is led to what came late has yet to come to what is new below.
    await row('4').click();
    await isCalled('markRead 4');
    await arrive('early', 3);
    const newest = message('5', 'newest', { ts: begin + 90 });
    await tell('onMessageNew', newest);
    const late = message('5', 'early', { ts: 1, lateTs: begin + 3 });
    await tell('onUnread', { peerId: '5', unread: 2, late, newest, seenTs: begin + 59 });
    await row('5').getByText('newest').waitFor();
    await row('5').click();
    await eventually(async () => assert.ok(await isInView('early')));
    assert.deepEqual(await calls(), []);
    await row('5').locator('.badge', { hasText: '2' }).waitFor();
    await scrollToEnd();
    await isCalled('markRead 5');
    await row('4').click();
    await isCalled('markRead 4');
  });

  await t.test('a chat opens where its new messages begin, and is read at their end', async () => {
    let ts = Date.now() + 50 * 60_000;
    const say = async (count: number, name = String(count)) => {
      const seenTs = ts;
      for (let unread = 1; unread <= count; unread++) {
        const newest = message('6', `${name}, ${unread}`, { ts: ++ts });
        await tell('onMessageNew', newest);
        await tell('onUnread', { peerId: '6', unread, seenTs, newest });
      }
    };
    const isSeen = (id: string) =>
      timeline.locator(`[data-id="${id}"]`).evaluate(one => {
        const { top, bottom } = one.closest('#messages')!.getBoundingClientRect();
        const row = one.getBoundingClientRect();
        return row.top >= top && row.bottom <= bottom;
      });
    const beginsAt = async (id: string) => {
      await eventually(async () => assert.ok(await isSeen(id)));
      assert.deepEqual(await calls(), []);
    };
    const readOn = async () => {
      await timeline.hover();
      await page.mouse.wheel(0, 20_000);
      await isCalled('markRead 6');
      await row('6').locator('.badge').waitFor({ state: 'detached' });
    };
    const leave = async () => {
      await row('4').click();
      await isCalled('markRead 4');
    };
    await row('6').click();
    await isCalled('markRead 6');
    await leave();
    await say(3);
    await row('6').click();
    await isCalled('markRead 6');
    assert.ok(await isSeen('3, 3'));

    // With letters of any size, too.
    for (const zoom of ['1.1', '1.2', '1.25', '1.3', '1.5', '1']) {
      await leave();
      await page.evaluate(zoom => document.documentElement.style.setProperty('zoom', zoom), zoom);
      await say(1, zoom);
      await row('6').click();
      await isCalled('markRead 6');
      assert.ok(await isSeen(`${zoom}, 1`));
    }

    await leave();
    await say(60);
    await row('6').click();
    await beginsAt('60, 1');
    // Nobody is taken past what they are reading.
    await say(1, 'more');
    await beginsAt('60, 1');
    await row('6').locator('.badge').waitFor();
    await readOn();

    // What has come to the open chat behind another screen was not seen either.
    await page.click('#railToday');
    await say(50);
    await page.click('#railChat');
    await beginsAt('50, 1');
    await readOn();
    // Whoever sits there sees the newest one, however many come at once.
    await say(40);
    await eventually(async () => assert.ok(await isSeen('40, 40')));
    await row('6').locator('.badge').waitFor({ state: 'detached' });
    await calls();

    // Once it is read, the end stays in sight while they answer.
    await page.click('#railToday');
    const height = await page.evaluate(() => innerHeight);
    const long = message('6', 'long', { ts: ts + 1, text: 'dòng\n'.repeat((height - 280) / 20) });
    await tell('onMessageNew', long);
    await tell('onUnread', { peerId: '6', unread: 1, seenTs: ts, newest: long });
    await page.click('#railChat');
    await isCalled('markRead 6');
    const toEnd = () =>
      timeline.evaluate(one => Math.round(one.scrollHeight - one.scrollTop - one.clientHeight));
    assert.ok(await isSeen('long'));
    await page.fill('#msgInput', '\n'.repeat(8));
    await page.evaluate(() => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done))));
    assert.equal(await toEnd(), 0);
    await page.fill('#msgInput', '');
    await leave();
  });

  await t.test('what is new at the end is seen, also when a card far above it gets smaller', async () => {
    const begin = Date.now() + 70 * 60_000;
    const task = { taskId: 'far', title: 'Khóa phòng 204', status: 'open' };
    await row('6').click();
    await tell('onMessageNew', message('6', 'far', { ts: begin, kind: 'task', text: '', task }));
    for (let i = 1; i <= 20; i++) await tell('onMessageNew', message('6', `below ${i}`, { ts: begin + i }));
    const toEnd = () =>
      timeline.evaluate(one => Math.round(one.scrollHeight - one.scrollTop - one.clientHeight));
    await eventually(async () => assert.equal(await toEnd(), 0));
    const taskUpdate = { taskId: 'far', status: 'done' };
    const done = message('6', 'finished', { ts: begin + 50, kind: 'task-update', text: '', taskUpdate });
    await page.evaluate(done => {
      const { tell } = globalThis as any;
      tell('onMessageNew', done);
      tell('onUnread', { peerId: '6', unread: 1, seenTs: done.ts - 1, newest: done });
    }, done);
    await timeline.locator('[data-id="finished"]').waitFor();
    await eventually(async () => assert.equal(await toEnd(), 0));
    await calls();
    await row('4').click();
    await isCalled('markRead 4');
  });

  await t.test('a chat that is opened for an old message keeps what is new below it unread', async () => {
    await page.evaluate(
      found => Object.assign(talvero, { searchMessages: async () => [found] }),
      message('5', 'read 9'),
    );
    await arrive('5', 'unseen', 1);
    await page.fill('#searchInput', 'read');
    await page.locator('#msgResults [data-hit]').press('Enter');
    await timeline.locator('[data-id="read 9"]:focus').waitFor();
    await arrive('5', 'unseen, too', 2);
    await page.locator('#msgResults .badge', { hasText: '2' }).waitFor(); // the list itself is out of sight
    await page.fill('#searchInput', '');
    await row('5').locator('.badge', { hasText: '2' }).waitFor();
    assert.deepEqual(await calls(), []);
    await row('5').click();
    await isCalled('markRead 5');
    await row('4').click();
  });

  await t.test('who asks for the rest of a long text reads on where they are', async () => {
    await tell('onMessageNew', message('4', 'log', { text: 'dòng nhật ký\n'.repeat(500) }));
    const more = timeline.getByText('Show the whole message');
    const top = () => timeline.evaluate(({ scrollTop }) => Math.round(scrollTop));
    await more.waitFor();
    const before = await top();
    await more.click();
    await more.waitFor({ state: 'detached' });
    await page.evaluate(() => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done))));
    assert.equal(await top(), before);
  });

  await t.test(
    'what is recalled goes from the answers and pins below it, also when it stands further up',
    async () => {
      const replyTo = { id: 'far up', text: 'Mật khẩu', senderName: 'An' };
      await tell('onMessageNew', message('4', 'answer', { text: 'Đã nhận', replyTo }));
      const pin = { refId: 'far up', on: true, refText: 'Mật khẩu' };
      await tell('onMessageNew', message('4', 'pin', { kind: 'pin', text: '', pin }));
      assert.equal(await timeline.getByText('Mật khẩu').count(), 2);
      await tell('onMessageDeleted', { id: 'far up', peerId: '4' });
      assert.equal(await timeline.getByText('Mật khẩu').count(), 0);
      await timeline.locator('[data-id="pin"]').getByText('This message was recalled').waitFor();
    },
  );

  await t.test(
    'an answer says that what it quotes was changed, also when that stands further up',
    async () => {
      for (const id of ['price', 'far price']) {
        if (id === 'price') await tell('onMessageNew', message('4', id, { text: 'Gạch 265.000' }));
        const replyTo = { id, text: 'Gạch 265.000', senderName: 'An' };
        await tell('onMessageNew', message('4', `to ${id}`, { text: 'Chốt', replyTo }));
        const quote = timeline.locator(`[data-id="to ${id}"] .msg-quote`);
        await quote.getByText('Gạch 265.000', { exact: true }).waitFor();
        await tell('onMessageEdited', { id, peerId: '4', text: 'Gạch 295.000', editedTs: 2 });
        await quote.getByText('(edited) Gạch 295.000', { exact: true }).waitFor();
      }
    },
  );

  await t.test('an own message that others keep is not removed here by a slip', async () => {
    const row = (id: string) => timeline.locator(`[data-id="${id}"]`);
    const deleteForMe = async (id: string, name = 'Delete for me') => {
      await row(id).locator('.bubble').click({ button: 'right' });
      await page.getByRole('menuitem', { name }).click();
    };
    const own = { text: 'Giá 1.020.000', out: true };
    await tell('onMessageNew', message('4', 'wrong', { ...own, state: 'delivered' }));
    await tell('onMessageNew', message('4', 'waiting', { ...own, state: 'queued' }));
    await deleteForMe('waiting', 'Delete without sending'); // nobody ever gets it
    await row('waiting').waitFor({ state: 'detached' });
    await page.evaluate(() => {
      talvero.recall = async (id: string) => Object.assign(globalThis, { recalled: id });
    });
    for (const answer of ['Cancel', 'Recall', 'Delete for me']) {
      await deleteForMe('wrong');
      await page.getByRole('dialog').getByRole('button', { name: answer }).click();
      await page.getByRole('dialog').waitFor({ state: 'detached' });
    }
    await row('wrong').waitFor({ state: 'detached' });
    assert.equal(await page.evaluate(() => (globalThis as any).recalled), 'wrong');
  });

  await t.test(
    'whoever calls an event or a task off hears that its name stays with who has seen it',
    async () => {
      const event = { eventId: 'e', title: 'Họp lương', at: new Date('2031-03-15T17:00').getTime() };
      for (const [state, answer] of [['delivered'], ['read', 'no'], ['read', 'maybe']]) {
        const id = `${state} ${answer}`;
        const fields = { kind: 'event', event: { ...event, eventId: id }, out: true, state };
        await tell('onMessageNew', message('4', id, fields));
        const eventRsvp = { eventId: id, status: answer };
        if (answer) await tell('onMessageNew', message('4', `to ${id}`, { kind: 'event-rsvp', eventRsvp }));
        await timeline.locator(`[data-id="${id}"] .bubble`).click({ button: 'right' });
        await page.getByRole('menuitem', { name: 'Recall' }).click();
      }
      const told = page.getByRole('dialog', { name: "The event's name can still be read" });
      await told.getByText('reads: “📅 Cancelled: Họp lương, 15/03/2031 17:00”').waitFor();
      await page.keyboard.press('Escape');
      assert.equal(await told.count(), 0);

      for (const assignee of [undefined, '4']) {
        const task = { taskId: `t${assignee}`, title: 'In báo giá', assignee };
        const fields = { kind: 'task', task, out: true, state: 'read' };
        await tell('onMessageNew', message('4', `for ${assignee}`, fields));
        await timeline.locator(`[data-id="for ${assignee}"] .bubble`).click({ button: 'right' });
        await page.getByRole('menuitem', { name: 'Recall' }).click();
      }
      await page.getByRole('dialog').getByText('reads: “🚫 Task cancelled: In báo giá”').waitFor();
      await page.keyboard.press('Escape');
      await page.getByRole('dialog').waitFor({ state: 'detached' });
    },
  );

  await t.test('a task that somebody still waits for doesn’t go with its card by a slip', async () => {
    const task = { taskId: 't', title: 'Sửa ống nước', status: 'open', assignee: 'me' };
    for (const [chatId, act] of [
      ['note:demo-note', 'Delete'], // nobody else has it
      ['4', 'Delete for me'],
    ] as const) {
      await page.click(chatId === '4' ? '#railChat' : '#railSaved');
      await page.click(`[data-chat="${chatId}"]`);
      await tell('onMessageNew', message(chatId, 'job', { kind: 'task', task }));
      await page.evaluate(chatId => {
        talvero.getTasks = async () => [{ chatId, msgId: 'job', status: 'open' }];
      }, chatId);
      const row = timeline.locator('[data-id="job"]');
      await row.locator('.bubble').click({ button: 'right' });
      await page.getByRole('menuitem', { name: act, exact: true }).click();
      const question = page
        .getByRole('dialog')
        .filter({ hasText: 'This also removes 1 open task from this device.' });
      await question.getByRole('button', { name: act, exact: true }).click();
      await row.waitFor({ state: 'detached' });
    }
  });

  await t.test('a vote changes its poll and adds no row', async () => {
    const poll = { pollId: 'p', question: 'Ăn gì?', options: ['Phở', 'Bún'] };
    await tell('onMessageNew', message('4', 'poll', { kind: 'poll', poll }));
    const rows = await timeline.locator('.msg-row').count();
    await tell(
      'onMessageNew',
      message('4', 'vote', { kind: 'poll-vote', pollVote: { pollId: 'p', choice: [1] } }),
    );
    await timeline.getByText('1 · 100%').waitFor();
    assert.equal(await timeline.locator('.msg-row').count(), rows);
  });

  await t.test('the open list of who has yet to read an announcement follows them', async () => {
    const announce = { announceId: 'a', text: 'Họp' };
    const own = { out: true, kind: 'announce', announce, delivery: { 4: true, 5: true } };
    await row('announce').click();
    await tell('onMessageNew', message('announce', 'told', own));
    await timeline.locator('[data-announce="a"]').click();
    const people = page.locator('.dialog .person');
    assert.equal(await people.count(), 2);
    const announceRead = { refId: 'a' };
    const read = { from: '4', kind: 'announce-read', text: '', announceRead };
    await tell('onMessageNew', message('announce', 'read', read));
    await people.nth(1).waitFor({ state: 'detached' });
    await page.keyboard.press('Escape');
    await row('4').click();
    await calls();
  });

  await t.test('a download shows how far it is, in a card and in an album', async () => {
    const file = { fileId: 'f', name: 'a.zip', size: 3 * 2 ** 20, mime: '', fstate: 'offered', received: 0 };
    await tell('onMessageNew', message('4', 'file', { kind: 'file', text: '', file }));
    await page.focus('#msgInput');
    await timeline.locator('[data-id="file"] [data-act="accept"]').click();
    await page.keyboard.type('ok'); // who is writing meanwhile goes on
    assert.equal(await page.inputValue('#msgInput'), 'ok');
    for (const received of [1, 2 ** 20 * 1.5])
      await tell('onFileProgress', { id: 'file', peerId: '4', received, size: file.size });
    await timeline.getByText('1.5 MB / 3.0 MB · 50%').waitFor();
    assert.equal(await timeline.locator('[data-id="file"] progress').getAttribute('value'), '50');

    for (const id of ['a1', 'a2', 'a3']) await tell('onMessageNew', picture(id, {}, 'album'));
    assert.equal(await timeline.locator('[data-album="album"] [data-msg]').count(), 3);
    await calls();
    await timeline.locator('[data-msg="a2"]').click({ position: { x: 9, y: 9 } }); // beside the button
    await isCalled('acceptFile a2');
    for (const received of [0, FETCHED / 4])
      await tell('onFileProgress', { id: 'a2', peerId: '4', received, size: FETCHED });
    await timeline.locator('[data-msg="a2"]').getByText('25%').waitFor();
    await tell('onMessageDeleted', { id: 'a1', peerId: '4' });
    await tell('onMessageDeleted', { id: 'a3', peerId: '4' });
    assert.deepEqual(
      await timeline
        .locator('.msg-row')
        .evaluateAll(rows => rows.slice(-3).map(one => (one as HTMLElement).dataset.id)),
      ['a1', 'a2', 'a3'],
    );
  });

  await t.test('an album tells that its newest picture was read, although that has no tile', async () => {
    for (let i = 0; i <= 10; i++)
      await tell('onMessageNew', { ...picture(`own${i}`, { fstate: 'done' }, 'own'), out: true });
    await tell('onMessageState', { peerId: '4', id: 'own10', state: 'read' });
    await timeline.locator('[data-album="own"] .tick.read').waitFor();
  });

  await t.test('whoever removes one picture of an album is told that the others stay', async () => {
    await timeline.locator('.album-tile[data-msg="own3"]').click({ button: 'right' });
    for (const name of ['Recall (1 of 11 photos)', 'Delete for me (1 of 11 photos)'])
      await page.getByRole('menuitem', { name }).waitFor();
    await page.keyboard.press('Escape');
  });

  await t.test('a window that is never closed knows that another day has begun', async () => {
    const task = { taskId: 'due', title: 'Báo giá', status: 'open', deadline: Date.now() + 3_600_000 };
    await tell('onMessageNew', message('4', 'due', { kind: 'task', text: '', task }));
    const overdue = timeline.locator('[data-id="due"] .overdue');
    assert.equal(await overdue.count(), 0);
    const days = () => timeline.locator('.day').allTextContents();
    assert.equal((await days()).at(-1), 'Today');
    await page.clock.setFixedTime(Date.now() + 86_400_000);
    await page.evaluate(() => (globalThis as any).passMinute());
    assert.equal((await days()).at(-1), 'Yesterday');
    assert.equal(await overdue.count(), 1);
  });

  await t.test('what two colleagues have written over a weekend is laid out in one go', async () => {
    const begin = Date.now() + 60 * 60_000;
    const writtenBy = (first: number) =>
      Array.from({ length: 100 }, (_, i) =>
        message('4', `weekend ${first + 2 * i}`, { ts: 1, lateTs: begin + first + 2 * i }),
      );
    const session = await page.context().newCDPSession(page);
    await session.send('Performance.enable');
    const layouts = async () => {
      const { metrics } = await session.send('Performance.getMetrics');
      return metrics.find(({ name }) => name === 'LayoutCount')!.value;
    };
    const before = await layouts();
    await page.evaluate(
      messages => {
        const { tell } = globalThis as any;
        for (const [i, message] of messages.entries()) {
          tell('onMessageNew', message);
          tell('onUnread', { peerId: message.peerId, unread: i + 1 });
        }
      },
      [...writtenBy(0), ...writtenBy(1)],
    );
    await eventually(async () => {
      const last = await timeline.locator('.msg-row').evaluateAll(rows => rows.slice(-3).map(one => one.id));
      assert.deepEqual(last, ['m:weekend 197', 'm:weekend 198', 'm:weekend 199']);
    });
    await timeline.locator('[data-id="weekend 199"]').click({ trial: true });
    assert.ok((await layouts()) - before < 100, 'each message is laid out by itself');
  });

  await t.test('a group that is gone takes its tasks with it', async () => {
    await page.evaluate(() => {
      talvero.getTasks = async () => [];
    });
    await page.click('#railTasks');
    await page.click('[data-source="chat"]');
    await page.locator('.task-row').first().waitFor();
    await tell('onPeerForgotten', { deviceId: '3' });
    await page.locator('#taskNone').waitFor();
  });
});

test('a chat that takes a moment to load opens at what waits there', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t, () => {
    const told = (peerId: string, i: number) => ({
      id: `m${i}`,
      peerId,
      kind: 'text',
      text: `m${i}`,
      ts: i + 1,
    });
    talvero.getMessages = async (peerId: string, { before = 'm400' } = {}) => {
      await new Promise(answer => setTimeout(answer, 200));
      const end = Number(before.slice(1));
      const start = Math.max(0, end - 300);
      return {
        items: Array.from({ length: end - start }, (_, i) => told(peerId, start + i)),
        hasMore: start > 0,
      };
    };
  });
  for (const [peerId, unread, wanted] of [
    ['5', { unread: 1, seenTs: 400, again: message('5', 'm303') }, 'm303'],
    ['6', { unread: 50, seenTs: 350 }, 'm350'],
    ['7', { unread: 350, seenTs: 50 }, 'm50'],
  ] as const) {
    await tell('onUnread', { peerId, ...unread });
    await page.click(`#chatList [data-chat="${peerId}"]`);
    await page.evaluate(() => window.dispatchEvent(new Event('focus'))); // as after a click on a notice
    await page.waitForTimeout(900);
    const top = await page
      .locator(`#messages [data-id="${wanted}"]`)
      .evaluate(one => one.getBoundingClientRect().top, null, { timeout: 5000 });
    assert.ok(top > 0, wanted);
  }

  // On the way to an old message that was found, nobody reads the new ones.
  await page.evaluate(
    found => {
      talvero.searchMessages = async () => [found];
    },
    message('3', 'm20'),
  );
  await tell('onUnread', { peerId: '3', unread: 5, seenTs: 395 });
  await page.fill('#searchInput', 'm20');
  await page.click('#msgResults [data-hit]');
  await page.locator('#messages [data-id="m20"]').waitFor();
  await page.fill('#searchInput', '');
  await page.locator('#chatList [data-chat="3"] .badge', { hasText: '5' }).waitFor();
});

test('a chat with new messages and a reminder is read at one opening', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t, () => {
    const item = { id: 'm1', peerId: '5', kind: 'text', text: 'Gọi khách', ts: 1 };
    talvero.getMessages = async () => ({ items: [item, { ...item, id: 'm2', ts: 2 }], hasMore: false });
    const isRead = new Promise<void>(answer => {
      talvero.markRead = async () => answer();
    });
    const isTold = new Promise<void>(answer => addEventListener('told', () => answer()));
    talvero.getPins = () => isTold.then(() => []);
    Object.assign(globalThis, { isRead });
  });
  await tell('onUnread', { peerId: '5', unread: 2, seenTs: 1, newest: message('5', 'm2', { ts: 2 }) });
  const chat = page.locator('#chatList [data-chat="5"]');
  await chat.click();
  await page.evaluate('isRead');
  await tell('onUnread', { peerId: '5', unread: 1, again: message('5', 'm1', { ts: 1 }) });
  await chat.locator('.badge').waitFor();
  await page.evaluate(() => dispatchEvent(new Event('told')));
  await chat.locator('.badge').waitFor({ state: 'detached' });
});
