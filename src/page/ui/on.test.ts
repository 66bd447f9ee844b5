/*
 * Runs `searchSoon` on mocked timers and asks after each step which of the searches begun so far
 * still count.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { searchSoon } from './on.ts';

test('only the last search is wanted, also when its text was searched for before', t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const begun: { text: string; isWanted: () => boolean }[] = [];
  const type = searchSoon((text, isWanted) => begun.push({ text, isWanted }), 200);
  const seen = () => begun.map(({ text, isWanted }) => `${text} ${isWanted()}`);
  // At 199 ms nothing begins yet, but typing alone already makes the earlier search unwanted, as
  // an empty text does.
  const steps: [text: string, waitMs: number, seen: string[]][] = [
    ['h', 199, []],
    ['họp', 200, ['họp true']],
    ['họp 9', 199, ['họp false']],
    ['họp', 200, ['họp false', 'họp true']],
    ['', 200, ['họp false', 'họp false']],
  ];
  for (const [text, waitMs, wanted] of steps) {
    type(text);
    t.mock.timers.tick(waitMs);
    assert.deepEqual(seen(), wanted, text);
  }
});
