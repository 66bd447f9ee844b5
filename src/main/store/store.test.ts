/*
 * Checks what the store keeps on disk and what it makes of files that are old, incomplete or
 * damaged. The tests change a store in a folder of its own and then look at data.json, at a
 * restarted store or at a copy of the folder; others begin with a prepared data.json. Ordinary
 * changes are written with a delay, so a test either calls flush or waits with until before it
 * looks at the files.
 */
import assert from 'node:assert/strict';
import { cpSync, existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { until } from '../../../test/kit/peers.ts';
import { message, openStore } from '../../../test/kit/store.ts';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import { noteChatId } from '../../shared/messages/chats.ts';
import { fileOf, type StoredFile } from '../../shared/messages/kinds.ts';
import { DAY_MS } from '../../shared/units.ts';
import { Store } from './store.ts';

/**
 * The top-level keys of data.json in the order in which a new store writes them. A key that is
 * added, removed or moved there has to change here too.
 */
const KEYS =
  'peers messages groups mutes pinnedChats avatars reminders flags fingerprints notes aiChats fileFolders unread deleted deletedUpTo historyUpTo outbox leftFiles untold unsent remembered';
const ids = (messages: { id: string }[]) => messages.map(({ id }) => id).join(' ');
const saved = (folder: string) => JSON.parse(readFileSync(join(folder, 'data.json'), 'utf8'));

test('the file is one object with its keys in order, written some time after the first change', async t => {
  const { folder, store } = openStore(t);
  assert.ok(!existsSync(join(folder, 'data.json')));
  store.setFlag('ui.zoom', '1');
  // The second value replaces the first before anything is expected on disk, and only the later
  // one may end up in the file.
  store.setFlag('ui.zoom', '2');
  await until(() => existsSync(join(folder, 'data.json')));
  assert.equal(Object.keys(saved(folder)).join(' '), KEYS);
  assert.deepEqual(saved(folder).flags, { 'ui.zoom': '2' });
  await until(() => readdirSync(folder).join() === 'data.json,thumbs'); // the journal is needless now
});

test('a new name of a colleague is saved as soon as a message', { timeout: 20_000 }, async t => {
  const { folder, store } = openStore(t);
  const peer = { deviceId: 'binh', name: 'PC-07', ip: '', chatPort: 1, online: true, lastSeen: 1 };
  store.upsertPeer(peer);
  // The flush makes sure that data.json exists, since saved() throws without it.
  store.flush();
  // A change of lastSeen alone comes before the new name. The name must still reach data.json
  // within the 20 seconds of the timeout, without another flush.
  store.upsertPeer({ ...peer, lastSeen: 2 });
  store.upsertPeer({ ...peer, name: 'Bình' });
  await until(() => saved(folder).peers.binh.name === 'Bình');
});

test('whoever stayed was seen until the program ended, also by a power cut, and who had left no later', t => {
  const { folder, store, clock } = openStore(t);
  const came = clock.now;
  const peer = { name: 'An', ip: '', chatPort: 1, lastSeen: came };
  store.upsertPeer({ ...peer, deviceId: 'stayed', online: true });
  store.upsertPeer({ ...peer, deviceId: 'left', online: false });
  // Acts out a power cut: the folder is copied while the first store is still open and hasn't been
  // closed in order, and a second store starts from the copy with a clock of its own. The results
  // are offsets from the time at which both peers came.
  const seenAfterCrash = (now: number) => {
    const copy = temporaryFolder();
    cpSync(folder, copy, { recursive: true, preserveTimestamps: true });
    const found = new Store(copy, { now: () => now });
    t.after(() => found.flush());
    return ['stayed', 'left'].map(id => found.getPeer(id)!.lastSeen - came);
  };
  store.flush();
  clock.now += 2 * DAY_MS;
  store.noteRunning();
  // The second store starts a day after the last noteRunning. "stayed" gets the time of that call,
  // two days after coming, and not the time of the start; "left" keeps its own.
  assert.deepEqual(seenAfterCrash(clock.now + DAY_MS), [2 * DAY_MS, 0]);
  // Here the start lies before the recorded time, at 5 ms after coming. lastSeen is held down to
  // the present, so nobody was seen in the future.
  assert.deepEqual(seenAfterCrash(came + 5), [5, 0], 'the clock was ahead until then');
});

test('everything is there again after a restart, whatever its id', t => {
  const desk = openStore(t);
  const { store } = desk;
  const peer = { name: 'An', ip: '10.0.0.2', chatPort: 1, online: true, lastSeen: 1 };
  // Two of the ids are also names that every plain object inherits. A record looked up in such an
  // object, or assigned to it, could be confused with these.
  const messages = ['__proto__', 'constructor', 'an'].map(peerId => {
    store.upsertPeer({ ...peer, deviceId: peerId, bday: '25-12' });
    // Setting bday to undefined has to remove it. The strict comparison after the restart would
    // fail if the old birthday came back.
    store.upsertPeer({ ...peer, deviceId: peerId, bday: undefined, online: false });
    store.upsertGroup({ groupId: peerId, name: peerId, createdBy: 'an', createdTs: 1, members: [] });
    store.setFingerprint(peerId, 'ab'.repeat(32));
    store.setPeerAvatar(peerId, 'hash', 'data:image/png;base64,AA==');
    store.setMuted(peerId, true);
    store.setChatPinned(peerId, true);
    store.setFileFolder(peerId, 'Ăn trưa');
    const post = message({ peerId, out: true, text: 'Chào 👋\n"', delivery: {} });
    store.addMessage(post);
    store.noteDelivery(post, '__proto__', true);
    return post;
  });
  // Undoes one of the three settings, so that the restart must also remember a removal.
  store.setMuted('an', false);
  const after = desk.restart();
  for (const post of messages) {
    const id = post.peerId;
    assert.deepEqual(after.getPeer(id), { ...peer, deviceId: id, online: false });
    assert.equal(after.getGroup(id)?.name, id);
    assert.equal(after.getFingerprint(id)?.length, 64);
    assert.equal(after.getPeerAvatar(id)?.hash, 'hash');
    assert.equal(after.isMuted(id), id !== 'an');
    assert.equal(after.getFileFolder(id), 'Ăn trưa');
    assert.deepEqual(after.getMessages(id), [post]);
    // "__proto__" has confirmed the message, so nothing is pending for it. "toString" has not, and
    // the inherited method of that name must not pass for a confirmation.
    assert.equal(ids(after.getPending(id, '__proto__')), '');
    assert.equal(ids(after.getPending(id, 'toString')), post.id);
  }
  assert.equal(after.getPeer('toString'), undefined);
  assert.equal(after.getPinnedChats().an, true);
});

test('a reminder names its chat as it is called by then', t => {
  const desk = openStore(t);
  // The name itself contains a colon, so cutting the text at its first colon would not find where
  // the name ends.
  const group = { groupId: 'g', name: 'Dự án: Cầu', createdBy: 'me', createdTs: 1, members: [] };
  desk.store.upsertGroup(group);
  // The first two texts have the whole name in front of a colon, the second one after an arrow.
  // The third merely shares the word "Cầu" and must stay as it is.
  const texts = ['Dự án: Cầu: Gửi bản vẽ', 'Bạn → Dự án: Cầu: 📎 Kế hoạch.xlsx', '📅 9:00 Cầu'];
  for (const [at, text] of texts.entries()) desk.store.addReminder({ id: text, at, text, chatId: 'g' });
  // The same text belongs to another chat here, so the new name of the group must not touch it.
  desk.store.addReminder({ id: 'other', at: 9, text: texts[0]!, chatId: 'binh' });
  const note = desk.store.createNote('Họp tuần', 'n', 1);
  desk.store.addReminder({ id: 'note', at: 10, text: 'Họp tuần: In tài liệu', chatId: noteChatId(note.id) });
  desk.store.renameNote(note.id, 'Họp tháng');
  desk.store.upsertGroup({ ...group, name: 'Cảng' });
  assert.deepEqual(
    desk
      .restart()
      .getReminders()
      .map(({ text }) => text),
    ['Cảng: Gửi bản vẽ', 'Bạn → Cảng: 📎 Kế hoạch.xlsx', '📅 9:00 Cầu', texts[0], 'Họp tháng: In tài liệu'],
  );
});

test('a file of another version keeps its order and what this one does not know', t => {
  const { folder, store } = openStore(t, {
    'data.json': '{ "future": {"a": [1, "]"]}, "flags": {"locale": "vi"},\n "messages": {} }',
  });
  store.setFlag('locale', 'en');
  store.flush();
  const rest = KEYS.split(' ').filter(key => key !== 'flags' && key !== 'messages');
  assert.deepEqual(Object.keys(saved(folder)), ['future', 'flags', 'messages', ...rest]);
  assert.deepEqual(saved(folder).future, { a: [1, ']'] });
});

test('messages that other versions stored incomplete stay, and disturb no other', t => {
  const kinds = [
    'text',
    'task',
    'task-update',
    'event',
    'note-update',
    'note-lock',
    'pin',
    'sticker',
  ] as const;
  // These messages have no time, and those of special kinds lack the details that belong to their
  // kind. They lie between two complete ones, to show whether order and paging survive.
  const odd = kinds.map((kind, i) => message({ id: `${i}`, kind: kind as 'text', ts: undefined }));
  const messages = { binh: [message({ id: 'first', ts: 1 }), ...odd, message({ id: 'last', ts: 9 })] };
  const { store } = openStore(t, { 'data.json': { messages } });
  assert.deepEqual([store.getTasks(), store.getEvents(), store.getNote('binh').text], [[], [], '']);
  // Without a ts to sort by, the incomplete messages keep their places from the file.
  assert.equal(ids(store.getMessages('binh')), 'first 0 1 2 3 4 5 6 7 last');
  assert.equal(ids(store.getMessagesPage('binh', { limit: 1 }).items), 'last');
  assert.equal(ids(store.getMessagesPage('binh', { before: 'last' }).items), 'first 0 1 2 3 4 5 6 7');
  assert.equal(ids(store.getMessagesPage('binh', { before: 'first' }).items), '');
  // Message 1 is the task without details; deleting it must work as well.
  assert.ok(store.deleteLocalMessage('1'));
});

// Each case breaks the file at another point. The last two begin with readable sections, so the
// damage must be noticed even after some data has been taken in, also within a key that the store
// doesn't know.
for (const [what, content] of [
  ['cut off', '{"peers":{},"messages":{"an":[{"id":"1","te'],
  ['empty', ''],
  ['no object', '[1]'],
  ['followed by rubbish', '{"flags":{}}}'],
  ['damaged where nobody looks', '{"flags":{},"future":{"a":,}}'],
])
  test(`a data file that is ${what} is set aside before an empty store begins`, t => {
    // Keeps the expected error message out of the test's output.
    t.mock.method(console, 'error', () => {});
    const { folder, store } = openStore(t, { 'data.json': content });
    assert.deepEqual(store.getSummary(), []);
    store.setFlag('locale', 'vi');
    store.flush();
    const aside = readdirSync(folder).find(name => name.startsWith('data.json.damaged-'));
    // The file set aside must hold the very same text, so that nothing of it is lost when the new
    // store saves.
    assert.equal(readFileSync(join(folder, aside!), 'utf8'), content);
  });

const picture = (fileId: string, thumb: string): { kind: 'image'; file: StoredFile } => ({
  kind: 'image',
  file: { fileId, thumb, name: 'a.png', size: 1, mime: 'image/png', fstate: 'offered', received: 0 },
});

test('thumbnails move into files of their own at the first save', async t => {
  const desk = openStore(t);
  const data = 'data:image/jpeg;base64,SGVsbG8=';
  const odd = 'data:image/svg+xml,%3Csvg/%3E';
  // Two messages share one thumbnail. The third id would lead out of the thumbs folder if it were
  // used as a file name, and the last picture is no base64 JPEG; both of these keep their data in
  // the message.
  const pictures = [
    picture('id-1', data),
    picture('id-1', data),
    picture('../id-2', data),
    picture('id-3', odd),
  ];
  const posts = desk.add(...pictures);
  // Until the first save, the thumbnail is still the data that came with the message.
  assert.equal(fileOf(posts[0]!)?.thumb, data);
  await until(() => existsSync(join(desk.folder, 'data.json')));
  const store = desk.restart();
  const path = join(desk.folder, 'thumbs/id-1.jpg');
  assert.equal(readFileSync(path, 'utf8'), 'Hello');
  assert.deepEqual(readdirSync(join(desk.folder, 'thumbs')), ['id-1.jpg']);
  assert.deepEqual(
    posts.map(({ id }) => fileOf(store.getById(id)!)?.thumb),
    [pathToFileURL(path).href, pathToFileURL(path).href, data, odd],
  );
  // A message that comes without a thumbnail gets the one stored for the same fileId after a
  // restart.
  const [copy] = desk.add({ ...picture('id-1', ''), id: 'copy' });
  assert.equal(fileOf(desk.restart().getById(copy!.id)!)?.thumb, pathToFileURL(path).href);
});

test('a thumbnail goes with the last message that has it', async t => {
  const desk = openStore(t);
  const thumbs = () => readdirSync(join(desk.folder, 'thumbs')).join(' ');
  const [gone, one, awaited] = desk.add(
    picture('gone', 'data:image/jpeg;base64,SGVsbG8='),
    picture('shared', 'data:image/jpeg;base64,SGVsbG8='),
    { ...picture('awaited', 'data:image/jpeg;base64,SGVsbG8='), out: true },
    picture('shared', 'data:image/jpeg;base64,SGVsbG8='),
  );
  desk.restart();
  assert.equal(thumbs(), 'awaited.jpg gone.jpg shared.jpg');
  // One of the two messages with "shared" remains, so its thumbnail stays. That of "awaited", a
  // message sent from here, stays as well, although the message is deleted; only gone.jpg goes.
  for (const { id } of [gone!, one!, awaited!]) desk.store.deleteLocalMessage(id);
  // The flag gives the restarted store something to save; the needless thumbnail disappears some
  // time after that.
  desk.restart().setFlag('a', 'b');
  await until(() => thumbs() === 'awaited.jpg shared.jpg');
});

test('a download that was cut off by the end of the program can be asked for again', t => {
  const desk = openStore(t);
  const [received, own] = desk.add(picture('a', ''), { ...picture('b', ''), out: true });
  for (const { id } of [received!, own!])
    desk.store.updateFile(id, { fstate: 'downloading', received: 7, path: '/tmp/a', thumb: undefined });
  const store = desk.restart();
  const { fstate, received: count, path } = fileOf(store.getById(received!.id)!)!;
  // The count and the path survive next to "failed", so the part already received isn't forgotten.
  assert.deepEqual([fstate, count, path], ['failed', 7, '/tmp/a']);
  // For a message sent from here the state stays "downloading", and its path is still listed among
  // the sent files.
  assert.equal(fileOf(store.getById(own!.id)!)?.fstate, 'downloading');
  assert.deepEqual(
    store.getSentFiles().map(({ file }) => [file.fileId, file.path]),
    [['b', '/tmp/a']],
  );
});

test('texts saved by an old version move into a note, once', t => {
  // In the order of the chat, b with ts 9 comes before a with ts 5. The note therefore takes 9 as
  // its time, while its messages are sorted to a b.
  const old = [
    message({ id: 'b', peerId: 'self', ts: 9, text: 'Mua sữa' }),
    message({ id: 'task', peerId: 'self', kind: 'task', task: { taskId: 't', title: 'Báo cáo' } }),
    message({ id: 'a', peerId: 'self', ts: 5, text: 'Wifi' }),
  ];
  const desk = openStore(t, { 'data.json': { messages: { self: old } } });
  // The first round sees the store that made the move, the second a restarted one, which must not
  // move anything again or add a second note.
  for (const store of [desk.store, desk.restart()]) {
    assert.equal(ids(store.getMessages('self')), 'task');
    assert.equal(ids(store.getMessages('note:migrated-saved-messages')), 'a b');
    const [note, ...others] = store.getNotes();
    assert.deepEqual([note?.name, note?.ts, others.length], ['Ghi chú cũ', 9, 0]);
  }
});
