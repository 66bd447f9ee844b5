import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { StoredMessage } from './kinds.ts';
import { latestByAuthor } from './log.ts';

test('the newest message of each author counts, the later one at equal times', () => {
  const vote = (id: string, from: string, ts: number) => ({ id, from, ts, peerId: 'g' }) as StoredMessage;
  const latest = latestByAuthor([
    vote('1', 'an', 5),
    vote('2', 'an', 5),
    vote('3', 'binh', 9),
    vote('4', 'binh', 2),
  ]);
  assert.deepEqual(
    [...latest.values()].map(m => m.id),
    ['2', '3'],
  );
});
