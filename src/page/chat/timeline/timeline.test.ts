/*
 * Drives the timeline in a real browser page and checks what a reader would see: which rows are
 * drawn, where they stand and what has the focus. Functions given to `openScripted` replace parts
 * of `talvero` in the page, so that a test decides what the store answers and when. Through
 * `tell`, new messages and changes arrive as events. Many checks compare positions before and
 * after something happens; they wait for a frame, or repeat through `eventually`, because drawing
 * and scrolling finish later than the call that caused them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { openDemo, openScripted } from '../../../../test/kit/demo.ts';
import { eventually } from '../../../../test/kit/eventually.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';
import { keepToasts, toast } from '../../../../test/kit/toasts.ts';
import type { MessageKind, StoredMessage } from '../../../shared/messages/kinds.ts';

/**
 * Exists in the page, not in the process of the tests; only functions that run in the page may use
 * it.
 */
declare const talvero: any;
declare const log: any[];

/** Puts a long log behind two chats and behind the bulletin, and answers pages like the store. */
function longLog() {
  // All that this function needs stands inside it, because it runs in the page, where the
  // variables of the tests don't exist.
  const start = Date.now() - 3 * 86_400_000;
  // Gives the callback for `Array.from`: ids count up from `m0` or `n0`, five minutes apart, and
  // each fifth message is one's own. Numbers 380 to 429 share one time. In a log of 700 with pages
  // of 300, a border falls between 399 and 400, so time alone can't tell where a page begins. The
  // last message of either chat quotes an id that the log doesn't hold.
  const write = (peerId: string, id: string, begun: number) => (_: unknown, i: number) => ({
    id: id + i,
    peerId,
    out: i % 5 === 0,
    // Fifty at the same time stand across the border of two pages.
    ts: begun + (i > 380 && i < 430 ? 380 : i) * 300_000,
    kind: 'text',
    text: `số ${i} ${'dài '.repeat(i % 40)}`,
    state: 'read',
    replyTo: i === 699 || i === 12_999 ? { id: 'gone', text: 'xưa' } : undefined,
  });
  const post = {
    peerId: 'announce',
    ts: start,
    kind: 'announce',
    text: 'Họp toàn công ty',
    state: 'read',
    out: true,
  };
  // All are later than the announcement and more than two pages of 300, so the newest pages hold
  // receipts alone.
  const receipts = Array.from({ length: 650 }, (_, i) => ({
    id: `r${i}`,
    peerId: 'announce',
    out: false,
    ts: start + 1 + i,
    kind: 'announce-read',
    text: '',
    from: `d${i}`,
    announceRead: { refId: 'post' },
  }));
  // Within a chat the oldest must come first: `getMessages` cuts its pages by position and doesn't
  // sort.
  const log = [
    ...Array.from({ length: 700 }, write('4', 'm', start)),
    ...Array.from({ length: 13_000 }, write('5', 'n', start - 40 * 86_400_000)),
    { ...post, id: 'post', announce: { announceId: 'post', text: '' }, delivery: {} },
    ...receipts,
  ];
  // `asked` counts the pages fetched, for the check that none is asked for needlessly.
  Object.assign(globalThis, { log, asked: 0 });
  talvero.getPins = async (chatId: string) => log.filter(({ id }) => chatId === '5' && id === 'n50');
  talvero.getMessages = async (chatId: string, { before = '', limit = 300 } = {}) => {
    (globalThis as any).asked++;
    const all = log.filter(message => message.peerId === chatId);
    // An empty or unknown `before` gives -1, and the page is then taken from the end of the whole
    // log.
    const end = all.findIndex(({ id }) => id === before);
    const found = end < 0 ? all : all.slice(0, end);
    // With 700 messages, the first page is 400 to 699. Before `m400` there are 400 left, so 100 to
    // 399 follow and more remain. Before `m100` there are just 100, and `hasMore` turns false.
    return { items: found.slice(-limit), hasMore: found.length > limit };
  };
}

const frame = (page: Page) => page.evaluate(() => new Promise(done => requestAnimationFrame(done)));
/**
 * Ids of the rows now in the document, from top to bottom; a loaded message that isn't drawn is
 * missing here.
 */
const shownIds = (page: Page) =>
  page.$$eval('#messages .msg-row', rows => rows.map(row => (row as HTMLElement).dataset.id));

