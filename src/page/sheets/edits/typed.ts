/** What a typed text means in a cell, and the text that typing begins with. */
import { isFunction, isRange, tokenTypes } from '@borgar/fx/xlsx';
import { closed, type FormulaFault, formulaFault } from '../formula/fault.ts';
import { tokensOf } from '../formula/parse.ts';
import { asTyped, withFileSigns } from '../formula/signs.ts';
import { asStored } from '../formula/texts.ts';
import { toText } from '../formula/values.ts';
import { unclearIn, withoutMoney } from '../numbers/amounts.ts';
import { type Env, readTyped, typedText } from '../numbers/typed.ts';
import type { CellSource, FontRecord } from '../types.ts';

/**
 * What a cell is to hold; `raw` is the text as it was typed. It may get another style, or lose its own (0), and its column may need
 * another width.
 */
export type CellEdit = { raw: string; style?: number; width?: number } & (
  | { t: 'n'; v: number }
  | { t: 'b'; v: boolean }
  /** Where something is wrong with what was typed, it stays so until it's corrected, and no file is written with it. */
  | { t: 's'; v: string; font?: FontRecord; fault?: TypedFault }
  /** As files have it, without "=". `unclear` is a typed number such as 1.055 that may mean thousands, or not. */
  | { t: 'f'; v: string; unclear?: string | undefined }
  /** The empty text of a file is nothing to see, either, but no formula can count with it. */
  | { t: 'clear'; isText?: boolean }
);

export type TypedFault = FormulaFault | 'groups' | 'values' | 'self' | 'noSheet' | 'dayFirst';

/** What a typed text depends on. */
export interface TypedInto {
  /** What kind of value the file has there: "true" is one only among such. */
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
    const v = storedFormula(formula, cell.table, env);
    const shown = asTyped(v, env);
    return { t: 'f', v, raw: shown, unclear: unclearIn(formula, shown, env) };
  }
  const text = raw.trim();
  if (cell.t === 'b' && /^(?:true|false)$/i.test(text)) return { t: 'b', v: text.length === 4, raw };
  const value = cell.format === '@' ? null : readTyped(text, cell.format, env);
  return value === null ? { t: 's', v: raw, raw } : { t: 'n', v: value, raw };
}

/** As files have it. */
export const storedFormula = (formula: string, table: string | undefined, env: Env): string =>
  closed(asStored(withFileSigns(formula, env), table));

/** What was read with plain signs, and is no number, keeps its own. */
export const textAsTyped = (edit: CellEdit, plain: string, typed: string): CellEdit =>
  edit.t === 's' && edit.v === plain
    ? { ...edit, v: typed, raw: edit.raw.replace(plain, () => typed) }
    : edit;

/** A formula without its "="; empty for any other text. As on a calculator, one may begin with a sign. */
export function formulaIn(raw: string, format: string): string {
  if (raw[0] === '=') return raw.slice(1);
  return /^[-+]/.test(raw) && format !== '@' && isSum(raw) ? raw : '';
}
/** Texts of a list begin with a sign, too, and phone numbers. Amounts with groups are a fault of the sum, and not a text. */
function isSum(typed: string): boolean {
  // There is a column RP, too, but -Rp5000 is an amount.
  if (/^[-+][\d.,]+$/.test(withoutMoney(typed))) return false;
  const raw = typed.replace(/(?<=\d)[.,](?=\d)/g, '');
  const tokens = tokensOf(raw);
  const isCalculated = tokens.some(
    (token, i) => isRange(token) || isFunction(token) || (i > 0 && /^[+*/]$/.test(token.value)),
  );
  return (
    isCalculated &&
    !tokens.some(({ type }) => type === tokenTypes.REF_NAMED) &&
    !formulaFault(withFileSigns(raw, { date1904: false, locale: '' }))
  );
}

/** The text that an edit of a stored cell begins with. */
export function baseEditValue(source: CellSource, r: number, c: number, env: Env): string {
  const formula = source.formula(r, c);
  if (formula) return asTyped(formula, env);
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
  const formula = source.formula(r, c);
  if (formula) return { t: 'f', v: asStored(formula, source.tableAt?.(r, c)), raw };
  if (typeof v === 'number') return { t: 'n', v, raw };
  if (typeof v === 'boolean') return { t: 'b', v, raw };
  return v ? { t: 's', v, raw } : { t: 'clear', raw, ...(v === '' && { isText: true }) };
}

export const holdsSame = (a: CellEdit, b: CellEdit): boolean =>
  a.t === b.t && (a.t === 'clear' ? a.isText === (b as typeof a).isText : a.v === (b as typeof a).v);
export const holdsNothing = (edit: CellEdit): boolean => edit.t === 'clear' && !edit.isText;
