/** Numbers as one types them into a cell whose format tells what they mean: amounts, shares, days and times. */
import { commonYear } from '../../../shared/clock.ts';
import { DAY_MS } from '../../../shared/units.ts';
import type { BookEnv } from '../types.ts';
import { DAY_FMT, isDateFmt, isTimeFmt, splitFmt, withoutLiterals } from './codes.ts';
import { formatNumber } from './format.ts';
import { type Money, moneyIn, moneyOf } from './money.ts';
import { asKept, MOST_DIGITS } from './rounded.ts';
import { MONTHS, serialOf } from './serial.ts';

export type Env = Pick<BookEnv, 'date1904' | 'locale'> & {
  /** The order of days that come from elsewhere, where it's known. */
  isDayFirst?: boolean | undefined;
  /** What stands before decimals there, in whatever language. */
  decimal?: string | undefined;
  /** And that even where there are three of them. */
  hasThousandths?: boolean | undefined;
  /** A list of amounts goes on there. */
  isBelowAmount?: boolean;
  /** Of days without one, if it isn't the current one. */
  year?: number | undefined;
};
const yearOf = ({ year = new Date().getFullYear() }: Env): number => year;

/** On a receipt 45.200 is an amount, and on scales it isn't. */
export const IN_TWO_WAYS = /^[-+(]?[1-9]\d{0,2}[.,]\d{3}\)?$/;