test('the whole history can be reached, and what is seen stays in place', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, longLog);
  await page.click('#chatList [data-chat="4"]');
  await page.locator('#messages >> text=số 699').waitFor();
  const timeline = page.locator('#messages');
  // Pixels between the lower edge of what is in view and the end of the content; about 0 at the
  // newest message.
  const fromEnd = () => timeline.evaluate(root => root.scrollHeight - root.scrollTop - root.clientHeight);
  // Ends at 1 again, so that the measurements below start from the normal size.
  for (const zoom of ['1', '1.1', '1.25', '1.5', '1.75', '1']) {
    await page.evaluate(zoom => document.documentElement.style.setProperty('zoom', zoom), zoom);
    await eventually(async () =>
      assert.ok((await fromEnd()) < 4, `the newest message is in sight, with letters of any size: ${zoom}`),
    );
  }

  // The whole walk runs inside the page, so that positions can be read frame by frame without a
  // round trip between them.
  const { seen, moved, faults } = await timeline.evaluate(async root => {
    const frame = () => new Promise(done => requestAnimationFrame(done));
    const rows = () => [...root.querySelectorAll<HTMLElement>('.msg-row')];
    const seen: string[] = [];
    const faults: string[] = [];
    let moved = 0;
    // Three rounds in a row without a new row mean that the beginning is reached; a single one
    // could merely be a slow page.
    for (let idle = 0; idle < 3; ) {
      // The row at the top is compared before and after older ones came above it.
      root.scrollTop = 0;
      const [top] = rows();
      const before = top!.getBoundingClientRect().top;
      // Time for older messages to be fetched and drawn above the row.
      for (let i = 0; i < 3; i++) await frame();
      moved = Math.max(moved, Math.abs(top!.getBoundingClientRect().top - before));
      const ids = rows().map(row => row.dataset.id!);
      // The index of the oldest row seen so far is the number of new rows above it. If that row
      // has gone from the document, the index is -1 and the two stretches can't be joined. In the
      // first round all rows are new.
      const known = seen.length ? ids.indexOf(seen[0]!) : ids.length;
      if (known < 0) faults.push(`nothing joins ${seen[0]} and ${ids.at(-1)}`);
      idle = known === 0 ? idle + 1 : 0;
      seen.unshift(...ids.slice(0, known));
      // A day that spans two pages must not get a second heading where they meet.
      const days = [...root.querySelectorAll('.day')].map(line => line.textContent);
      if (new Set(days).size < days.length) faults.push(`a day has two lines: ${days}`);
    }
    return { seen, moved, faults };
  });
  assert.deepEqual(faults, []);
  assert.ok(moved < 2, `a row moved by ${moved} px`);
  // Order counts as well: a message lost, doubled or swapped at the border inside the equal times
  // would show here.
  assert.deepEqual(
    seen,
    Array.from({ length: 700 }, (_, i) => `m${i}`),
  );
  // 700 messages in pages of 300 make three requests; the idle rounds at the top must not add
  // another.
  assert.equal(await page.evaluate(() => (globalThis as any).asked), 3);

  // With larger letters, too, what goes out of sight leaves as much room as it took.
  await page.evaluate(() => document.documentElement.style.setProperty('zoom', '1.5'));
  // Compares the height of each block while it was drawn with its height once it is emptied. A
  // difference would shift the rows below it.
  const rooms = await timeline.evaluate(async root => {
    const drawn = new Map<Element, number>();
    const left = new Map<Element, number>();
    for (; root.scrollTop + root.clientHeight < root.scrollHeight - 4; root.scrollTop += 1500) {
      // Leaves time for blocks to be filled and emptied before they are measured.
      for (let i = 0; i < 2; i++) await new Promise(done => requestAnimationFrame(done));
      for (const block of root.querySelectorAll<HTMLElement>('.msg-block'))
        if (block.hasChildNodes()) drawn.set(block, block.offsetHeight);
        else if (drawn.has(block)) left.set(block, block.offsetHeight);
    }
    return [...left].map(([block, height]) => height - drawn.get(block)!);
  });
  // `every` is true for an empty list, so the count makes sure that blocks really were emptied on
  // the way.
  assert.ok(rooms.length > 5 && rooms.every(room => Math.abs(room) <= 1), `${rooms}`);
  await page.evaluate(() => document.documentElement.style.setProperty('zoom', '1'));

  // Receipts fill whole pages, and still the announcement is found.
  await page.click('#chatList [data-chat="announce"]');
  // The full 650 can be counted only when the receipts of all pages have been taken in.
  await page.locator('#messages >> text=Seen 650/0').waitFor();

  // A hit that is loaded but not drawn.
  await page.click('#chatList [data-chat="4"]');
  await page.click('#chatSearchBtn');
  // The newest page starts at `m400`, so this one is loaded as soon as the chat opens, but lies
  // far above the end.
  await page.fill('#msgSearchInput', 'số 405 ');
  await isInView(page, 'm405');

  // A pin that isn't even loaded, from years ago.
  await page.click('#chatList [data-chat="5"]');
  await page.click('#pinBar [data-goto]');
  await isInView(page, 'n50');

  // What is quoted may have been deleted here.
  await page.click('#chatList [data-chat="5"]');
  await page.click('.msg-quote');
  await page.getByText("This message can't be found").waitFor();
});

