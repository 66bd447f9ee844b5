import type { CopiedCell } from '../../viewer/grid/copied-cells.ts';
import type { Changed } from '../formula/sheet-values.ts';
import type { CellRef } from '../types.ts';

/** Where the grid's edits go; rows and columns are those of the sheet that it shows. */
export interface CellEditor {
  canEdit(r: number, c: number): boolean;
  /** The text that an edit begins with. */
  editValue(r: number, c: number): string;
  commit(r: number, c: number, text: string): void;
  /** Takes over a cell that was copied elsewhere. */
  paste(r: number, c: number, cell: CopiedCell): void;
  /** The text that was typed into a cell, until it's read again. */
  typed(r: number, c: number): string | undefined;
  /**
   * What cells hold instead of what was read, by `cellKey`: values that were typed, and what formulas make of them. Of
   * the sheet in view, or of another one.
   */
  changed(sheet?: number): Changed;
  /** The last row and column of a sheet that were edited. */
  reach(sheet: number): CellRef;
  /** Says why a text can't stay as it is in a cell. */
  faultOf(r: number, c: number, text: string): string | null;
}
