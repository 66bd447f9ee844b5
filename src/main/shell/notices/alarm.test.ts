import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createAlarm } from './alarm.ts';

const HOUR_MS = 3_600_000;

test('an alarm follows the clock on the wall, also over sleep', t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let now = 0;
  let rung = 0;
  const alarm = createAlarm(() => now);
  const set = () => alarm.set(8 * HOUR_MS, () => void rung++);
  set();
  now = 9 * HOUR_MS; // the computer slept through it
  t.mock.timers.tick(30_000);
  assert.equal(rung, 1);

  now = 0;
  set();
  t.mock.timers.tick(8 * HOUR_MS); // somebody held the clock back
  assert.equal(rung, 1);
  now = 8 * HOUR_MS;
  t.mock.timers.tick(30_000);
  assert.equal(rung, 2);

  set();
  alarm.stop();
  t.mock.timers.tick(HOUR_MS);
  assert.equal(rung, 2);
});
