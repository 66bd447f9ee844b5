/** How the numbers and days of a copied or exported list are written. Some can be read in one way only, and tell what the others mean. */
import { addTo } from '../maps.ts';
import { DAY_MS } from '../units.ts';

export interface Notation {
  /** What stands before decimals, as far as it's known. */
  decimal?: string | undefined;
  /** Whether 1 February is 1/2, as far as it's known. */
  isDayFirst?: boolean | undefined;
}

/** Some programs say it. */
const DECIMAL = /mso-displayed-decimal-separator:\s*"\\?([.,])"/;

/** Banks and web pages write − 5.500 and + 450.000, too. */
export const withPlainSign = (text: string): string =>
  text.replace(/^[-−+]\s*/, ([sign]) => (sign === '+' ? '+' : '-'));

/** An amount with the money that programs write beside it, as in R$ 1.250,00 or 1.250.000 đ. */
const WITH_MONEY = /^([-+]?)((?:\p{Sc}|R\$|Rp\.?)\s?)?(\d[\d.,]*)(\s?(?:\p{Sc}|đ|đồng|VN[DĐ]))?$/iu;

/** Of each column. */
export function notationOf(rows: string[][], markup: string): Notation[] {
  const plain = rows.map(row => row.map(text => withPlainSign(text.trim()).replace(WITH_MONEY, '$1$3')));
  const isDayFirst = isDayFirstIn(plain.flat(), markup);
  const columns = new Map<number, string[]>();
  for (const row of plain) for (const [c, text] of row.entries()) addTo(columns, c, text);
  const numbers = [...columns.values()].map((texts, c) =>
    c === 0 && columns.size > 1 && texts.every(text => SECTION.test(text)) ? [] : texts.flatMap(numberIn),
  );
  const [, said] = DECIMAL.exec(markup) ?? [];
  const decimal = said ?? decimalOf(numbers);
  const all = numbers.flat();
  const written = all.join(' ');
  // Who writes only points may mean half a kilo by 0.500, and thousands by 45.000 in the next column.
  const isMixed = !said && (toldIn(all).length > 1 || !written.includes('.') || !written.includes(','));
  return numbers.map(own => ({ isDayFirst, decimal: (isMixed && decimalOf([own])) || decimal }));
}

/** What stands between groups where this one stands before decimals, and the other way round. */
export const otherSign = (sign: string): string => (sign === ',' ? '.' : ',');

