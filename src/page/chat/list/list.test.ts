/*
 * Checks which conversations the list holds, in what order, and what each row and its preview line
 * say, by comparing plain strings and the rows' HTML text, so no page is opened. Most tests fill
 * the shared `state.chats` with made-up records, then call `sortedChats`, `shownChats` or
 * `chatRow`, which read that same state. Hence everything a test sets there has to be undone
 * before the next one runs.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { chatRecord as chat } from '../../../../test/kit/chat-record.ts';
import '../../../../test/kit/page-texts.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { DAY_MS } from '../../../shared/units.ts';
import type { ChatRecord } from '../../state.ts';

/**
 * These are loaded in the module's body, which runs once the imports above, with the texts of the
 * page among them, have been evaluated.
 */
const { chatRow, shownChats } = await import('./list.ts');
const { sortedChats } = await import('./order.ts');
const { previewText } = await import('../preview.ts');
const { state } = await import('../../state.ts');

/**
 * The cast hides missing fields from the type checker, so a test has to name each field that its
 * case reads. What it passes wins over the defaults.
 */
const message = (more: object) =>
  ({ id: 'm', peerId: 'p', ts: 1, out: false, text: '', ...more }) as StoredMessage;
const names = (chats: ChatRecord[]) => chats.map(one => one.name).join(' ');

// The tests share one `state`: without this, the assistant mode set in one of them would empty the
// lists of ordinary chats in those after it.
afterEach(() => Object.assign(state, { chats: [], railMode: 'chat' }));

// The times give 9, 8, 7, 6: a reaction counts as activity, a chat without messages has its
// `createdAt`, and "ahead" is placed by its `heardTs` 6, not by its `ts` 99. Among those without
// any activity, Zung is first for being online. The rest need the Vietnamese collation: by
// character codes, Dũng would precede Ánh.
test('pinned chats come first, then the latest activity, then who is online, then the name', () => {
  const spoke = (ts: number, kind = 'text') => ({ preview: message({ ts, kind }) });
  state.chats = [
    chat('Đạt'),
    chat('Dũng'),
    chat('Ánh'),
    chat('Zung', { online: true }),
    chat('old', spoke(9, 'reaction')),
    chat('ahead', { preview: message({ ts: 99, heardTs: 6, kind: 'text' }) }),
    chat('new', spoke(8)),
    chat('assistant', { createdAt: 7 }),
    chat('pinned', { pinned: true }),
  ];
  assert.equal(names(sortedChats()), 'pinned old new assistant ahead Zung Ánh Dũng Đạt');
});

// First the answer's 9 beats An's 8. Once the question waits as `newest`, the group counts with 5
// and falls below An, in line with the text that its row then shows.
test('an answer behind a message that waits moves its chat no more than it changes the line', () => {
  const question = message({ id: 'q', ts: 5, kind: 'text' });
  const answer = message({ ts: 9, kind: 'event-rsvp', eventRsvp: { eventId: 'e', status: 'going' } });
  const group = chat('Kế toán', { preview: answer });
  state.chats = [chat('An', { preview: message({ ts: 8, kind: 'text' }) }), group];
  assert.equal(names(sortedChats()), 'Kế toán An');
  Object.assign(group, { unread: 1, newest: question });
  assert.equal(names(sortedChats()), 'An Kế toán');
});

// The note is in neither mode. In the assistant's mode the tab is ignored, so asking for "unread"
// still gives the assistant's chat.
test('the list holds what its tab and the search text ask for', () => {
  state.chats = [
    chat('Kế toán', { kind: 'group', unread: 2 }),
    chat('Kế bên'),
    chat('Trợ lý', { kind: 'assistant' }),
    chat('Kế hoạch', { kind: 'note' }),
  ];
  for (const text of ['KẾ', 'ke']) assert.equal(names(shownChats('all', text)), 'Kế bên Kế toán');
  assert.equal(names(shownChats('unread', '')), 'Kế toán');
  state.railMode = 'assistant';
  assert.equal(names(shownChats('unread', '')), 'Trợ lý');
});

// "an" also lies within "Bảng" and "Văn", which is enough to be found but not to come first, even
// for a pinned chat. With two words it isn't enough: "văn an" doesn't find "Văn Thành".
test('names with a word that begins like the search text come first', () => {
  state.chats = [chat('Bảng tin', { pinned: true }), chat('Văn Đạt'), chat('Hoài An')];
  assert.equal(names(shownChats('all', 'an')), 'Hoài An Bảng tin Văn Đạt');
  state.chats.push(chat('Văn Quốc Đạt'), chat('Văn Thành'));
  assert.equal(
    names(shownChats('all', 'van dat ')),
    'Văn Đạt Văn Quốc Đạt',
    'without their middle name, too',
  );
  assert.equal(names(shownChats('all', 'văn an')), '');
});

for (const [text, found] of [
  ['lan', 'Lan, Lan Anh, Thị Lan, Lành'],
  ['hưng', 'Văn Hưng, Lê Tuấn Hưng, Hùng, Lê Văn Hùng'],
  ['lê hưng', 'Lê Tuấn Hưng, Lê Văn Hùng'],
  ['thúy', 'Thuý, Thúy Nga, Thuỷ'],
] as const)
  test(`whoever is called "${text}" comes before those who wrote later`, () => {
    // The order here is the order of time: Lành wrote last, at 99, and Thuý first, at 89. So
    // "thúy" has to lift the oldest chat to the top, though its tone mark is on another vowel.
    const all =
      'Lành, Lan Anh, Thị Lan, Lan, Hùng, Văn Hưng, Lê Văn Hùng, Lê Tuấn Hưng, Thuỷ, Thúy Nga, Thuý';
    state.chats = all
      .split(', ')
      .map((name, i) => chat(name, { preview: message({ ts: 99 - i, kind: 'text' }) }));
    const names = shownChats('all', text).map(({ name }) => name);
    assert.equal(names.join(', '), found);
  });

