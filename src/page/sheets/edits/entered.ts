/**
 * What a text becomes that is typed or pasted into a cell, and how it looks there:
 *
 * 1. A text may say what it is: 8% is a share, $5 money, 2/1 a day, 8:30 a time, and 1.300.000 has groups. It brings the format for
 *    that into a cell that has none, or one for amounts; a sign comes along in any case (`text-format.ts`).
 * 2. A formula brings the format of the cells that it counts with into a cell that has none (`formula-format.ts`).
 * 3. All else is read, and shown, as the cell's own format says. A cell without a style has that of the list above it: below 8% and
 *    10%, 12 is a share, too.
 * 4. No format that was brought shows another number than the cell holds: it gets decimals, or goes again.
 * 5. 12,500 may have groups or decimals. The signs of what was typed above decide; where they don't tell, the user hears how it was read.
 */
import { withFormat } from '../reader/styles.ts';
import type { CellRef } from '../types.ts';
import type { SheetEdits } from './cell-edits.ts';
import { styleOfFormula } from './formula-format.ts';
import { AMOUNT, isLegible, type Read, readInto, SHARE, type StyledCell, shownSign } from './text-format.ts';
import type { CellEdit } from './typed.ts';

export function entered(cells: SheetEdits, { r, c }: CellRef, text: string, read: Read): CellEdit {
  const cell = cells.styled(r, c);
  const edit = read(cells.format(r, c));
  if (!cell || edit.t === 'clear') return edit;
  const list = cell.style ? undefined : listAbove(cells, cell);
  if (edit.t === 'f') return { ...edit, style: styleOfFormula(edit.v, cells, cell, list) };
  if (list) {
    const { style } = list;
    const inList = { style, ...readInto(read, text, { ...cell, style }) };
    const plain = /^[-+(\d.,)]+$/.test(text.trim()) ? edit : undefined;
    if (goesOn(list, inList, plain, cell)) return inList;
  }
  return { style: cells.newStyle(r, c), ...readInto(read, text, cell) };
}

/** A row of a list has something in one of these columns, counted from any of its own. */
const NEAR = [-1, 1, -2, 2, -3, 3];
/** So many rows of a list may leave a column blank, and it still goes on. */
const MOST_BLANK = 100;

/** The list above a cell: several rows that look alike, or one with a number format. */
function listAbove(cells: SheetEdits, { r, c, source }: StyledCell) {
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
  return { r: up, last: cells.held(up, c), style, format, isLong };
}
export type List = NonNullable<ReturnType<typeof listAbove>>;

/** Whether a list goes on with an edit. `plain` is what a number without any sign would be elsewhere. */
function goesOn(
  { last, format, isLong }: List,
  edit: CellEdit,
  plain: CellEdit | undefined,
  cell: StyledCell,
) {
  if (last.t !== 'clear' && (last.t === 's') !== (edit.t === 's')) return false;
  if (edit.t !== 'n') return isLong;
  if (cell.source.fits && !isLegible(edit.v, { ...cell, style: edit.style! })) return false;
  const sign = shownSign(format, cell.env);
  // Below days, 31-12-26 is one.
  if (sign === AMOUNT || !plain || (!sign && plain.t === 's')) return true;
  // A number is none. Below a single share mostly stands its amount, and below $1,300 the rate.
  return isLong && !!sign && !(sign === SHARE && plain.t === 'n' && Math.abs(plain.v) >= 1000);
}
