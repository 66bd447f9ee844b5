/**
 * Conditions may take a doubtful value for no. A result that stands in a cell must be the one that all other programs
 * find: where the functions here are simpler than theirs, `NO_RESULT` is thrown, and the result is left to them.
 */

import { MONTHS } from '../../../shared/months.ts';
import { LONGEST_TEXT } from '../../../shared/office/limits.ts';
import { fromLanguage, type Language } from '../../../shared/office/number-signs.ts';
import { isMistyped } from '../numbers/amounts.ts';
import { isComparison } from '../numbers/compare.ts';
import { asKept } from '../numbers/rounded.ts';
import type { Operator } from './parse.ts';
import { CellError, cmpVals, type Scalar, UNSURE } from './values.ts';

const NO_RESULT = Symbol('no result');
export const refuse = (): never => {
  throw NO_RESULT;
};

/** What formulas make, as far as a cell can hold it. */
export function fitting(value: Scalar, { isExact }: { isExact?: boolean }): Scalar {
  const isBeyond =
    typeof value === 'number'
      ? !Number.isFinite(value)
      : typeof value === 'string' && value.length > LONGEST_TEXT;
  return isExact && isBeyond ? refuse() : value;
}

export const isNumeric = (text: string, language: Language = {}): boolean =>
  /^\s*[-+]?\d+(?:\.\d+)?\s*$/.test(fromLanguage(text, language));

const UNCLEAR = new RegExp(
  String.raw`^[^\p{L}]*$|^(?:true|false)$|^(?=.*\d)[\d\W]*(?:${MONTHS})[\d\W]*$`,
  'iu',
);
/** Texts that other programs take for days, amounts, or yes and no. */
export const isUnclear = (text: string): boolean => UNCLEAR.test(text);

/** No program calculates with these, nor with a dash for nothing or a sum that lacks its "=". */
const isNoNumber = (text: string): boolean =>
  !text ||
  (/\S/.test(text) && !/[\p{L}\p{N}]/u.test(text)) ||
  isMistyped(text) ||
  /\d\s*[+*]\s*\d/.test(text) ||
  !(isNumeric(text) || isUnclear(text) || Number.isFinite(Number(text)) || /\d:\d/.test(text));
/** What a text gives in place of an amount. */
export const withText = (text: string): CellError => (isNoNumber(text) ? new CellError('#VALUE!') : refuse());

const kept = (value: Scalar) => (typeof value === 'number' ? asKept(value) : value);

/** Programs differ in what is so near a whole number that it counts as it. */
export function isNearWhole(value: number): boolean {
  const rest = Math.abs(asKept(value) % 1);
  return rest !== 0 && Math.min(rest, 1 - rest) < 1e-9;
}

/** Whether a number with decimals goes so nearly evenly into another that programs differ in how often it does. */
export const isNearlyEven = (value: number, by: number): boolean =>
  !(Number.isInteger(value) && Number.isInteger(by)) &&
  (Number.isInteger(asKept(value / by)) || isNearWhole(value / by));

/** Programs differ in which day the first ones are. The last one is that of the year 9999. */
export const isSureDay = (value: number): boolean => value >= 61 && value < 2_958_466;

/** Other programs write very large and tiny numbers with one, each from another size on. */
export const hasExponent = (value: Scalar): boolean =>
  typeof value === 'number' && (Math.abs(value) >= 1e15 || /e/.test(String(value)));

/** What an operator gives, where that isn't what it gives for conditions. */
export function exactOperation(
  operator: Operator,
  left: Scalar,
  right: Scalar,
  language?: Language,
): Scalar | undefined {
  const isNothing = (value: Scalar) => value === null || value === 0 || value === false;
  if (operator === '*' && (left === UNSURE || right === UNSURE) && (isNothing(left) || isNothing(right)))
    return 0;
  if (left instanceof CellError) return left;
  if (right instanceof CellError) return right;
  if (isComparison(operator)) {
    // Which text comes first depends on the language.
    if (operator !== '=' && operator !== '<>' && typeof left === 'string' && typeof right === 'string')
      return refuse();
    // Whether yes is more than any number, or 1, depends on the program.
    if ([left, right].some(value => typeof value === 'boolean') && typeof left !== typeof right)
      return refuse();
    if (left === null && right === null) return cmpVals(operator, 0, 0);
    // An empty text is more than any number. Only a cell without anything is 0.
    if (left === '' && typeof right === 'number') return cmpVals(operator, 1, 0);
    if (right === '' && typeof left === 'number') return cmpVals(operator, 0, 1);
    return cmpVals(operator, kept(left), kept(right));
  }
  // Yes is a word or 1.
  const isDoubtful = (value: Scalar) => typeof value === 'boolean' || hasExponent(value);
  if (operator === '&') return isDoubtful(left) || isDoubtful(right) ? refuse() : undefined;
  const text = [left, right].find(value => typeof value === 'string' && !isNumeric(value, language));
  return text === undefined ? undefined : withText(text as string);
}
