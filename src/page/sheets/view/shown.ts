import type { SheetEdits } from '../edits/sheet-edits.ts';
import type { Changed } from '../formula/sheet-values.ts';
import { CellError, isBlank, isUnknown, type Scalar } from '../formula/values.ts';
import { cellKey, inRange } from '../reader/references.ts';
import {
  type Book,
  CELL,
  type CellRef,
  NO_RESULT_YET,
  type Range,
  type Sheet,
  type Validation,
} from '../types.ts';
import type { ChartValues } from './chart-values.ts';
import type { Looks } from './looks.ts';
import type { Plan } from './plan.ts';

/** A worksheet as it's shown now. */
export interface Shown {
  book: Book;
  sheet: Sheet;
  looks: Looks;
  plan: Plan;
  /** The text that was typed into a cell, until it's read again. */
  typed(r: number, c: number): string | undefined;
  /** What cells hold in place of what was read, by `cellKey`. */
  changed(): Changed;
  /** The last row and column that hold anything, read or typed. */
  last(): CellRef;
  charts: ChartValues;
  edits: SheetEdits;
}

export function isEmpty({ sheet: { cells }, changed }: Shown, r: number, c: number, at = cells.find(r, c)) {
  const now = changed().get(cellKey(r, c));
  return now === undefined ? at < 0 || cells.type(at) === CELL.empty : isBlank(now);
}

/** What is seen in place of what was read. A faulty formula is as it was typed, though others count it as an error. */
export function seenAt({ changed, edits }: Shown, r: number, c: number): Scalar | undefined {
  const now = changed().get(cellKey(r, c));
  const edit = now instanceof CellError ? edits.at(r, c) : undefined;
  return edit?.t === 's' ? edit.v : now;
}

/** Whether the cell's formula is left to other programs. */
export function hasNoResult({ sheet: { cells }, changed }: Shown, r: number, c: number): boolean {
  const now = changed().get(cellKey(r, c));
  const at = now === undefined ? cells.find(r, c) : -1;
  return at < 0 ? isUnknown(now) : cells.value(at) === NO_RESULT_YET;
}

export const oneCell = ({ r, c }: CellRef): Range => ({ r0: r, c0: c, r1: r, c1: c });

/** The cells that are one with this cell, itself included. */
export const wholeCell = ({ sheet }: Pick<Shown, 'sheet'>, cell: CellRef): Range =>
  sheet.merges.at(cell.r, cell.c) ?? oneCell(cell);

/** Whether the cell has a value of its own: of those that are merged, only the first one does. */
export function isFirst(shown: Pick<Shown, 'sheet'>, { r, c }: CellRef): boolean {
  const { r0, c0 } = wholeCell(shown, { r, c });
  return r === r0 && c === c0;
}

/** Whether neither a filter nor anything else hides the cell. Merged ones are seen as long as any of them is. */
export function isSeen(shown: Shown, cell: CellRef): boolean {
  const { plan } = shown;
  if (plan.height(cell.r) && plan.width(cell.c)) return true;
  const { width, height } = plan.box(wholeCell(shown, cell));
  return width > 0 && height > 0;
}

/** The cell itself, or the next one that is seen. */
export function seenFrom(shown: Shown, cell: CellRef): CellRef {
  const { plan } = shown;
  if (isSeen(shown, cell)) return cell;
  return {
    r: Math.max(0, Math.min(plan.rowBelow(cell.r - 1), plan.rowAbove(plan.R))),
    c: Math.max(0, Math.min(plan.columnBehind(cell.c - 1), plan.columnBefore(plan.C))),
  };
}

export const validationAt = ({ sheet }: Shown, { r, c }: CellRef): Validation | undefined =>
  sheet.dv.find(({ ranges }) => ranges.some(range => inRange(range, r, c)));
