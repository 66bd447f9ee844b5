import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { eventually } from '../../../test/kit/eventually.ts';
import { openLibrary } from '../../../test/kit/library.ts';
import type { FmResult } from '../../shared/bridge/library.ts';
import { metaKey } from './paths.ts';

const errorOf = (answer: FmResult) => (answer.ok ? undefined : answer.error);

/** A library whose state file holds this. */
function withState(t: Parameters<typeof openLibrary>[0], state: object, files = {}) {
  const desk = openLibrary(t, files);
  mkdirSync(desk.dataDir);
  const path = join(desk.dataDir, 'fm-state.json');
  writeFileSync(path, JSON.stringify(state));
  return { ...desk, state: () => JSON.parse(readFileSync(path, 'utf8')) };
}

test('stars, tags and collections are kept beside the documents', async t => {
  const { library, path, state } = withState(t, { later: 'kept' }, { 'A.txt': 'x', 'b.txt': 'y' });
  const [a, b] = ['A.txt', 'b.txt'].map(name => metaKey(path(name)));
  await library.setStar(path('A.txt'), true);
  await library.setStar(path('b.txt'), true);
  await library.setStar(path('A.txt'), true);
  await library.setTags(path('b.txt'), [' ', 'Kế\n hoạch', '#kế hoạch', 'x'.repeat(31)]);
  const made = await library.createCollection('Dự án\t1');
  assert.ok(made.ok && /^c_[0-9a-f]{10}$/.test(made.id));
  assert.equal(errorOf(await library.createCollection('DỰ ÁN 1')), 'exists');
  assert.equal(errorOf(await library.renameCollection(made.id, 'DỰ ÁN 1')), undefined);
  await library.collectionAdd(made.id, [path('b.txt'), path('A.txt'), path('b.txt')]);
  const meta = {
    stars: [b, a],
    tags: { [b!]: ['Kế hoạch'] },
    collections: [{ id: made.id, name: 'DỰ ÁN 1', paths: [b, a] }],
  };
  assert.deepEqual(await library.getMeta(), meta);
  assert.deepEqual(state(), { later: 'kept', version: 1, ...meta });

  await library.setTags(path('b.txt'), []);
  await library.collectionRemove(made.id, [path('gone.txt'), path('b.txt')]);
  assert.deepEqual((await library.getMeta()).collections[0]!.paths, [a]);
  await library.removeCollection(made.id);
  assert.deepEqual(await library.getMeta(), { stars: [b, a], tags: {}, collections: [] });
});

test('what is known of documents goes along when the program renames their folder', async t => {
  const { library, path } = openLibrary(t, { 'Bình/a.txt': 'old', 'Bình 2/b.txt': 'x' });
  for (const name of ['Bình/a.txt', 'Bình 2/b.txt']) await library.setStar(path(name), true);
  await library.setTags(path('Bình/a.txt'), ['Q4']);
  await library.touchRecent(path('Bình/a.txt'), 'open');
  const before = await library.stat(path('Bình/a.txt'));
  assert.ok(before.ok && (await library.writeText(path('Bình/a.txt'), 'new', before.mtimeMs)).ok);
  renameSync(path('Bình'), path('Kế toán'));
  await library.folderMoved(path('Bình'), path('Kế toán'));
  const now = path('Kế toán/a.txt');
  const { stars, tags } = await library.getMeta();
  assert.deepEqual([stars, tags], [[now, path('Bình 2/b.txt')].map(metaKey), { [metaKey(now)]: ['Q4'] }]);
  assert.deepEqual(
    (await library.getRecent()).map(recent => recent.path),
    [now],
  );
  const listed = await library.listVersions(now);
  assert.equal(listed.ok && listed.versions.length, 1);
});

