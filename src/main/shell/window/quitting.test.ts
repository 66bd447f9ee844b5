/*
 * Plays the platform's part in quitting: it keeps the callback given to `askBeforeQuit` and calls
 * it as a request to quit would.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createQuitting } from './quitting.ts';

test('the program runs on while the page has unsaved edits, and asks in its window', async () => {
  const done: string[] = [];
  let mayQuit = () => true;
  const { operations, forget } = createQuitting({
    platform: {
      askBeforeQuit(given) {
        mayQuit = given;
      },
      quit: () => void done.push('quit'),
    },
    window: { raise: async () => void done.push('window') },
    toPage: { onQuitting: () => void done.push('question') },
  });
  assert.equal(mayQuit(), true);
  operations.setUnsaved(true);
  assert.equal(mayQuit(), false);
  // The question is sent from a `then` after `raise`, so pending promises must run first.
  await new Promise(setImmediate);
  assert.deepEqual(done, ['window', 'question']);
  forget();
  assert.equal(mayQuit(), true);
});
