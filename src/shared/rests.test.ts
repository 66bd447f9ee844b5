import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as otherWork } from 'node:timers/promises';
import { takeRests } from './rests.ts';

test('works that follow each other rest by one clock', async t => {
  let now = 0;
  t.mock.method(performance, 'now', () => now);
  const dueAt = (time: number, { isDue }: ReturnType<typeof takeRests>) => {
    now = time;
    return isDue();
  };
  assert.equal(dueAt(0, takeRests()), false);
  const next = takeRests();
  assert.deepEqual([dueAt(10, next), dueAt(15, next)], [false, true]);
  await next();
  assert.deepEqual([dueAt(25, next), dueAt(30, takeRests())], [false, true]);
  await otherWork();
  assert.equal(dueAt(60, next), false, 'everything else has had its turn');
});