async function isInView(page: Page, id: string) {
  const row = page.locator(`[data-id="${id}"]`);
  await row.waitFor();
  // The row may be in the document a frame before the scrolling to it is done.
  await frame(page);
  const { top, bottom } = await row.evaluate(row => row.getBoundingClientRect().toJSON());
  // The row has to fit between the two limits as a whole, so this suits rows shorter than 670 px.
  assert.ok(top > 80 && bottom < 750, `${id} stands at ${top} to ${bottom}`);
}

test('steps that somebody ticks in a row have one line', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t);
  await page.click('#chatList [data-chat="4"]');
  const lines = page.locator('#messages .service', { hasText: 'checklist' });
  // Sends an update in which the first `done` of three steps are ticked. `more` is spread last and
  // can replace the id, the sender or the whole update.
  const tick = (done: number, more = {}) => {
    const checklist = [0, 1, 2].map(i => ({ id: `s${i}`, text: 'Quét', done: i < done }));
    const message = { peerId: '4', ts: Date.now(), text: '', out: false, state: 'delivered' } as const;
    const taskUpdate = { taskId: 't', status: 'doing', checklist } as const;
    return tell('onMessageNew', { ...message, id: `u${done}`, kind: 'task-update', taskUpdate, ...more });
  };
  // Names the one step that was ticked, in a checklist that knows of no other tick, as from
  // somebody who hasn't seen the rest.
  const ticked = (step: string) => {
    const checklist = [0, 1, 2].map(i => ({ id: `s${i}`, text: 'Quét', done: step === `s${i}` }));
    return { taskId: 'other', status: 'doing', checklist, steps: [step] };
  };
  // Three updates from the same sender leave one line, with the latest count.
  for (const done of [0, 1, 2]) await tick(done);
  await lines.getByText('2/3').waitFor();
  assert.equal(await lines.count(), 1);
  assert.equal(await page.locator('#chatList', { hasText: 'checklist' }).count(), 0);
  // The same task, but ticked by the other side, so it must not join the line above.
  await tick(3, { out: true });
  await lines.getByText('3/3').waitFor();
  assert.equal(await lines.count(), 2);
  // Opening the chat again draws the lines from the stored messages, and they must be grouped as
  // when they arrived one by one.
  await page.click('#chatList [data-chat="5"]');
  await page.click('#chatList [data-chat="4"]');
  await lines.getByText('3/3').waitFor();
  assert.equal(await lines.count(), 2);

  // What was done off the network counts in the lines that it stands above.
  await tick(1, { id: 'own', out: true, taskUpdate: ticked('s0') });
  await lines.getByText('1/3').waitFor();
  // Arrives last but is placed a minute back, above the line for `own`. That line knew only `s0`;
  // with `s2` before it, it must now say 2/3.
  await tick(1, { id: 'late', lateTs: Date.now() - 60_000, taskUpdate: ticked('s2') });
  await lines.last().getByText('2/3').waitFor();
});

