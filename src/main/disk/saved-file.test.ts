import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { until } from '../../../test/kit/peers.ts';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import { SavedFile, type SavedFileOptions } from './saved-file.ts';

/** A file that keeps `state.text`, in two pieces; `state.given` counts the pieces that were asked for. */
function keep(options: Partial<SavedFileOptions> = {}) {
  const folder = temporaryFolder();
  const path = join(folder, 'file');
  const state = { text: '', given: 0, errors: [] as unknown[] };
  const file = new SavedFile({
    path,
    delayMs: 1,
    *pieces() {
      const { text } = state;
      state.given++;
      yield Buffer.from(text);
      // Long enough for a slice of its own.
      for (const end = performance.now() + 10; performance.now() < end; );
      if (text === 'too large') throw new Error('The disk is full');
      state.given++;
      yield Buffer.from('.');
    },
    onError: error => state.errors.push(error),
    ...options,
  });
  const change = (text: string) => {
    state.text = text;
    file.changed();
  };
  return {
    folder,
    path,
    state,
    file,
    change,
    read: () => (existsSync(path) ? readFileSync(path, 'utf8') : ''),
  };
}

test('a flush in the middle of a write has the last word', async () => {
  const { folder, state, file, change, read } = keep();
  for (let round = 0; round < 30; round++) {
    change(`old ${round}`);
    // Once before the first piece, once between the two, once while the file is being replaced.
    await until(() => state.given >= round % 3);
    change(`new ${round}`);
    file.flush();
    await pause(3); // An old write that still went on would now bring its content back.
    assert.equal(read(), `new ${round}.`);
    state.given = 0;
  }
  // Windows lets go of the temporary file a little later.
  await until(() => readdirSync(folder).join() === 'file');
  assert.deepEqual(state.errors, []);
});

test('no change is lost, whether it is pressing, comes during a write or follows a failed one', async () => {
  const { folder, state, file, change, read } = keep();
  file.changed(1e6);
  change('a');
  await until(() => state.given);
  change('b');
  await until(() => read() === 'b.');
  change('too large');
  await until(() => state.errors.length);
  file.flush();
  assert.deepEqual([readdirSync(folder), read()], [['file'], 'b.'], 'half a file takes no room');
  state.errors = [];
  rmSync(folder, { recursive: true });
  change('c');
  await until(() => state.errors.length);
  mkdirSync(folder);
  change('d');
  await until(() => read() === 'd.');
});

test('a large file is not written again and again, unless its changes are nowhere else', async () => {
  const { file, change, read } = keep({ perHour: 100 });
  const large = 'x'.repeat(200);
  for (const text of ['small', large]) {
    change(text);
    await until(() => read() === `${text}.`);
  }
  change('b');
  await pause(50);
  assert.equal(read(), `${large}.`);
  file.changed(undefined, true);
  await until(() => read() === 'b.');
});
