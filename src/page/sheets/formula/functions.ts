import { rounded } from '../numbers/rounded.ts';
import { dateOf, now } from '../numbers/serial.ts';
import { critMatch } from './criteria.ts';
import type { Context, Value } from './evaluate.ts';
import { RangeValue } from './sheet-values.ts';
import { CellError, isBlank, isYes, type Scalar, toNumber, toText } from './values.ts';

type Fn = (args: Value[], context: Context) => Scalar;

const one = (value: Value | undefined): Scalar =>
  value instanceof RangeValue ? value.at(0) : (value ?? null);
/** Goes through all values of all arguments; a range gives each of its own. */
function each(args: Value[], visit: (value: Scalar, index: number) => void) {
  for (const arg of args)
    if (arg instanceof RangeValue) arg.each(visit);
    else visit(arg, 0);
}
function count(args: Value[], isCounted: (value: Scalar) => boolean): number {
  let found = 0;
  each(args, value => {
    if (isCounted(value)) found++;
  });
  return found;
}
/** Of the numbers alone; texts that look like one don't count. */
function fold(args: Value[], start: number | undefined, join: (a: number, b: number) => number) {
  let result = start;
  each(args, value => {
    if (typeof value === 'number') result = result === undefined ? value : join(result, value);
  });
  return result ?? 0;
}
const sum = (args: Value[]) => fold(args, 0, (a, b) => a + b);
const countNumbers = (args: Value[]) => count(args, value => typeof value === 'number');

function weekday(serial: number, type: number): number {
  const day = modulo(Math.floor(serial) - 1, 7) + 1;
  return type === 2 ? modulo(day - 2, 7) + 1 : type === 3 ? modulo(day - 2, 7) : day;
}
const modulo = (value: number, by: number) => value - by * Math.floor(value / by);

const number =
  (calculate: (...numbers: number[]) => Scalar): Fn =>
  args =>
    calculate(...args.map(arg => toNumber(one(arg))));
const text =
  (make: (text: string, ...rest: Scalar[]) => Scalar): Fn =>
  ([first, ...rest]) =>
    make(toText(one(first)), ...rest.map(one));
const value =
  (test: (value: Scalar) => Scalar): Fn =>
  ([arg]) =>
    test(one(arg));
const lengthOf = (given: Scalar | undefined, usual = 1) =>
  given === undefined ? usual : Math.max(0, Math.trunc(toNumber(given)) || 0);
const place = (index: number): Scalar => (index < 0 ? new CellError('#VALUE!') : index + 1);

export const FN = new Map<string, Fn>([
  ['AND', args => count(args, item => !isYes(item)) === 0],
  ['OR', args => count(args, isYes) > 0],
  ['NOT', value(item => !isYes(item))],
  ['IF', ([test, yes, no]) => (isYes(one(test)) ? one(yes) : no === undefined ? false : one(no))],
  ['IFERROR', ([item, other]) => (one(item) instanceof CellError ? one(other) : one(item))],

  ['ISBLANK', value(isBlank)],
  ['ISNUMBER', value(item => typeof item === 'number')],
  ['ISTEXT', value(item => typeof item === 'string' && item !== '')],
  [
    'ISERROR',
    value(item => item instanceof CellError || (typeof item === 'number' && !Number.isFinite(item))),
  ],
  ['ISNA', value(item => item instanceof CellError && item.text === '#N/A')],
  ['ISEVEN', number(item => Math.trunc(item) % 2 === 0)],
  ['ISODD', number(item => Math.abs(Math.trunc(item) % 2) === 1)],

  ['ROW', ([of], { cell }) => (of instanceof RangeValue ? of.r : cell.r) + 1],
  ['COLUMN', ([of], { cell }) => (of instanceof RangeValue ? of.c : cell.c) + 1],

  ['MOD', number((item, by) => (by ? modulo(item, by) : Number.NaN))],
  ['ABS', number(Math.abs)],
  ['INT', number(Math.floor)],
  ['ROUND', number((item, digits = 0) => rounded(item, Math.trunc(digits)))],
  ['VALUE', number(item => item)],

  ['LEN', text(item => item.length)],
  ['LEFT', text((item, length) => item.slice(0, lengthOf(length)))],
  ['RIGHT', text((item, length) => item.slice(Math.max(0, item.length - lengthOf(length))))],
  ['MID', text((item, from, length) => item.slice(lengthOf(from) - 1).slice(0, lengthOf(length)))],
  ['UPPER', text(item => item.toUpperCase())],
  ['LOWER', text(item => item.toLowerCase())],
  ['TRIM', text(item => item.trim().replace(/\s+/g, ' '))],
  ['SEARCH', text((item, inside) => place(toText(inside!).toLowerCase().indexOf(item.toLowerCase())))],
  ['FIND', text((item, inside) => place(toText(inside!).indexOf(item)))],
  ['EXACT', text((item, other) => item === toText(other!))],

  ['TODAY', () => Math.floor(now())],
  ['NOW', now],
  ['WEEKDAY', number((serial, type = 1) => weekday(serial, type))],
  ['DAY', number(serial => dateOf(serial).getUTCDate())],
  ['MONTH', number(serial => dateOf(serial).getUTCMonth() + 1)],
  ['YEAR', number(serial => dateOf(serial).getUTCFullYear())],

  ['SUM', sum],
  ['AVERAGE', args => sum(args) / countNumbers(args)],
  ['MIN', args => fold(args, undefined, Math.min)],
  ['MAX', args => fold(args, undefined, Math.max)],
  ['COUNT', countNumbers],
  ['COUNTA', args => count(args, item => !isBlank(item))],
  ['COUNTBLANK', args => count(args, isBlank)],
  ['COUNTIF', ([range, criterion], { counts }) => counts.of(range ?? null, one(criterion))],
  [
    'SUMIF',
    ([range, criterion, summed = range]) => sumIf(range ?? null, critMatch(one(criterion)), summed ?? null),
  ],
]);

/** The second range gives the numbers for the places at which the first holds what is wanted. */
function sumIf(range: Value, isWanted: (value: Scalar) => boolean, summed: Value): number {
  let total = 0;
  each([range], (value, index) => {
    const item = !isWanted(value) ? null : summed instanceof RangeValue ? summed.at(index) : summed;
    if (typeof item === 'number') total += item;
  });
  return total;
}
