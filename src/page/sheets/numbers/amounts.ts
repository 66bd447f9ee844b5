/** Amounts and shares as one types them into a cell. */

import { withUsualDigits } from '../../../shared/fold.ts';
import { hasDecimalCommas, signsIn } from '../../../shared/office/number-signs.ts';
import { splitFmt, withoutLiterals } from './codes.ts';
import { readFraction } from './fractions.ts';
import { type Money, moneyIn, moneyOf } from './money.ts';
import { asKept, MOST_DIGITS } from './rounded.ts';
import type { Env } from './typed.ts';

/** An account number would lose its last digits, and a phone number its sign. */
export const isTooLong = (text: string): boolean =>
  /^\+\d{10,}$/.test(text) ||
  text.replace(/(?:\.\d*|,(?:\d\d?|\d{4,}))\s*%?$|e.*$/i, '').replace(/\D/g, '').length > MOST_DIGITS;

/** What a code writes beside and between the digits of a number. */
const signsOf = (format: string): string => withoutLiterals(splitFmt(format)[0]!);
export const isPercent = (format: string): boolean => signsOf(format).includes('%');
const showsThousandths = (format: string) => isPercent(format) || /\.[0?]{3}/.test(signsOf(format));
/** Days and plain numbers have no signs for digits. */
const showsWhole = (format: string) => /^[^.]*[0#][^.]*$/.test(signsOf(format));

/**
 * Whether all points or commas of a number stand between thousands. The signs of the window tell it, but nobody writes 350 as 350,000, and
 * a cell that shows no decimals has hardly any.
 */
export function isGrouped(text: string, format: string, env: Env): boolean | undefined {
  const [, whole = '', sign, more] = /^[-+]?([1-9]\d*)([.,])\d{3}((?:\2\d{3})*)$/.exec(text) ?? [];
  if (!sign) return;
  // In 1250.000 the first sign was missed.
  const isMissed = whole.length > 3;
  if (more) return !isMissed;
  if (env.hasGroups !== undefined) return env.hasGroups;
  if (sign === signsIn(env)[0]) return true;
  if (isMissed || showsThousandths(format)) return false;
  return text.endsWith('000') || showsWhole(format);
}

/** Outside of what stands between quotation marks or brackets. */
const WITH_SIGNS =
  /"[^"]*"|'[^']*'|\[[^\]]*\]|\{[^}]*\}|(?<![\p{L}\p{N}_.]|^[^(]*,)(\d+(?:\.\d{3})+|\d{1,3},\d{3})(?![\p{L}\p{N}_.])/gu;
/** A formula without the points that part thousands where commas stand before decimals. Its numbers are read as in a cell. */
export const withoutGroups = (formula: string, env: Env): string =>
  hasDecimalCommas(env)
    ? formula.replace(WITH_SIGNS, (all, number) =>
        number && isGrouped(number, 'General', env) ? number.replaceAll('.', '') : all,
      )
    : formula;
/**
 * The first number of a typed formula that somebody may mean otherwise than it's shown then: where commas stand before decimals, 16.825
 * is in thousands, but 24,500 is not.
 */
export function unclearIn(formula: string, shown: string, env: Env): string | undefined {
  const isUnclear = hasDecimalCommas(env) ? /^[1-9]\d{0,2}(?:\.\d\d[1-9]|,\d\d0)$/ : /^[1-9]\d{0,2}\.\d\d0$/;
  return [...formula.matchAll(WITH_SIGNS)]
    .map(([, number = '']) => number)
    .find(number => isUnclear.test(number) && (/[1-9]$/.test(number) || shown.includes(number)));
}

/** Sections and versions, the addresses of computers, and phone numbers. */
const PARTED = /[.,]\d[.,]|^(?!.*\.0\d)(?:(?:\d+\.){3}\d+|.*\.\d{4,})$/;
/** Whether a text is an amount but for one slip between its groups, as 1.290.00 is. No program reads a number there. */
export function isMistyped(text: string): boolean {
  const amount = withoutMoney(text).trim();
  const [, sign = '', rest = ''] = /^[-+(]?[1-9]\d{0,2}([.,])((?:\d*\1)+\d*)\)?$/.exec(amount) ?? [];
  const slips = rest.split(sign).filter(({ length }) => length !== 3);
  return !!sign && slips.length === 1 && !PARTED.test(amount);
}

/** Whether what stands between the digits of a text was taken for the signs of groups. */
export const isReadWhole = (text: string, value: number): boolean =>
  Math.abs(value) === Number(text.replace(/\D/g, ''));

