/** The functions that conditions may use, too. */
import { rounded } from '../numbers/rounded.ts';
import { dateOf, now } from '../numbers/serial.ts';
import { Total } from '../numbers/total.ts';
import { type Fn, type Functions, fn, many } from './arguments.ts';
import { countWhere, valuesWhere } from './criteria.ts';
import type { Context, Value } from './evaluate.ts';
import { isNearlyEven, isNearWhole, refuse } from './exact.ts';
import type { Reference } from './parse.ts';
import { RangeValue } from './sheet-values.ts';
import { CellError, isBlank, isYes, type Scalar, toNumber } from './values.ts';

/** Goes through all values of all arguments; a range gives each of its own. */
export function each(args: Value[], visit: (value: Scalar) => void) {
  for (const arg of args)
    if (arg instanceof RangeValue) arg.each(visit);
    else visit(arg);
}
function count(args: Value[], isCounted: (value: Scalar) => boolean): number {
  let found = 0;
  each(args, value => {
    if (isCounted(value)) found++;
  });
  return found;
}
/** Blank cells say nothing, but to conditions they say no. */
function answersIn(args: Value[], { isExact }: Context): boolean[] {
  const answers: boolean[] = [];
  each(args, value => {
    if (value !== null || !isExact) answers.push(isYes(value));
  });
  // So do those below and beside all that the sheet holds.
  if (!isExact && args.some(arg => arg instanceof RangeValue && arg.countBehind)) answers.push(false);
  return isExact && !answers.length ? refuse() : answers;
}
/** Of the numbers alone; texts that look like one don't count. */
export function fold(args: Value[], start: number | undefined, join: (a: number, b: number) => number) {
  let result = start;
  each(args, value => {
    if (typeof value === 'number') result = result === undefined ? value : join(result, value);
  });
  return result ?? 0;
}
/** A blank counts as 0 when VLOOKUP has found it, but not when IF has. */
export const hasBlank = (args: Value[]): boolean => args.includes(null);
const isNumber = (value: Scalar) => typeof value === 'number';
const isNoNumber = (value: Scalar) => !isNumber(value);
const isYesOrNo = (value: Scalar) => typeof value === 'boolean';
const sum = (args: Value[]): number => {
  const total = new Total();
  each(args, value => {
    if (typeof value === 'number') total.add(value);
  });
  return total.sum;
};
const countNumbers = (args: Value[]) => count(args, isNumber);

export const average = (args: Value[], { isExact }: Context): Scalar => {
  const found = countNumbers(args);
  return found || !isExact ? sum(args) / found : new CellError('#DIV/0!');
};

function weekday(serial: number, type: number): number {
  const day = modulo(Math.floor(serial) - 1, 7) + 1;
  return type === 2 ? modulo(day - 2, 7) + 1 : type === 3 ? modulo(day - 2, 7) : day;
}
const modulo = (value: number, by: number) => value - by * Math.floor(value / by);
const lengthOf = (given = 1) => Math.max(0, Math.trunc(given) || 0);
const isNegative = (_: string, length = 0) => !(length >= 0);
const place = (index: number): Scalar => (index < 0 ? new CellError('#VALUE!') : index + 1);

const sizeOf = ({ from, to = from }: Reference) => `${Math.abs(to.r - from.r)} ${Math.abs(to.c - from.c)}`;
/** A function of the cells beside those that are as wanted. It reads as many as it looks at, even if fewer are named. */
export const whereAlike = (calculate: (args: Value[], context: Context) => Scalar): Fn => ({
  ...fn(['cells', 'any', 'cells?'], (cells, criterion, from = cells, context) =>
    calculate(valuesWhere(from, [cells, criterion], context), context),
  ),
  readsMore: ([cells, , from]) =>
    cells?.kind === 'ref' && from?.kind === 'ref' && sizeOf(cells) !== sizeOf(from),
});

