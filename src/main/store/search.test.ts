/*
 * Checks how a store finds messages, first by their words and then by vectors of their meaning.
 * Each test opens a store of its own, fills it through add and compares the ids that a search
 * gives back, so the order of the answers counts as much as their choice. The vector tests also
 * follow the cycle in which pending hands out texts, set takes the vectors and delete asks for new
 * ones. Those that restart the store or begin with a file have to wait, because the vectors are
 * read in the background.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { eventually } from '../../../test/kit/eventually.ts';
import { until } from '../../../test/kit/peers.ts';
import { message, openStore } from '../../../test/kit/store.ts';
import { fold } from '../../shared/fold.ts';
import type { Store } from './store.ts';

/**
 * One joined string compares choice and order at once; no match gives an empty string.
 */
const ids = (messages: { id: string }[]) => messages.map(({ id }) => id).join(' ');
const nearest = ({ embeddings }: Store, vector: number[]) => embeddings.search(vector).map(({ m }) => m);

test('words are found in any case, with their diacritics and signs, newest first', t => {
  const { store, add } = openStore(t);
  // Messages without a peerId go to the chat "binh", which therefore comes before "note:n" here.
  // That decides between b and c, both of ts 5: c comes first although it was added later.
  add({ id: 'a', ts: 3, text: 'Họp (SÁNG) mai' }, { id: 'b', ts: 5, peerId: 'note:n', text: 'họp (sáng)' });
  add(
    { id: 'c', ts: 5, text: 'họp (sáng).' },
    { id: 'd', text: 'họp (sáng)', deleted: true },
    { id: 'slow clock', ts: 1, heardTs: 9, text: 'họp (sáng)' },
    { text: 'hop sang' },
  );
  // "slow clock" leads by its heardTs of 9 despite a ts of 1. The deleted message and the one
  // without diacritics stay out.
  assert.equal(ids(store.searchMessages('  HỌP (Sáng) ')), 'slow clock c b a');
  assert.equal(ids(store.searchMessages('.')), 'c');
  assert.deepEqual(store.searchMessages('  '), []);
  // Each of three chats gets 150 matches, fewer than the limit of 200, so the cut has to be made
  // across chats and not within one.
  add(...Array.from({ length: 450 }, (_, i) => ({ peerId: `p${i % 3}`, text: 'chung' })));
  const found = store.searchMessages('chung');
  assert.equal(found.length, 200);
  // The strict comparison relies on add giving a later ts to each message that comes without one.
  assert.ok(found.every((m, i) => i === 0 || found[i - 1]!.ts > m.ts));
});

test('a photo and a file are found by their names, a voice message by none', t => {
  const { store, add } = openStore(t);
  const sent = (kind: 'image' | 'file' | 'voice', name: string) => {
    const file = { fileId: name, name, size: 1, mime: '', fstate: 'offered', received: 0 } as const;
    return { id: name, kind, text: '', file };
  };
  // The name is spelled with separate combining marks, while the query "tài xế" below has composed
  // letters; both must come down to the same form to match.
  const fromMac = 'Tài xế taxi.pdf'.normalize('NFD');
  add(sent('image', 'Taxi 28-12.jpg'), sent('file', fromMac), sent('voice', 'taxi.webm'));
  assert.equal(ids(store.searchMessages('taxi')), `${fromMac} Taxi 28-12.jpg`);
  assert.equal(ids(store.searchMessages('tài xế')), fromMac);
});

test('a notebook is found by what it says now', t => {
  const { store, add } = openStore(t);
  const change = (id: string, ts: number, text: string) =>
    ({ id, peerId: 'g', ts, kind: 'note-update', text: '', note: { text } }) as const;
  // The change with the later ts is added first, so the notebook's present text must follow ts and
  // not the order of arrival.
  add(change('new', 3, 'Chốt: gạch cách nhiệt'), change('old', 2, 'Chốt: gạch block'));
  // The recalled change has the latest ts of the three. If it counted, the notebook would be empty
  // and "new" would not be found.
  add({ ...change('recalled', 4, ''), deleted: true }, { id: 'said', peerId: 'g', ts: 9, text: 'chốt nhé' });
  assert.equal(ids(store.searchMessages('chốt')), 'said new');
  assert.equal(ids(store.searchMessages('CÁCH NHIỆT', 'g')), 'new');
  assert.equal(ids(store.searchMessages('block')), '');
});

