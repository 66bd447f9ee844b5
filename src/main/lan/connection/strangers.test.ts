import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createStrangers } from './strangers.ts';

const MB = 1_048_576;
const DAY = 86_400_000;

test('a stranger leaves only so much here in a day, and a colleague far more', async () => {
  const colleagues = new Set<string>();
  const clock = { now: 0 };
  let held = new Map<string, number>();
  const { admits } = createStrangers({
    hasWrittenTo: id => colleagues.has(id),
    groupsWith: id => (id.startsWith('member') ? ['group'] : []),
    isRemembered: id => id.startsWith('old'),
    held: async () => held,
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
  assert.equal(
    admitted(160, () => admits('chi', one, 4 * MB)),
    63,
    'whatever a stranger has left from the same address',
  );
  assert.equal(admits('chi', other, 4 * MB), false, 'nor is there more from another address');
  assert.equal(
    admitted(100, i => admits(`member ${i % 8}`, one, 4 * MB)),
    63,
    'whom the user knows only from a group has no more together',
  );
  assert.ok(admits('member', other, 4 * MB), 'but what any stranger has');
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

  // One computer takes address after address. Whoever is new then still gets a few words in.
  clock.now = 5 * DAY;
  const at = (i: number) => ({ remoteAddress: `10.0.1.${i}` });
  assert.equal(
    admitted(100, i => admits('x', at(i), 4 * MB)),
    47,
  );
  assert.ok(admits('em', at(200), 100_000));
  assert.ok(admits('chi', at(201), 4 * MB));

  // What came on other days is still here; but however much it is, nobody is shut out for good.
  for (const size of [255 * MB, 900 * MB]) {
    clock.now += 2 * DAY;
    held = new Map([
      ['chi', size],
      ['x', size],
    ]);
    admits('chi', one);
    await new Promise(setImmediate); // counted meanwhile
    assert.equal(
      admitted(5, () => admits('chi', one, 4 * MB)),
      1,
    );
    assert.deepEqual([admits('y', other, 4 * MB), admits('y', other, 100_000)], [false, true]);
  }
});
