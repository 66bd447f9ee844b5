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