test('a task is found by what it is called now', t => {
  const { store, add } = openStore(t);
  const task = (taskId: string, title: string) =>
    ({ kind: 'task', text: title, task: { taskId, title } }) as const;
  const renamed = (taskId: string, title: string) =>
    ({ kind: 'task-update', taskUpdate: { taskId, status: 'open', title } }) as const;
  add({ id: 'pump', ...task('p', 'Đặt bơm 5 kW') }, { id: 'note', peerId: 'note:n', ...task('n', 'Sơn') });
  // Both updates land in the chat "binh", although the second task lives in "note:n". An update
  // reaches its task by taskId, whichever chat either is in.
  add(renamed('p', 'Đặt quạt 7 kW'), renamed('n', 'Mua sơn chống thấm'));
  assert.equal(ids(store.searchMessages('quạt')), 'pump');
  // The words are typed in another order than in "Đặt quạt 7 kW", so this match comes from words
  // found apart.
  assert.equal(ids(store.searchMessages('7 đặt', 'binh')), 'pump');
  assert.equal(ids(store.searchNotes('chống thấm')), 'note');
  // The first title is still in the message's own text, but the renamed one takes its place in the
  // search.
  assert.equal(ids(store.searchMessages('bơm')), '');
});

test('what a card shows below its title is found, too', t => {
  const { store, add } = openStore(t);
  const task = { taskId: 'd', title: 'Cắt tấm', description: 'Dài 124,5 mm' };
  const event = { eventId: 'e', title: 'Giao ban', at: 1, place: 'Phòng 204' };
  add(
    { id: 'cut', kind: 'task', text: task.title, task },
    { id: 'meeting', kind: 'event', text: event.title, event },
  );
  assert.equal(ids(store.searchMessages('124,5')), 'cut');
  assert.equal(ids(store.searchMessages('phòng 204')), 'meeting');
  const poll = { question: 'Mua của ai?', options: ['Hoà Phát', 'Thép Việt (14.250 đ/kg)'] };
  add({ id: 'vote', kind: 'poll', text: poll.question, poll });
  assert.equal(ids(store.searchMessages('thép việt')), 'vote');
  // An update without a title is enough to replace the searched text: 124,5 is no longer found and
  // 126 mm is.
  const taskUpdate = { taskId: 'd', status: 'open', description: 'Dài 126 mm' } as const;
  add({ kind: 'task-update', taskUpdate });
  assert.equal(ids(store.searchMessages('124,5')), '');
  assert.equal(ids(store.searchMessages('126 mm')), 'cut');
});

test('a tone is found on whichever of two vowels a keyboard program puts it', t => {
  const { store, add } = openStore(t);
  // The same words carry their tone on the other vowel in each text: KHOÁ and khóa, thuỷ and thủy.
  // The third text has no tone on "khoa" and must not match.
  add(
    { id: 'new', ts: 2, text: 'Chìa KHOÁ thuỷ cung' },
    { id: 'old', ts: 1, text: 'chìa khóa thủy cung (hoà)' },
    { text: 'chìa khoa' },
  );
  for (const words of ['chìa khóa', 'Chìa khoá', 'khóa thuỷ', 'KHOÁ THỦY'])
    assert.equal(ids(store.searchMessages(words)), 'new old', words);
  assert.equal(ids(store.searchMessages('(hòa)')), 'old');
  // In these words the vowel pairs carry other marks as well, and evening out the place of a tone
  // must leave them searchable.
  add({ id: 'marks', ts: 3, text: 'Thuận hoặc Huệ nộp thuế đúng luật' });
  for (const word of ['thuận', 'hoặc', 'huệ', 'thuế', 'luật'])
    assert.equal(ids(store.searchMessages(word)), 'marks', word);
});

