/*
 * Drives the real page in a browser, to check the search over all chats, the search within one,
 * and how both work with the list, the keyboard and the focus. Each test opens its own page with
 * `openScripted` and may replace functions of the back end, `talvero`, by ones with known answers;
 * `tell` then plays an event from it. What the page does in its own time is awaited with locators
 * or with `eventually`. Without a browser every test is skipped.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted, stopClock } from '../../../../test/kit/demo.ts';
import { eventually } from '../../../../test/kit/eventually.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';

/**
 * Both names exist in the page alone. The functions handed to `openScripted` and `page.evaluate`
 * run there, so they can use these, but no variable of the test around them unless it is passed as
 * an argument.
 */
declare const talvero: any;
/** The searches that the back end was asked for, each with what gives its answer. */
declare const asked: Map<string, (found: object[]) => void>;

// The parts below share one page and run in order, and some build on what an earlier one left: a
// question still open, or a function replaced.
test('search in the messages of every chat', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t, () => {
    Object.assign(globalThis, { asked: new Map() });
    // The promise stays open until the test calls the stored `answer`, so the test decides when,
    // and in which order, the answers arrive.
    talvero.searchMessages = (query: string) => new Promise(answer => asked.set(query, answer));
    talvero.ai.getConfig = async () => ({ mode: 'local' });
  });
  // From here on the page's timers move only with `runFor`, which makes the wait before a search
  // exact to the millisecond.
  await stopClock(page);
  const type = async (text: string, waitMs = 200) => {
    await page.fill('#searchInput', text);
    await page.clock.runFor(waitMs);
  };
  const questions = () => page.evaluate(() => [...asked.keys()]);
  // Answers a question that is still open and strikes it off. It throws if the page hasn't asked,
  // so each call also proves that the question was put.
  const answer = (query: string, text: string, peerId = '4') =>
    page.evaluate(
      async ([query, text, peerId]) => {
        // The id is the text, so two hits with the same text count as the same message.
        asked.get(query!)!([{ id: text, peerId, text, kind: 'text', out: false, ts: 1, state: 'read' }]);
        asked.delete(query!);
        // Gives the page's code that awaits the answer a turn before the test goes on.
        await null;
      },
      [query, text, peerId],
    );
  const found = page.locator('#msgResults [data-hit] .chat-preview');

  // Each letter starts the wait of 200 ms anew: after 199 and another 199 nothing has been asked,
  // and only the third text is, without the spaces around it.
  await t.test('waits for the last letter', async () => {
    await type('h', 199);
    await type('họ', 199);
    await type(' họp ');
    assert.deepEqual(await questions(), ['họp']);
  });

  // The question "họp" is still open from the part before. Its answer comes last here and must not
  // replace that of the newer question.
  await t.test('shows the answer to the latest question alone', async () => {
    await type('họp 9');
    await answer('họp 9', 'họp 9 giờ');
    await answer('họp', 'họp 3 giờ');
    assert.deepEqual(await found.allTextContents(), ['họp 9 giờ']);
  });

  // The photo is found by the name of its file and the poll by one of its options. The poll's line
  // is cut at the front, so that the option with the word can be seen. Only the hit in the group,
  // chat 3, names its sender.
  await t.test('tells what the user wrote, and in a group who did', async () => {
    await type('lịch');
    await page.evaluate(() => {
      const hit = { text: 'lịch', kind: 'text', ts: 1, state: 'read' };
      asked.get('lịch')!([
        { ...hit, id: 'own', peerId: '4', out: true },
        { ...hit, id: 'photo', peerId: '4', kind: 'image', text: '', file: { name: 'lịch.jpg' } },
        { ...hit, id: 'group', peerId: '3', out: false, senderName: 'Lê Gia Bảo' },
        { ...hit, id: 'title', peerId: '4', kind: 'event', event: { title: 'lịch' } },
        {
          ...hit,
          id: 'vote',
          peerId: '4',
          text: 'Khi nào?',
          kind: 'poll',
          poll: { question: 'Khi nào?', options: ['Như lịch'] },
        },
      ]);
    });
    const lines = ['You: lịch', '🖼 Photo lịch.jpg', 'Lê Gia Bảo: lịch', '📅 lịch', '…nào? Như lịch'];
    await eventually(async () => assert.deepEqual(await found.allTextContents(), lines));
  });

  // A line is cut only where the words stand too far back: "em gửi" is near the start and leaves
  // it whole. For "ký giá" the cut goes by "giá", which comes first in the text though last in the
  // query. Thai has no spaces between words, so there the cut falls within the run of letters and
  // leaves 6 of the 20.
  await t.test('shows the place where the words are', async () => {
    const long = 'Chào chị, em gửi lại bảng giá, còn Hợp đồng thuê xe thì mai ký';
    const thai = `${'ก'.repeat(20)}ที่นี่สัญญา`;
    for (const [query, text, line] of [
      ['hợp đồng', long, '…giá, còn Hợp đồng thuê xe thì mai ký'],
      ['em gửi', long, long],
      ['ký giá', long, '…lại bảng giá, còn Hợp đồng thuê xe thì mai ký'],
      ['สัญญา', thai, `…${'ก'.repeat(6)}ที่นี่สัญญา`],
    ] as const) {
      await type(query);
      await answer(query, text);
      await eventually(async () => assert.deepEqual(await found.allTextContents(), [line]));
    }
  });

  // The back end does answer with a hit, but the list has no chat for the peer "self", so no row
  // may appear.
  await t.test('has nothing of what has no chat', async () => {
    await type('khám');
    await answer('khám', 'khám răng', 'self');
    assert.equal(await found.count(), 0);
  });

  // The related search gives both texts, and "thuê xe" is also in the plain answer. It has to
  // stand once, with the related rest below. The filter lets both through for this one query and
  // none for others.
  await t.test('shows below what is related, and nothing twice', async () => {
    await page.evaluate(() => {
      const hit = (text: string) => ({ id: text, peerId: '4', text, kind: 'text', out: false, ts: 1 });
      talvero.searchSemantic = async (query: string) =>
        ['thuê xe', 'đặt taxi'].filter(() => query === 'thuê').map(hit);
    });
    await type('thuê');
    await answer('thuê', 'thuê xe');
    await eventually(async () => assert.deepEqual(await found.allTextContents(), ['thuê xe', 'đặt taxi']));
  });

  // The first answer arrives while another screen is shown and is lost. `answer` has struck that
  // question off, so the second call works only because the page has asked again on its return.
  await t.test('is there again when the chat list comes back', async () => {
    await type('báo giá');
    await page.click('#railTasks');
    await answer('báo giá', 'too late');
    await page.click('#railChat');
    await page.clock.runFor(200);
    assert.equal(await found.count(), 0);
    await answer('báo giá', 'gửi báo giá');
    assert.deepEqual(await found.allTextContents(), ['gửi báo giá']);
  });
});

