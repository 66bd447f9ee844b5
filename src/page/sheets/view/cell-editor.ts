import type { EditableCells } from '../../viewer/grid/changes.ts';
import type { CopiedCell } from '../../viewer/grid/copied-cells.ts';
import type { CellEdit } from '../edits/typed.ts';
import type { Changed } from '../formula/sheet-values.ts';
import type { CellRef } from '../types.ts';

export interface SheetCells extends EditableCells<CellEdit> {
  /** Takes over a cell that was copied elsewhere. */
  paste(r: number, c: number, cell: CopiedCell): void;
}

/** Where the grid's edits go. */
export interface CellEditor {
  cellsOf(sheet: number): SheetCells;
  /** The text that was typed into a cell, until it's read again. */
  typed(sheet: number, r: number, c: number): string | undefined;
  /** What cells hold instead of what was read, by `cellKey`: values that were typed, and what formulas make of them. */
  changed(sheet: number): Changed;
  /** The last row and column of a sheet that were edited. */
  reach(sheet: number): CellRef;
}
