/** How the numbers and days of a copied or exported list are written. Some can be read in one way only, and tell what the others mean. */
import { addTo } from '../maps.ts';
import { DAY_MS } from '../units.ts';

export interface Notation {
  /** What stands before decimals, as far as it's known. */
  decimal?: string | undefined;
  /** Whether three digits behind that are decimals, too. */
  hasThousandths?: boolean;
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
  const all = plain.flat();
  const shared = { isDayFirst: isDayFirst(all, markup), decimal: decimalOf(all) };
  const [, decimal] = DECIMAL.exec(markup) ?? [];
  const point = signIn(all, HALF);
  const columns = new Map<number, string[]>();
  for (const row of plain) for (const [c, text] of row.entries()) addTo(columns, c, text);
  return [...columns.values()].map(column =>
    decimal
      ? { ...shared, decimal, hasThousandths: true }
      : { ...shared, ...notationIn(column, point, shared.decimal) },
  );
}

/** What stands between groups where this one stands before decimals, and the other way round. */
export const otherSign = (sign: string): string => (sign === ',' ? '.' : ',');

/** Undefined also where they don't agree. */
function decimalOf(texts: string[]): string | undefined {
  const [sure, likely, unsure] = [new Set<string>(), new Set<string>(), new Set<string>()];
  for (const text of texts) {
    const [, number = ''] = /^[-+(]?\p{Sc}?([\d.,]+)\D{0,5}$/u.exec(text.trim()) ?? [];
    // 1.250.000 and 1.250,5, then 12,5 and 12.34; but 1.1 may be a section.
    const [, group] = /^\d{1,3}([.,])\d{3}(?:\1\d{3}|(?!\1)[.,]\d+$)/.exec(number) ?? [];
    const [, point] = /^\d+(,|\.(?!\d$))\d+$/.exec(number) ?? [];
    if (group) sure.add(otherSign(group));
    else if (point) (/^[1-9]\d{0,2}[.,]\d{3}$/.test(number) ? unsure : likely).add(point);
  }
  const [told, ...others] = sure.size ? sure : likely;
  // Beside 0,5 and 1.000, 2,375 has decimals, too.
  const isUnsure = !sure.size && unsure.has(told!) && !unsure.has(otherSign(told!));
  return others.length || isUnsure ? undefined : told;
}

function signIn(texts: string[], pattern: RegExp): string | undefined {
  const [sign, ...others] = new Set(texts.flatMap(text => pattern.exec(text.trim())?.[1] ?? []));
  return others.length ? undefined : sign;
}
/** It can't stand before thousands. */
const HALF = /^0([.,])\d+$/;

/** Beside 350.000, 385.125 are thousands, too; beside 0.5 they are none, also in the next column. */
function notationIn(column: string[], pointOfAll?: string, told?: string): Notation {
  const group = signIn(column, /^[-+(]?[1-9]\d{0,2}([.,])\d\d0\D{0,5}$/);
  const point = group ? signIn(column, HALF) : pointOfAll;
  return {
    hasThousandths: !!point || (!!told && told !== group),
    decimal: told ?? point ?? (group && otherSign(group)),
  };
}

/** The one that fits all days. */
function isDayFirst(texts: string[], markup: string): boolean | undefined {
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
  const { decimal, hasThousandths } = notation;
  // Accountants write (22.000) and (500), and some programs 22.000-. But (2) is the number of a column.
  const signed = withPlainSign(text).replace(/^\((?!\d\d?(?:\.\d)?\))(.+)\)$|^(\d.*[.,]\d\d+)-$/, '-$1$2');
  const plain = decimal === ',' ? signed.replace(/[.,]/g, otherSign) : signed;
  const found =
    /^(?!\+\d{10})[-+]?(?:0|[1-9]\d{0,2}(?<groups>(?:,\d{3})+)|[1-9]\d*)(?:\.(?<decimals>\d+))?$/.exec(plain);
  if (!found || plain.replace(/\D/g, '').length > MOST_DIGITS) return;
  const { groups, decimals = '' } = found.groups!;
  const v = Number(plain.replaceAll(',', ''));
  if (!groups && !decimals) return { v, z: plain.length > MOST_SHOWN ? '0' : undefined };
  if (!decimal || (!groups && decimals.length === 3 && !hasThousandths)) return;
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
