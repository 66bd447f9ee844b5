import assert from 'node:assert/strict';
import { copyFileSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { numbersOf } from '../search/words.ts';
import { loadIndex, saveIndex, saveIndexSync, validLoc } from './files.ts';
import { type IndexFileRecord, IndexRecords, NO_PASSAGES } from './records.ts';

function record(number: number, n: number): IndexFileRecord {
  const id = number.toString(16).padStart(16, '0');
  const about = {
    id,
    path: `/${id}`,
    rootId: 'documents',
    name: id,
    ext: 'txt',
    size: 1,
    mtimeMs: 2.5,
    at: 3,
  };
  if (!n) return { ...about, status: 'skip', reason: 'tooBig', ...NO_PASSAGES };
  return {
    ...about,
    status: 'ok',
    n,
    locs: new Array(n).fill({ k: 'page', n: 3, n2: 5 }),
    scales: new Array(n).fill(0.1),
    norms: new Array(n).fill(number),
    vectors: new Int8Array(2 * n).fill(-number),
    words: Uint16Array.from(
      [id, ...new Array(n).fill(`Đoạn ${number}`)].flatMap(text => [...numbersOf(text)]),
    ),
  };
}

async function savedIndex(...records: IndexFileRecord[]) {
  const folder = temporaryFolder();
  const index = Object.assign(new IndexRecords(), { embKey: 'local:a#b', dim: 2 });
  for (const one of records) index.set(one);
  await saveIndex(folder, index, () => true);
  const path = (name: string) => join(folder, name);
  return {
    folder,
    index,
    path,
    load: async () => (await loadIndex(folder)).all(),
    edit(change: (index: any) => void) {
      const stored = JSON.parse(readFileSync(path('index.json'), 'utf8'));
      change(stored);
      writeFileSync(path('index.json'), JSON.stringify(stored));
    },
  };
}

test('an index comes back from the disk as it was', async () => {
  const { folder, index, load, path } = await savedIndex(record(1, 2), record(2, 0), record(3, 1));
  assert.deepEqual(await load(), index.all());
  const { embKey, dim, summary } = await loadIndex(folder);
  assert.deepEqual([embKey, dim], ['local:a#b', 2]);
  assert.ok(summary);
  const vectors = readFileSync(path('vectors.bin'));
  assert.equal(vectors.toString('latin1', 0, 8), 'TVDX\x01\0\0\0');
  assert.equal(vectors.readUInt32LE(8), JSON.parse(readFileSync(path('index.json'), 'utf8')).gen);
  index.delete(record(1, 2).id);
  saveIndexSync(folder, index);
  assert.deepEqual(await load(), index.all());
});

test('files that don’t fit together count as none', async () => {
  for (const [why, damage] of [
    ['another version', ({ edit }) => edit(index => (index.version = 2))],
    ['another save', ({ edit }) => edit(index => index.gen++)],
    ['another dimension', ({ edit }) => edit(index => (index.dim = 3))],
    ['a missing file', ({ path }) => rmSync(path('vectors.bin'))],
    [
      'a byte too few',
      ({ path }) => writeFileSync(path('vectors.bin'), readFileSync(path('vectors.bin')).subarray(1)),
    ],
    [
      'half a file',
      ({ path }) => writeFileSync(path('index.json'), readFileSync(path('index.json')).subarray(0, 99)),
    ],
  ] as [string, (saved: Awaited<ReturnType<typeof savedIndex>>) => void][]) {
    const saved = await savedIndex(record(1, 1));
    damage(saved);
    assert.deepEqual(await saved.load(), [], why);
  }
  const without = await savedIndex(record(1, 0));
  rmSync(without.path('vectors.bin'));
  assert.equal((await without.load()).length, 1);
});

test('a bad record is left out, and those behind it keep their vectors', async () => {
  const { load, edit } = await savedIndex(record(1, 1), record(2, 301), record(3, 1), record(4, 1));
  edit(({ files }) => (files[0].id = '../../../x'));
  assert.deepEqual(await load(), [record(3, 1), record(4, 1)]);
});

test('a save that ended between its two renames is good', async () => {
  const { folder, index, load, path } = await savedIndex(record(1, 1));
  copyFileSync(path('index.json'), path('old.json'));
  index.set(record(2, 1));
  await saveIndex(folder, index, () => true);
  renameSync(path('index.json'), path('index.json.tmp'));
  renameSync(path('old.json'), path('index.json'));
  assert.deepEqual(await load(), index.all());
});

test('places of passages are checked', () => {
  for (const [given, loc] of [
    [
      { k: 'page', n: 3, n2: 3, x: 1 },
      { k: 'page', n: 3 },
    ],
    [
      { k: 'slide', n: '2', n2: 4 },
      { k: 'slide', n: 2, n2: 4 },
    ],
    [
      { k: 'sheet', n: 1, name: 'x'.repeat(99) },
      { k: 'sheet', n: 1, name: 'x'.repeat(80) },
    ],
    [{ k: 'line', n: 1 }, null],
    [{ k: 'page', n: -1 }, null],
    [{ k: 'page', n: 'x' }, null],
    [null, null],
  ])
    assert.deepEqual(validLoc(given), loc);
});
