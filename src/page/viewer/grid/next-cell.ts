import type { CellRef, Range } from './cells.ts';

/** One row or column on, or back. */
export interface Step {
  dr: number;
  dc: number;
}

/**
 * Who has marked the cells to be filled stays in them: Tab leads along their rows, Enter down their columns, and from the last
 * one to the first.
 */
export function nextInBlock(
  { r0, c0, r1, c1 }: Range,
  from: CellRef,
  { dr, dc }: Step,
  isThere: (cell: CellRef) => boolean = () => true,
): CellRef {
  const [rows, columns] = [r1 - r0 + 1, c1 - c0 + 1];
  const first = dc ? (from.r - r0) * columns + from.c - c0 : (from.c - c0) * rows + from.r - r0;
  let [at, cell] = [first, from];
  do {
    at = (at + dr + dc + rows * columns) % (rows * columns);
    cell = dc
      ? { r: r0 + Math.floor(at / columns), c: c0 + (at % columns) }
      : { r: r0 + (at % rows), c: c0 + Math.floor(at / rows) };
  } while (at !== first && !isThere(cell));
  return cell;
}

/** Who fills a row with the Tab key goes on with the Enter key below its first cell, as in spreadsheet programs. */
export class FilledRow {
  private first = 0;
  private last: CellRef | null = null;

  /** The cell after one of these keys, which would lead from one cell to another. */
  next(key: string, from: CellRef, to: CellRef): CellRef {
    const goesOn = this.last?.r === from.r && this.last.c === from.c;
    if (key === 'Tab') {
      if (!goesOn) this.first = from.c;
      this.last = to;
      return to;
    }
    this.last = null;
    return key === 'Enter' && goesOn && to.r > from.r ? { r: to.r, c: this.first } : to;
  }
}
