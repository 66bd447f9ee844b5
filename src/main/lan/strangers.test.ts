import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createStrangers } from './strangers.ts';

const MB = 1_048_576;
const DAY = 86_400_000;

test('a stranger leaves only so much here in a day, a colleague whatever there is to say', () => {
  const colleagues = new Set<string>();
  const clock = { now: 0 };
  const { admits } = createStrangers({
    hasWrittenTo: id => colleagues.has(id),
    isRemembered: id => id.startsWith('old'),
    now: () => clock.now,
  });
  const one = { remoteAddress: '::ffff:10.0.0.9' };
  const other = { remoteAddress: '10.0.0.2' };
  const admitted = (count: number, take: (i: number) => boolean) =>
    Array.from({ length: count }, (_, i) => take(i)).filter(Boolean).length;

  // It may call itself something else each time.
  assert.equal(
    admitted(30, i => admits(`x${i}`, one, 4 * MB)),
    15,
  );
  assert.ok(admits('binh', other, 4 * MB));
  assert.equal(admits('chi', one, 4 * MB), false);
  colleagues.add('chi');
  assert.ok(admits('chi', one, 4 * MB));
  clock.now = DAY + 1;
  assert.ok(admits('x1', one, 4 * MB));

  clock.now = 3 * DAY;
  assert.equal(
    admitted(3_000, i => admits(`y${i}`, one)),
    1_000,
  );
  assert.equal(
    admitted(3_000, i => admits('dung', other, 0, `group ${i}`)),
    999,
  );
  assert.ok(admits('old colleague', other, 0, 'old group'), 'at the same terminal server');
});
