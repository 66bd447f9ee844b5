import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createSchedule } from './schedule.ts';

test('work comes once or again and again, until the end', t => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  const done: string[] = [];
  const schedule = createSchedule();
  schedule.once(20, () => done.push('briefing'));
  schedule.every(25, 60, () => done.push('due'));
  const pass = (ms: number) => {
    for (let i = 0; i < ms; i++) t.mock.timers.tick(1);
  };
  pass(24);
  assert.deepEqual(done, ['briefing']);
  pass(61);
  assert.deepEqual(done, ['briefing', 'due', 'due']);
  schedule.stop();
  pass(200);
  assert.equal(done.length, 3);
});
