import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { openLibrary } from '../../../../test/kit/library.ts';

/** Runs a program where the system has only this many watchers left, as on a computer with many folders. */
const withWatchers = (count: number, ...args: string[]) =>
  spawnSync(
    'unshare',
    ['-Ur', 'sh', '-c', `echo ${count} >/proc/sys/user/max_inotify_watches && exec "$@"`, 'sh', ...args],
    { encoding: 'utf8', env: { ...process.env, NODE_OPTIONS: '' } },
  );

if (process.argv[2] === 'look') {
  const files = { 'a/1.txt': 'x', 'b/2.txt': 'x', 'c/3.txt': 'x' };
  const { library, documents } = openLibrary({ after() {} }, files, { pollMs: 100 });
  await library.scan();
  const status = library.watchStatus();
  writeFileSync(join(documents, 'b/new.txt'), 'x');
  let count = 3;
  for (let i = 0; i < 1000 && count === 3; i++) {
    await pause(50);
    count = (await library.scan()).files.length;
  }
  library.dispose();
  console.log(JSON.stringify({ ...status, count }));
} else
  test('where the system has no watchers left, new documents are still found', t => {
    if (withWatchers(2, 'true').status !== 0) return t.skip('the number of watchers can’t be set here');
    const { stdout, stderr } = withWatchers(2, process.execPath, fileURLToPath(import.meta.url), 'look');
    const found = { watching: [], unwatched: ['documents'], polling: true, count: 4 };
    assert.deepEqual(JSON.parse(stdout.split('\n', 1)[0] || '{}'), found, stderr);
  });