test('the answers to an event keep their places, whichever is given', { skip: withoutBrowser }, async t => {
  // The answers differ in length from language to language, so a layout that holds in one may
  // shift in another.
  for (const locale of ['vi', 'en', 'id', 'pt', 'th']) {
    const page = await openDemo(t, [], { locale });
    await page.click('#chatList [data-chat="3"]');
    const answers = page.locator('#messages [data-event="demo-event"]');
    await answers.first().scrollIntoViewIfNeeded();
    // As text, the rectangles can leave the page and be compared whole, position and size
    // together.
    const places = () =>
      answers.evaluateAll(all => all.map(one => JSON.stringify(one.getBoundingClientRect())));
    const before = await places();
    assert.equal(before.length, 3);
    for (const i of [0, 1, 2]) {
      await answers.nth(i).click();
      // `nth` counts from 0 and `:nth-of-type` from 1. Measuring before the answer is marked as
      // given would compare the old state with itself.
      await page
        .locator(`#messages [data-event="demo-event"]:nth-of-type(${i + 1})[aria-pressed="true"]`)
        .waitFor();
      assert.deepEqual(await places(), before, locale);
    }
  }
});

test('whatever names a task on the screen follows its new name', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t);
  const [old, now] = ['Bơm 5 kW', 'Bơm 7 kW'];
  const message = { peerId: '4', text: '', out: false, state: 'delivered' };
  // `more` comes last, so a caller can replace the empty text.
  const arrive = (id: string, kind: MessageKind, more: object) =>
    tell('onMessageNew', { ...message, id, ts: Date.now(), kind, ...more } as StoredMessage);
  const change = (id: string, more: object) =>
    arrive(id, 'task-update', { taskUpdate: { taskId: 't', status: 'doing', ...more } });
  const named = (title: string) => page.locator('#messages').getByText(title).count();
  await page.click('#chatList [data-chat="4"]');
  await arrive('task', 'task', { text: old, task: { taskId: 't', title: old } });
  // Carries no title: its line has to take the name from the task.
  await change('begun', {});
  await arrive('pin', 'pin', { pin: { refId: 'task', on: true, refText: old } });
  await arrive('answer', 'text', { text: 'Xong chưa?', replyTo: { id: 'task', text: old } });
  // Once each in the task, the update, the pin and the quote.
  assert.equal(await named(old), 4);
  await change('renamed', { title: now, keepsStatus: true });
  await page.locator('#chatList [data-chat="4"]', { hasText: now }).waitFor();
  // The four places change their name, and the line about the renaming is the fifth. Nothing may
  // keep the old one, although the stored messages still hold it.
  assert.deepEqual([await named(old), await named(now)], [0, 5]);
  await page.keyboard.press('Control+f');
  // The search goes by the name on the screen: the task was stored under the old title and is
  // found only by the new one.
  for (const [title, found] of [
    [now, '1/1'],
    [old, '0 results'],
  ] as const) {
    await page.fill('#msgSearchInput', title);
    await page.locator('#msgSearchCount', { hasText: found }).waitFor();
  }
});

