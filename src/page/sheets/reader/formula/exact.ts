/**
 * Conditions may take a doubtful value for no. A result that stands in a cell must be the one that all other programs
 * find: where the functions here are simpler than theirs, `NO_RESULT` is thrown, and the result is left to them.
 */
import { asKept } from '../rounded.ts';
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
const kept = (value: Scalar) => (typeof value === 'number' ? asKept(value) : value);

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
    return cmpVals(operator as '=', kept(left), kept(right));
  }
  // Yes is a word or 1, and a tiny number has many zeros or an exponent.
  const isUnclear = (value: Scalar) =>
    typeof value === 'boolean' || (typeof value === 'number' && /e/.test(String(value)));
  if (operator === '&') return isUnclear(left) || isUnclear(right) ? refuse() : undefined;
  for (const text of [left, right]) if (typeof text === 'string' && !IS_NUMBER.test(text)) refuse();
  return undefined;
}

const names = (list: string) => new Set(list.split(' '));
/** These take errors for values like any other. */
const TAKES_ERRORS = names('IFERROR ISERROR ISNA ISNUMBER ISTEXT ISBLANK COUNT COUNTA COUNTBLANK ROW COLUMN');
const TAKES_RANGES = names('AND OR SUM AVERAGE MIN MAX COUNT COUNTA COUNTBLANK ROW COLUMN');
const TAKES_NUMBERS = names('ISEVEN ISODD ABS INT ROUND MOD WEEKDAY DAY MONTH YEAR VALUE');
/** To the others, yes is 1 in some programs, and nothing or a word in others. */
const TAKES_YES = names('IF NOT AND OR IFERROR ISERROR ISNA ISBLANK COUNTA COUNTBLANK ROW COLUMN');
/** To these, a hair below a whole number counts as it. */
const ROUNDS = names('ISEVEN ISODD INT MOD');

const isText = (value: Scalar | undefined) => typeof value === 'string';
const isTextOrBlank = (value: Scalar | undefined) => isText(value) || value === null;
/** Programs differ in what day the first ones are. */
const isEarly = (day: Scalar | undefined) => !(toNumber(day ?? null) >= 61);

/** By function: whether other programs may find something else. */
const DIFFERS = new Map<string, (args: readonly (Scalar | undefined)[]) => boolean>([
  ['IF', ([test]) => isText(test)],
  ['NOT', ([test]) => isText(test)],
  ['AND', args => args.some(isTextOrBlank)],
  ['OR', args => args.some(isTextOrBlank)],
  ['ISEVEN', ([value]) => isTextOrBlank(value)],
  ['ISODD', ([value]) => isTextOrBlank(value)],
  ['MOD', args => !args.every(value => Number.isInteger(value ?? 0))],
  ['DAY', ([day]) => isEarly(day)],
  ['MONTH', ([day]) => isEarly(day)],
  ['YEAR', ([day]) => isEarly(day)],
  ['WEEKDAY', ([day, type = 1]) => isEarly(day) || ![1, 2, 3].includes(type as number)],
  ['FIND', ([, , from]) => from !== undefined],
  ['SEARCH', ([text = null, , from]) => from !== undefined || /[*?~]/.test(toText(text))],
]);

/** The same for a function. */
export function exactCall(name: string, args: Value[]): Scalar | undefined {
  if (name === 'COUNTIF' || name === 'SUMIF') return checkCriterion(args);
  for (const [i, arg] of args.entries()) {
    if (arg instanceof RangeValue) {
      if (!TAKES_RANGES.has(name) || (!TAKES_YES.has(name) && hasYesOrNo(arg))) return refuse();
      const error = TAKES_ERRORS.has(name) ? undefined : errorIn(arg);
      if (error) return error;
    } else if (arg instanceof CellError) {
      // What isn't chosen may be one.
      if (!TAKES_ERRORS.has(name) && !(name === 'IF' && i > 0)) return arg;
    } else if (typeof arg === 'boolean' && !TAKES_YES.has(name)) return refuse();
    else if (typeof arg === 'string' && TAKES_NUMBERS.has(name) && !IS_NUMBER.test(arg)) return refuse();
    else if (ROUNDS.has(name)) args[i] = kept(arg);
  }
  const [first] = args;
  if (name === 'ISBLANK') return first === null;
  if (name === 'ISTEXT') return typeof first === 'string';
  if (name === 'COUNTA') return countStored(args);
  const differs = DIFFERS.get(name);
  return differs?.(args.flatMap(arg => (arg instanceof RangeValue ? [...arg] : [arg])))
    ? refuse()
    : undefined;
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
