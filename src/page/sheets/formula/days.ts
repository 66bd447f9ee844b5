/** Functions that count days and hours. */
import { dateOf, serialOf } from '../numbers/serial.ts';
import { fn } from './arguments.ts';
import type { Value } from './evaluate.ts';
import { isSureDay, refuse } from './exact.ts';
import { RangeValue } from './sheet-values.ts';
import type { Scalar } from './values.ts';

function dayAt(year: number, month: number, day: number): number {
  const found = serialOf(Date.UTC(year, month, day));
  return isSureDay(found) ? found : refuse();
}
function partsOf(day: number) {
  const date = dateOf(Math.floor(day));
  return { year: date.getUTCFullYear(), month: date.getUTCMonth(), day: date.getUTCDate() };
}
/** The same day of another month, or its last one. */
function monthsLater(from: number, months: number): number {
  const { year, month, day } = partsOf(from);
  const there = month + Math.trunc(months);
  return Math.min(dayAt(year, there, day), dayAt(year, there + 1, 0));
}
/** Whole days, months or years from one day to another. */
function between(from: number, to: number, unit: string): Scalar {
  const [a, b] = [partsOf(from), partsOf(to)];
  const months = 12 * (b.year - a.year) + b.month - a.month - Number(b.day < a.day);
  const counts = new Map([
    ['D', Math.floor(to) - Math.floor(from)],
    ['M', months],
    ['Y', Math.floor(months / 12)],
    ['YM', months % 12],
  ]);
  return counts.get(unit) ?? refuse();
}

function holidaysIn(given?: Value): ReadonlySet<Scalar> {
  const holidays = new Set<Scalar>(given instanceof RangeValue ? given : [given ?? null]);
  // Other programs take no heading among them.
  return [...holidays].some(day => typeof day === 'string') ? refuse() : holidays;
}
/** Monday to Sunday, each "1" where nobody works. */
const WEEKEND = '0000011';
/** Written so, or by the number of a pair of days, or of a single one. */
function weekendOf(given: Scalar = 1): string {
  if (typeof given === 'string') return /^(?!1{7})[01]{7}$/.test(given) ? given : refuse();
  const isSingle = Number(given) > 10;
  const last = Number(given) - (isSingle ? 11 : 1);
  if (!(Number.isInteger(last) && last >= 0 && last < 7)) return refuse();
  const isFree = (day: number) => day === (last + 6) % 7 || (!isSingle && day === (last + 5) % 7);
  return Array.from(WEEKEND, (_, day) => Number(isFree(day))).join('');
}
const isWorkday = (day: number, weekend: string, holidays: ReadonlySet<Scalar>) =>
  weekend[(day + 5) % 7] === '0' && !holidays.has(day);
const MOST_DAYS = 100_000;
function workdaysBetween(from: number, to: number, weekend: string, given?: Value): number {
  const holidays = holidaysIn(given);
  const [first, last] = [Math.floor(Math.min(from, to)), Math.floor(Math.max(from, to))];
  if (last - first > MOST_DAYS) return refuse();
  let count = 0;
  for (let day = first; day <= last; day++) if (isWorkday(day, weekend, holidays)) count++;
  return from > to ? -count : count;
}
function workdayAfter(from: number, count: number, weekend: string, given?: Value): number {
  const holidays = holidaysIn(given);
  const step = Math.sign(count);
  let day = Math.floor(from);
  for (let left = Math.trunc(Math.abs(count)); left > 0; ) {
    day += step;
    if (isWorkday(day, weekend, holidays)) left--;
    if (Math.abs(day - from) > MOST_DAYS) return refuse();
  }
  return day;
}

const secondsOf = (time: number) => Math.round((time % 1) * 86_400);
/** In the last half second of a minute, it's over already for some programs. */
export const isNoTime = (time: number) => {
  const seconds = secondsOf(time);
  return time < 0 || (seconds % 60 === 0 && seconds - (time % 1) * 86_400 > 1e-3);
};
const isNoDay = (year: number) => year < 1901 || year > 9998;

export const DAYS = {
  TIME: fn(
    ['number', 'number', 'number'],
    (hours, minutes, seconds) => ((hours * 3600 + minutes * 60 + seconds) % 86_400) / 86_400,
    (...parts) => !parts.every(part => Number.isInteger(part) && part >= 0),
  ),
  HOUR: fn(['number'], time => Math.floor(secondsOf(time) / 3600) % 24, isNoTime),
  MINUTE: fn(['number'], time => Math.floor(secondsOf(time) / 60) % 60, isNoTime),
  DATE: fn(
    ['number', 'number', 'number'],
    (year, month, day) => dayAt(Math.trunc(year), Math.trunc(month) - 1, Math.trunc(day)),
    isNoDay,
  ),
  EDATE: fn(['day', 'number'], monthsLater),
  EOMONTH: fn(['day', 'number'], (day, months) => {
    const { year, month } = partsOf(day);
    return dayAt(year, month + Math.trunc(months) + 1, 0);
  }),
  DATEDIF: fn(
    ['day', 'day', 'text'],
    (from, to, unit) => between(from, to, unit.toUpperCase()),
    (from, to) => from > to,
  ),
  DAYS: fn(
    ['day', 'day'],
    (to, from) => to - from,
    (to, from) => !Number.isInteger(to) || !Number.isInteger(from),
  ),
  NETWORKDAYS: fn(['day', 'day', 'numbers?'], (from, to, given) => workdaysBetween(from, to, WEEKEND, given)),
  'NETWORKDAYS.INTL': fn(['day', 'day', 'value?', 'numbers?'], (from, to, weekend, given) =>
    workdaysBetween(from, to, weekendOf(weekend), given),
  ),
  WORKDAY: fn(['day', 'number', 'numbers?'], (from, count, given) =>
    workdayAfter(from, count, WEEKEND, given),
  ),
  'WORKDAY.INTL': fn(['day', 'number', 'value?', 'numbers?'], (from, count, weekend, given) =>
    workdayAfter(from, count, weekendOf(weekend), given),
  ),
};
