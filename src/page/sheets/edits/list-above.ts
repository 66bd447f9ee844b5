/** The list that a cell without a look of its own goes on with. */
import { isDateFmt, isTimeFmt } from '../numbers/codes.ts';
import { formatNumber } from '../numbers/format.ts';
import { AMOUNT, builtinFmt, DAY, DAY_TIME, SHARE } from '../numbers/format-ids.ts';
import { readTyped } from '../numbers/typed.ts';
import { withFormat } from '../reader/styles.ts';
import type { CellRef } from '../types.ts';
import type { SheetEdits } from './sheet-edits.ts';
import {
  hasClock,
  isLarge,
  isPlainNumber,
  type Read,
  readInto,
  type StyledCell,
  shownFmt,
} from './text-format.ts';
import { type CellEdit, holdsSame } from './typed.ts';

/** A row of a list has something in one of these columns, counted from any of its own. */
const NEAR = [-1, 1, -2, 2, -3, 3];
/** So many rows of a list may leave a column blank, and it still goes on. */
const MOST_BLANK = 100;

/** The list above a cell that has no style: several rows that look alike, or one with a number format. */
export function listAbove(cells: SheetEdits, cell: StyledCell) {
  const { r, c, source } = cell;
  if (cell.style) return;
  const isBlank = (r: number, c: number) => c < 0 || cells.held(r, c).t === 'clear';
  const isRow = (r: number) => NEAR.some(step => !isBlank(r, c + step));
  let up = r - 1;
  while (up >= Math.max(0, r - MOST_BLANK) && !cells.styleAt(up, c) && isBlank(up, c) && isRow(up)) up--;
  const own = up < 0 ? 0 : cells.styleAt(up, c);
  const format = source.format(r, c, own);
  const isLong = up > 0 && cells.styleAt(up - 1, c) === own;
  const isHead = source.isHead?.(own);
  if (!own || (format === 'General' && (isHead || !isLong))) return;
  // What stands below a total isn't in bold.
  const style = isHead && !isLong ? withFormat(0, source.formatId!(up, c, own)) : own;
  const isShares = () => isBelowHead(cells, { r: up, c }, cell);
  return { r: up, last: cells.held(up, c), style, format, isLong, isShares };
}
export type List = NonNullable<ReturnType<typeof listAbove>>;

/**
 * Whether a column has only shares below its head, or very many. In a payroll, others stand above them, and the days of work below. The
 * rows that name the parts of an offer have none.
 */
function isBelowHead(cells: SheetEdits, { r, c }: CellRef, cell: StyledCell): boolean {
  const isShare = (up: number) => shownFmt(cell.source.format(up, c, cells.styleAt(up, c)), cell) === SHARE;
  let up = r;
  while (up > 0 && r - up < MOST_BLANK && (isShare(up) || cells.held(up, c).t === 'clear')) up--;
  return r - up === MOST_BLANK || cells.held(up, c).t === 's';
}

/** What a text becomes in a list; undefined where that doesn't go on with it. `alone` is what it would be elsewhere. */
export function asNextOf(
  list: List,
  text: string,
  read: Read,
  alone: CellEdit,
  cell: StyledCell,
): CellEdit | undefined {
  const { style, format } = list;
  const edit = { style, ...readInto(read, text, { ...cell, style }) };
  const isDay = edit.t === 'n' && Number.isInteger(edit.v) && !hasClock(text.trim());
  if (isDay && format === builtinFmt(DAY_TIME)) edit.style = withFormat(style, DAY); // else it would be at midnight
  const plain = isPlainNumber(text.trim()) ? alone : undefined;
  return goesOn(list, edit, plain, cell) ? edit : undefined;
}
/** Whether a list goes on with an edit. `plain` is what a number without any sign would be elsewhere. */
function goesOn(
  { last, format, isLong, isShares }: List,
  edit: CellEdit,
  plain: CellEdit | undefined,
  cell: StyledCell,
) {
  if (last.t !== 'clear' && (last.t === 's') !== (edit.t === 's')) return false;
  if (edit.t !== 'n') return isLong;
  if (cell.source.fits && !isLegible(edit.v, { ...cell, style: edit.style! })) return false;
  const kind = shownFmt(format, cell);
  if (kind === AMOUNT || !plain) return true;
  // Below days, 31-12-26 is one. A number is none, but below hours, 13.30 is half past one.
  if (!kind) return plain.t === 's' || (isLong && !holdsSame(plain, edit));
  // Below $1,300 may stand the rate.
  return isLong && (kind !== SHARE || (isShares() && !isLarge(plain)));
}

/** Hours that somebody enters end long before; the days of our time begin behind it. */
const MOST_DAYS = 10_000;

/** Whether a format shows a number as about the same: 7,5% isn't 8%, as a day, 8:30 is none, and no day is a million hours. */
function isLegible(v: number, { source, r, c, style, env }: StyledCell): boolean {
  const format = source.format(r, c, style);
  if (isTimeFmt(format) && v > MOST_DAYS) return false;
  const shown = readTyped(formatNumber(v, format, env).trim(), format, env);
  if (shown === null) return !isDateFmt(format) || v >= 1; // a dash, or the name of a day
  if (isDateFmt(format) && Number.isInteger(shown) && !Number.isInteger(v)) return false; // it would hide the time
  return Math.abs(shown - v) <= Math.abs(v) / 1000;
}
