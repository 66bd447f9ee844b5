/*
 * Holds the worksheet functions that can be calculated here, in a table by name. Each entry gets
 * arguments that are already evaluated and gives back a single value. The wrappers `number`,
 * `text` and `value` make entries from plain functions by converting the arguments first, while
 * the entries that add up or count walk through whole ranges. Failures are results, not
 * exceptions: a `CellError`, or a number that isn't finite.
 */
import { critMatch } from './criteria.ts';
import type { Context, Value } from './evaluate.ts';
import { RangeValue } from './sheet-values.ts';
import { CellError, isBlank, isYes, type Scalar, toNumber, toText } from './values.ts';

/**
 * Of the context, `ROW` and `COLUMN` use the cell, and `COUNTIF` uses the counts.
 */
type Fn = (args: Value[], context: Context) => Scalar;

/**
 * Where one value is expected, a range stands for its first cell, and an argument left out is a
 * blank.
 */
const one = (value: Value | undefined): Scalar =>
  value instanceof RangeValue ? value.at(0) : (value ?? null);
/**
 * With `at`, lets loops treat a single value as a range of one.
 */
const sizeOf = (value: Value) => (value instanceof RangeValue ? value.length : 1);
const at = (value: Value, index: number) => (value instanceof RangeValue ? value.at(index) : value);

/** All values of all arguments; a range gives each of its own. */
function* all(args: Value[]): Generator<Scalar> {
  // The values come one by one, so a large range isn't copied into an array.
  for (const arg of args) for (let i = 0; i < sizeOf(arg); i++) yield at(arg, i);
}
function count(args: Value[], isCounted: (value: Scalar) => boolean): number {
  let found = 0;
  for (const value of all(args)) if (isCounted(value)) found++;
  return found;
}
/** Adds up the numbers; texts that look like one don't count. */
function sum(args: Value[]): { total: number; count: number } {
  const result = { total: 0, count: 0 };
  for (const value of all(args)) {
    // Blanks, errors and yes or no are passed over, too. Without any number, `AVERAGE` divides 0
    // by 0 and gives NaN.
    if (typeof value !== 'number') continue;
    result.total += value;
    result.count++;
  }
  return result;
}
function extreme(args: Value[], choose: (a: number, b: number) => number): number {
  // Undefined until the first number, so that the 0 for an empty range doesn't compete: the least
  // of 5 and 7 is 5, not 0.
  let found: number | undefined;
  for (const value of all(args))
    if (typeof value === 'number') found = found === undefined ? value : choose(found, value);
  return found ?? 0;
}

const DAY_MS = 86_400_000;
/** Days from the beginning of spreadsheets to 1970. */
const DAYS_TO_1970 = 25_569;
/** The moment now, on the clock that the user sees. */
export function now(): number {
  // The offset is UTC minus local time in minutes: two hours east of UTC it is -120, and
  // subtracting it adds the two hours.
  const date = new Date();
  return (date.getTime() - date.getTimezoneOffset() * 60_000) / DAY_MS + DAYS_TO_1970;
}
/**
 * The local time is stored as if it were UTC, so the result must be read with the `getUTC`
 * methods; others would shift it by the time zone. 25569 gives 1 January 1970.
 */
export const dateOf = (serial: number) => new Date((serial - DAYS_TO_1970) * DAY_MS);

/**
 * `day` runs from 1 for Sunday to 7. Serial 25569, a Thursday, gives 5; type 2 counts from Monday
 * as 1 and gives 4, type 3 from Monday as 0 and gives 3. Any other type is treated as 1.
 */
function weekday(serial: number, type: number): number {
  const day = modulo(Math.floor(serial) - 1, 7) + 1;
  return type === 2 ? modulo(day - 2, 7) + 1 : type === 3 ? modulo(day - 2, 7) : day;
}
/**
 * Takes the sign of the divisor, unlike `%`: -1 by 7 gives 6. `weekday` relies on this for
 * Sundays.
 */
const modulo = (value: number, by: number) => value - by * Math.floor(value / by);

/**
 * Arguments left out at the end aren't passed at all, so the defaults of the wrapped function
 * apply. A text that is no number becomes NaN and carries on through the calculation.
 */
const number =
  (calculate: (...numbers: number[]) => Scalar): Fn =>
  args =>
    calculate(...args.map(arg => toNumber(one(arg))));
/**
 * Only the first argument becomes text; the rest arrive as they are, and each entry converts its
 * own.
 */
const text =
  (make: (text: string, ...rest: Scalar[]) => Scalar): Fn =>
  ([first, ...rest]) =>
    make(toText(one(first)), ...rest.map(one));
/**
 * Passes the value on unconverted, so that tests can still tell an error, a text and a blank
 * apart.
 */
const value =
  (test: (value: Scalar) => Scalar): Fn =>
  ([arg]) =>
    test(one(arg));
/**
 * 2.9 gives 2; a negative number or a text that is no number gives 0.
 */
const lengthOf = (given: Scalar | undefined, usual = 1) =>
  given === undefined ? usual : Math.max(0, Math.trunc(toNumber(given)) || 0);
/**
 * Positions count from 1, so index 0 gives 1; the -1 of `indexOf` becomes an error.
 */
const place = (index: number): Scalar => (index < 0 ? new CellError('#VALUE!') : index + 1);

/**
 * Both branches of `IF` are evaluated before it is called, so an error in the one not chosen is
 * simply dropped.
 */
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
  ['ROUND', number((item, digits = 0) => Math.round(item * 10 ** digits) / 10 ** digits)],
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

  ['SUM', args => sum(args).total],
  ['AVERAGE', args => sum(args).total / sum(args).count],
  ['MIN', args => extreme(args, Math.min)],
  ['MAX', args => extreme(args, Math.max)],
  ['COUNT', args => count(args, item => typeof item === 'number')],
  ['COUNTA', args => count(args, item => !isBlank(item))],
  ['COUNTBLANK', args => count(args, isBlank)],
  ['COUNTIF', ([range, criterion], { counts }) => counts.of(range ?? null, one(criterion))],
  [
    'SUMIF',
    ([range, criterion, summed = range]) => sumIf(range ?? null, critMatch(one(criterion)), summed ?? null),
  ],
]);

/**
 * Pairs the two ranges by index. If 5 and 7 are wanted among 1, 5, 7, and 10, 20, 30 stand beside
 * them, the total is 50.
 */
function sumIf(range: Value, isWanted: (value: Scalar) => boolean, summed: Value): number {
  let total = 0;
  for (let i = 0; i < sizeOf(range); i++) {
    // Null stands for an item that isn't wanted, and the check for numbers then drops it along
    // with texts and blanks.
    const item = isWanted(at(range, i)) ? at(summed, i) : null;
    if (typeof item === 'number') total += item;
  }
  return total;
}