test('messages are reached and answered by keys', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t, longLog);
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  // Undefined when the focus is on something other than a message.
  const focused = () => page.evaluate(() => (document.activeElement as HTMLElement).dataset.id);
  await page.click('#chatList [data-chat="4"]');
  await page.locator('#messages >> text=số 699').waitFor();
  // Back past the tools beside the field; a quote above is a button, and so are the ticks of what was sent.
  const leaveField = async () => {
    // Goes on until the focus is out of the composer, so the number of its tools doesn't matter.
    while (await page.evaluate(() => !!document.activeElement!.closest('#chatComposer')))
      await press('Shift+Tab');
  };
  await leaveField();
  assert.equal(await focused(), 'm699');
  // Tab enters the quote inside `m699`; the arrow leads back to the message itself before a
  // further one goes to `m698`.
  await press('Tab', 'ArrowUp');
  assert.equal(await focused(), 'm699', 'from its quote to the message');
  await press('ArrowUp');
  assert.equal(await focused(), 'm698');

  await press('ContextMenu');
  const [menu, bubble] = await Promise.all(
    ['.menu', '[data-id="m698"] > .bubble'].map(part => page.locator(part).boundingBox()),
  );
  // The lower edge of the menu may touch the top of the bubble but not cover it.
  assert.ok(menu!.y + menu!.height <= bubble!.y, 'the menu leaves its message in sight');
  await press('Escape');
  // Each key starts from where the one before it led: a page up from `m698`, then further back,
  // then to the newest.
  for (const [key, lies] of [
    ['PageUp', (at: number) => at < 690],
    ['Home', (at: number) => at < 650],
    ['End', (at: number) => at === 699],
  ] as const) {
    await press(key);
    await eventually(async () => {
      const id = await focused();
      // Without a focused message the number is NaN, which fails each of the three comparisons, so
      // the check is tried again.
      assert.ok(lies(Number(id?.slice(1))), `${key} leads to ${id}`);
      await isInView(page, id!);
    });
  }
  // m695 is one's own and stands at the right.
  await page.locator('[data-id="m695"]').click({ button: 'right', position: { x: 5, y: 5 } });
  // The click lands near the left edge of the row, outside the bubble.
  assert.equal(await page.locator('.menu').count(), 0, 'empty space belongs to no message');

  await page.click('#chatSearchBtn');
  await page.fill('#msgSearchInput', 'số 405 ');
  await isInView(page, 'm405');
  await press('Escape');
  // Escape in the search puts the focus on the hit and not in the composer, so the keys below act
  // on that message.
  assert.equal(await focused(), 'm405');
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await press('Control+c');
  await page.getByText('Copied').waitFor();
  // Enter takes the first entry of the menu, which quotes the message above the field.
  await press('ContextMenu', 'Enter');
  await page.locator('#composerBars', { hasText: 'số 405' }).waitFor();
  // Pasting without a click shows that the focus has moved to the field by itself.
  await press('Control+v');
  await eventually(async () => assert.match(await page.inputValue('#msgInput'), /số 405 /));
  await press('Control+a', 'Delete');

  // Leaves a mark in the document that the test can wait for, instead of fetching a file.
  await page.evaluate(() => {
    talvero.acceptFile = async (id: string) => {
      document.body.dataset.fetched = id;
    };
  });
  const file = { fileId: 'f', name: 'a.zip', size: 9, mime: '', fstate: 'offered', received: 0 } as const;
  const message = {
    id: 'zip',
    peerId: '4',
    ts: Date.now(),
    text: '',
    out: false,
    state: 'delivered',
  } as const;
  await tell('onMessageNew', { ...message, kind: 'file', file });
  await page.locator('[data-id="zip"]').waitFor();
  await leaveField();
  assert.equal(await focused(), 'zip');
  // On a message with an offered file, Enter accepts the file.
  await press('Enter');
  await page.locator('[data-fetched="zip"]').waitFor();
  await press('Shift+Tab');
  await page.locator('#chatHead :focus').waitFor(); // and not a tick of an older message
  // From the head, Tab first reaches the list as a whole and then the composer, without a stop at
  // each message.
  await press('Tab');
  await page.locator('#messages:focus').waitFor();
  await press('Tab');
  await page.locator('#chatComposer :focus').waitFor();
});

test('a file that arrives while its chat is not seen is told of', { skip: withoutBrowser }, async t => {
  // The download stays open until the test calls `arrive` or `fail` in the page. Each new call of
  // `acceptFile` puts its own pair in place of the last.
  const { page, tell } = await openScripted(t, keepToasts, () => {
    talvero.acceptFile = () =>
      new Promise<void>((arrive, fail) =>
        Object.assign(globalThis, { arrive, fail: () => fail(new Error()) }),
      );
  });
  const file = { fileId: 'f', name: 'a.zip', size: 9, mime: '', fstate: 'offered', received: 0 } as const;
  const message = {
    id: 'zip',
    peerId: '4',
    ts: Date.now(),
    text: '',
    out: false,
    state: 'delivered',
  } as const;
  await page.click('#chatList [data-chat="4"]');
  await tell('onMessageNew', { ...message, kind: 'file', file });
  // No update of the file is told, so it stays offered and can be accepted again in the second
  // round.
  for (const [end, told] of [
    ['arrive', 'Downloaded: a.zip'],
    ['fail', 'Could not download a.zip: '],
  ] as const) {
    await page.locator('[data-id="zip"] [data-act="accept"]').click();
    // The chat must be out of sight before the download ends, as the toast is meant for that case.
    await page.click('#railTasks');
    await page.evaluate(end => (globalThis as any)[end](), end);
    await toast(page, told);
    await page.click('#railChat');
  }
});

