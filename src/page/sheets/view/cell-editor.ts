import type { Cut } from '../edits/cut.ts';
import type { SheetEdits } from '../edits/sheet-edits.ts';
import type { Place } from '../formula/moved.ts';
import type { Changed } from '../formula/sheet-values.ts';

/** Where the grid's edits go. */
export interface CellEditor {
  cellsOf(sheet: number): SheetEdits;
  /** The text that was typed into a cell, until it's read again. */
  typed(sheet: number, r: number, c: number): string | undefined;
  /** What cells hold instead of what was read, by `cellKey`: values that were typed, and what formulas make of them. */
  changed(sheet: number): Changed;
  /** What was cut, until it's pasted or something else changes. */
  readonly cut: Cut | undefined;
  beginCut(place: Place | undefined): void;
}
