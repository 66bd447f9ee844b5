import type { CellRef, CellSource } from '../types.ts';
import type { CellEdit } from './typed.ts';

/** The numbers of accounts and phones are texts, but cut off they would look like others. */
const DIGITS = /^\+?\d[\d .-]*$/;

/** A number is seen as a whole: its column grows with it, as long as nobody has chosen the width. */
export function withWidth(edit: CellEdit, { r, c }: CellRef, source: CellSource, style: number): CellEdit {
  const isNumber = edit.t === 'n' || (edit.t === 's' && DIGITS.test(edit.v));
  const width = isNumber && source.widthFor?.(r, c, edit.v, style);
  return width ? { ...edit, width } : edit;
}

/** The widest of a column's cells decides. */
export function grow(widths: Map<number, number>, c: number, width = 0) {
  if (width > (widths.get(c) ?? 0)) widths.set(c, width);
}
