import { cellAt, cellKey, inRange } from '../reader/references.ts';
import { CELL, type CellRef, type Cells, type Range, type Sheet } from '../types.ts';
import { NOT_YET } from './long-work.ts';
import { CellError, type Scalar } from './values.ts';

/** Far more than the ranges of any real rule hold. */
const MOST_KEPT = 5_000_000;
const PORTION = 20_000;

/** What cells hold in place of what was read, by `cellKey`. */
export interface Changed extends Iterable<[key: number, value: Scalar]> {
  readonly size: number;
  get(key: number): Scalar | undefined;
}

/** What formulas read of a sheet. Columns that whole ranges cover are kept, since the next cell asks for them again. */
export class SheetValues {
  readonly maxR: number;
  readonly maxC: number;
  private readonly columns = new Map<number, Scalar[]>();
  private kept = 0;
  readonly cells: Cells;
  constructor(
    readonly sheet: Sheet,
    private readonly changed: Changed = new Map(),
  ) {
    this.cells = sheet.cells;
    let [maxR, maxC] = [Math.max(0, sheet.maxR), Math.max(0, sheet.maxC)];
    for (const [key] of changed) {
      const { r, c } = cellAt(key);
      maxR = Math.max(maxR, r);
      maxC = Math.max(maxC, c);
    }
    this.maxR = maxR;
    this.maxC = maxC;
  }

  getV(r: number, c: number): Scalar {
    const changed = this.changed.size ? this.changed.get(cellKey(r, c)) : undefined;
    if (changed !== undefined) return changed;
    const at = this.cells.find(r, c);
    return at < 0 ? null : this.valueAt(at);
  }
  valueAt(at: number): Scalar {
    const value = this.cells.value(at);
    if (value === null && this.cells.hasFormula(at)) return ''; // its result is an empty text
    return this.cells.type(at) === CELL.error ? new CellError(String(value)) : value;
  }
  /** The places of an area's cells that hold what was read. */
  *unchangedIn({ r0, c0, r1, c1 }: Range): Generator<number> {
    const { cells, changed, maxR } = this;
    for (let r = r0; r <= Math.min(r1, maxR); r++) {
      const end = cells.end(r);
      for (let at = cells.from(r, c0); at < end && cells.column(at) <= c1; at++)
        if (!changed.size || changed.get(cellKey(r, cells.column(at))) === undefined) yield at;
    }
  }
  /** What the others hold. */
  changedIn(area: Range): Scalar[] {
    return [...this.changed].flatMap(([key, value]) => {
      const { r, c } = cellAt(key);
      return inRange(area, r, c) ? [value] : [];
    });
  }

  /** To be called when `changed` says something new about a cell. */
  renew({ r, c }: CellRef) {
    const column = this.columns.get(c);
    if (column && r < column.length) column[r] = this.getV(r, c);
  }

  area(r: number, c: number, rows: number, width: number, countBehind: number): RangeValue {
    const columns = Array.from({ length: rows && width }, (_, i) => this.column(c + i, r + rows));
    return new RangeValue(columns, rows, { sheet: this, r, c }, countBehind);
  }
  /** From the first row on, at least so many. A long one isn't read in one go: it throws `NOT_YET` meanwhile. */
  column(c: number, rows: number): readonly Scalar[] {
    const column = this.columns.get(c) ?? [];
    this.columns.set(c, column);
    for (let left = PORTION; column.length < rows; left--) {
      if (!left) throw NOT_YET;
      column.push(this.getV(column.length, c));
      if (++this.kept <= MOST_KEPT) continue;
      this.columns.clear();
      this.columns.set(c, column);
      this.kept = column.length;
    }
    return column;
  }
}

/** The values of an area, row by row. */
export class RangeValue {
  readonly width: number;
  readonly length: number;
  constructor(
    /** They may begin above the area. */
    private readonly columns: readonly (readonly Scalar[])[],
    readonly rows: number,
    /** Where it lies; what was calculated of other areas lies nowhere. */
    readonly place: { sheet?: SheetValues; r: number; c: number } = { r: 0, c: 0 },
    /** How many more cells belong to it, behind all that the sheet holds, and what each of them gives. */
    readonly countBehind = 0,
    readonly behind: Scalar = null,
  ) {
    this.width = columns.length;
    this.length = rows * this.width;
  }
  isAlike({ rows, width, countBehind }: RangeValue): boolean {
    return rows === this.rows && width === this.width && countBehind === this.countBehind;
  }
  at(index: number): Scalar {
    const row = Math.floor(index / this.width);
    return this.cell(row, index - row * this.width);
  }
  /** Counted from its own beginning. */
  cell(row: number, column: number): Scalar {
    const value = this.columns[column]?.[this.place.r + row];
    return value === undefined ? this.behind : value;
  }
  *[Symbol.iterator](): Iterator<Scalar> {
    for (let index = 0; index < this.length; index++) yield this.at(index);
  }
  each(visit: (value: Scalar, index: number) => void) {
    for (let index = 0, row = this.place.r; index < this.length; row++)
      for (const column of this.columns) visit(column[row]!, index++);
  }
}
