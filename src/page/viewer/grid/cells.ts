/** Places in a table. Rows and columns count from 0. */

export interface CellRef {
  r: number;
  c: number;
}
/** Both ends belong to it. */
export interface Range {
  r0: number;
  c0: number;
  r1: number;
  c1: number;
}

export const spanned = (a: CellRef, b: CellRef): Range => ({
  r0: Math.min(a.r, b.r),
  c0: Math.min(a.c, b.c),
  r1: Math.max(a.r, b.r),
  c1: Math.max(a.c, b.c),
});
export const inRange = (g: Range, r: number, c: number): boolean =>
  r >= g.r0 && r <= g.r1 && c >= g.c0 && c <= g.c1;