// The old message isn't among the newest ones that a chat loads first. It comes only with a
// request that has `before`, and 300 ms late, so there is time to move the focus while the page
// still waits for it.
test('a message that was found is shown, however old it is', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t, () => {
    const message = (id: string, text = id) => ({
      id,
      peerId: '4',
      text,
      kind: 'text',
      out: false,
      ts: 1,
      state: 'read',
    });
    const photo = {
      ...message('photo', ''),
      kind: 'image',
      file: { name: 'Receipt.jpg', fstate: 'offered' },
    };
    talvero.searchMessages = async () => [message('old')];
    talvero.getMessages = async (_: string, { before = '' } = {}) =>
      before
        ? new Promise(answer => setTimeout(answer, 300, { items: [message('old')], hasMore: false }))
        : {
            items: [
              message('log', `fault of a disk\n${'line\n'.repeat(99)}disk fault`),
              photo,
              ...Array.from({ length: 200 }, (_, i) => message(`new ${i}`)),
            ],
            hasMore: true,
          };
  });
  await page.fill('#searchInput', 'old');
  await page.press('#msgResults [data-hit]', 'Enter');
  await page.locator('#msgInput:focus').waitFor();
  // The focus goes back to the search before the old message has arrived. Its arrival may show it,
  // but must not pull the focus away.
  await page.focus('#searchInput');
  await page.locator('[id="m:old"]').waitFor();
  // Leaves time for a late change of focus, which the check right after the message's arrival
  // could miss.
  await page.waitForTimeout(100);
  assert.ok(await page.isVisible('#searchInput:focus'), 'whoever has gone on elsewhere stays there');
  // Now the message is loaded and nobody has moved on, so it gets the focus itself.
  await page.press('#msgResults [data-hit]', 'Enter');
  await page.locator('[id="m:old"]:focus').waitFor();

  // Also by the search in its chat, and where a long text is folded.
  await page.reload();
  await page.click('#chatList [data-chat="4"]');
  await page.click('#chatSearchBtn');
  const count = page.locator('#msgSearchCount');
  await page.fill('#msgSearchInput', 'disk fault');
  await page.locator('#messages >> text=disk fault').waitFor();
  const log = page.locator('[data-id="log"]');
  // The first line holds both words too, but the other way round, and the phrase is in the last
  // one. So the top of this long message has to be above the window and its end within it.
  await eventually(async () => {
    const { y, height } = (await log.boundingBox())!;
    assert.ok(y < 0 && y + height < 700, 'its last line is in the middle');
  });
  // The photo has no text: its file's name is what matches, whatever the case of the letters.
  await page.fill('#msgSearchInput', 'receipt');
  await count.and(page.getByText('1/1')).waitFor();
  // None of the loaded messages has this word, so the search in the chat has to fetch the older
  // ones as well.
  await page.fill('#msgSearchInput', 'old');
  await page.locator('[id="m:old"]').waitFor();
  assert.equal(await count.innerText(), '1/1');
});