/** The first column may number its rows as 1.1, which says nothing of amounts. */
const SECTION = /^(?:[1-9]\d?(?:\.\d\d?)*\.?|\D*)$/;
/** Days, versions and telephones such as 090.123.4567 say nothing of them, either. */
const NUMBER =
  /^[-+(]?\p{Sc}?(\d+(?:[.,]\d+)?|[1-9]\d{0,2}([.,])\d{3}(?:\2\d{3})*(?:(?!\2)[.,]\d+)?)\D{0,5}$/u;
const numberIn = (text: string): string[] => NUMBER.exec(text)?.slice(1, 2) ?? [];

const signsIn = (numbers: string[], pattern: RegExp): string[] => [
  ...new Set(numbers.flatMap(number => pattern.exec(number)?.[1] ?? [])),
];
/** 1.250.000 and 1.250,5 */
const WITH_GROUPS = /^\d+([.,])\d+[.,]/;
/** 12,5 and 0,500 */
const WITH_DECIMALS = /^(?![1-9]\d{0,2}[.,]\d{3}$)\d+([.,])\d+$/;
const ROUND = /^[1-9]\d{0,2}([.,])\d\d0$/;

/** What stands before decimals in numbers that can be read in one way only. */
function toldIn(numbers: string[]): string[] {
  const groups = signsIn(numbers, WITH_GROUPS);
  return groups.length ? groups.map(otherSign) : signsIn(numbers, WITH_DECIMALS);
}
/** What does so in a whole list: where nothing tells it, the rounder numbers have groups. Undefined also where they don't agree. */
function decimalOf(columns: string[][]): string | undefined {
  const numbers = columns.flat();
  const [told, ...others] = toldIn(numbers);
  if (told) return others.length ? undefined : told;
  // Among prices such as 45.500 and 420,000 each has groups.
  if (columns.some(column => signsIn(column, ROUND).length > 1)) return;
  const [points, commas] = ['.', ','].map(sign => zerosBehind(sign, numbers));
  return points === commas ? undefined : points! > commas! ? ',' : '.';
}
/** On average. */
function zerosBehind(sign: string, numbers: string[]): number {
  const found = numbers.filter(number => number.includes(sign));
  return found.reduce((sum, number) => sum + /0*$/.exec(number)![0].length, 0) / (found.length || 1);
}

/** The one that fits all days. */
function isDayFirstIn(texts: string[], markup: string): boolean | undefined {
  // 01-25-0007 is the number of a document.
  const days = texts.map(text => /^(\d\d?)([/.-])(\d\d?)\2(?:\d\d|[12]\d{3})(?![\d-])/.exec(text) ?? []);
  const [first, second] = [1, 3].map(place => days.some(day => Number(day[place]) > 12));
  if (first !== second) return first;
  // Where a program has just its country's short form, it's Americans who write no zero before a digit.
  const isShort = texts.some(text => /^(?:\d\/\d\d?|\d\d\/\d)\/(?:19|20)\d\d$/.test(text));
  return isShort && markup.includes('mso-number-format:"Short Date"') ? false : undefined;
}

/** Below this many digits every number is exact. */
const MOST_DIGITS = 15;
/** Numbers with more digits are shown as 1.9E+13 unless they have a format. */
const MOST_SHOWN = 11;

/**
 * An amount in such a column, and its format. Nothing for what may as well be something else: codes and telephones mostly begin with a
 * zero.
 */
export function amountIn(
  text: string,
  notation: Notation,
): { v: number; z?: string | undefined } | undefined {
  const [, sign = '', before = '', digits = '', after = ''] = WITH_MONEY.exec(withPlainSign(text)) ?? [];
  if (before || after) {
    const bare = amountIn(sign + digits, notation);
    const [start, end] = [before, after].map(money => money && `"${money}"`);
    return bare && { v: bare.v, z: `${start}${bare.z ?? '0'}${end}` };
  }
  const { decimal } = notation;
  // Accountants write (22.000) and (500), and some programs 22.000-. But (2) is the number of a column.
  const signed = withPlainSign(text).replace(/^\((?!\d\d?(?:\.\d)?\))(.+)\)$|^(\d.*[.,]\d\d+)-$/, '-$1$2');
  const plain = decimal === ',' ? signed.replace(/[.,]/g, otherSign) : signed;
  const found =
    /^(?!\+\d{10})[-+]?(?:0|[1-9]\d{0,2}(?<groups>(?:,\d{3})+)|[1-9]\d*)(?:\.(?<decimals>\d+))?$/.exec(plain);
  if (!found || plain.replace(/\D/g, '').length > MOST_DIGITS) return;
  const { groups, decimals = '' } = found.groups!;
  const v = Number(plain.replaceAll(',', ''));
  if (!groups && !decimals) return { v, z: plain.length > MOST_SHOWN ? '0' : undefined };
  if (!decimal) return;
  return { v, z: `${groups ? '#,##0' : '0'}${decimals && `.${'0'.repeat(decimals.length)}`}` };
}

/** The usual days have no format of their own, and the spreadsheet library names them as Americans write them. */
export const USUAL_DAYS = new Map([
  ['m/d/yy', 'dd/mm/yyyy'],
  ['m/d/yy h:mm', 'dd/mm/yyyy h:mm'],
]);

const DAY =
  /^(\d\d?)([/.-])(\d\d?)\2([12]\d{3})(?:,? +(\d\d?):([0-5]\d)(?::([0-5]\d))?(?: ?([AP]M|SA|CH))?)?$/i;
/** Computers write days so, whoever reads them. */
const ISO_DAY = /^(\d{4})-(\d\d)-(\d\d)\b/;
/** As spreadsheets count days. */
const DAY_0 = Date.UTC(1899, 11, 30);

/** A day in such a column, perhaps with its time, and its format. */
export function dayIn(text: string, notation: Notation): { v: number; z: string } | undefined {
  const isIso = ISO_DAY.test(text);
  const [, first, , second, year, h, minute, s = 0, half] = DAY.exec(text.replace(ISO_DAY, '$2-$3-$1')) ?? [];
  // Americans write their hours so, but not only they.
  const { isDayFirst = half && !isIso ? undefined : true } = notation;
  if (isDayFirst === undefined) return;
  const hour = half ? (Number(h) % 12) + (/p|c/i.test(half) ? 12 : 0) : h;
  const [day, month] = isDayFirst && !isIso ? [first, second] : [second, first];
  const time = Date.UTC(Number(year), Number(month) - 1, Number(day));
  if (!(time > DAY_0) || new Date(time).getUTCMonth() !== Number(month) - 1) return;
  const clock = h ? (Number(hour) * 3600 + Number(minute) * 60 + Number(s)) / 86_400 : 0;
  return {
    v: (time - DAY_0) / DAY_MS + clock,
    z: `${isIso ? 'yyyy-mm-dd' : isDayFirst ? 'dd/mm/yyyy' : 'mm/dd/yyyy'}${h ? ' hh:mm' : ''}`,
  };
}
