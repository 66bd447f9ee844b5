import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { shellParts } from '../../../test/kit/shell-parts.ts';
import { createDownloadFolder } from './download-folder.ts';

test('the download folder is the one the user chose last', async () => {
  let chosen: string | null = null;
  const pickFolder = async () => chosen;
  const folder = createDownloadFolder({
    flags: shellParts().flags,
    downloads: '/home/an/Tải về',
    pickFolder,
    holdsFiles: path => path === '/data',
  });
  const usual = join('/home/an/Tải về', 'Talvero');
  assert.equal(await folder.pickDownloadDir(), usual, 'cancelled');
  chosen = '/data';
  assert.equal(await folder.pickDownloadDir(), '/data');
  chosen = null;
  assert.equal(await folder.pickDownloadDir(), '/data');
  for (chosen of ['/mistaken', '/files']) await folder.pickDownloadDir();
  assert.deepEqual(folder.all(), [usual, '/files', '/data']);
});
