import assert from 'node:assert/strict';
import { readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import promises from 'node:fs/promises';
import { basename, join } from 'node:path';
import { mock, test } from 'node:test';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';

const failure = (code: string) => Object.assign(new Error(code), { code });

/** What another program does at the worst moment. */
let meanwhile = () => {};
let hasLinks = true;
/** So many tries fail, as the document is open elsewhere. */
let held = 0;

mock.module('node:fs/promises', {
  namedExports: {
    ...promises,
    async link(path: string, name: string) {
      if (!hasLinks) throw failure('EPERM');
      await promises.link(path, name);
      meanwhile();
    },
    async rename(from: string, to: string) {
      if (!held) return promises.rename(from, to);
      held--;
      meanwhile();
      throw failure('EBUSY');
    },
  },
});
const { createFreeFile, moveTo } = await import('./place.ts');

test('a document that is renamed costs no other program what it writes at that moment', async () => {
  for (const [situation, isMoved, expected] of [
    ['saves under the old name', true, { 'a.txt': 'theirs', 'b.txt': 'mine' }],
    ['saves under the new name', false, { 'a.txt': 'mine', 'b.txt': 'theirs' }],
    ['removes it under the new name', false, { 'a.txt': 'mine' }],
    ['takes the new name while the document is held', false, { 'a.txt': 'mine', 'b.txt': 'theirs' }],
    ['the same on a drive without links', false, { 'a.txt': 'mine', 'b.txt': 'theirs' }],
  ] as const) {
    const folder = temporaryFolder();
    const [from, to] = ['a.txt', 'b.txt'].map(name => join(folder, name)) as [string, string];
    writeFileSync(from, 'mine');
    hasLinks = !situation.includes('without links');
    const isHeld = /held|drive/.test(situation);
    held = isHeld ? 2 : 0;
    meanwhile = () => {
      meanwhile = () => {};
      if (situation.startsWith('removes')) return rmSync(to);
      if (isHeld) return writeFileSync(to, 'theirs', { flag: 'wx' }); // fails where anything holds the name
      writeFileSync(join(folder, 'saved'), 'theirs');
      renameSync(join(folder, 'saved'), isMoved ? from : to);
    };
    assert.equal(await moveTo(from, to), isMoved, situation);
    const found = readdirSync(folder).map(name => [name, readFileSync(join(folder, name), 'utf8')]);
    assert.deepEqual(Object.fromEntries(found), expected, situation);
  }
});

test('a name that ends in a number is counted on where it is one of several', async () => {
  const folder = temporaryFolder();
  const create = async (name: string) => basename(await createFreeFile(folder, name));
  for (const [name, free] of [
    ['Plan.txt', 'Plan.txt'],
    ['Plan (2).txt', 'Plan (2).txt'],
    ['Plan (2).txt', 'Plan (3).txt'],
    ['Plan.txt', 'Plan (1).txt'],
    ['Plan (1).txt', 'Plan (4).txt'],
    ['Lương (2).txt', 'Lương (2).txt'],
    ['Lương (2).txt', 'Lương (2) (1).txt'],
    ['Plan (2030).txt', 'Plan (2030).txt'],
    ['Plan (2030).txt', 'Plan (2030) (1).txt'],
  ] as const)
    assert.equal(await create(name), free);
});