test('a number is found, whichever signs part its digits', t => {
  const { store, add } = openStore(t);
  // Dots and commas within a number are ignored, colons are not, so the third text never appears.
  add(
    { id: 'pasted', ts: 2, text: 'Tổng\t29,718,500' },
    { id: 'typed', ts: 1, text: 'Tổng 29.718.500 đ' },
    { text: '29:718:500' },
  );
  // The last query is a piece from the middle: without signs it reads 7185, which lies within
  // 29718500.
  for (const sum of ['29.718.500', '29,718,500', '29718500', '718.5'])
    assert.equal(ids(store.searchMessages(sum)), 'pasted typed', sum);
  add({ id: 'phone', ts: 3, text: 'Chị Mai 0903 112-233' }, { text: '1.5 và 15' });
  for (const phone of ['0903112233', '0903.112.233', '112 233'])
    assert.equal(ids(store.searchMessages(phone)), 'phone', phone);
  assert.equal(store.searchMessages('15').length, 1, 'short ones are what they are');
  // One sign before three digits joins them, so 9.800 equals 9800. In "9, 800" a blank follows the
  // comma, and the two numbers stay apart.
  add(
    { id: 'price', ts: 5, text: 'Harga 9.800' },
    { id: 'plain', ts: 4, text: 'harga 9800/kg' },
    { text: 'Jam 9, 800 g' },
  );
  for (const price of ['9800', '9.800', '9,800'])
    assert.equal(ids(store.searchMessages(price)), 'price plain', price);
  // Programs hold a sum or a name together by signs that look like a blank and a hyphen.
  add({ id: 'held', ts: 4, text: 'Cty\u00a0An Phú: 48\u202f250\u00a0000 đ, 0912\u2011445\u2011667' });
  for (const words of ['48250000', '48 250 000', '48\u00a0250\u00a0000', '0912445667', 'cty an phú'])
    assert.equal(ids(store.searchMessages(words)), 'held', words);
  // Thais write either digits.
  add(
    { id: 'thai', ts: 9, text: 'คำสั่งที่ ๕/๒๕๗๐ งบ ๑,๒๕๐' },
    { id: 'usual', ts: 8, text: 'คำสั่งที่ 5/2570 งบ 1250' },
  );
  for (const words of ['5/2570', '๕/๒๕๗๐', '1250', '๑๒๕๐', 'งบ 5/2570'])
    assert.equal(ids(store.searchMessages(words)), 'thai usual', words);
  // In both texts the digit 7 occurs only inside 2570, and a word sought apart from the others has
  // to stand at the beginning of one.
  assert.equal(ids(store.searchMessages('งบ 7')), '', 'of 2570');
});

test('words are found apart, each as a whole, behind what has them together', t => {
  const { store, add } = openStore(t);
  const order = 'Chị Hoa – Cty Hoàng Gia\nQuận 7, 9h30\nGIÁ chốt: 182.500 đ/m²\nĐT 0903 226 434';
  add(
    { id: 'order', ts: 9, text: order },
    { id: 'together', ts: 1, text: 'giá Hoa hỏi' },
    { text: 'báo giá cho khoa Ngoại' },
    { text: 'Chị Hoa' },
    { text: 'gia hoa' },
  );
  // "together" is older but has the words side by side, so it precedes "order". A word may be cut
  // short at its end, as 9h is for 9h30, but not at its beginning: "oa" isn't found in "Hoa", nor
  // 8 or 2 within the longer figures.
  for (const [words, found] of [
    ['giá Hoa', 'together order'],
    ['Hoàng Gia Quận 7', 'order'],
    ['Hoàng  Gia 9h', 'order'],
    ['0903226434 hoa', 'order'],
    ['hoa 182500', 'order'],
    ['chị oa', ''],
    ['Hoàng Gia 8', ''],
    ['hoa 2', ''],
  ] as const)
    assert.equal(ids(store.searchMessages(words)), found, words);
  // A name isn't found in whatever begins like it, but half a word is enough.
  add({ id: 'an', text: 'chị hỏi An' }, { id: 'anh', text: 'chị hỏi anh, thanh toán invoices' });
  assert.equal(ids(store.searchMessages('chị An')), 'an');
  assert.equal(ids(store.searchMessages('chị invoi')), 'anh');
  assert.equal(ids(store.searchMessages('hỏi anh')), 'anh');

  // Words found apart work for notes and notebooks too. The notebook has "Kho" before "Kim", the
  // reverse of the query, and its words come from the latest change rather than from the empty
  // text of the message.
  add(
    { id: 'note', peerId: 'note:n', text: 'Kim Oanh – 0903 226 434' },
    { id: 'book', peerId: 'g', kind: 'note-update', text: '', note: { text: 'Kho: chị Kim' } },
  );
  assert.equal(ids(store.searchNotes('kim oanh 0903')), 'note');
  assert.equal(ids(store.searchMessages('kim kho', 'g')), 'book');
  // However much has them apart, the place where they stand together stays among the answers.
  add(...Array.from({ length: 250 }, (_, i) => ({ ts: 99 + i, text: 'Hoa xin giá' })));
  // The one message with the words side by side takes the first of 200 places, and the newest of
  // those that have them apart fill the other 199, though all 250 of them are newer.
  const [first, ...others] = store.searchMessages('giá Hoa');
  assert.deepEqual([first!.id, others.length], ['together', 199]);
});

