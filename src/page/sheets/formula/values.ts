/** What formulas calculate with. Dates are numbers. */
import { fromLanguage, inLanguage, type Language } from '../../../shared/office/number-signs.ts';
import type { CellEdit } from '../edits/typed.ts';
import { type Comparison, compare } from '../numbers/compare.ts';
import { asKept } from '../numbers/rounded.ts';
import { NO_RESULT_YET } from '../types.ts';

export class CellError {
  constructor(readonly text: string) {}
}
export type Scalar = number | string | boolean | null | CellError;

export const NO_SUCH_NAME = new CellError('#NAME?');
export const UNKNOWN = new CellError(NO_RESULT_YET);
/** A number that each program knows, but not the same one: the month of a blank cell. */
export const UNSURE = new CellError(NO_RESULT_YET);
/** A formula that counts its own result, by way of others, or one that reads such a formula. */
export const CIRCULAR = new CellError(NO_RESULT_YET);
export const isUnknown = (value: Scalar | undefined): boolean =>
  value instanceof CellError && value.text === NO_RESULT_YET;
/** What a cell holds since it was edited. What a formula gives isn't known yet, and no total leaves out a faulty one. */
export function heldAfter(edit: CellEdit): Scalar {
  if (edit.t === 's' && edit.fault) return new CellError('#VALUE!');
  return edit.t === 'f' ? UNKNOWN : edit.t === 'clear' ? null : edit.v;
}

export const isBlank = (value: Scalar): value is null | '' => value === null || value === '';

/** Without a language, the numbers in texts are as programs write them. */
export function toNumber(value: Scalar, language: Language = {}): number {
  if (typeof value === 'number') return value;
  if (value === null || value === '') return 0;
  if (typeof value === 'boolean') return value ? 1 : 0;
  if (typeof value !== 'string' || !value.trim()) return Number.NaN;
  const number = Number(fromLanguage(value, language));
  return Number.isFinite(number) ? number : Number.NaN;
}

export function toText(value: Scalar, language: Language = {}): string {
  if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE';
  if (typeof value === 'number' && !Number.isInteger(value))
    return inLanguage(String(asKept(value)), language);
  return value instanceof CellError ? value.text : String(value ?? '');
}

/** Neither 0 nor "not a number". */
export const isYes = (value: Scalar): boolean => Boolean(toNumber(value));
/** Whether the result of a rule's formula means yes; no text ever does. */
export const truthy = (value: Scalar): boolean => typeof value !== 'string' && isYes(value);

const rankOf = (value: Scalar) =>
  typeof value === 'number' ? 1 : typeof value === 'string' ? 2 : typeof value === 'boolean' ? 3 : 0;

/** Numbers stand before texts, and texts before yes and no. Letter case doesn't matter. */
export function cmpVals(op: Comparison, first: Scalar, second: Scalar): boolean {
  const [a, b] = [beside(first, second), beside(second, first)];
  if (rankOf(a) !== rankOf(b) || rankOf(a) === 0)
    return op === '=' ? false : op === '<>' || compare(op, rankOf(a), rankOf(b));
  return typeof a === 'string'
    ? compare(op, a.toLowerCase(), (b as string).toLowerCase())
    : compare(op, Number(a), Number(b));
}
/** A blank beside a number is 0, and beside a text an empty text. */
function beside(value: Scalar, other: Scalar): Scalar {
  if (!isBlank(value)) return value;
  return typeof other === 'number' ? 0 : typeof other === 'string' ? '' : value;
}
