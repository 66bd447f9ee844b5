/** Functions that find values in tables. */
import { fn } from './arguments.ts';
import { isNumeric, refuse } from './exact.ts';
import type { RangeValue } from './sheet-values.ts';
import { CellError, type Scalar } from './values.ts';

/** A row or a column of a range. */
interface Line {
  length: number;
  at(index: number): Scalar;
}
const columnOf = (range: RangeValue, column = 0): Line => ({
  length: range.rows,
  at: row => range.cell(row, column),
});
const rowOf = (range: RangeValue, row = 0): Line => ({
  length: range.width,
  at: column => range.cell(row, column),
});
function lineOf(range: RangeValue): Line {
  if (range.width === 1) return columnOf(range);
  return range.rows === 1 && !range.countBehind ? rowOf(range) : refuse();
}

/** Where a line holds a value; −1 when it doesn't. */
function placeOf(wanted: Scalar, line: Line): number {
  const isText = typeof wanted === 'string';
  const text = String(wanted ?? '').toLowerCase();
  if (typeof wanted === 'boolean' || /[*?~]/.test(text)) return refuse();
  const number = isText ? (isNumeric(text) ? Number(text) : Number.NaN) : Number(wanted);
  for (let i = 0; i < line.length; i++) {
    const value = line.at(i);
    if (typeof value === 'number') {
      if (value === wanted) return i;
      // To some programs a blank cell means 0, the text 111 also the number, and nearly the same number is the same.
      if (Math.abs(value - number) <= Math.abs(number) * 1e-14) return refuse();
    } else if (typeof value === 'string') {
      if (!text && !value) return refuse();
      if (isText && value.length === text.length && value.toLowerCase() === text) return i;
    }
  }
  return -1;
}

/** The last number that isn't more than what is wanted, where all of them ascend. A heading may stand before them. */
function placeUpTo(wanted: Scalar, line: Line): number {
  if (typeof wanted !== 'number') return refuse();
  let [place, last, isOver] = [-1, -Infinity, false];
  for (let i = 0; i < line.length; i++) {
    const value = line.at(i);
    if (typeof value !== 'number') {
      isOver = last > -Infinity;
      if (isOver && value !== null) return refuse();
    } else if (isOver || value < last) return refuse();
    else {
      last = value;
      if (value <= wanted) place = i;
    }
  }
  return place;
}

const find = (wanted: Scalar, line: Line, isSorted: boolean) =>
  (isSorted ? placeUpTo : placeOf)(wanted, line);
const notFound = () => new CellError('#N/A');
/** Programs have several errors for a place outside of a range. */
const inside = (line: Line, index: number): Scalar =>
  index >= 0 && index < line.length ? line.at(Math.trunc(index)) : refuse();

type LineOf = typeof columnOf;
/** Finds a value in the first line of a table, and answers what stands beside it in another one. */
const lookup = (first: LineOf, beside: LineOf) =>
  fn(['value', 'cells', 'number', 'yes?'], (wanted, table, number, isSorted = true) => {
    const place = find(wanted, first(table), isSorted);
    const found = inside(beside(table, Math.max(0, place)), number - 1);
    return place < 0 ? notFound() : found;
  });

export const LOOKUPS = {
  VLOOKUP: lookup(columnOf, rowOf),
  HLOOKUP: lookup(rowOf, columnOf),
  LOOKUP: fn(['value', 'cells', 'cells?'], (wanted, range, results = range) => {
    const place = placeUpTo(wanted, lineOf(range));
    return place < 0 ? notFound() : inside(lineOf(results), place);
  }),
  XLOOKUP: fn(['value', 'cells', 'cells', 'later?'], (wanted, range, results, other = notFound) => {
    const place = placeOf(wanted, lineOf(range));
    return place < 0 ? other() : inside(lineOf(results), place);
  }),
  MATCH: fn(['value', 'cells', 'number?'], (wanted, range, order = 1) => {
    if (order !== 0 && order !== 1) return refuse();
    const place = find(wanted, lineOf(range), order === 1);
    return place < 0 ? notFound() : place + 1;
  }),
  INDEX: fn(['cells', 'number', 'number?'], (range, row, column) => {
    if (column === undefined) return inside(lineOf(range), row - 1);
    return row >= 1 && row < range.rows + 1
      ? inside(rowOf(range, Math.trunc(row) - 1), column - 1)
      : refuse();
  }),
};