export const BASICS = {
  AND: many('answers', (args, context) => answersIn(args, context).every(Boolean)),
  OR: many('answers', (args, context) => answersIn(args, context).some(Boolean)),
  NOT: fn(['yes'], item => !item),
  IF: fn(['yes', 'later', 'later?'], (test, yes, no = () => false) => (test ? yes() : no())),
  IFERROR: fn(['any', 'later'], (item, other) => (item instanceof CellError ? other() : item)),

  // A formula's empty text is blank to conditions alone.
  ISBLANK: fn(['any'], (item, { isExact }) => (isExact ? item === null : isBlank(item))),
  ISTEXT: fn(['any'], (item, { isExact }) => typeof item === 'string' && (isExact || item !== ''), isYesOrNo),
  ISNUMBER: fn(['any'], isNumber, isYesOrNo),
  ISERROR: fn(
    ['any'],
    item => item instanceof CellError || (typeof item === 'number' && !Number.isFinite(item)),
  ),
  ISNA: fn(['any'], item => item instanceof CellError && item.text === '#N/A'),
  ISEVEN: fn(['value'], item => Math.trunc(toNumber(item)) % 2 === 0, isNoNumber),
  ISODD: fn(['value'], item => Math.abs(Math.trunc(toNumber(item)) % 2) === 1, isNoNumber),

  ROW: fn(['cells?'], (of, { cell }) => (of?.place ?? cell).r + 1),
  COLUMN: fn(['cells?'], (of, { cell }) => (of?.place ?? cell).c + 1),

  MOD: fn(
    ['number', 'number'],
    (item, by) => (by ? modulo(item, by) : Number.NaN),
    // What little is left of a large number with decimals is what each processor makes of it.
    (item, by) => isNearlyEven(item, by) || (Math.abs(item) > 1e6 && !Number.isInteger(item)),
  ),
  ABS: fn(['number'], Math.abs),
  INT: fn(['number'], Math.floor, isNearWhole),
  ROUND: fn(['number', 'number?'], (item, digits = 0) => rounded(item, Math.trunc(digits))),
  VALUE: fn(['number'], item => item),

  LEN: fn(['text'], item => item.length),
  LEFT: fn(['text', 'number?'], (item, length) => item.slice(0, lengthOf(length)), isNegative),
  RIGHT: fn(
    ['text', 'number?'],
    (item, length) => item.slice(Math.max(0, item.length - lengthOf(length))),
    isNegative,
  ),
  MID: fn(
    ['text', 'number', 'number'],
    (item, from, length) => item.slice(lengthOf(from) - 1).slice(0, lengthOf(length)),
    (_, from, length) => !(from >= 1 && length >= 0),
  ),
  UPPER: fn(['text'], item => item.toUpperCase()),
  LOWER: fn(['text'], item => item.toLowerCase()),
  TRIM: fn(['text'], item => item.replace(/ +/g, ' ').replace(/^ | $/g, '')),
  SEARCH: fn(
    ['text', 'text'],
    (item, inside) => place(inside.toLowerCase().indexOf(item.toLowerCase())),
    item => !item || /[*?~]/.test(item),
  ),
  FIND: fn(
    ['text', 'text'],
    (item, inside) => place(inside.indexOf(item)),
    item => !item,
  ),
  EXACT: fn(['text', 'text'], (item, other) => item === other),

  TODAY: fn([], () => Math.floor(now())),
  NOW: fn([], () => now()),
  WEEKDAY: fn(
    ['day', 'number?'],
    (serial, type = 1) => weekday(serial, type),
    (_, type = 1) => ![1, 2, 3].includes(type),
  ),
  DAY: fn(['day'], serial => dateOf(serial).getUTCDate()),
  MONTH: fn(['day'], serial => dateOf(serial).getUTCMonth() + 1),
  YEAR: fn(['day'], serial => dateOf(serial).getUTCFullYear()),

  SUM: many('numbers', sum),
  AVERAGE: many('numbers', average, hasBlank),
  MIN: many('numbers', args => fold(args, undefined, Math.min), hasBlank),
  MAX: many('numbers', args => fold(args, undefined, Math.max), hasBlank),
  COUNT: many(
    'list',
    countNumbers,
    args => args.some(arg => !(arg instanceof RangeValue)) || count(args, isYesOrNo) > 0,
  ),
  COUNTA: many('list', (args, { isExact }) =>
    count(args, item => (isExact ? item !== null : !isBlank(item))),
  ),
  COUNTBLANK: fn(['cells'], cells => count([cells], isBlank) + cells.countBehind),
  COUNTIF: fn(
    ['cells', 'any'],
    (cells, criterion, context) =>
      context.counts?.of(cells, criterion) ?? countWhere([cells, criterion], context),
  ),
  SUMIF: whereAlike(sum),
};
export const FUNCTIONS: Functions = new Map(Object.entries<Fn>(BASICS));
