import assert from 'node:assert/strict';
import { execFileSync, fork } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, constants, openSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { eventually } from '../../../../test/kit/eventually.ts';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { createWorkers } from './run-worker.ts';

/** This file is also a messenger of its own, which has a document read that never ends. */
const [, itself, endless] = process.argv;
if (endless) {
  const read = createWorkers(join(process.env.TALVERO_BUILD!, 'main/document-worker.js'));
  void read('text', await open(endless, 'r+'), () => {});
  setTimeout(() => process.send!('begun'));
} else
  test('reading a document ends with a messenger that is killed', {
    skip: process.platform === 'win32' && 'the system itself sees to it',
  }, async t => {
    const pipe = join(temporaryFolder(), 'endless.doc');
    execFileSync('mkfifo', [pipe]);
    const messenger = fork(itself!, [pipe]);
    t.after(() => messenger.kill('SIGKILL'));
    await once(messenger, 'message');
    messenger.kill('SIGKILL');
    // Nobody has it open any more when it can't be opened to write only.
    await eventually(() =>
      assert.throws(() => closeSync(openSync(pipe, constants.O_WRONLY | constants.O_NONBLOCK))),
    );
  });
