/*
 * Checks the extractor from outside, by the error that each kind of failure is turned into. One
 * test replaces the reading process with a small script, the other starts the built one with tiny
 * limits.
 */
import assert from 'node:assert/strict';
import { truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { DEFAULT_LIMITS } from '../deps.ts';
import { createExtractor } from './extract-file.ts';

const folder = temporaryFolder();
function write(name: string, content: string): string {
  writeFileSync(join(folder, name), content);
  return join(folder, name);
}

test('a document that breaks its reader harms nothing else', async t => {
  // Stands in for the reader, and does what the extension says.
  const program = write(
    'reader.mjs',
    `process.on('message', ({ ext }) => {
      if (ext === 'memory') process.kill(process.pid, 'SIGKILL');
      if (ext === 'crash') process.exit(2);
      if (ext === 'txt') process.send({ value: { result: { ok: true, segs: [], truncated: false }, megabytes: 1 } });
    });`,
  );
  const extractor = createExtractor(program, DEFAULT_LIMITS);
  // Runs even if an assertion fails, so no process is left behind.
  t.after(extractor.dispose);
  // An end by SIGKILL is taken for too much memory, exit code 2 for a broken document. "endless"
  // matches no branch of the script, so no answer comes.
  for (const [ext, error] of [
    ['memory', 'tooBig'],
    ['crash', 'corrupt'],
    ['endless', 'timeout'],
  ] as const) {
    // Spares the test from waiting for the extractor's own time limit.
    const signal = ext === 'endless' ? AbortSignal.timeout(100) : undefined;
    assert.deepEqual(await extractor.read('', ext, 1, signal), { ok: false, error });
    assert.ok((await extractor.read('', 'txt', 1)).ok);
  }
});

test('files that are too large or can’t be opened aren’t read', async t => {
  // Six bytes are too many for a sheet but not for a text, as the last assertion shows.
  const limits = { ...DEFAULT_LIMITS, maxFileBytes: 9, maxSheetBytes: 5 };
  const extractor = createExtractor(join(process.env.TALVERO_BUILD!, 'main/text-worker.js'), limits);
  t.after(extractor.dispose);
  const long = write('long.txt', '');
  // Lengthens the empty file to 10 bytes, one more than allowed.
  truncateSync(long, 10);
  for (const [path, ext, error] of [
    [long, 'txt', 'tooBig'],
    [write('a.xlsx', '123456'), 'xlsx', 'tooBig'],
    [join(folder, 'none.txt'), 'txt', 'read'],
    [folder, 'txt', 'denied'],
  ] as const)
    assert.deepEqual(await extractor.read(path, ext, 1000), { ok: false, error });
  assert.ok((await extractor.read(write('a.txt', '123456'), 'txt', 1000)).ok);
});
