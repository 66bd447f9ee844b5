import assert from 'node:assert/strict';
import { test } from 'node:test';
import { askFar, isThere } from './far-folder.ts';

test('a folder that does not answer is asked for little, and waited for only once', async () => {
  let asked = 0;
  let answer = () => {};
  const mounted = new Promise<void>(resolve => {
    answer = resolve;
  });
  const look = () => {
    asked++;
    return mounted;
  };
  const ask = (patience: number) => askFar('/mnt/silent/a.png', look, patience);
  const silence = { code: 'ETIMEDOUT' };
  const pictures = [20, 60_000, 60_000, 60_000].map(ask);
  for (const picture of pictures) if (picture !== pictures[1]) await assert.rejects(picture, silence);
  await assert.rejects(ask(60_000), silence);
  assert.equal(asked, 2);
  assert.deepEqual([await isThere(import.meta.filename), await isThere('/mnt/other/a.png')], [true, false]);

  answer();
  await pictures[1];
  await ask(60_000);
});
