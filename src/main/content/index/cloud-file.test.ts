/*
 * Makes real files in a temporary folder and asks isOnlyInCloud about them with platform and home
 * given by hand, so that the answer for Windows can be had on other systems too.
 */
import assert from 'node:assert/strict';
import { truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { isOnlyInCloud } from './cloud-file.ts';

const skip = process.platform === 'win32' && 'a file that was made longer takes its room at once';

test('a document that takes no room on the disk is only in the cloud', { skip }, async () => {
  const home = temporaryFolder();
  const [here, away, short] = ['here', 'away', 'short'].map(name => join(home, name)) as [
    string,
    string,
    string,
  ];
  writeFileSync(here, Buffer.alloc(10_000, 'a'));
  for (const [path, size] of [
    [away, 10_000],
    [short, 100],
  ] as const) {
    writeFileSync(path, '');
    // Makes the empty file longer without writing to it, so it has a size but hardly any blocks.
    // At 10,000 bytes that counts as away, at 100 bytes not.
    truncateSync(path, size);
  }
  const onWindows = (path: string) => isOnlyInCloud(path, { platform: 'win32', home });
  assert.deepEqual(await Promise.all([here, away, short].map(onWindows)), [false, true, false]);
  assert.equal(await isOnlyInCloud(away, { platform: 'win32', home: join(home, 'other') }), false);
});
