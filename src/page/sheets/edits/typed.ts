/** What a typed text means in a cell, and the text that typing begins with. */
import { isFunction, isRange, tokenTypes } from '@borgar/fx/xlsx';
import { LONGEST_TEXT } from '../../../shared/office/limits.ts';
import type { CopiedCell } from '../../viewer/grid/copied-cells.ts';
import { type FormulaFault, formulaFault, readsItself, righted, unclearComma } from '../formula/fault.ts';
import { tokensOf } from '../formula/parse.ts';
import { asStored, asWritten } from '../formula/texts.ts';
import { toText } from '../formula/values.ts';
import { hasDecimalCommas, IN_TWO_WAYS, isGrouped } from '../numbers/amounts.ts';
import { isDateFmt } from '../numbers/codes.ts';
import { dayOrder } from '../numbers/moments.ts';
import { isOtherMoney, moneyOf, namesOtherMoney, signIn } from '../numbers/money.ts';
import { dateOf, now } from '../numbers/serial.ts';
import { type Env, readTyped, typedText } from '../numbers/typed.ts';
import type { CellRef, CellSource, FontRecord } from '../types.ts';
import type { SheetEdits } from './cell-edits.ts';

/**
 * What a cell is to hold; `raw` is the text as it was typed. It may get another style, or lose its own (0), and its column may need
 * another width.
 */