test('only the chat opened last is shown, and an id without a chat changes nothing', {
  skip: withoutBrowser,
}, async t => {
  const { page, tell } = await openScripted(t, () => {
    // Kept before it is replaced; the new function would otherwise call itself.
    const { getMessages } = talvero;
    // Holds back the answer for chat 4 until `answer` is called, while the other chats answer at
    // once.
    talvero.getMessages = (chatId: string, ...rest: unknown[]) =>
      chatId === '4'
        ? new Promise(answer =>
            Object.assign(globalThis, { answer: () => answer(getMessages(chatId, ...rest)) }),
          )
        : getMessages(chatId, ...rest);
  });
  await page.click('#chatList [data-chat="4"]');
  await page.click('#chatList [data-chat="5"]');
  const name = page.locator('#chatInfo h1');
  const rows = page.locator('#messages .msg-row');
  await rows.first().waitFor();
  const before = await shownIds(page);
  // The late answer belongs to a chat that is no longer open and must not replace the rows of chat
  // 5.
  await page.evaluate(() => (globalThis as any).answer());
  await tell('onOpenChat', 'self');
  // A wrong redraw would need a frame to show; without this the comparison could pass too early.
  await frame(page);
  assert.deepEqual(await shownIds(page), before);
  assert.match((await name.textContent())!, /Công Tằng Tôn Nữ Quỳnh Trang/);
});

test('a found message stays in the middle while pictures arrive, and waits there behind another screen', {
  skip: withoutBrowser,
}, async t => {
  const { page, tell } = await openScripted(t, () => {
    const file = { fileId: 'f', name: 'a.svg', size: 9, mime: '', fstate: 'done', received: 9 };
    // Pictures and texts take turns, so `m101` has pictures right above and below it. `m151` gets
    // sixty more lines, for the last check.
    const items = Array.from({ length: 290 }, (_, i) => ({
      id: `m${i}`,
      peerId: '4',
      ts: Date.now() - 1e9 + i,
      state: 'read',
      ...(i % 2
        ? { kind: 'text', text: `số ${i}.${i === 151 ? '\ndòng'.repeat(60) : ''}` }
        : { kind: 'image', text: '', file }),
    }));
    const { getMessages } = talvero;
    talvero.getMessages = async (chatId: string) =>
      chatId === '4' ? { items, hasMore: false } : getMessages(chatId);
  });
  let show = () => {};
  // Each request for a picture waits for this promise, so the test chooses when they all arrive.
  const shown = new Promise<void>(resolve => {
    show = resolve;
  });
  await page.route('**/media/**', async route => {
    await shown;
    const body = '<svg xmlns="http://www.w3.org/2000/svg" width="300" height="400"/>';
    await route.fulfill({ contentType: 'image/svg+xml', body });
  });
  await page.evaluate(() => {
    document.documentElement.dataset.media = '/media/';
  });
  const timeline = page.locator('#messages');
  // Distance in pixels between the middle of the message and the middle of the timeline.
  const fromMiddle = (id: string) =>
    timeline.evaluate((root, id) => {
      const middleOf = (element: Element) => {
        const { top, height } = element.getBoundingClientRect();
        return top + height / 2;
      };
      return Math.abs(middleOf(root.querySelector(`[data-id="${id}"]`)!) - middleOf(root));
    }, id);
  await page.click('#chatList [data-chat="4"]');
  await page.click('#chatSearchBtn');
  await page.fill('#msgSearchInput', 'số 101.');
  await page.locator('[data-id="m101"]').waitFor();
  // Called only once the hit is drawn: the pictures that load now would push it away if the place
  // weren't held.
  show();
  await page.waitForFunction(() =>
    [...document.querySelectorAll<HTMLImageElement>('#messages img')].every(one => one.naturalWidth),
  );
  await eventually(async () => assert.ok((await fromMiddle('m101')) < 2));

  // The blocks around it are drawn anew in their old size.
  await page.click('#railCalendar');
  await page.locator('#calendarView').waitFor();
  await frame(page);
  await frame(page);
  await page.click('#railChat');
  await frame(page);
  // Checked at once and not through `eventually`: a jump that is put right later would be seen by
  // the reader.
  assert.ok((await fromMiddle('m101')) < 2);

  // A note was read in the same place.
  await page.click('#railSaved');
  await page.click('#notesColumn [data-chat]');
  await page.locator('.note-page').waitFor();
  await page.click('#railChat');
  await page.locator('[data-id="m101"]').waitFor();
  await eventually(async () => assert.ok((await fromMiddle('m101')) < 20)); // without the bar of the search

  // What has come meanwhile would never be seen there.
  await page.click('#railSaved');
  await page.click('#notesColumn [data-chat]');
  const now = {
    id: 'new',
    peerId: '4',
    out: false,
    ts: Date.now(),
    kind: 'text',
    text: 'Xong chưa?',
  } as const;
  // The message and its unread count come as two events, both while a note is open instead of the
  // chat.
  await tell('onMessageNew', { ...now, state: 'delivered' });
  await tell('onUnread', { peerId: '4', unread: 1 });
  await page.click('#railChat');
  await eventually(async () => {
    // The result is in document order, so the timeline comes first and the message inside it
    // second. The new message must end above the lower edge.
    const bottoms = await page.$$eval('#messages, [data-id="new"]', all =>
      all.map(one => one.getBoundingClientRect().bottom),
    );
    assert.ok(bottoms[0]! > bottoms[1]!);
  });

  // A long one is read from its beginning.
  await page.click('#chatSearchBtn');
  await page.fill('#msgSearchInput', 'số 151.');
  const tops = () =>
    page.$$eval('#messages, [data-id="m151"]', all => all.map(one => one.getBoundingClientRect().top));
  // The difference of the two tops: a message too tall for the middle is aligned with the upper
  // edge.
  await eventually(async () => assert.ok(Math.abs((await tops()).reduce((a, b) => b - a)) < 2));
});

