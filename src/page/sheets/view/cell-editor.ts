import type { CellEdit } from '../edits/typed.ts';

/** Where the grid's edits go; rows and columns are those of the sheet that it shows. */
export interface CellEditor {
  canEdit(r: number, c: number): boolean;
  /** The text that an edit begins with. */
  editValue(r: number, c: number): string;
  commit(r: number, c: number, text: string): void;
  /** The text to show in place of the stored value. */
  override(r: number, c: number): string | undefined;
  /** What cells hold instead of what was read, by `cellKey`. */
  edits(): ReadonlyMap<number, CellEdit>;
  /** Says why a text can't stay as it is. */
  faultOf(text: string): string | null;
}
