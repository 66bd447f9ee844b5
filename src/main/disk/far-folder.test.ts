import assert from 'node:assert/strict';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { askFar, isThere, realFolder } from './far-folder.ts';
import { freeBytes } from './room.ts';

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
  assert.equal(await realFolder('/mnt/silent/documents'), null);
  await assert.rejects(isThere('/mnt/silent/a.png'), silence);
  assert.deepEqual([await isThere(import.meta.filename), await isThere('/mnt/other/a.png')], [true, false]);

  answer();
  await pictures[1];
  await ask(60_000);
});

test('a server is silent as a whole, and no other drive with it', async () => {
  for (const [silent, alike, other] of [
    ['\\\\Server\\work\\a', '\\\\server\\home\\b', '\\\\server2\\work\\a'],
    ['Z:\\work\\a', 'z:\\b', 'Y:\\work\\a'],
    ['/mnt/nas/work/a', '/mnt/nas', '/mnt/other'],
    ['OneDrive/a', 'OneDrive/b', 'Documents/a'].map(path => join(homedir(), path)),
  ] as [string, string, string][]) {
    await assert.rejects(askFar(silent, () => new Promise(() => {}), 1));
    await assert.rejects(
      askFar(alike, async () => {}),
      alike,
    );
    await askFar(other, async () => {});
  }
});

test('a drive that says nothing of its room is not taken for a full one', async () => {
  assert.equal(await freeBytes('/proc'), null);
  assert.ok((await freeBytes('.'))! > 0);
});
