import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../test/kit/page-texts.ts';

const { dayLabel, fmtBytes, fmtCallDur, fmtDateTime, fmtReadAt, fmtShort, relTime } = await import(
  './format.ts'
);

// A Wednesday.
const NOW = new Date(2026, 9, 21, 14, 30).getTime();
const at = (day: number, hour = 9, minute = 5) => new Date(2026, 9, day, hour, minute).getTime();

test('times are told as briefly as they can be', t => {
  t.mock.timers.enable({ apis: ['Date'], now: NOW });
  for (const [told, expected] of [
    [fmtShort(at(21)), '09:05'],
    [fmtShort(at(20)), 'T3'],
    [fmtShort(at(25)), 'CN'],
    [fmtShort(at(14, 14, 30)), '14/10'],
    [fmtShort(new Date(2026, 4, 1).getTime()), '01/05'],
    [fmtShort(new Date(2027, 0, 3).getTime()), '03/01'],
    // What is overdue since January must not seem to be due in the next.
    [fmtDateTime(new Date(2026, 0, 3, 9).getTime()), '03/01/2026 09:00'],
    [fmtReadAt(new Date(2025, 11, 31, 9).getTime()), '09:00 31/12/2025'],
    [fmtDateTime(at(21, 17, 0)), '17:00'],
    [fmtDateTime(at(22, 17, 0)), 'T5 17:00'],
    [fmtDateTime(at(20, 17, 0)), '20/10 17:00'],
    [fmtReadAt(at(21)), '09:05'],
    [fmtReadAt(at(20)), '09:05 20/10'],
    [dayLabel(at(21, 0, 0)), 'Today'],
    [dayLabel(at(20, 23, 59)), 'Yesterday'],
    [dayLabel(at(1)), '01/10/2026'],
    [relTime(NOW - 59_900), 'just now'],
    [relTime(NOW - 3_600_000), '1 hr ago'],
    [relTime(NOW - 3 * 86_400_000), '3 days ago'],
  ])
    assert.equal(told, expected);
});

test('sizes and durations', () => {
  assert.deepEqual([1023, 1024, 1.5 * 2 ** 20, 2 ** 30].map(fmtBytes), [
    '1023 B',
    '1.0 KB',
    '1.5 MB',
    '1.00 GB',
  ]);
  assert.deepEqual([59, 65, 3600, 3725].map(fmtCallDur), ['0:59', '1:05', '1:00:00', '1:02:05']);
});
