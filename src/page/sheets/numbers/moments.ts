/** Days and times as one types them into a cell. */
import { commonYear, yearOfTwo } from '../../../shared/clock.ts';
import { monthInFigures } from '../../../shared/months.ts';
import { DAY_MS } from '../../../shared/units.ts';
import { isDateFmt, isTimeFmt, withoutLiterals } from './codes.ts';
import { formatNumber } from './format.ts';
import { DAY_FMT } from './format-ids.ts';
import { dateSerial } from './serial.ts';
import type { Env } from './typed.ts';

/** A day, a time, or both. */
export function readMoment(text: string, format: string, env: Env): number | null {
  const [, before = '', ...clock] =
    /^(.*?)(?:(?<!\d)(\d+)[:h](\d\d?)(?::(\d\d?(?:\.\d+)?))?\s*([ap]m)?)?$/i.exec(text) ?? [];
  const day = before.trim().replace(/,$/, '');
  const time = clock[0] ? readTime(clock, format) : 0;
  if (!day) return clock[0] ? time : null;
  if (time === null || time >= 1) return null;
  const date = readDay(day, format, env) ?? readNamedDay(day, env) ?? readShownDay(text, time, format, env);
  return date === null ? null : date + time;
}
/** As a part of a day. */
function readTime([first, second, third, half]: (string | undefined)[], format: string): number | null {
  // Where a cell shows no hours, the first number are minutes.
  const isShort = third === undefined && !/h/i.test(format) && /s/i.test(format);
  const [h, m, s] = (isShort ? [0, first, second] : [first, second, third ?? 0]).map(Number);
  const hours = half ? (h! % 12) + (half.toLowerCase() === 'pm' ? 12 : 0) : h!;
  return m! > 59 || s! >= 60 || (half && h! > 23) ? null : (hours * 3600 + m! * 60 + s!) / (DAY_MS / 1000);
}

const yearOf = ({ year = new Date().getFullYear() }: Env): number => year;
const lettersOf = (format: string) => withoutLiterals(format).toLowerCase();
const hasDays = (format: string) => /(?<!d)dd?(?!d)/.test(lettersOf(format));
const fullYear = (year: number, { locale }: Pick<Env, 'locale'>): number =>
  year > 99 ? commonYear(year) : yearOfTwo(year, year + (year < 30 ? 2000 : 1900), locale);

/** Without a year it's the current one, and without a day the first of the month. */
function readDay(text: string, format: string, env: Env): number | null {
  const { date1904 } = env;
  const numbers = /^\d+(?:[/.-]\d+){1,2}$/.test(text) ? text.split(/[/.-]/) : [];
  const lengths = numbers.map(({ length }) => Math.max(2, length)).join(' ');
  const [first, second, third] = numbers.map(Number);
  if (lengths === '4 2 2') return dateSerial(fullYear(first!, env), second!, third!, date1904);
  if (lengths === '2 4' || (lengths === '2 2' && !hasDays(format)))
    return dateSerial(fullYear(second!, env), first!, 1, date1904);
  if (!/^2 2(?: [24])?$/.test(lengths)) return null;
  const year = fullYear(third ?? yearOf(env), env);
  const monthFirst =
    (env.isDayFirst ?? isDayFirst(format)) ? null : dateSerial(year, first!, second!, date1904);
  const date = monthFirst ?? dateSerial(year, second!, first!, date1904); // 15/6 is a day everywhere
  // Among days, 03/28 on a box is March 2028. Elsewhere it may be 3 of 28.
  const isExpiry = date === null && third === undefined && env.isDayFirst !== undefined;
  return isExpiry ? dateSerial(fullYear(second!, env), first!, 1, date1904) : date;
}

/** With the month's name. */
function readNamedDay(text: string, env: Env): number | null {
  const figures = monthInFigures(text, env.locale).trim();
  const [, day, month, year] = (figures !== text && /^(\d+)\/(\d+)(?:\/(\d+))?$/.exec(figures)) || [];
  const ofYear = year ? fullYear(Number(year), env) : yearOf(env);
  return month ? dateSerial(ofYear, Number(month), Number(day), env.date1904) : null;
}

const MOST_NUMBERS = 5;

/** As the cell itself writes it: with the month's name, or with words between the numbers. */
function readShownDay(text: string, time: number, format: string, env: Env): number | null {
  const numbers = (text.match(/\d+/g) ?? []).map(Number);
  if (numbers.length > MOST_NUMBERS) return null;
  const days = hasDays(format) ? numbers : [1];
  const years = lettersOf(format).includes('y')
    ? numbers.flatMap(year => [fullYear(year, env), fullYear(year + 2500, env)])
    : [yearOf(env)];
  for (const year of years)
    for (let month = 1; month <= 12; month++)
      for (const day of days) {
        const date = dateSerial(year, month, day, env.date1904);
        const shown = date !== null && formatNumber(date + time, format, env).trim();
        if (shown && shown.toLowerCase() === text.toLowerCase()) return date;
      }
  return null;
}

/** Whether a code has the day before the month; undefined where it lacks one of them, or begins with the year. */
export function dayOrder(format: string): boolean | undefined {
  const order = /d+[^a-z]*m+|(?<!m)m{1,2}[^a-z]*d+[^a-z]*y/.exec(lettersOf(format))?.[0];
  return order?.startsWith('d');
}
const isDayFirst = (format: string): boolean => dayOrder(format) ?? true;

/** A day in figures behind its month, with or without a year; not after a whole year, nor after the minutes of a time. */
const MONTH_FIRST = /(?<!m|yy\W*|h\W*)(?:yy[-/.\\ "]*)?m{1,2}[-/.\\ "]*d{1,2}(?!d)(?:[-/.\\ "]*y+)?/i;

/**
 * What is copied goes to tasks, events and colleagues, too, where days are read day first: 01/07/27 would be 1 July. Undefined for
 * what says the same there.
 */
export function copiedDay(value: number, format: string, env: Env): string | undefined {
  const code = isDateFmt(format) ? format.replace(MONTH_FIRST, DAY_FMT) : format;
  return code === format ? undefined : formatNumber(value, code, env);
}

/** The text that would be read as this day or time again. */
export function momentText(value: number, format: string, env: Env): string {
  const isTime = isTimeFmt(format) || (value >= 0 && value < 1);
  const isExact = !/h/i.test(format) && /s/i.test(format); // else hours would be read as minutes
  const seconds = isExact || Math.abs(value * 86_400 - Math.round(value * 1440) * 60) > 0.001 ? ':ss' : '';
  const date = isDayFirst(format) ? DAY_FMT : 'm/d/yyyy';
  const isWhole = Math.abs(value - Math.round(value)) < 1e-9;
  const code = isTime ? `[h]:mm${seconds}` : isWhole ? date : `${date} h:mm${seconds}`;
  return formatNumber(value, code, env);
}
