/*
 * Drives the run state of the document AI against a bridge that notes each request and answers
 * only when a test says so. `start` reaches the bridge before it first waits, so a request can be
 * picked up right after the call. `docAi` and both lists are shared by the tests: each begins with
 * `reset` and takes out what it caused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../../test/kit/page-texts.ts';
import type { FmFile } from '../../../shared/bridge/library.ts';

/** What was asked about which document, and how its answer comes. */
const asked: { streamId: string; path: string; answer: (result: object) => void }[] = [];
const cancelled: string[] = [];
// Must stand before the imports below, which are dynamic for that reason: static ones would be
// evaluated first.
Object.assign((globalThis as any).talvero, {
  fm: {
    ai: {
      run: (streamId: string, _: string, path: string) =>
        new Promise(answer => asked.push({ streamId, path, answer })),
      cancel: async (streamId: string) => cancelled.push(streamId),
    },
  },
});
const { aiHasAnswered, aiState } = await import('../../shell/ai-readiness.ts');
const { docAi, hear, reset, start, stop } = await import('./run.ts');

const file = (path: string) => ({ id: path, path, name: path }) as FmFile;

test('an answer about a document that was left changes nothing', async () => {
  reset(file('a'));
  const first = start('summary');
  reset(file('b'));
  const second = start('summary');
  const [a, b] = asked.splice(0) as [(typeof asked)[0], (typeof asked)[0]];
  // Only the second `reset` found something running to cancel.
  assert.deepEqual(cancelled.splice(0), [a.streamId]);
  hear({ streamId: a.streamId, token: 'A' });
  hear({ streamId: b.streamId, token: 'B' });
  a.answer({ ok: true, text: 'A' });
  await first;
  assert.equal(docAi.run.is === 'running' && docAi.run.text, 'B');
  // Sets a failure, so that the last check proves the good answer cleared it.
  aiHasAnswered({ ok: false, error: 'ai.err.network' });
  b.answer({ ok: true, text: 'B.' });
  await second;
  assert.equal(docAi.run.is === 'done' && docAi.run.text, 'B.');
  assert.equal(aiState.failure, null, 'the server can be reached');
});

// Half a text is kept as done; a mere blank counts as nothing written.
test('what was written before it was stopped stays', async () => {
  for (const [text, is] of [
    ['Half', 'done'],
    [' ', 'idle'],
  ]) {
    reset(file('a'));
    const run = start('translate');
    const { streamId, answer } = asked.pop()!;
    hear({ streamId, token: text! });
    stop();
    assert.equal(cancelled.pop(), streamId);
    answer({ ok: false, error: 'ai.err.cancelled' });
    await run;
    assert.equal(docAi.run.is, is);
  }
});