test('Enter opens what was found first, and with a colleague everybody is back', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, () => {
    // Stands as the mapping function of `Array.from`, which passes the index second. One hit more
    // than the 30 that are shown makes the note about the newest appear.
    const found = (_: unknown, i: number) => ({
      id: `hit ${i}`,
      peerId: '5',
      text: 'mực in',
      kind: 'text',
      ts: 1,
    });
    talvero.searchMessages = async (text: string) =>
      text === 'mực in' ? Array.from({ length: 31 }, found) : [];
  });
  const rows = page.locator('#chatList [data-chat]');
  // Taken before any search, as the number that has to be reached again once a colleague was
  // opened.
  const count = await rows.count();
  const isOpen = (id: string) => page.locator(`#chatList [data-chat="${id}"][aria-current="true"]`).waitFor();
  const search = page.locator('#searchInput');
  for (const open of [() => search.press('Enter'), () => rows.first().click()]) {
    await search.fill('quoc dat');
    await eventually(async () => assert.equal(await rows.count(), 1));
    await open();
    await isOpen('4');
    await eventually(async () => assert.equal(await rows.count(), count));
    assert.equal(await search.inputValue(), '');
  }

  // No colleague has this name, so Enter goes on to the first of the messages. Unlike after
  // opening a colleague, the search text stays.
  await search.fill('mực in');
  await page.getByText('Only the newest 30 are shown').waitFor();
  const nothing = page.getByText('accents count. Files are found in Documents');
  assert.equal(await nothing.isVisible(), false);
  await search.press('Enter');
  await page.locator('#chatHead', { hasText: 'Trang' }).waitFor();
  assert.equal(await search.inputValue(), 'mực in', 'there are more to look at');
  // Names are found without accents but messages aren't, so a query without any gets the hint that
  // they count.
  await search.fill('muc in');
  await nothing.waitFor();
  // Whoever has typed them isn't told to.
  for (const text of ['mực đỏ', '0903 226']) {
    // The number has no letters that could take an accent, so it gets the shorter text as well.
    await search.fill(text);
    await page.getByText('Nothing found. Files are found in Documents.').waitFor();
  }
});

test('what was found gives way to the whole list', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t, () => {
    const hit = { id: 'old', peerId: '5', text: 'hợp đồng thuê', kind: 'text', ts: 1 };
    talvero.searchMessages = async (text: string) => (text === hit.text ? [hit] : []);
  });
  const search = page.locator('#searchInput');
  const hit = page.locator('#msgResults [data-hit]');
  const rows = page.locator('#chatList [data-chat]');
  const tab = (name: string) => page.click(`[data-filter="${name}"]`);
  await search.fill('hợp đồng thuê');
  await hit.click();
  await page.locator('#chatHead', { hasText: 'Trang' }).waitFor();
  // The unread message puts a badge on chat 4, which tells below that its row is back, in the tab
  // for unread chats, too.
  await tell('onUnread', { peerId: '4', unread: 1 });
  // Each of the three ways has to clear the search. "all" is already the chosen tab when it is
  // pressed, so it can't narrow anything.
  for (const press of [() => page.click('#railChat'), () => tab('all'), () => tab('unread')]) {
    await search.fill('hợp đồng thuê');
    await hit.waitFor();
    await press();
    await page.locator('#chatList [data-chat="4"] .badge').waitFor();
    await hit.waitFor({ state: 'detached' });
    assert.equal(await search.inputValue(), '');
  }

  // A tab still narrows the names that were found.
  await tab('all');
  await search.fill('tang');
  await eventually(async () => assert.equal(await rows.count(), 3));
  // Two of the three names found are groups, so the tab has something to show and the text stays.
  await tab('group');
  await eventually(async () => assert.equal(await rows.count(), 2));
  assert.equal(await search.inputValue(), 'tang');

  // Whoever asks for what is unread wants all of it, and no old message below.
  await search.fill('quoc dat');
  // "group" is still chosen, so "all" counts as a change of tab that finds a name, and keeps the
  // text. "unread" clears it in any case: more than the one row that "quoc dat" finds shows that
  // it did.
  await tab('all');
  await tab('unread');
  await eventually(async () => assert.ok((await rows.count()) > 1));
  assert.equal(await search.inputValue(), '');
});