export type CellEdit = { raw: string; style?: number; width?: number } & (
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

/**
 * What a text means that is typed into a cell, by the number format. `before` is what it was completed from, if it was. What the
 * cell holds and what stands above tell, too.
 */
export function readerOf(typed: string, before: string, cells: SheetEdits, { r, c }: CellRef) {
  const [held, own] = [cells.held(r, c), cells.format(r, c)];
  const value = held.t === 'n' ? held.v : undefined;
  // Who changes a 0 to an amount often types behind it. Elsewhere codes and phone numbers begin so.
  const isAmount = (!!before && value === 0 && own !== '@') || /[#0][.,][#0]/.test(own);
  const text = isAmount ? typed.replace(/^0+(?=\d[\d.,]*%?$)/, '') : typed;
  // Who completes 24.5 goes on behind its point, and beside 12.345, 12.355 is no more than it looks like, either.
  const start = value !== undefined && !Number.isInteger(value) && /^.*[.,]/.exec(before)?.[0];
  const isExact = (start && text.startsWith(start)) || (own === 'General' && /\.\d{3}$/.test(String(value)));
  const decimal = isExact ? /[.,](?=[^.,]*$)/.exec(text)?.[0] : undefined;
  const hasThousandths = IN_TWO_WAYS.test(text.trim()) ? hasDecimalsAbove(cells, { r, c }) : undefined;
  const env = {
    ...cells.env,
    isDayFirst: dayOrder(own),
    hasThousandths,
    isBelowAmount: hasThousandths === false || (r > 0 && isAmountAt(cells, r - 1, c)),
    ...(r > 0 && { year: yearBelow(text, cells, r - 1, c) }),
    ...(decimal && { decimal, hasThousandths: true }),
  };
  const into = { t: cells.source?.value(r, c).t ?? 'z', table: cells.source?.tableAt?.(r, c) };
  return (format: string): CellEdit => parseInput(text, { ...into, format }, env);
}

const MOST_ABOVE = 100;

/**
 * Nobody writes one list in two ways: below 1.000, the comma of 12,500 stands before decimals. Whether this window's sign for those
 * does so in what was typed above; undefined where nothing tells.
 */
export function hasDecimalsAbove(cells: SheetEdits, { r, c }: CellRef): boolean | undefined {
  const decimal = hasDecimalCommas(cells.env) ? ',' : '.';
  for (let up = r - 1; up >= Math.max(0, r - MOST_ABOVE); up--) {
    const edit = cells.at(up, c);
    const [, sign] = (edit?.t === 'n' && edit.v && /^[-+(]?[\d.,]*([.,])\d+\D*$/.exec(edit.raw)) || [];
    if (!sign || edit?.t !== 'n' || isDateFmt(cells.format(up, c))) continue;
    const isWhole = Math.abs(edit.v) === Number(edit.raw.replace(/\D/g, ''));
    // 12.5 is half a kilo more than 12 in every window.
    if (isWhole || sign === decimal) return isWhole !== (sign === decimal);
  }
  return;
}

/** Whether a column names other money than this country's own, by an amount or at its head. */
export function hasOtherMoneyAbove(cells: SheetEdits, { r, c }: CellRef): boolean {
  const { env } = cells;
  let last = '';
  for (let up = r - 1; up >= Math.max(0, r - MOST_ABOVE); up--) {
    const [format, held] = [cells.format(up, c), cells.held(up, c)];
    if (held.t === 's' && namesOtherMoney(held.v, env.locale)) return true;
    if (format !== last && isOtherMoney(format, env)) return true;
    last = format;
  }
  return false;
}

/** The year at the head of a column is none. */
function isAmountAt(cells: SheetEdits, r: number, c: number): boolean {
  if (cells.source?.isHead?.(cells.styleAt(r, c)) || isDateFmt(cells.format(r, c))) return false;
  const held = cells.held(r, c);
  return held.t === 'n' && Number.isInteger(held.v) && Math.abs(held.v) >= 1000;
}

/** So many days lie between those of a list at most; a deadline may be later. */
const QUARTER = 90;
/** In January, days of December are still typed: they belong to the year of the list as long as this one's haven't come. */
function yearBelow(text: string, cells: SheetEdits, r: number, c: number): number | undefined {
  const [above, format] = [cells.held(r, c), cells.format(r, c)];
  const year = new Date().getFullYear() - 1;
  const { env } = cells;
  if (above.t !== 'n' || !isDateFmt(format) || dateOf(above.v, env.date1904).getUTCFullYear() !== year)
    return;
  const [next, last] = [undefined, year].map(year => readTyped(text, format, { ...env, year }));
  if (next == null || last == null || next < now(env.date1904)) return;
  return Math.abs(last - above.v) < QUARTER ? year : undefined;
}

/** Whether 45.200 was taken for 45.2. */
export const mayMeanThousands = (text: string, value: number, format: string): boolean =>
  Math.abs(value) < 1000 && !format.includes('.000') && /^[-+]?[1-9]\d{0,2}[.,]\d\d0$/.test(text);

/** What a number was taken for, against the signs of this window: there, 12,500 may have decimals. */
export function unusualReading(text: string, value: number, env: Env): 'thousands' | 'decimals' | undefined {
  if (!IN_TWO_WAYS.test(text)) return;
  const isWhole = Math.abs(value) === Number(text.replace(/\D/g, ''));
  const isBeforeDecimals = text.includes(',') === hasDecimalCommas(env);
  return isWhole !== isBeforeDecimals ? undefined : isWhole ? 'thousands' : 'decimals';
}

/** Why other programs would take a workbook with this cell for damaged. */
export function editFault(edit: CellEdit): FormulaFault | null {
  if (edit.t === 'f') return formulaFault(edit.v);
  return edit.t === 's' && edit.v.length > LONGEST_TEXT ? 'long' : null;
}

/** Whether 13/01 was typed where 12/01 is a day of December: whoever does so means January by both. */
export const isAgainstOrder = (text: string, format: string, env: Env): boolean =>
  dayOrder(format) === false &&
  Number(/^(\d\d?)[/.-]\d\d?(?:[/.-]\d+)?(?!\S)/.exec(text)?.[1]) > 12 &&
  readTyped(text, 'General', env) === null && // 15.5 is a number there, too
  readTyped(text, format, env) !== null;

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

/** What a copied cell means in another one. Its text is as one would type it there. */
export function pasted(copied: CopiedCell, format: string, env: Env): CellEdit {
  const { text, number, format: own } = copied;
  // Without the look of a day, its number says nothing to anybody.
  const isDay = isDateFmt(own ?? '') || (own === undefined && /\d[/:]\d/.test(text));
  const [money, shown] = [signIn(text.trim()), moneyOf(format, env)];
  const isOther = !!money && !!shown && money !== shown;
  const isText = own === '@' || format === '@' || (isDay && !isDateFmt(format)) || isOther;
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
