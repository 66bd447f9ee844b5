import assert from 'node:assert/strict';
import { test } from 'node:test';
import { addDays, atTime, momentOf, momentText, nextFullHour } from './moment.ts';

const at = (text: string) => new Date(text).getTime();
const NOW = at('2026-03-10T14:20');

test('an event begins at the next full hour, which may be tomorrow', () => {
  assert.equal(nextFullHour(NOW), '2026-03-10T15:00');
  assert.equal(nextFullHour(at('2026-12-31T23:30')), '2027-01-01T00:00');
});

test('presets change only their part of what the field holds', () => {
  assert.equal(addDays('2026-03-10T14:00', 1, NOW), '2026-03-11T14:00');
  assert.equal(addDays('2026-02-28T14:00', 1, NOW), '2026-03-01T14:00');
  assert.equal(addDays('', 0, NOW), '2026-03-10T09:00');
  assert.equal(atTime('2026-03-12T14:00', '13:30', NOW), '2026-03-12T13:30');
  assert.equal(atTime('', '09:00', NOW), '2026-03-10T09:00');
});

test('an empty field is no time, and no time is an empty field', () => {
  assert.equal(momentOf(''), undefined);
  assert.equal(momentText(undefined), '');
  assert.equal(momentOf(momentText(NOW)), NOW);
});