test('whoever types finds the second one, too, and what was being written stays as it was', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, () => {
    const hit = (id: string) => ({ id, peerId: '5', text: id, kind: 'text', ts: 1 });
    talvero.searchMessages = async (text: string) => (text === 'n' ? [hit('first'), hit('second')] : []);
  });
  const draft = page.locator('#msgInput');
  // One row alone can be reached with the Tab key. It is the open chat's, once there is one, and
  // the arrow keys lead to the others.
  const reached = page.locator('#chatList [tabindex="0"]');
  assert.equal(await reached.count(), 1);
  await page.click('#chatList [data-chat="4"]');
  await draft.fill('half a');
  await eventually(async () =>
    assert.deepEqual(await reached.evaluateAll(rows => rows.map(row => row.dataset.chat)), ['4']),
  );
  const search = page.locator('#searchInput');
  const chats = page.locator('#chatList [data-chat]');
  const found = page.locator('#msgResults [data-hit]');
  // Rows have a `data-key` and the search field has none, so a key here means that the focus is on
  // a row.
  const focused = () => page.evaluate(() => (document.activeElement as HTMLElement).dataset.key);
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };

  await search.fill('n');
  await found.nth(1).waitFor();
  assert.equal(await page.locator('#msgResults [tabindex="0"]').count(), 1);
  // Chats and messages in the order in which the arrow keys pass through them. More than three,
  // with two hits at the end, means at least two chats, so `ids[1]` below is a chat and not a
  // message.
  const ids = await page.locator('#sidebar .chat-item').evaluateAll(rows => rows.map(row => row.dataset.key));
  assert.ok(ids.length > 3 && ids.at(-1) === 'second');
  await press('ArrowDown');
  assert.equal(await focused(), ids[1], 'the first one is what Enter opens');
  // End goes to the last hit, "second", and one step up from there is "first".
  await press('End', 'ArrowUp');
  assert.equal(await focused(), 'first', 'also among the messages');
  // Up from the very first row leads back into the field.
  await press('Home', 'ArrowUp');
  assert.equal(await search.evaluate(field => field === document.activeElement), true);
  await press('ArrowDown', 'Enter');
  await page.locator(`#chatList [data-chat="${ids[1]}"][aria-current="true"]`).waitFor();

  // Whoever goes on typing at a hit means the search.
  await search.fill('quo');
  // The focus is on a row when the rest is typed, yet the letters have to be added to the search
  // text, and Enter then opens the one colleague left.
  await press('ArrowDown');
  assert.ok(await focused());
  await page.keyboard.type('c dat');
  assert.equal(await search.inputValue(), 'quoc dat');
  await eventually(async () => assert.equal(await chats.count(), 1));
  await press('Enter');
  await page.locator('#chatList [data-chat="4"][aria-current="true"]').waitFor();
  // After the chat was opened, a letter goes to the end of the draft that was left in it.
  await press('x');
  assert.equal(await draft.inputValue(), 'half ax');
});

