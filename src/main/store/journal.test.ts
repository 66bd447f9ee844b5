import assert from 'node:assert/strict';
import {
  appendFileSync,
  cpSync,
  readdirSync,
  readFileSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createRandom } from '../../../test/kit/random.ts';
import { message, openStore } from '../../../test/kit/store.ts';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import { openData, pieces } from './data.ts';
import { Journal } from './journal.ts';
import { Store } from './store.ts';

/** What a start would find after a crash at this moment. */
function afterCrash(folder: string): unknown {
  const copy = temporaryFolder();
  cpSync(folder, copy, { recursive: true, preserveTimestamps: true });
  return JSON.parse(Buffer.concat([...pieces(openData(join(copy, 'data.json')))]).toString());
}

test('whatever was changed is there after a crash, as a save would have kept it', t => {
  const desk = openStore(t);
  const { random, pick } = createRandom(3);
  const CHATS = ['binh', '__proto__', 'group'];
  const group = { groupId: 'group', createdBy: 'an', createdTs: 1, members: [] };
  const changes: ((store: Store, step: number) => unknown)[] = [
    (_, ts) => desk.add({ id: `m${ts}`, peerId: pick(CHATS), ts, text: 'Chào 👋\n"' }),
    (_, ts) =>
      desk.add({ id: `m${ts}`, peerId: pick(CHATS), ts, out: true, lateTs: random(ts), delivery: {} }),
    (_, ts) => desk.add({ id: `n${ts}`, peerId: 'group', ts, kind: 'note-update', note: { text: `${ts}` } }),
    (_, ts) =>
      desk.add({
        id: `f${ts}`,
        ts,
        kind: 'file',
        file: { fileId: `${ts}`, name: 'a', size: 9, mime: '', fstate: 'failed', received: 0 },
      }),
    (store, step) => store.setReceived(store.getFileMessages().at(-1)?.id ?? '', step),
    (store, step) => store.setState(`m${random(step)}`, pick(['queued', 'delivered', 'read'])),
    (store, step) => {
      const message = store.getById(`m${random(step)}`);
      if (!message) return;
      message.text = 'sửa';
      store.touch(message);
    },
    (store, step) => store.deleteLocalMessage(`m${random(step)}`),
    store => random(10) || store.clearLocal(pick(CHATS)),
    (store, step) => store.setFlag(pick(['locale', '__proto__']), `${step}`),
    (store, step) => store.upsertGroup({ ...group, name: `${step}` }),
    store => store.setMuted(pick(CHATS), random(2) === 0),
    (store, step) => store.createNote(`${step}`, `note-${step}`, step),
    (store, step) => store.deleteNote(`note-${random(step)}`),
    store => store.unread.add(message({ peerId: pick(CHATS) }), { isMention: random(2) === 0 }),
    store => store.unread.seen(pick(CHATS)),
  ];
  for (let step = 1; step < 1500; step++) {
    pick(changes)(desk.store, step);
    if (step % 50) continue;
    const before = temporaryFolder();
    cpSync(desk.folder, before, { recursive: true });
    const found = afterCrash(desk.folder);
    desk.store.flush();
    const saved = readFileSync(join(desk.folder, 'data.json'), 'utf8');
    assert.deepEqual(found, JSON.parse(saved));
    writeFileSync(join(before, 'data.json'), saved);
    assert.deepEqual(afterCrash(before), JSON.parse(saved), 'the crash came before the journal was gone');
    if (step % 400 === 0) desk.restart();
  }
});

test('what is removed here while the program ends reaches its reader all the same, and once', t => {
  for (const remove of [
    (store: Store) => store.deleteLocalMessage('a'),
    (store: Store) => store.clearLocal('binh'),
  ]) {
    const { folder, add, store } = openStore(t);
    add({ id: 'a', out: true, state: 'queued' });
    const path = join(folder, 'data.json.journal-1');
    const before = readFileSync(path, 'utf8').split('\n').length;
    remove(store);
    const lines = readFileSync(path, 'utf8').split('\n');
    assert.ok(lines.length > before + 1);
    for (let end = before; end <= lines.length; end++) {
      const copy = temporaryFolder();
      writeFileSync(join(copy, 'data.json.journal-1'), lines.slice(0, end).join('\n'));
      const after = new Store(copy);
      assert.deepEqual(
        after.getPending('binh').map(({ id }) => id),
        ['a'],
        `after ${end} lines`,
      );
      after.flush();
    }
  }
});

test('a message that is called like a chat is not taken for it', t => {
  const { folder, store, add } = openStore(t);
  add({ id: 'chi' }, { id: 'binh' }, { id: 'a' }, { id: 'b', peerId: 'chi' });
  store.clearLocal('chi');
  store.deleteLocalMessage('binh');
  const { messages } = afterCrash(folder) as { messages: Record<string, { id: string }[]> };
  assert.deepEqual(
    Object.entries(messages).map(([chat, log]) => [chat, log.map(({ id }) => id)]),
    [['binh', ['chi', 'a']]],
  );
});

test('a line that a full disk cut off costs itself alone', t => {
  const { folder, store } = openStore(t);
  store.setFlag('a', '1');
  const journal = join(folder, readdirSync(folder).find(name => name.includes('journal'))!);
  appendFileSync(journal, '\n["flags","b","');
  writeFileSync(`${journal} (copy)`, '["flags","a","0"]');
  store.setFlag('c', '3');
  assert.deepEqual((afterCrash(folder) as { flags: object }).flags, { a: '1', c: '3' });
});

test('what is changed after a save has failed is there, also when nothing was before', () => {
  const path = join(temporaryFolder(), 'data.json');
  const journal = new Journal(path);
  const refuse = () => {
    throw new Error('no room');
  };
  const file = journal.createFile({ delayMs: 0, pieces: refuse, onError: () => {} });
  file.changed();
  file.flush();
  file.stop();
  journal.add('flags', 'a', '1');
  assert.deepEqual([...new Journal(path).changes()], [['flags', 'a', '1']]);
});

test('a journal that an older version has passed over undoes nothing that it wrote', t => {
  const { folder, store } = openStore(t);
  store.setFlag('locale', 'vi');
  const journal = join(folder, readdirSync(folder).find(name => name.includes('journal'))!);
  const left = readFileSync(journal);
  store.flush();
  const path = join(folder, 'data.json');
  const written = { ...JSON.parse(readFileSync(path, 'utf8')), flags: { locale: 'en' } };
  writeFileSync(path, JSON.stringify(written));
  for (const [seconds, locale] of [
    [-60, 'en'],
    [60, 'vi'], // the journal goes on where the file ends
  ] as const) {
    writeFileSync(journal, left);
    const time = statSync(path).mtimeMs / 1000 + seconds;
    utimesSync(journal, time, time);
    assert.deepEqual((afterCrash(folder) as { flags: object }).flags, { locale });
  }
});