test('a letter that was pasted into the search finds itself', t => {
  const { store, add } = openStore(t);
  // With 20,000 words the query tests that its length alone breaks nothing. The text of the first
  // 50 characters lacks most of the words and stays out.
  const letter = Array.from({ length: 20_000 }, (_, i) => `từ${i}`).join(' ');
  add({ id: 'letter', text: letter }, { text: letter.slice(0, 50) });
  add({ id: 'in lines', text: letter.replaceAll(' ', '\n') }); // a field makes blanks of them
  // The copy with line breaks is newer but comes second, because it counts as having the words
  // apart.
  assert.equal(ids(store.searchMessages(letter)), 'letter in lines');
});

test('Thai "ำ" is found, however a program has written it', t => {
  const { store, add } = openStore(t);
  // The vowel is either one character, U+0E33, or the pair U+0E4D and U+0E32, and the tone mark
  // U+0E49 may stand before or after U+0E4D. All three spellings must fold to one string.
  const spellings = ['น\u0e49\u0e33ทำ', 'น\u0e4d\u0e49\u0e32ท\u0e4d\u0e32', 'น\u0e49\u0e4d\u0e32ทำ'];
  add(...spellings.map((text, id) => ({ id: `${id}`, ts: 9 - id, text })), { text: 'นาทา' });
  for (const words of spellings) {
    assert.equal(ids(store.searchMessages(words)), '0 1 2');
    assert.equal(fold(words), fold(spellings[0]!));
  }
});

test('texts wait for their vectors, the newest first and new ones last', t => {
  const { store, add } = openStore(t);
  // The message to "ai:x" must never wait for a vector; the counts below would be one higher if it
  // did.
  add(...Array.from({ length: 50 }, (_, i) => ({ id: `t${i}`, text: `${i}` })), {
    peerId: 'ai:x',
    text: 'hỏi',
  });
  const batch = store.embeddings.pending();
  // A batch holds 32 texts. Asking again without setting any vector gives the same batch, so
  // nothing is lost when the computing fails.
  assert.deepEqual([batch.length, batch[0]], [32, { id: 't49', text: '49' }]);
  assert.deepEqual(store.embeddings.pending(), batch, 'a batch that failed comes again');
  const [added] = add({ text: 'sau' });
  for (const { id } of batch) store.embeddings.set(id, [1, 0]);
  const rest = store.embeddings.pending();
  // 50 texts less the 32 done leave 18, and the added one makes 19. It comes last, although it is
  // the newest.
  assert.deepEqual([rest.length, rest.at(-1)?.id], [19, added!.id]);
});

test('an edited text needs a new vector, also when the old one is still being computed', t => {
  const { store, add } = openStore(t);
  const [one] = add({ text: 'cũ' });
  const edit = (text: string) => {
    one!.text = text;
    store.touch(one!);
    store.embeddings.delete(one!.id);
  };
  // This hands out the text "cũ". The edit follows while its vector is still on the way.
  store.embeddings.pending();
  edit('mới');
  // This vector belongs to the old text, so it is dropped. After a delete, set takes effect once
  // pending has handed out the present text.
  store.embeddings.set(one!.id, [1, 0]);
  assert.deepEqual(nearest(store, [1, 0]), []);
  assert.deepEqual(store.embeddings.pending(), [{ id: one!.id, text: 'mới' }]);
  store.embeddings.set(one!.id, [1, 0]);
  assert.deepEqual(nearest(store, [1, 0]), [one]);
  edit('khác');
  assert.equal(store.embeddings.pending().length, 1);
});

test('a search by meaning ranks by angle and tells what stands out', t => {
  const { store, add } = openStore(t);
  // Against [1, 0] the cosines are 0.6 for near, -0.8 for far and 0.2 for edge. The vector of
  // three dimensions and the one without length can't be compared with the query and are left out.
  const vectors = {
    near: [3, 4],
    far: [-4, 3],
    edge: [0.2, Math.sqrt(0.96)],
    other: [1, 0, 0],
    zero: [0, 0],
  };
  for (const [id, vector] of Object.entries(vectors)) {
    add({ id, text: id });
    store.embeddings.set(id, vector);
  }
  assert.equal(ids(nearest(store, [1, 0])), 'near edge');
  const [best] = store.embeddings.search([1, 0], 1);
  // The limit of 1 cuts the answers but not the statistics: n counts all three comparable vectors.
  assert.deepEqual([best!.m.id, best!.s, best!.n], ['near', 0.6, 3]);
  // The three cosines have a mean of 0 and a standard deviation of √(1.04 / 3) ≈ 0.589, so z is
  // 0.6 / 0.589 ≈ 1.019.
  assert.equal(best!.z.toFixed(3), '1.019');
  // A single comparable vector has no spread, and z must then be 0 rather than the NaN of 0 / 0.
  assert.deepEqual(
    store.embeddings.search([1, 0, 0]).map(({ z, n }) => [z, n]),
    [[0, 1]],
  );
  assert.deepEqual([store.embeddings.search([0, 0]), store.embeddings.search([1])], [[], []]);
});

