import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getDayNotes } from './day-notes.ts';
import { jdFromDate, solarToLunar } from './lunar.ts';

/** "25/7/2025" as "1/6+/2025"; the plus marks a leap month. */
function lunar(date: string): string {
  const [day, month, year] = date.split('/').map(Number) as [number, number, number];
  const found = solarToLunar(day, month, year);
  return `${found.day}/${found.month}${found.leap ? '+' : ''}/${found.year}`;
}

test('days are counted without gaps, also where the calendar was changed', () => {
  assert.equal(jdFromDate(1, 1, 2000), 2451545);
  assert.equal(jdFromDate(15, 10, 1582), 2299161);
  assert.equal(jdFromDate(4, 10, 1582), 2299160);
});

test('Tết falls on the days on which Vietnam celebrates it', () => {
  // In 1968, 1985, 2007, 2030 and 2053 it isn't the new year of countries further east.
  for (const date of [
    ...['31/1/1900', '17/2/1950', '29/1/1968', '16/2/1969', '21/1/1985', '5/2/2000', '17/2/2007'],
    ...['10/2/2024', '29/1/2025', '17/2/2026', '6/2/2027', '2/2/2030', '18/2/2053', '9/2/2100'],
  ])
    assert.equal(lunar(date), `1/1/${date.split('/')[2]}`, date);
});

test('leap months repeat the one before them', () => {
  for (const [date, expected] of [
    ['24/7/2025', '30/6/2025'],
    ['25/7/2025', '1/6+/2025'],
    ['23/8/2025', '1/7/2025'],
    ['22/3/2023', '1/2+/2023'],
    ['20/2/1985', '1/2/1985'],
    ['25/8/1938', '1/7+/1938'],
    ['22/12/2033', '1/11+/2033'],
    ['1/1/1900', '1/12/1899'],
    ['1/1/2026', '13/11/2025'],
  ] as const)
    assert.equal(lunar(date), expected, date);
});

test('every month has 29 or 30 days, one after the other', () => {
  let before = 0;
  for (let days = 0; days < 366 * 25; days++) {
    const date = new Date(Date.UTC(2040, 0, 1 + days));
    const { day } = solarToLunar(date.getUTCDate(), date.getUTCMonth() + 1, date.getUTCFullYear());
    if (before)
      assert.ok(day === before + 1 ? day <= 30 : day === 1 && before >= 29, `${date} is day ${day}`);
    before = day;
  }
});

test('a day is known for its feasts, else for its moon', () => {
  for (const [date, ...expected] of [
    ['1/5/2026', 'Quốc tế Lao động'],
    ['20/11/2025', 'Nhà giáo Việt Nam', 'Mùng 1 âm lịch'],
    ['2/9/2020', 'Quốc khánh', 'Vu Lan'],
    ['17/2/2026', 'Tết Nguyên Đán (Mùng 1)'],
    ['2/4/2026', 'Rằm (15 âm lịch)'],
    ['8/8/2025'], // a full moon, but of a leap month
    ['3/4/2026'],
  ] as const) {
    const [day, month, year] = date.split('/').map(Number) as [number, number, number];
    const notes = getDayNotes(day, month, solarToLunar(day, month, year));
    assert.deepEqual(
      notes.map(({ name }) => name),
      expected,
      date,
    );
  }
});