// The long text is cut to 299 letters and the ellipsis. `$&` and `{{question}}` must come out as
// they were written, though the one means something to `String.replace` and the other looks like a
// place to fill in. The same busy call is a missed one for its receiver and a plain one for its
// caller.
for (const [preview, fields] of [
  ['một hai', { kind: 'text', text: 'một\nhai' }],
  [`${'a'.repeat(299)}…`, { kind: 'text', text: 'a'.repeat(1e6) }],
  ['This message was recalled', { kind: 'image', deleted: true }],
  ['📎 File', { kind: 'file' }],
  ['🎤 Voice message 1:05', { kind: 'voice', file: { duration: 65 } }],
  ['🎤 Voice message', { kind: 'voice', file: {} }],
  ['✅ a b', { kind: 'task', task: { title: 'a\nb' } }],
  ['✅ Completed the task', { kind: 'task-update', taskUpdate: { taskId: 't', status: 'done' } }],
  ['✅ Reopened the task', { kind: 'task-update', taskUpdate: { taskId: 't', status: 'open' } }],
  ['📌 Unpinned a message', { kind: 'pin', pin: { refId: 'x' } }],
  ['📊 $& {{question}}', { kind: 'poll', poll: { question: '$& {{question}}', options: [] } }],
  ['📞 Missed call', { kind: 'call-log', callLog: { status: 'busy' } }],
  ['📅 Not going to the event', { kind: 'event-rsvp', eventRsvp: { eventId: 'e', status: 'no' } }],
  ['📞 Voice call', { kind: 'call-log', callLog: { status: 'busy' }, out: true }],
] as const)
  test(`previews ${preview.slice(0, 60)}`, () => assert.equal(previewText(message(fields)), preview));

// Names and texts come from other people, so the row has to hold them escaped, in the chat's name,
// the sender and the message alike.
test('a row shows what a peer wrote as text', () => {
  const { text } = chatRow(
    chat('<img src=x>', {
      unread: 3,
      mention: true,
      preview: message({ kind: 'text', text: '<script>', senderName: '"An"' }),
    }),
  );
  assert.match(text, /&lt;img src=x&gt;<\/span>/);
  assert.match(text, /&quot;An&quot;: <bdi>&lt;script&gt;/);
  assert.match(text, /badge seal">@ 3</);
  assert.doesNotMatch(text, /<(img|script)/);
});

test('what a colleague has read has its ticks, but no call', () => {
  const hasTicks = (more: object) =>
    chatRow(chat('An', { preview: message({ out: true, state: 'read', ...more }) })).text.includes(
      'tick read',
    );
  assert.ok(hasTicks({ kind: 'text' }));
  assert.ok(!hasTicks({ kind: 'call-log', callLog: { status: 'missed' } }));
});

// Lan and lan count as one name, so both get the first four characters of their code. Hùng has no
// namesake and gets none.
test('colleagues of one name are told apart by the codes of their computers', () => {
  state.chats = [
    chat('Lan', { id: 'a', code: 'BE3E-FF98-DBD6-956A' }),
    chat('lan', { id: 'b', code: '9AD8-EB7A-4F60-A65C' }),
    chat('Hùng', { id: 'c', code: '4F60-EB7A-9AD8-A65C' }),
  ];
  const codes = state.chats.map(one => />([\dA-F]{4})</.exec(chatRow(one).text)?.[1]);
  assert.deepEqual(codes, ['BE3E', '9AD8', undefined]);
});

// The front part of the name is moved into the `unseen` span, not dropped. A short name, or one
// with a dash in it, stays whole.
test('a long sender name leaves room for the text, and is still read out in full', () => {
  const shown = (senderName: string) =>
    chatRow(chat('Kế toán', { preview: message({ kind: 'text', text: 'ok', senderName }) })).text;
  assert.match(
    shown('Nguyễn Thị Phương Thảo'),
    /<span class="unseen">Nguyễn Thị <\/span>Phương Thảo: <bdi>ok/,
  );
  for (const name of ['Quốc Đạt', 'Hoa - Kế toán'])
    assert.match(shown(name), new RegExp(`>${name}: <bdi>ok`));
});

// The name in the list, Lan, wins over the `senderName` Minh that came with the message, and
// `forwardedFrom` wins over both.
test('a notebook names its author as they are called now, and not who has passed it on', () => {
  state.chats = [chat('Lan', { id: 'lan' })];
  const update = { kind: 'note-update', from: 'lan', senderName: 'Minh', note: { text: 'x' } } as const;
  const shown = (preview: StoredMessage) => chatRow(chat('Kế toán', { preview })).text;
  assert.match(shown(message(update)), /Lan: <bdi>/);
  assert.match(shown(message({ ...update, forwardedFrom: 'Hoa' })), /Hoa: <bdi>/);
});

// Three days back is neither today nor yesterday, and still within the week, so the weekday is
// enough: T and a digit, or CN for Sunday.
test('a row from another day says which one', () => {
  const ts = Date.now() - 3 * DAY_MS;
  const { text } = chatRow(chat('Kế toán', { preview: message({ kind: 'text', text: 'ok', ts }) }));
  assert.match(text, /<time[^>]*>(T\d|CN)</);
});