test('vectors outlive a restart, also those that change while the file is still being read', async t => {
  const desk = openStore(t);
  const texts = ['__proto__', 'edited', 'kept'].map(id => ({ id, text: id }));
  desk.add(...texts);
  for (const { id } of texts) desk.store.embeddings.set(id, [1, 0]);
  desk.restart();
  // Both changes come right after the restart, before the file has been read. What is read later
  // must neither overwrite the new vector nor bring back the deleted one.
  desk.store.embeddings.set('edited', [0, 1]);
  desk.store.embeddings.delete('__proto__');
  const store = desk.restart();
  const found = () => [ids(nearest(store, [1, 0])), ids(nearest(store, [0, 1]))];
  await eventually(() => assert.deepEqual(found(), ['kept', 'edited']));
});

test('a new vector is appended; only for one whose message is gone all are written anew', async t => {
  const vectors = Object.fromEntries(Array.from({ length: 9 }, (_, i) => [`${i}`, [1, i]]));
  const desk = openStore(t, { 'embeddings.json': vectors });
  const saved = () => JSON.parse(readFileSync(join(desk.folder, 'embeddings.json'), 'utf8'));
  desk.add({ id: '0', text: 'cũ' }, { id: 'new', text: 'mới' }, { text: 'chờ' });
  // pending gives nothing until the file is read. The third message never gets a vector, so that
  // afterwards there is something to wait for at each start.
  const isRead = () => desk.store.embeddings.pending().length;
  await until(isRead);
  desk.store.embeddings.set('new', [1, 0.1]);
  desk.restart();
  // The new vector is kept outside embeddings.json, which still has just its first nine entries;
  // the search after the restart finds it all the same.
  assert.deepEqual(saved(), vectors);
  await until(isRead);
  assert.equal(ids(nearest(desk.store, [1, 0])), '0 new');
  desk.store.embeddings.set('new', [1, 0.1]);
  const journal = () => readdirSync(desk.folder).filter(name => name.startsWith('embeddings.json.'));
  assert.equal(journal().length, 1, 'there is not another one for each start');

  // With a mocked clock the delayed rewriting starts at once. The real timers have to be back
  // before the waiting below, which depends on them.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  desk.store.deleteLocalMessage('0');
  t.mock.timers.tick(10_000);
  t.mock.timers.reset();
  const { 0: _, ...others } = vectors;
  // The vectors 1 to 8 stay although no message here has these ids; it is the deletion of message
  // 0 that takes out its vector.
  await eventually(() => assert.deepEqual(saved(), { ...others, new: [1, 0.1] }));
  // On Windows a part that the closed store still holds stays, but empty.
  await until(() => journal().every(name => !readFileSync(join(desk.folder, name)).length));
});

test('after years only the newest texts have vectors', async t => {
  const texts = Array.from({ length: 36_001 }, (_, i) => message({ id: `${i}`, ts: i, text: 'x' }));
  const vectors = Object.fromEntries(texts.map(({ id }) => [id, [1, 0]]));
  const { store } = openStore(t, { 'data.json': { messages: { binh: texts } }, 'embeddings.json': vectors });
  await store.embeddings.load();
  const found = store.embeddings.search([1, 0], Number.POSITIVE_INFINITY).map(({ m }) => m.ts);
  // The texts have the times 0 to 36,000. The newest 30,000 of them begin at 6,001.
  assert.deepEqual([found.length, Math.min(...found)], [30_000, 6_001]);
});

test('of a damaged file of vectors, what can be read is kept', async t => {
  // Only "a" has a complete vector: "b" holds null and "c" is cut off. Both have to be computed
  // again, the newer one first.
  const { store, add } = openStore(t, { 'embeddings.json': '{"a":[1,0],"b":null,"c":[1,' });
  add({ id: 'a', text: 'a' }, { id: 'b', text: 'b' }, { id: 'c', text: 'c' });
  await until(() => store.embeddings.pending().length);
  assert.equal(ids(store.embeddings.pending()), 'c b');
});
