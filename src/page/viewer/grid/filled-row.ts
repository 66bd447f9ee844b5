import type { CellRef } from './cells.ts';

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
