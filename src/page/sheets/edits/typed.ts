/** What a typed text means in a cell, and the text that typing begins with. */
import { isFunction, isRange, tokenTypes } from '@borgar/fx/xlsx';
import { LONGEST_TEXT } from '../../../shared/office/limits.ts';
import type { CopiedCell } from '../../viewer/grid/copied-cells.ts';
import { type FormulaFault, formulaFault, readsItself, righted, unclearComma } from '../formula/fault.ts';
import { tokensOf } from '../formula/parse.ts';
import { asStored, asWritten } from '../formula/texts.ts';
import { toText } from '../formula/values.ts';
import { builtinFmt, isDateFmt, isTimeFmt, moneyFmt } from '../numbers/codes.ts';
import { formatNumber } from '../numbers/format.ts';
import { MONTHS } from '../numbers/serial.ts';
import {
  dayOrder,
  type Env,
  hasDecimalCommas,
  isGrouped,
  isHomeMoney,
  readTyped,
  typedText,
} from '../numbers/typed.ts';
import { withFormat } from '../reader/styles.ts';
import type { CellRef, CellSource, FontRecord } from '../types.ts';

/** What a cell is to hold; `raw` is the text as it was typed. It may get another style, or lose its own (0). */
export type CellEdit = { raw: string; style?: number } & (
  | { t: 'n'; v: number }
  | { t: 'b'; v: boolean }
  | { t: 's'; v: string; font?: FontRecord }
  /** Without "=". */
  | { t: 'f'; v: string }
  | { t: 'clear' }
);

/** What a typed text depends on. */
export interface TypedInto {
  t: string;
  format: string;
  /** The name of the table that the cell belongs to. */
  table?: string;
}

export function parseInput(raw: string, cell: TypedInto, env: Env): CellEdit {
  if (!raw) return { t: 'clear', raw };
  if (raw[0] === "'") return { t: 's', v: raw.slice(1), raw };
  const formula = formulaIn(raw, cell.format);
  if (formula) {
    const stored = asStored(formula, cell.table);
    const v = righted(stored);
    return { t: 'f', v, raw: v === stored ? raw : `=${asWritten(v)}` };
  }
  const text = raw.trim();
  if (cell.t === 'b' && /^(?:true|false)$/i.test(text)) return { t: 'b', v: text.length === 4, raw };
  const value = cell.format === '@' ? null : readTyped(text, cell.format, env);
  return value === null ? { t: 's', v: raw, raw } : { t: 'n', v: value, raw };
}

/** A formula without its "="; empty for any other text. As on a calculator, one may begin with a sign. */
function formulaIn(raw: string, format: string): string {
  if (raw[0] === '=') return raw.slice(1);
  return /^[-+]/.test(raw) && format !== '@' && isSum(raw) ? raw : '';
}
/** Texts of a list begin with a sign, too, and phone numbers. */
function isSum(raw: string): boolean {
  const tokens = tokensOf(raw);
  const isCalculated = tokens.some(
    (token, i) => isRange(token) || isFunction(token) || (i > 0 && /^[+*/]$/.test(token.value)),
  );
  return (
    isCalculated && !tokens.some(({ type }) => type === tokenTypes.REF_NAMED) && !formulaFault(asStored(raw))
  );
}

/** Whether 45.200 was taken for 45.2: on a receipt it's an amount, and on scales it isn't. */
export const mayMeanThousands = (edit: CellEdit | undefined, format: string): edit is CellEdit & { t: 'n' } =>
  edit?.t === 'n' &&
  Math.abs(edit.v) < 1000 &&
  !format.includes('.000') &&
  /^[-+]?[1-9]\d{0,2}[.,]\d\d0$/.test(edit.raw.trim());

/** Why other programs would take a workbook with this cell for damaged. */
export function editFault(edit: CellEdit): FormulaFault | null {
  if (edit.t === 'f') return formulaFault(edit.v);
  return edit.t === 's' && edit.v.length > LONGEST_TEXT ? 'long' : null;
}

