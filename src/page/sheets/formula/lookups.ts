/** Functions that find values in tables. */
import { fn } from './arguments.ts';
import { equalText } from './criteria.ts';
import { isNumeric, refuse } from './exact.ts';
import type { RangeValue } from './sheet-values.ts';
import { CellError, isUnknown, type Scalar } from './values.ts';

/** A row or a column of a range. */
interface Line {
  length: number;
  isAcross?: boolean;
  at(index: number): Scalar;
}
const columnOf = (range: RangeValue, column = 0): Line => ({
  length: range.rows,
  at: row => range.cell(row, column),
});
const rowOf = (range: RangeValue, row = 0): Line => ({
  length: range.width,
  isAcross: true,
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
  const digits = text.replace(',', '.'); // in whatever language
  const number = isText ? (isNumeric(digits) ? Number(digits) : Number.NaN) : Number(wanted);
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

/**
 * The last number that isn't more than what is wanted, where all of them ascend. A heading may stand before them. Whoever
 * asks for more than there is means the last one, in whatever order they are.
 */
function placeUpTo(wanted: Scalar, line: Line): number {
  if (typeof wanted !== 'number') return refuse();
  let [place, last, most, isSorted] = [-1, -Infinity, -Infinity, true];
  // Behind the first number.
  let [hasGap, hasText] = [false, false];
  for (let i = 0; i < line.length; i++) {
    const value = line.at(i);
    if (value instanceof CellError) return refuse();
    if (typeof value === 'number') {
      if (hasText || (hasGap && line.isAcross)) return refuse(); // not all programs pass them over
      isSorted &&= value >= last && !hasGap;
      last = value;
      most = Math.max(most, value);
      if (value <= wanted) place = i;
    } else if (last > -Infinity) {
      hasGap ||= value === null;
      hasText ||= value !== null;
    }
  }
  return (isSorted && !hasText) || most < wanted ? place : refuse();
}

/** Where a line holds a text that is like "*Bích". */
function placeLike(wanted: string, line: Line): number {
  const isLike = equalText(wanted.toLowerCase());
  for (let i = 0; i < line.length; i++) if (isLike(line.at(i))) return i;
  return -1;
}

function find(wanted: Scalar, line: Line, isSorted: boolean): number {
  if (isSorted) return placeUpTo(wanted, line);
  return typeof wanted === 'string' && /[*?]/.test(wanted) ? placeLike(wanted, line) : placeOf(wanted, line);
}
const notFound = () => new CellError('#N/A');
/** Programs have several errors for a place outside of a range. */
const inside = (line: Line, index: number): Scalar =>
  index >= 0 && index < line.length ? line.at(Math.trunc(index)) : refuse();

/** Where it was calculated for each place whether something holds, as 1/(…), errors stand for those where it doesn't. */
function withoutErrors(range: RangeValue): Line {
  const line = lineOf(range);
  if (range.place.sheet) return line;
  if (typeof range.behind === 'number') return refuse();
  const known = (value: Scalar) => (value instanceof CellError && !isUnknown(value) ? null : value);
  return { ...line, at: index => known(line.at(index)) };
}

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
  LOOKUP: fn(['value', 'values', 'cells?'], (wanted, range, results = range) => {
    const place = placeUpTo(wanted, withoutErrors(range));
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