/** Null for a text that isn't such a number. */
export function readTyped(typed: string, format: string, env: Env): number | null {
  const text = typed
    .replace(/^−/, '-') // as web pages print it
    .replace(/(\.\d{3}|\d)[.,]-(?=\D*$)/, (_, end) => end + (end[0] === '.' ? ',00' : '.00')); // 150.000,- on receipts
  if (isTooLong(text)) return null;
  // In a column of times, Indonesians and Thais mean 17:15 by 17.15, and nobody days.
  if (isTimeFmt(format) && /^(?:[1-9]|\d\d)\.[0-5]\d$/.test(text))
    return readMoment(text.replace('.', ':'), format, env);
  const amount = isOwnAmount(text, env) ? readAmount(text, 'General', env) : null;
  if (isDateFmt(format)) return amount ?? readMoment(text, format, env);
  if (format === 'General' || !/\d/.test(text)) return amount;
  if (env.hasThousandths && IN_TWO_WAYS.test(text)) return readAmount(text, format, env);
  // As the cell itself would write it, with its leading zeros or its brackets.
  const digits = text.replace(/[^\d.]/g, '');
  const plain = Number(isGrouped(digits, format, env) ? digits.replaceAll('.', '') : digits);
  for (const value of [plain, -plain, plain / 100])
    if (Number.isFinite(value) && formatNumber(value, format, env).trim() === text) return value;
  const [, sign, whole = 0, upper, lower] = /^([-+]?)(?:(\d+)\s+)?(\d+)\/(\d+)$/.exec(text) ?? [];
  if (lower && Number(lower) && /[?#\d]\//.test(format))
    return Number(`${sign}1`) * (Number(whole) + Number(upper) / Number(lower));
  return readAmount(text, format, env);
}

/** An account number would lose its last digits, and a phone number its sign. */
const isTooLong = (text: string): boolean =>
  /^\+\d{10,}$/.test(text) ||
  text.replace(/(?:\.\d*|,(?:\d\d?|\d{4,}))\s*%?$|e.*$/i, '').replace(/\D/g, '').length > MOST_DIGITS;

export const hasDecimalCommas = ({ locale, decimal }: Env) =>
  decimal ? decimal === ',' : ['vi', 'pt', 'id'].includes(locale);
const showsThousandths = (format: string, env: Env) =>
  isPercent(format) || /\d\.\d{3}/.test(formatNumber(1, format, env));
const hasDecimals = (format: string) =>
  format === 'General' || withoutLiterals(splitFmt(format)[0]!).includes('.');

/** Whether all points or commas of a number stand between thousands. */
export function isGrouped(text: string, format: string, env: Env): boolean {
  const [, whole, sign, more] = /^[-+]?([1-9]\d*)([.,])\d{3}((?:\2\d{3})*)$/.exec(text) ?? [];
  const isBeforeDecimals = (sign === ',') === hasDecimalCommas(env);
  if (!sign) return false;
  // In 1250.000 the first sign was missed.
  const isMissed = whole!.length > 3;
  if (more || (isMissed && isBeforeDecimals)) return !isMissed;
  if (isBeforeDecimals && env.hasThousandths) return false;
  // Cells have commas there in every language.
  if (sign === ',' && (!isBeforeDecimals || /[#0],[#0]/.test(format))) return true;
  // Only where one shows thousandths, 1.500 means one and a half.
  if (showsThousandths(format, env)) return false;
  if (!isBeforeDecimals && !isMissed) return true;
  // Alone, 350.000 is an amount, but 2.250 is a weight.
  return !!env.isBelowAmount || text.endsWith('000') || !hasDecimals(format);
}

/** On paper and in bank statements, blanks part thousands: ordinary ones, and those where no line ends. */
const WITH_BLANKS = /^[-+(]?([1-9]\d{0,2}(?:[ \u00a0\u2009\u202f]\d{3})+)([.,]\d+|%)?\)?$/;
const LONG_AS_PHONE = 9;
const withoutMoney = (text: string, money = moneyIn(text)) => (money ? text.replace(money.words, '') : text);

/** An amount such as 2 500,00 € with signs that cells know. 912 345 678 may be somebody's phone, and +84 903 456 000 is. */
export function withoutBlanks(text: string): string {
  const amount = withoutMoney(text.trim());
  const [, whole, behind = ''] = WITH_BLANKS.exec(amount) ?? [];
  const groups = whole?.split(/\s/) ?? [];
  const isSure = behind || amount !== text.trim() || (groups.at(-1) === '000' && amount[0] !== '+');
  if (!whole || (!isSure && groups.join('').length >= LONG_AS_PHONE)) return text;
  // 12.500 may be twelve and a half.
  const isClear = groups.length > 2 || /^[.,]/.test(behind);
  return text.replace(whole, groups.join(isClear ? (behind[0] === '.' ? ',' : '.') : ''));
}

/** Accountants write negative amounts so. Elsewhere they are numbers in a list. */
const ITEM = /^\(\d\d?(?:\.\d)?\)$/;

/** Where no format says so, nobody can tell a share, a section or another country's money from a text. */
function isOwnAmount(text: string, env: Env): boolean {
  const money = moneyIn(text);
  const amount = money?.home === env.locale ? withoutMoney(text, money) : text;
  if (ITEM.test(amount)) return !!env.isBelowAmount;
  return /^(?:[-+]?[\d.,]+(?:e[-+]?\d+)?|\([\d.,]+\))$/i.test(amount);
}

/** The units that a format writes. */
const unitsOf = (format: string) =>
  [...format.matchAll(/"([^"]*)"/g)]
    .map(([, text]) => text!.trim())
    .filter(text => /\p{L}/u.test(text) && !/\d/.test(text));

/** No format makes euros of rupiah. Without any sign, amounts are in the money of this country. */
function isShown({ sign, home }: Money, format: string, env: Env): boolean {
  const shown = moneyOf(format, env);
  return shown ? shown === sign : home === env.locale;
}

function readAmount(text: string, format: string, env: Env): number | null {
  const bare = unitsOf(format).reduce((rest, unit) => rest.replace(unit, ''), text);
  const money = moneyIn(text) ?? moneyIn(bare);
  if (money && !isShown(money, format, env)) return null;
  // 500.000 đ is the same amount in every window.
  const own = hasDecimalCommas(env) ? env : { ...env, locale: money?.home ?? env.locale };
  const plain = withoutMoney(bare.trim(), money)
    .trim()
    .replace(/^\((.*)\)$/, '-$1');
  const [, amount = '', percent] = /^(.*?)\s*(%)?$/s.exec(plain)!;
  if (/^[-+]?(?:\d+(?:\.\d*)?|\.\d+)e[-+]?\d+$/i.test(amount)) return percent ? null : finite(Number(amount));
  const [, sign = '', whole = '', decimals = ''] =
    /^([-+]?)(\d+|[1-9]\d{0,2}(?:,\d{3})+(?=\.)|[1-9]\d{0,2}(?:\.\d{3})+(?=,))?(\.\d*|,\d+)?$/.exec(
      isGrouped(amount, percent ? '0%' : format, own) ? amount.replace(/[.,]/g, '') : amount,
    ) ?? [];
  if (!/\d/.test(whole + decimals)) return null;
  // In a cell that shows 007, nobody types it to mean 7.
  if (/^0\d/.test(whole)) return null;
  const value = Number(`${sign}${whole.replace(/\D/g, '') || 0}${decimals.replace(',', '.')}`);
  // Of 15 in a cell of shares, as of 15%, everybody means the same; 0.15 is written by programs.
  if (percent || (isPercent(format) && Math.abs(value) >= 1)) return asKept(value / 100);
  // 1.5 tr are 1,500,000 in a cell that shows millions so.
  return bare === text ? value : asKept(value * thousandsIn(format));
}

/** What each digit that a format shows is worth: each comma at the end leaves out three of them. */
function thousandsIn(format: string): number {
  const [, commas = ''] = /[0#?](,+)(?![0#?,])/.exec(withoutLiterals(splitFmt(format)[0]!)) ?? [];
  return 1000 ** commas.length;
}

const finite = (value: number) => (Number.isFinite(value) ? value : null);
const isPercent = (format: string) => withoutLiterals(splitFmt(format)[0]!).includes('%');

/** A day, a time, or both. */
function readMoment(text: string, format: string, env: Env): number | null {
  const [, before = '', first, second, third, half] =
    /^(.*?)(?:(?<!\d)(\d+)[:h](\d\d?)(?::(\d\d?(?:\.\d+)?))?\s*([ap]m)?)?$/i.exec(text) ?? [];
  const day = before.trim();
  // Where a cell shows no hours, the first number are minutes.
  const isShort = third === undefined && !/h/i.test(format) && /s/i.test(format);
  const [h, m, s] = isShort ? [0, first, second] : [first, second, third ?? 0];
  const hours = half ? (Number(h) % 12) + (half.toLowerCase() === 'pm' ? 12 : 0) : Number(h);
  if (first ? Number(m) > 59 || Number(s) >= 60 || (day && hours > 23) : !day) return null;
  const time = first ? (hours * 3600 + Number(m) * 60 + Number(s)) / (DAY_MS / 1000) : 0;
  const date = day
    ? (readDay(day, format, env) ?? readNamedDay(day, env) ?? readShownDay(text, time, format, env))
    : 0;
  return date === null ? null : date + time;
}

const lettersOf = (format: string) => withoutLiterals(format).toLowerCase();
const hasDays = (format: string) => /(?<!d)dd?(?!d)/.test(lettersOf(format));
const fullYear = (year: number): number => (year > 99 ? commonYear(year) : year + (year < 30 ? 2000 : 1900));

/** Without a year it's the current one, and without a day the first of the month. */
function readDay(text: string, format: string, env: Env): number | null {
  const { date1904 } = env;
  const numbers = /^\d+(?:[/.-]\d+){1,2}$/.test(text) ? text.split(/[/.-]/) : [];
  const lengths = numbers.map(({ length }) => Math.max(2, length)).join(' ');
  const [first, second, third] = numbers.map(Number);
  if (lengths === '4 2 2') return dateSerial(fullYear(first!), second!, third!, date1904);
  if (lengths === '2 4' || (lengths === '2 2' && !hasDays(format)))
    return dateSerial(fullYear(second!), first!, 1, date1904);
  if (!/^2 2(?: [24])?$/.test(lengths)) return null;
  const year = fullYear(third ?? yearOf(env));
  const monthFirst =
    (env.isDayFirst ?? isDayFirst(format)) ? null : dateSerial(year, first!, second!, date1904);
  return monthFirst ?? dateSerial(year, second!, first!, date1904); // 15/6 is a day everywhere
}

/** 2 Jan, 2-Jan-27 or January 2, 2027. */
function readNamedDay(text: string, env: Env): number | null {
  const dayFirst = text.replace(/^([a-z]+) (\d\d?)(?:,? |$)/i, '$2 $1 ').trim();
  const [, day, name, year] = /^(\d\d?)[- ]([a-z]{3,})(?:[- ](\d\d(?:\d\d)?))?$/i.exec(dayFirst) ?? [];
  const month = MONTHS.split('|').findIndex(month => new RegExp(`^${month}$`, 'i').test(name ?? '')) + 1;
  const ofYear = year ? fullYear(Number(year)) : yearOf(env);
  return month ? dateSerial(ofYear, month, Number(day), env.date1904) : null;
}

const MOST_NUMBERS = 5;

/** As the cell itself writes it: with the month's name, or with words between the numbers. */
function readShownDay(text: string, time: number, format: string, env: Env): number | null {
  const numbers = (text.match(/\d+/g) ?? []).map(Number);
  if (numbers.length > MOST_NUMBERS) return null;
  const days = hasDays(format) ? numbers : [1];
  const years = lettersOf(format).includes('y')
    ? numbers.flatMap(year => [fullYear(year), fullYear(year + 2500)])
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

/** Days as spreadsheets count them; null for a date that doesn't exist. */
export function dateSerial(y: number, m: number, d: number, date1904 = false): number | null {
  const date = new Date(Date.UTC(y, m - 1, d));
  if (y < 1900 || y > 9999 || date.getUTCMonth() !== m - 1 || date.getUTCDate() !== d) return null;
  return serialOf(date.getTime(), date1904);
}

/** The text that would be read as this number again. */
export function typedText(value: number, format: string, env: Env): string {
  const number = asKept(value);
  if (isDateFmt(format)) return momentText(number, format, env);
  if (isPercent(format)) return `${asKept(number * 100)}%`;
  const text = String(number);
  return format !== '@' && isGrouped(text, format, env) ? `${text}0` : text;
}

function momentText(value: number, format: string, env: Env): string {
  const isTime = isTimeFmt(format) || (value >= 0 && value < 1);
  const isExact = !/h/i.test(format) && /s/i.test(format); // else hours would be read as minutes
  const seconds = isExact || Math.abs(value * 86_400 - Math.round(value * 1440) * 60) > 0.001 ? ':ss' : '';
  const date = isDayFirst(format) ? DAY_FMT : 'm/d/yyyy';
  const isWhole = Math.abs(value - Math.round(value)) < 1e-9;
  const code = isTime ? `[h]:mm${seconds}` : isWhole ? date : `${date} h:mm${seconds}`;
  return formatNumber(value, code, env);
}