test('… and when another program moves or renames them', async t => {
  const { library, path, put } = openLibrary(t, { 'a.txt': 'old', 'Ký/b.txt': 'x' });
  for (const name of ['twin 1.txt', 'twin 2.txt']) utimesSync(put(name, 'same'), 1e9, 1e9);
  for (const name of ['Kho.txt', 'Kho (2).txt']) utimesSync(put(name, 'equal'), 1e9, 1e9);
  const before = await library.stat(path('a.txt'));
  assert.ok(before.ok && (await library.writeText(path('a.txt'), 'new', before.mtimeMs)).ok);
  await library.scan();
  for (const name of ['a.txt', 'Ký/b.txt', 'twin 1.txt', 'Kho.txt']) await library.setStar(path(name), true);
  await library.setTags(path('a.txt'), ['Q4']);

  const isListed = (name: string) =>
    eventually(async () => assert.ok((await library.scan()).files.some(file => file.path === path(name))));
  renameSync(path('a.txt'), path('Ký/Hợp đồng.txt'));
  await isListed('Ký/Hợp đồng.txt');
  renameSync(path('Ký'), path('Đã ký'));
  renameSync(path('twin 1.txt'), path('one.txt'));
  renameSync(path('twin 2.txt'), path('two.txt'));
  // So the folder isn't the same any more: each document is looked for by itself.
  for (const name of ['Kho.txt', 'Kho (2).txt']) renameSync(path(name), path(`Đã ký/${name}`));
  await isListed('Đã ký/Hợp đồng.txt');
  const now = path('Đã ký/Hợp đồng.txt');
  await eventually(async () => {
    const { stars, tags } = await library.getMeta();
    const expected = [now, path('Đã ký/b.txt'), path('twin 1.txt'), path('Đã ký/Kho.txt')].map(metaKey);
    assert.deepEqual([stars, tags], [expected, { [metaKey(now)]: ['Q4'] }]);
    const listed = await library.listVersions(now);
    assert.equal(listed.ok && listed.versions.length, 1);
  });
});

test('many documents are marked at once, whatever has become of some of them', async t => {
  const { library, path } = openLibrary(t, { 'A.txt': 'x', 'b.txt': 'y' });
  const [a, b] = ['A.txt', 'b.txt'].map(name => metaKey(path(name)));
  const all = ['A.txt', 'gone.txt', 'b.txt'].map(path);
  await library.setTags(path('b.txt'), ['Mới']);
  const tagged = await library.addTags(all, ['Q4', 'mới']);
  assert.ok(tagged.ok && tagged.refused === 'denied');
  assert.deepEqual(tagged.meta.tags, { [a!]: ['Q4', 'mới'], [b!]: ['Mới', 'Q4'] });
  assert.deepEqual(await library.setStar(all, true), { ...tagged, meta: { ...tagged.meta, stars: [a, b] } });
  const made = await library.createCollection('Q4');
  assert.ok(made.ok);
  const collected = await library.collectionAdd(made.id, all);
  assert.ok(collected.ok && collected.refused === 'denied');
  assert.deepEqual(collected.meta.collections[0]!.paths, [a, b]);
  assert.ok((await library.setStar([path('A.txt'), path('b.txt')], false)).ok);
  assert.deepEqual((await library.getMeta()).stars, []);
  assert.equal(errorOf(await library.setStar([path('gone.txt')], true)), 'denied');
});

test('marks have limits, and refused ones change nothing', async t => {
  const full = {
    stars: Array.from({ length: 5000 }, (_, at) => `/s/${at}`),
    tags: Object.fromEntries(Array.from({ length: 5000 }, (_, at) => [`/t/${at}`, ['x']])),
    collections: Array.from({ length: 50 }, (_, at) => ({
      id: `c${at}`,
      name: `${at}`,
      paths: at ? [] : Array.from({ length: 5000 }, (_, of) => `/c/${of}`),
    })),
  };
  const { library, path, state } = withState(t, full, { 'a.txt': 'x' });
  const file = path('a.txt');
  for (const [answer, error] of [
    [library.setStar(file, true), 'tooBig'],
    [library.setStar(path('gone.txt'), false), 'denied'],
    [library.setTags(file, ['x']), 'tooBig'],
    [library.setTags(file, Array(51).fill('x')), 'invalid'],
    [library.setTags(path('gone.txt'), [7]), 'invalid'],
    [library.createCollection('new'), 'tooBig'],
    [library.createCollection(' '), 'invalid'],
    [library.renameCollection('c0', '1'), 'exists'],
    [library.renameCollection('unknown', 'new'), 'notFound'],
    [library.collectionAdd('c0', [file]), 'tooBig'],
    [library.collectionAdd('unknown', [file]), 'notFound'],
    [library.collectionAdd('unknown', []), 'denied'],
    [library.collectionAdd(7, [file]), 'invalid'],
    [library.collectionRemove('c0', ['']), 'invalid'],
    [library.touchRecent(file, 'look'), 'invalid'],
    [library.touchRecent(path('gone.txt'), 'open'), 'notFound'],
  ] as const)
    assert.equal(errorOf(await answer), error);
  assert.deepEqual(state(), full);
});