test('a photo has its room before it can be seen', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t);
  // Width and height of the full pictures. The keys serve as message and file ids too, so the
  // route finds the size by the last part of the address.
  const size: Record<string, [number, number]> = { wide: [1600, 900], tall: [1200, 1500], own: [1600, 1200] };
  let show = () => {};
  const shown = new Promise<void>(resolve => {
    show = resolve;
  });
  await page.route('**/media/**', async route => {
    await shown;
    const [width, height] = size[route.request().url().split('/').at(-1)!]!;
    const body = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"/>`;
    await route.fulfill({ contentType: 'image/svg+xml', body });
  });
  await page.evaluate(() => {
    document.documentElement.dataset.media = '/media/';
  });
  await page.click('#chatList [data-chat="4"]');
  const rooms = () =>
    page.$$eval('.photos', all =>
      all.map(one => [one.clientWidth, one.clientHeight].map(Math.round).join(' × ')),
    );
  for (const [id, [width, height]] of Object.entries(size)) {
    // A small preview in the proportions of the full picture: 1600 × 900 becomes 320 × 180, and
    // 1200 × 1500 becomes 320 × 400.
    const thumb = await page.evaluate(
      ([width, height]) =>
        Object.assign(document.createElement('canvas'), { width, height }).toDataURL('image/jpeg'),
      [320, (320 * height) / width],
    );
    // One's own photo is there in full from the start; the others are first offered with a preview
    // and then turn to `done`.
    const out = id === 'own';
    const file = { fileId: id, name: `${id}.jpg`, size: 9, mime: '', received: 0, thumb } as const;
    const message = { id, peerId: '4', out, ts: Date.now(), kind: 'image', text: '', state: 'read' } as const;
    await tell('onMessageNew', { ...message, file: { ...file, fstate: out ? 'done' : 'offered' } });
    if (out) continue;
    await page.locator(`[data-id="${id}"] img[style]`).waitFor();
    await tell('onFileUpdate', { peerId: '4', id, file: { ...file, fstate: 'done' } });
    await page.locator(`[data-id="${id}"] .photo-open`).waitFor();
  }
  await page.locator('[data-id="own"]').waitFor();
  // Measured while the full pictures are still held back, so the room comes from what is known
  // before they load.
  const before = await rooms();
  show();
  // Previews are 320 wide, so a greater width shows that the full pictures have taken their place.
  await page.waitForFunction(() =>
    [...document.querySelectorAll<HTMLImageElement>('.photos img')].every(one => one.naturalWidth > 320),
  );
  await frame(page);
  assert.deepEqual(await rooms(), before);
});