/** Why a typed text can't stay as it is. */
export function typedFault(
  raw: string,
  { format, table, cell }: Omit<TypedInto, 't'> & { cell?: CellRef },
  env: Env,
): FormulaFault | 'groups' | 'self' | null {
  const formula = formulaIn(raw, format);
  if (!formula) return raw.length > LONGEST_TEXT ? 'long' : null;
  const stored = asStored(formula, table);
  const tokens = tokensOf(stored);
  // Files have points before decimals, but nobody ends one and a half by a zero, or adds only thousandths.
  const grouped = tokens.filter(
    ({ type, value }) => type === tokenTypes.NUMBER && isGrouped(value, 'General', env),
  );
  const isSumOfThem = tokens.every(token => grouped.includes(token) || /^[-+\s]+$/.test(token.value));
  // 7.000.000 falls into "7." and "000.000".
  const hasMillions = tokens.some(
    ({ value }, i) => /^\d+\.$/.test(value) && /^\d{3}\.\d{3}$/.test(tokens[i + 1]?.value ?? ''),
  );
  if (grouped.some(({ value }) => value.endsWith('0')) || isSumOfThem || hasMillions) return 'groups';
  return (
    formulaFault(righted(stored)) ??
    unclearComma(formula, hasDecimalCommas(env)) ??
    (cell && readsItself(stored, cell) ? 'self' : null)
  );
}

export const DAY = 14;
/** Hours beyond a day, too. */
export const DURATION = 46;

const NAMED_DAY = new RegExp(`^(?:\\d\\d?[- ](?:${MONTHS})|(?:${MONTHS}) \\d)[-, \\d]*$`, 'i');
/** The format that a text of a share, a day or a time asks for. */
function formatIdOf(text: string): number | undefined {
  if (/^[-+]?\d[\d.,]*\s*%$/.test(text)) return /[.,]\d/.test(text) ? 10 : 9;
  const [, hours, seconds, half] = /^(\d+):[0-5]\d(:[0-5]\d)?(\s*[ap]m)?$/i.exec(text) ?? [];
  if (half) return seconds ? 19 : 18;
  if (hours) return Number(hours) > 23 ? DURATION : seconds ? 21 : 20;
  const isDay = /^\d\d?\/\d\d?(?:\/(?:\d\d){1,2})?$|^\d\d?([.-])\d\d?\1\d{4}$|^\d{4}-\d\d?-\d\d?$/.test(text);
  return isDay || NAMED_DAY.test(text) ? DAY : undefined;
}

/** The format that amounts bring with them. For decimals, the next one is for the same, as with `moneyFmt`. */
export const PLAIN = 3;
/** The one without decimals; undefined for a format that doesn't go again with what is typed. */
export function amountFmt(format: string): number | undefined {
  const found = /^(?:"(\p{Sc})")?#,##0(?:\.00)?$/u.exec(format);
  return found ? (found[1] ? moneyFmt(found[1]) : PLAIN) : undefined;
}
export const isMoney = (format: string): boolean => (amountFmt(format) ?? PLAIN) !== PLAIN;

/** The format for the money that an amount names. This country's own needs no sign. */
function moneyIn(text: string, env: Env): number | undefined {
  if (isHomeMoney(text, env)) return PLAIN;
  const [sign] = /(?<!\p{L})\p{Sc}|usd|eur/iu.exec(text) ?? [];
  return sign ? moneyFmt({ usd: '$', eur: '€' }[sign.toLowerCase()] ?? sign) : undefined;
}
/** Whether a format for numbers would show an amount as if it were another country's money. */
const isOther = (money: number, format: string, env: Env): boolean =>
  format !== '@' &&
  !isDateFmt(format) &&
  (moneyIn(formatNumber(1, format, env).trim(), env) ?? PLAIN) !== money;

/**
 * What a text becomes in a style, as `read` says by the number format. In a cell without one it brings its own, as in other
 * programs: 8% is a share, a day a day, $5 is money, and an amount keeps its groups. An amount also gets its decimals there,
 * or loses its groups again, rather than being shown as another number or not at all. The sign of other money stays even so.
 */
export function readInto(
  read: (format: string) => CellEdit,
  text: string,
  source: CellSource,
  { r, c }: CellRef,
  style: number,
  env: Env,
): CellEdit {
  const format = source.format(r, c, style);
  const known = amountFmt(format);
  const money = moneyIn(text.trim(), env);
  const isOpen = source.fits && (known || format === 'General' || (money && isOther(money, format, env)));
  const id = isOpen && formatIdOf(text.trim());
  const brought = id ? read(builtinFmt(id)) : null;
  if (id && brought?.t === 'n') return { ...brought, style: withFormat(style, id) };
  const whole = money ?? known ?? PLAIN;
  const isForeign = whole !== PLAIN;
  // Whatever other amounts look like, $1,300 is no dollar and thirty cents.
  const isCentless = /,\d{3}(?!\d)/.test(text);
  const edit = read(isOpen && isForeign ? builtinFmt(isCentless ? whole : whole + 1) : format);
  if (!isOpen || edit.t !== 'n') return edit;
  // Where 2,250 may be two and a quarter, nobody should take 2250 for that.
  const isUnsure = edit.raw === text && hasDecimalCommas(env) && /^[^.,]*,\d{3}\D*$/.test(text);
  const hasGroups = Math.abs(edit.v) >= 1000 && !isUnsure && /(?<!\d)\d{1,3}[.,]\d{3}(?!\d)/.test(text);
  const hasDecimals = !Number.isInteger(edit.v) && (isForeign || /[.,](?:\d\d?|\d{4,})\D*$/.test(text));
  const grouped = withFormat(style, hasDecimals || format === builtinFmt(whole + 1) ? whole + 1 : whole);
  const isPlain =
    !isForeign && ((format === 'General' && !hasGroups) || !source.fits!(r, c, edit.v, grouped));
  const own = isPlain ? withFormat(style, 0) : grouped;
  return source.format(r, c, own) === format ? edit : { ...edit, style: own };
}