test('lately used documents come first, forty of them', async t => {
  const files = Object.fromEntries(Array.from({ length: 41 }, (_, at) => [`${at}.txt`, 'x']));
  const { library, path } = openLibrary(t, files);
  for (const name of Object.keys(files)) await library.touchRecent(path(name), 'open');
  await library.touchRecent(path('7.txt'), 'edit');
  const recent = await library.getRecent();
  assert.equal(recent.length, 40);
  assert.deepEqual(
    recent.slice(0, 2).map(({ path: file, kind }) => [file, kind]),
    [
      [path('7.txt'), 'edit'],
      [path('40.txt'), 'open'],
    ],
  );
});

test('marks go with their documents, but not with a folder that may come back', async t => {
  const { library, folder, path } = openLibrary(t, {
    'Gone.txt': 'x',
    'Hợp Đồng/Stays.txt': 'y',
    'Drive/C.txt': 'z',
  });
  const keys = ['Gone.txt', 'Hợp Đồng/Stays.txt', 'Drive/C.txt'].map(name => metaKey(path(name)));
  for (const name of ['Gone.txt', 'Hợp Đồng/Stays.txt', 'Drive/C.txt'])
    await library.setStar(path(name), true);
  await library.setTags(path('Gone.txt'), ['x']);
  rmSync(path('Gone.txt'));
  renameSync(path('Drive'), join(folder, 'unplugged'));
  await library.pruneMeta();
  assert.deepEqual(await library.getMeta(), { stars: keys.slice(1), tags: {}, collections: [] });
});

test('… also where only a new scan finds it', async t => {
  const { library, path, put } = openLibrary(t, { 'a.txt': 'x', 'b.txt': 'of b' }, { watchDebounceMs: 1e6 });
  await library.scan();
  for (const name of ['a.txt', 'b.txt']) await library.setStar(path(name), true);
  put('Ký/c.txt', 'of b'); // somebody else's
  renameSync(path('a.txt'), path('Ký/a 1.txt'));
  rmSync(path('b.txt'));
  await library.scan({ force: true });
  await eventually(async () =>
    assert.deepEqual((await library.getMeta()).stars, [metaKey(path('Ký/a 1.txt'))]),
  );
});

test('… and where it has happened while the program was off', async t => {
  const { library, path, put, open } = openLibrary(t, { 'a.txt': 'old', 'Ký/b.txt': 'of b' });
  await library.scan();
  const before = await library.stat(path('a.txt'));
  assert.ok(before.ok && (await library.writeText(path('a.txt'), 'newer', before.mtimeMs)).ok);
  for (const name of ['a.txt', 'Ký/b.txt']) await library.setStar(path(name), true);
  await eventually(async () =>
    assert.ok((await library.scan()).files.some(file => file.size === 'newer'.length)),
  );
  for (let i = 0; i < 400; i++) put(`Ký/${i}.txt`);
  await library.scan({ force: true });
  library.dispose();
  renameSync(path('a.txt'), path('Hợp đồng.txt'));
  renameSync(path('Ký'), path('Đã ký'));
  put('c.txt', 'of b'); // somebody else's
  const later = open();
  await later.scan();
  const [a, b] = [path('Hợp đồng.txt'), path('Đã ký/b.txt')];
  await eventually(async () => assert.deepEqual((await later.getMeta()).stars, [a, b].map(metaKey)));
  const listed = await later.listVersions(a);
  assert.equal(listed.ok && listed.versions.length, 1);
});

test('marks that can’t be read now are not replaced by new ones', async t => {
  const { library, path, dataDir } = openLibrary(t, { 'a.txt': 'x' });
  mkdirSync(join(dataDir, 'fm-state.json'), { recursive: true });
  assert.equal(errorOf(await library.touchRecent(path('a.txt'), 'open')), 'failed');
  assert.deepEqual(await library.getRecent(), []);
});
