import type { Changed } from '../formula/sheet-values.ts';
import { cellAt } from '../reader/references.ts';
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

/**
 * Of each column only the largest result of each style is measured, since 1.00 needs more room than 10, and whole ones apart, which never
 * get cents. The decimals of plain ones give way where there is no room.
 */
export function widthsOf(
  results: Changed,
  styleOf: (cell: CellRef) => number,
  widthFor: (cell: CellRef, v: number) => number | undefined,
) {
  const largest = new Map<string, CellRef & { v: number }>();
  for (const [key, v] of results) {
    if (typeof v !== 'number') continue;
    const cell = cellAt(key);
    const look = `${cell.c} ${styleOf(cell)} ${Number.isInteger(v)}`;
    if (Math.abs(v) > Math.abs(largest.get(look)?.v ?? 0)) largest.set(look, { ...cell, v });
  }
  const widths = new Map<number, number>();
  for (const { v, ...cell } of largest.values()) grow(widths, cell.c, widthFor(cell, Math.trunc(v)));
  return widths;
}

/** The widest of a column's cells decides. */
export function grow(widths: Map<number, number>, c: number, width = 0) {
  if (width > (widths.get(c) ?? 0)) widths.set(c, width);
}