/** On paper and in bank statements, blanks part thousands: ordinary ones, and those where no line ends. */
const WITH_BLANKS = /^[-−+(]?\s*([1-9]\d{0,2}(?:[ \u00a0\u2009\u202f]\d{3})+)([.,]\d+|%)?\)?$/;
const LONG_AS_PHONE = 9;
export const withoutMoney = (text: string, money = moneyIn(text)) =>
  money ? text.replace(money.words, '') : text;

/** An amount such as 2 500,00 € with signs that cells know. 912 345 678 may be somebody's phone, and +84 903 456 000 is. */
function withoutBlanks(text: string): string {
  const amount = withoutMoney(text.trim());
  const [, whole, behind = ''] = WITH_BLANKS.exec(amount) ?? [];
  const groups = whole?.split(/\s/) ?? [];
  const isSure = behind || amount !== text.trim() || (groups.at(-1) === '000' && amount[0] !== '+');
  if (!whole || (!isSure && groups.join('').length >= LONG_AS_PHONE)) return text;
  // 12.500 may be twelve and a half.
  const isClear = groups.length > 2 || /^[.,]/.test(behind);
  return text.replace(whole, groups.join(isClear ? (behind[0] === '.' ? ',' : '.') : ''));
}

/** A typed text with the signs that cells know, as far as it's a number. */
export function inPlainSigns(typed: string): string {
  if (/^[=']/.test(typed)) return typed; // texts stay as they are
  return withoutBlanks(withUsualDigits(typed));
}

/** Where no format says so, nobody can tell a share, a section or another country's money from a text. */
export function isOwnAmount(text: string, env: Env): boolean {
  const money = moneyIn(text);
  const amount = money?.home === env.locale ? withoutMoney(text, money) : text;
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

export function readAmount(text: string, format: string, env: Env): number | null {
  const money = moneyIn(text);
  if (money && !isShown(money, format, env)) return null;
  const units = unitsOf(format).filter(unit => text.includes(unit));
  // "Rp." and "-R$ " are more than their unit.
  const bare = units.filter(unit => withoutMoney(unit)).reduce((rest, unit) => rest.replace(unit, ''), text);
  const plain = withoutMoney(bare.trim(), money)
    .trim()
    .replace(/^\((.*)\)$/, '-$1');
  const [, digits = '', percent] = /^(.*?)\s*(%)?$/s.exec(plain)!;
  // 21E03 is a batch of goods: programs write 2.1E+04, and people 2e4.
  if (/^[-+]?(?:\d+(?:[.,]\d*)?|[.,]\d+)(?:e[-+]?|E[-+])\d+$/.test(digits)) {
    const number = Number(digits.replace(',', '.'));
    return percent || !Number.isFinite(number) ? null : number;
  }
  // 500.000 đ is the same amount in every window, and so is 12,500 đ.
  const locale = (!hasDecimalCommas(env) && money?.home) || env.locale;
  const own = { ...env, locale, hasGroups: money?.isWhole ?? env.hasGroups };
  const value = readFraction(digits, format) ?? readDigits(digits, percent ? '0%' : format, own);
  if (value === null) return null;
  // Of 15 in a cell of shares, as of 15%, everybody means the same; 0.15 is written by programs.
  if (percent || (isPercent(format) && Math.abs(value) >= 1)) return asKept(value / 100);
  // 1.5 tr are 1,500,000 in a cell that shows millions so.
  return units.length ? asKept(value * scaleOf(format)) : value;
}

/** Groups may be parted by points or by commas. */
function readDigits(text: string, format: string, env: Env): number | null {
  const plain = isGrouped(text, format, env) ? text.replace(/[.,]/g, '') : text;
  const [, sign = '', whole = '', decimals = ''] =
    /^([-+]?)(\d+|[1-9]\d{0,2}(?:,\d{3})+(?=\.)|[1-9]\d{0,2}(?:\.\d{3})+(?=,))?([.,]\d*)?$/.exec(plain) ?? [];
  // Codes begin with zeros, such as 007.
  if (!/\d/.test(whole + decimals) || /^0\d/.test(whole)) return null;
  return Number(`${sign}${whole.replace(/\D/g, '') || 0}${decimals.replace(',', '.')}`);
}

/** What each digit that a format shows is worth: each comma at the end leaves out three of them. */
function scaleOf(format: string): number {
  const [, commas = ''] = /[0#?](,+)(?![0#?,])/.exec(signsOf(format)) ?? [];
  return 1000 ** commas.length;
}