/** Hours that somebody enters end long before; the days of our time begin behind it. */
const MOST_DAYS = 10_000;

/** Whether a format shows a number as about the same: 7,5% isn't 8%, as a day, 8:30 is none, and no day is a million hours. */
export function isLegible(edit: CellEdit, format: string, env: Env, loss = 1e-3): boolean {
  if (edit.t !== 'n') return true;
  if (isTimeFmt(format) && edit.v > MOST_DAYS) return false;
  const shown = readTyped(formatNumber(edit.v, format, env).trim(), format, env);
  if (shown === null) return !isDateFmt(format) || edit.v >= 1; // a dash, or the name of a day
  return Math.abs(shown - edit.v) <= Math.abs(edit.v) * loss;
}

/** What a copied cell means in another one. Its text is as one would type it there. */
export function pasted(copied: CopiedCell, format: string, env: Env): CellEdit {
  const { text, number, format: own } = copied;
  // Without the look of a day, its number says nothing to anybody.
  const isDay = isDateFmt(own ?? '') || (own === undefined && /\d[/:]\d/.test(text));
  const isText = own === '@' || format === '@' || (isDay && !isDateFmt(format));
  const value = isText ? null : (number ?? readCopied(copied, format, env));
  if (value !== null) return { t: 'n', v: value, raw: typedText(value, format, env) };
  const typed = parseInput(text, { t: 's', format }, env);
  // A text stays one, even if it could be a number or a formula.
  const isSame = typed.t === 'clear' || (typed.t === 's' && typed.v === text);
  return isSame ? typed : { t: 's', v: text, raw: `'${text}` };
}

/** 9.000 and 2/1 mean what they meant where they come from, whatever the language of the window. */
function readCopied(copied: CopiedCell, format: string, env: Env): number | null {
  const { decimal, hasThousandths, isNumber } = copied;
  const text = copied.text.trim();
  if (isDateFmt(format)) {
    const isDayFirst = dayOrder(copied.format ?? '') ?? copied.isDayFirst;
    return readTyped(text, format, { ...env, isDayFirst });
  }
  const looks = isNumber && format === 'General' ? '#,##0' : format;
  // Cells have points before decimals.
  const plain = decimal === ',' ? text.replace(/[.,]/g, sign => (sign === ',' ? '.' : ',')) : text;
  return readTyped(plain, looks, { ...env, decimal: decimal && '.', hasThousandths });
}

/** The text that an edit of a stored cell begins with. */
export function baseEditValue(source: CellSource, r: number, c: number, env: Env): string {
  const formula = source.formula(r, c);
  if (formula) return `=${formula}`;
  const { v, isQuoted } = source.value(r, c);
  if (typeof v === 'number') return typedText(v, source.format(r, c), env);
  const text = toText(v);
  // Else it would be taken for a formula.
  return text && (isQuoted || /^'./.test(text) || formulaIn(text, '')) ? `'${text}` : text;
}

/** What a stored cell holds, as if it had been typed. */
export function storedEdit(source: CellSource, r: number, c: number, env: Env): CellEdit {
  const raw = baseEditValue(source, r, c, env);
  const { v } = source.value(r, c);
  if (source.formula(r, c)) return { t: 'f', v: asStored(raw.slice(1), source.tableAt?.(r, c)), raw };
  if (typeof v === 'number') return { t: 'n', v, raw };
  if (typeof v === 'boolean') return { t: 'b', v, raw };
  return v ? { t: 's', v, raw } : { t: 'clear', raw };
}

export const holdsSame = (a: CellEdit, b: CellEdit): boolean =>
  a.t === b.t && (a.t === 'clear' || a.v === (b as typeof a).v);
