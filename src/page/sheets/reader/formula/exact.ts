/**
 * Conditions may take a doubtful value for no. A result that stands in a cell must be the one that all other programs
 * find: where the functions here are simpler than theirs, `NO_RESULT` is thrown, and the result is left to them.
 */
import type { Value } from './evaluate.ts';
import type { Operator } from './parse.ts';
import { RangeValue } from './sheet-values.ts';
import { CellError, cmpVals, type Scalar, toNumber, toText } from './values.ts';

export const NO_RESULT = Symbol('no result');
const refuse = (): never => {
  throw NO_RESULT;
};

const COMPARISONS = new Set<string>(['=', '<>', '<', '>', '<=', '>=']);
const IS_NUMBER = /^\s*[-+]?\d+(?:\.\d+)?\s*$/;
/** Spreadsheets compare numbers by 15 digits, so that 0.1 + 0.2 is 0.3. */
const rounded = (value: Scalar) => (typeof value === 'number' ? Number(value.toPrecision(15)) : value);

/** What an operator gives, where that isn't what it gives for conditions. */
export function exactOperation(operator: Operator, left: Value, right: Value): Scalar | undefined {
  if (left instanceof RangeValue || right instanceof RangeValue) return refuse();
  if (left instanceof CellError) return left;
  if (right instanceof CellError) return right;
  if (COMPARISONS.has(operator)) {
    // Which text comes first depends on the language.
    if (operator !== '=' && operator !== '<>' && typeof left === 'string' && typeof right === 'string')
      return refuse();
    // Whether yes is more than any number, or 1, depends on the program.
    if ([left, right].some(value => typeof value === 'boolean') && typeof left !== typeof right)
      return refuse();
    if (left === null && right === null) return cmpVals(operator as '=', 0, 0);
    return cmpVals(operator as '=', rounded(left), rounded(right));
  }
  if (operator === '&') return [left, right].some(value => typeof value === 'boolean') ? refuse() : undefined;
  for (const text of [left, right]) if (typeof text === 'string' && !IS_NUMBER.test(text)) refuse();
  return undefined;
}

/** These take errors for values like any other. */
const TAKES_ERRORS = new Set(
  'IFERROR ISERROR ISNA ISNUMBER ISTEXT ISBLANK COUNT COUNTA COUNTBLANK'.split(' '),
);
const TAKES_RANGES = new Set(
  'AND OR SUM AVERAGE MIN MAX COUNT COUNTA COUNTBLANK COUNTIF SUMIF ROW COLUMN'.split(' '),
);
const IS_CONDITION = new Set(['IF', 'NOT', 'AND', 'OR']);
const TAKES_NUMBERS = new Set('ISEVEN ISODD ABS INT ROUND MOD WEEKDAY DAY MONTH YEAR VALUE'.split(' '));
/** A hair below a whole number counts as it. */
const IS_WHOLE = new Set(['ISEVEN', 'ISODD', 'INT', 'MOD']);
/** To the others, yes is 1 in some programs, and nothing or a word in others. */
const TAKES_YES = new Set(
  'IF NOT AND OR IFERROR ISERROR ISNA ISBLANK COUNTA COUNTBLANK ROW COLUMN'.split(' '),
);
const IS_DATE_PART = new Set(['DAY', 'MONTH', 'YEAR', 'WEEKDAY']);
/** Programs differ in what day this and the ones before it are. */
const FIRST_SURE_DAY = 61;

/** The same for a function. */
export function exactCall(name: string, args: Value[]): Scalar | undefined {
  const [first, second, third] = args;
  if (name === 'COUNTIF' || name === 'SUMIF') return checkCriterion(args);
  for (const arg of args) {
    if (!(arg instanceof RangeValue)) {
      if (arg instanceof CellError && !TAKES_ERRORS.has(name) && !(name === 'IF' && arg !== first))
        return arg;
      if (typeof arg === 'boolean' && !TAKES_YES.has(name)) return refuse();
      if (typeof arg === 'string' && TAKES_NUMBERS.has(name) && (IS_WHOLE.has(name) || !IS_NUMBER.test(arg)))
        return refuse();
      continue;
    }
    if (!TAKES_RANGES.has(name) || (!TAKES_YES.has(name) && hasYesOrNo(arg))) return refuse();
    const error = TAKES_ERRORS.has(name) || name === 'ROW' || name === 'COLUMN' ? undefined : errorIn(arg);
    if (error) return error;
  }
  if (IS_WHOLE.has(name)) for (const [i, arg] of args.entries()) args[i] = rounded(arg as Scalar);
  if ((name === 'ISEVEN' || name === 'ISODD') && first === null) return refuse();
  if (name === 'MOD' && !args.every(arg => Number.isInteger(toNumber(arg as Scalar)))) return refuse();
  if (name === 'ISBLANK') return first === null;
  if (name === 'ISTEXT') return typeof first === 'string';
  if (name === 'COUNTA') return countStored(args);
  if (IS_CONDITION.has(name)) {
    const conditions = name === 'IF' ? [first] : args;
    const isDoubtful = (value: Scalar | undefined) =>
      typeof value === 'string' || (value === null && (name === 'AND' || name === 'OR'));
    for (const condition of conditions) {
      if (!(condition instanceof RangeValue)) isDoubtful(condition) && refuse();
      else for (const value of condition) if (isDoubtful(value)) refuse();
    }
  }
  if (IS_DATE_PART.has(name) && !(toNumber(first as Scalar) >= FIRST_SURE_DAY)) return refuse();
  if (name === 'WEEKDAY' && second !== undefined && ![1, 2, 3].includes(second as number)) return refuse();
  if ((name === 'SEARCH' || name === 'FIND') && third !== undefined) return refuse();
  if (name === 'SEARCH' && /[*?~]/.test(toText(first as Scalar))) return refuse();
  return undefined;
}

function hasYesOrNo(range: RangeValue): boolean {
  let found = false;
  range.each(value => {
    if (typeof value === 'boolean') found = true;
  });
  return found;
}
function errorIn(range: RangeValue): CellError | undefined {
  let found: CellError | undefined;
  range.each(value => {
    if (value instanceof CellError) found ??= value;
  });
  return found;
}

/** Programs differ in whether the text 007 is the number 7, and in what a blank criterion means. */
function checkCriterion([range, criterion, summed]: Value[]): undefined {
  if (!(range instanceof RangeValue) || criterion instanceof RangeValue || hasYesOrNo(range)) return refuse();
  if (summed !== undefined && (!(summed instanceof RangeValue) || hasYesOrNo(summed))) return refuse();
  if (summed && (summed.length !== range.length || summed.width !== range.width)) return refuse();
  if (typeof criterion === 'number') return undefined;
  if (typeof criterion !== 'string' || !criterion || /~|^[<>]=?\s*[^\d\s=>.-]|^=?\s*[-+]?\d/.test(criterion))
    return refuse();
  return undefined;
}

/** A formula's empty text counts, too. */
function countStored(args: Value[]): number {
  let count = 0;
  for (const arg of args)
    if (arg instanceof RangeValue)
      arg.each(value => {
        if (value !== null) count++;
      });
    else if (arg !== null) count++;
  return count;
}

export const exactResult = (value: Value): Value =>
  typeof value === 'number' && !Number.isFinite(value) ? refuse() : value;