test('what the keyboard has reached stays where it is, and is what opens', {
  skip: withoutBrowser,
}, async t => {
  const { page, tell } = await openScripted(t);
  const search = page.locator('#searchInput');
  const rows = page.locator('#chatList [data-chat]');
  const draft = page.locator('#msgInput');
  const ids = () => rows.evaluateAll(rows => rows.map(row => row.dataset.chat!));
  const isOpen = (id: string) => page.locator(`#chatList [data-chat="${id}"][aria-current="true"]`).waitFor();

  await rows.last().hover(); // the pointer comes from the list
  // The pointer rests on the list, which otherwise holds the rows in place. A new search text has
  // to order them anew all the same, with the best match first.
  await search.fill('an');
  await rows.first().getByText('Ăn trưa').waitFor();
  await search.fill('tang');
  await eventually(async () => assert.equal(await rows.count(), 3));
  const [first, second] = await ids();
  // The time lies about 17 minutes ahead, so by activity this chat would move up. During a search
  // the rows keep their places, and Enter opens the one that was first before.
  await tell('onMessageNew', {
    id: 'new',
    peerId: second!,
    text: 'just now',
    kind: 'text',
    ts: Date.now() + 1e6,
    out: false,
    state: 'delivered',
  });
  // Without waiting for the new text in the row, the order might be compared before the list was
  // drawn again.
  await page.locator(`#chatList [data-chat="${second}"]`, { hasText: 'just now' }).waitFor();
  assert.deepEqual((await ids()).slice(0, 2), [first, second]);
  await search.press('Enter');
  await isOpen(first!);

  // Also for whoever writes without the Enter key, on each screen with the list.
  for (const screen of ['#railChat', '#railToday']) {
    // Emptied first, so that the text typed in the pass before can't be taken for what this one
    // types.
    await draft.fill('');
    await page.click(screen);
    await page.locator('#chatList [tabindex="0"]').focus();
    await page.keyboard.press('ArrowDown');
    const reached = await page.evaluate(() => (document.activeElement as HTMLElement).dataset.chat!);
    await page.keyboard.type('not yet');
    await isOpen(reached);
    assert.equal(await draft.inputValue(), 'not yet');
  }
});

test('what was found is gone once it is recalled', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t, () => {
    // Kept before the function is replaced, since the replacement calls it for the chat's other
    // messages.
    const { getMessages } = talvero;
    const hit = { id: 'old', peerId: '4', text: 'họp thứ tư', kind: 'text', ts: 1, out: true };
    let isThere = true;
    talvero.getMessages = async (...asked: unknown[]) => {
      const page = await getMessages(...asked);
      return asked[0] === '4' ? { ...page, items: [hit, ...page.items] } : page;
    };
    talvero.searchMessages = async () => (isThere ? [hit] : []);
    Object.assign(globalThis, { recall: () => (isThere = false) });
  });
  await page.fill('#searchInput', 'thứ tư');
  const hit = page.locator('#msgResults [data-hit]');
  await hit.click();
  await page.locator('#messages', { hasText: 'họp thứ tư' }).waitFor();
  // The back end has to forget the message before the page hears of it, so that a search repeated
  // on that event no longer finds it.
  await page.evaluate(() => (globalThis as any).recall());
  await tell('onMessageDeleted', { id: 'old', peerId: '4' });
  await hit.waitFor({ state: 'detached' });
});

test('search in the open chat', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t);
  // With no chat open, the keys lead to the search over all chats; further down the same keys open
  // the one within the chat.
  await page.keyboard.press('Control+f');
  await page.locator('#searchInput:focus').waitFor(); // none is open yet
  await page.click('#chatList [data-chat="4"]');
  for (const text of ['Meeting at 9', 'Mã khóa', 'the second meeting']) {
    await page.fill('#msgInput', text);
    await page.press('#msgInput', 'Enter');
    await page.locator('#messages', { hasText: text }).waitFor();
  }
  await page.keyboard.press('Control+f');
  const count = page.locator('#msgSearchCount');
  // The count starts at the newest match, Enter steps to the older one and then round to the
  // newest again. "x" is added to "MEET", which leaves nothing to step through.
  for (const [key, shown] of [
    ['', ''],
    ['MEET', '2/2'],
    ['Enter', '1/2'],
    ['Enter', '2/2'],
    ['x', '0 results'],
    ['Enter', '0 results'],
  ] as const) {
    if (key === 'Enter') await page.keyboard.press(key);
    else await page.keyboard.type(key);
    assert.equal(await count.innerText(), shown);
  }
  // Both words have to be in the message, in any order, so only "the second meeting" is left.
  await page.fill('#msgSearchInput', 'meeting second');
  assert.equal(await count.innerText(), '1/1');
  await page.fill('#msgSearchInput', 'khoá'); // another keyboard program puts the tone there
  assert.equal(await count.innerText(), '1/1');
  await page.keyboard.press('Escape');
  assert.equal(await page.isVisible('#msgSearch'), false);
});
