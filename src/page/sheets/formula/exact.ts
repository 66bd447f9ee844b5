/**
 * Conditions may take a doubtful value for no. A result that stands in a cell must be the one that all other programs
 * find: where the functions here are simpler than theirs, `NO_RESULT` is thrown, and the result is left to them.
 */
import { asKept } from '../numbers/rounded.ts';
import { critMatch } from './criteria.ts';
import type { Value } from './evaluate.ts';
import type { Operator } from './parse.ts';
import { RangeValue } from './sheet-values.ts';
import { CellError, cmpVals, isBlank, type Scalar, toNumber, toText } from './values.ts';

export const NO_RESULT = Symbol('no result');
const refuse = (): never => {
  throw NO_RESULT;
};

const COMPARISONS = new Set<string>(['=', '<>', '<', '>', '<=', '>=']);
const IS_NUMBER = /^\s*[-+]?\d+(?:\.\d+)?\s*$/;
const kept = (value: Scalar) => (typeof value === 'number' ? asKept(value) : value);

/** Other programs write very large and tiny numbers with one, each from another size on. */
const hasExponent = (value: Scalar | undefined) =>
  typeof value === 'number' && (Math.abs(value) >= 1e15 || /e/.test(String(value)));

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
    // An empty text is more than any number. Only a cell without anything is 0.
    if (left === '' && typeof right === 'number') return cmpVals(operator as '=', 1, 0);
    if (right === '' && typeof left === 'number') return cmpVals(operator as '=', 0, 1);
    return cmpVals(operator as '=', kept(left), kept(right));
  }
  // Yes is a word or 1.
  const isUnclear = (value: Scalar) => typeof value === 'boolean' || hasExponent(value);
  if (operator === '&') return isUnclear(left) || isUnclear(right) ? refuse() : undefined;
  for (const text of [left, right]) if (typeof text === 'string' && !IS_NUMBER.test(text)) refuse();
  return undefined;
}

const names = (list: string) => new Set(list.split(' '));
/** These take errors for values like any other. */
const TAKES_ERRORS = names('IFERROR ISERROR ISNA ISNUMBER ISTEXT ISBLANK COUNT COUNTA COUNTBLANK ROW COLUMN');
const TAKES_RANGES = names('AND OR SUM AVERAGE MIN MAX COUNT COUNTA COUNTBLANK ROW COLUMN');
/** To these, a text that is a number counts as one where the formula says it itself, but not where a cell holds it. */
export const ASKS_WHERE_TEXTS_ARE = names('SUM AVERAGE MIN MAX COUNT');
const TAKES_NUMBERS = names('ISEVEN ISODD ABS INT ROUND MOD WEEKDAY DAY MONTH YEAR VALUE');
/** To the others, yes is 1 in some programs, and nothing or a word in others. */
const TAKES_YES = names('IF NOT AND OR IFERROR ISERROR ISNA ISBLANK COUNTA COUNTBLANK ROW COLUMN');
const TAKES_TEXTS = names('LEN LEFT RIGHT MID UPPER LOWER TRIM SEARCH FIND EXACT');
/** To these, a hair below a whole number counts as it. */
const ROUNDS = names('ISEVEN ISODD INT MOD');

const isText = (value: Scalar | undefined) => typeof value === 'string';
const isTextOrBlank = (value: Scalar | undefined) => isText(value) || value === null;
const isBelow = (least: number, value: Scalar | undefined) =>
  value !== undefined && !(toNumber(value) >= least);
/** Programs differ in what day the first ones are. */
const isEarly = (day: Scalar | undefined) => !(toNumber(day ?? null) >= 61);

/** By function: whether other programs may find something else. */
const DIFFERS = new Map<string, (args: readonly (Scalar | undefined)[]) => boolean>([
  ['IF', ([test]) => isText(test)],
  ['NOT', ([test]) => isText(test)],
  ['AND', args => !args.length || args.some(isTextOrBlank)],
  ['OR', args => !args.length || args.some(isTextOrBlank)],
  ['ISEVEN', ([value]) => isTextOrBlank(value)],
  ['ISODD', ([value]) => isTextOrBlank(value)],
  ['MOD', args => !args.every(value => Number.isInteger(value ?? 0))],
  ['DAY', ([day]) => isEarly(day)],
  ['MONTH', ([day]) => isEarly(day)],
  ['YEAR', ([day]) => isEarly(day)],
  ['WEEKDAY', ([day, type = 1]) => isEarly(day) || ![1, 2, 3].includes(type as number)],
  ['LEFT', ([, length]) => isBelow(0, length)],
  ['RIGHT', ([, length]) => isBelow(0, length)],
  ['MID', ([, from, length]) => isBelow(1, from) || isBelow(0, length)],
  ['FIND', ([text = null, , from]) => from !== undefined || !toText(text)],
  ['SEARCH', ([text = null, , from]) => from !== undefined || !toText(text) || /[*?~]/.test(toText(text))],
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
    else if (typeof arg === 'string' && ASKS_WHERE_TEXTS_ARE.has(name)) return refuse();
    else if (TAKES_TEXTS.has(name) && hasExponent(arg)) return refuse();
    else if (typeof arg === 'string' && TAKES_NUMBERS.has(name) && !IS_NUMBER.test(arg)) return refuse();
    else if (ROUNDS.has(name)) args[i] = kept(arg);
  }
  const [first] = args;
  if (name === 'ISBLANK') return first === null;
  if (name === 'ISTEXT') return typeof first === 'string';
  // A formula's empty text counts for both.
  if (name === 'COUNTA') return countCells(args, value => value !== null);
  if (name === 'COUNTBLANK') return first instanceof RangeValue ? countCells(args, isBlank) : refuse();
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
  const isWanted = critMatch(criterion);
  if (range.blanksBehind && isWanted(null)) return refuse();
  // "*" means texts alone, and to "=" and "<>" a formula's empty text is something.
  if (/[*?]/.test(criterion)) range.each(value => typeof value !== 'string' && isWanted(value) && refuse());
  if (/^(?:=|<>)$/.test(criterion)) range.each(value => value === '' && refuse());
  return undefined;
}

function countCells(args: Value[], isCounted: (value: Scalar) => boolean): number {
  let count = 0;
  const visit = (value: Scalar) => {
    if (isCounted(value)) count++;
  };
  for (const arg of args)
    if (arg instanceof RangeValue) {
      arg.each(visit);
      if (isCounted(null)) count += arg.blanksBehind;
    } else visit(arg);
  return count;
}

export const exactResult = (value: Value): Value =>
  typeof value === 'number' && !Number.isFinite(value) ? refuse() : value;
