import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withoutBrowser } from '../../../test/kit/browser.ts';
import { openDemo } from '../../../test/kit/demo.ts';
import '../../../test/kit/page-texts.ts';

const { addDays, atTime, momentOf, momentText, nextFullHour, readMoment } = await import('./moment.ts');

const at = (text: string) => new Date(text).getTime();
declare const ui: typeof import('./moment.ts');
const NOW = at('2027-01-02T14:20');

test('a day and a time are read in whatever way people write them', () => {
  const held = momentText(at('2027-01-15T16:30'));
  const MOMENT = { kind: 'moment' } as const;
  for (const [typed, meant, asked = MOMENT, before = held] of [
    ...['2/3', '2.3.', '02-03', '0203', '2-3-27', '020327', '2/3/2027', '2027-03-02', 'Tuesday 2/3/2570'].map(
      day => [day, '2027-03-02T16:30'] as const,
    ),
    ...['9:00 2/3/2027', '2/3/2027 9h', '02/03/27, 9:00', '2/3 9 am', '2027-03-02T09:00:00', '2/3 9.00'].map(
      moment => [moment, '2027-03-02T09:00'] as const,
    ),
    ...['2/3 at 9:00', '2/3 lúc 9h', '2/3 às 9h00', '2/3 Pukul 9.00', '2/3 เวลา 9.00'].map(
      moment => [moment, '2027-03-02T09:00'] as const,
    ),
    ...[
      'March 2 9:00',
      '2 Mar 2027 9h',
      '9:00 mar 2, 2027',
      'Tuesday, 2-Mar-27 9 am',
      '2 march at 9:00',
      '9h00 mar 2',
      '2 Mar 27 9:00',
    ].map(moment => [moment, '2027-03-02T09:00'] as const),
    ['Mar 2 10 am', '2027-03-02T10:00'],
    ['9h30', '2027-01-15T09:30'],
    ['5pm', '2027-01-15T17:00'],
    ['12:15 am', '2027-01-15T00:15'],
    // Where nothing was before, it's the next such time.
    ['17:00', '2027-01-02T17:00', MOMENT, ''],
    ['9:00', '2027-01-03T09:00', MOMENT, ''],
    ['2/3', '2027-03-02T18:00', { kind: 'moment', usual: '18:00' }, ''],
    ['31/12', '2027-12-31T16:30'],
    ['Friday, 16/01/2027 16:30', '2027-01-16T16:30'], // only the figures were changed
    ['31/12', '2026-12-31T16:30', { kind: 'moment', isOver: true }],
    ['1/1', '2027-01-01T16:30'], // yesterday
    ['2200', '2027-01-02T22:00', { kind: 'time' }, ''],
    ['15', '2027-01-02T15:00', { kind: 'time' }, ''],
    ...[
      '30/2',
      '3/15',
      '2/3/2',
      '2/3/0027',
      '15',
      '2/3 2027',
      '25:00',
      '9:60',
      'Tuesday',
      'Tuesday 9:00',
      'Wednesday 2/3', // it's a Tuesday
      'Friday 16/1',
      'mai 9h',
      'May 9h',
      'March',
      '2/3 5/3',
    ].map(unclear => [unclear, null] as const),
    ['2/3 9:00', null, { kind: 'day' }],
    ['2/3', null, { kind: 'time' }],
  ] as const)
    assert.equal(
      readMoment(typed, asked, before, NOW),
      meant && at(meant),
      `${typed} in place of “${before}”`,
    );

  assert.equal(readMoment('5/1', MOMENT, held, at('2027-12-20T08:00')), at('2028-01-05T16:30'));

  // Who chooses today in the evening isn't late already.
  const due = { kind: 'moment', usual: '18:00', isAhead: true } as const;
  for (const [now, typed, meant] of [
    ['2026-12-31T17:20', '31/12', '2026-12-31T18:00'],
    ['2026-12-31T19:10', '31/12', '2026-12-31T20:00'],
    ['2026-12-31T23:30', '31/12', '2026-12-31T23:59'],
    ['2026-12-31T23:30', '30/12', '2026-12-30T18:00'],
    ['2026-12-31T23:30', '31/12 9h', '2026-12-31T09:00'],
  ] as const)
    assert.equal(readMoment(typed, due, '', at(now)), at(meant), `${typed} at ${now}`);
  const worked = { kind: 'moment', isOver: true } as const;
  assert.equal(readMoment('31/12', worked, '', at('2026-12-31T17:20')), at('2026-12-31T09:00'));
});

test('months and hours are read as they are written in the language of the window', {
  skip: withoutBrowser,
}, async t => {
  for (const [locale, ...texts] of [
    [
      'id',
      ['15.10', '02/01/2027 15:10'],
      ['31.12', '31/12/2027 09:00'],
      ['18 Mei 10.00', '18/05/2027 10:00'],
      ['05.01 15.00', '05/01/2027 15:00'],
    ],
    ['th', ['08.05', '03/01/2027 08:05'], ['5.1', '05/01/2027 09:00'], ['8/1/70', '08/01/2027 09:00']],
    ['pt', ['15.10', '15/10/2027 09:00'], ['2 de fevereiro às 9h', '02/02/2027 09:00']],
    ['vi', ['30.04', '30/04/2027 09:00'], ['9h30 5 tháng 2 năm 2027', '05/02/2027 09:30']],
  ] as const) {
    const page = await openDemo(t, ['ui/moment.ts'], { locale });
    for (const [typed, meant] of texts) {
      const read = await page.evaluate(
        ([typed, now]) => ui.momentText(ui.readMoment(typed, { kind: 'moment' }, '', now)!),
        [typed, NOW] as const,
      );
      assert.equal(read.replace(/^.*, /, ''), meant, `${typed} in ${locale}`);
    }
  }
});

test('a field reads what it shows, and an empty one holds no time', () => {
  assert.equal(momentText(at('2027-03-02T09:05')), 'Tuesday, 02/03/2027 09:05');
  assert.equal(momentOf(momentText(NOW)), NOW);
  assert.equal(momentText(undefined), '');
  assert.equal(momentOf(' '), undefined);
});

test('an event begins at the next full hour, which may be tomorrow', () => {
  assert.equal(nextFullHour(new Date(NOW)), at('2027-01-02T15:00'));
  assert.equal(nextFullHour(new Date('2026-12-31T23:30')), at('2027-01-01T00:00'));
});

test('presets change only their part of what the field holds', () => {
  const held = at('2026-02-28T14:00');
  assert.equal(addDays(held, 1), at('2026-03-01T14:00'));
  assert.equal(addDays(undefined, 0, NOW), at('2027-01-02T09:00'));
  assert.equal(atTime(held, '13:30'), at('2026-02-28T13:30'));
  assert.equal(atTime(undefined, '09:00', NOW), at('2027-01-02T09:00'));
});
