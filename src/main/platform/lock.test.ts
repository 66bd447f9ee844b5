import assert from 'node:assert/strict';
import { test } from 'node:test';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import { exceptOnWine } from '../../../test/kit/wine.ts';
import { lockFolder } from './lock.ts';

const skip = exceptOnWine('two servers may listen on one pipe');

test('one process at a time holds a folder', { skip }, async () => {
  const folder = temporaryFolder();
  let told = 0;
  const starts = await Promise.all(Array.from({ length: 5 }, () => lockFolder(folder, () => told++)));
  const held = starts.filter(lock => lock !== null);
  assert.equal(held.length, 1);
  while (told < 4) await new Promise(setImmediate);

  const other = await lockFolder(`${folder}/profiles/binh`, () => {});
  other!.close();
  held[0]!.close();
  const next = await lockFolder(folder, () => {});
  assert.ok(next);
  next.close();
});
