import {
  type BookEnv,
  CELL,
  type CellRef,
  type Cells,
  type CellType,
  type Formula,
  type Range,
} from '../types.ts';
import { CellTexts } from './cell-texts.ts';
import { grown } from './packed-texts.ts';
import { DisjointRanges } from './range-index.ts';
import { COLS } from './references.ts';
import { int, parseTree } from './xml.ts';

type Numbers = Uint8Array | Uint16Array | Uint32Array | Float64Array;

/**
 * The cells of a sheet in a few long lists, about 20 bytes for each. `add` takes them as they stand in the file;
 * `finish` puts them in order.
 */
export class CellTable implements Cells {
  count = 0;
  readonly arrays = new DisjointRanges<Range>();
  /** Texts that only this sheet has: written in the cells themselves, results, errors and formulas. */
  readonly texts: CellTexts;
  /** By group: the cell, and its formula in `texts`. */
  readonly masters = new Map<number, CellRef & { text: number }>();

  private rows: Uint32Array = new Uint32Array(0);
  private columns: Uint16Array = new Uint16Array(0);
  private types: Uint8Array = new Uint8Array(0);
  private styles: Uint16Array = new Uint16Array(0);
  /** The number itself, 1 for true, or the index of a text: from −1 downwards those of this sheet. */
  private values: Float64Array = new Float64Array(0);
  /** From 1 on the index of a formula in `texts`; no list as long as there is none. */
  private formulas: Uint32Array | null = null;
  private isOrdered = true;
  /** Where each row begins; the last one is the end of all. */
  private starts: Uint32Array = new Uint32Array(1);

  constructor(
    env: BookEnv,
    private readonly shared: CellTexts,
  ) {
    this.texts = new CellTexts(env);
  }

  add(r: number, c: number, type: CellType, value: number, style: number, formula: number) {
    const at = this.count++;
    if (at === this.rows.length) this.grow();
    if (at && (r < this.rows[at - 1]! || (r === this.rows[at - 1] && c < this.columns[at - 1]!)))
      this.isOrdered = false;
    this.rows[at] = r;
    this.columns[at] = c;
    this.types[at] = type;
    this.styles[at] = style < 65_536 ? style : 0;
    this.values[at] = value;
    if (formula < 0) return;
    this.formulas ??= new Uint32Array(this.rows.length);
    this.formulas[at] = formula + 1;
  }

  private grow() {
    this.rows = grown(this.rows);
    this.columns = grown(this.columns);
    this.types = grown(this.types);
    this.styles = grown(this.styles);
    this.values = grown(this.values);
    if (this.formulas) this.formulas = grown(this.formulas);
  }

  finish() {
    if (!this.isOrdered) this.sort();
    const last = this.count ? this.rows[this.count - 1]! : -1;
    this.starts = countingStarts(this.rows, this.count, last + 1);
    this.rows = new Uint32Array(0);
  }

  /** Cells in one place keep their order. */
  private sort() {
    const byColumn = sortedBy(
      this.columns,
      Uint32Array.from({ length: this.count }, (_, at) => at),
      COLS,
    );
    const order = sortedBy(this.rows, byColumn, this.rows.reduce((a, b) => Math.max(a, b), 0) + 1);
    const sorted = <T extends Numbers>(list: T): T => {
      const result = list.slice() as T;
      for (let at = 0; at < order.length; at++) result[at] = list[order[at]!]!;
      return result;
    };
    this.rows = sorted(this.rows);
    this.columns = sorted(this.columns);
    this.types = sorted(this.types);
    this.styles = sorted(this.styles);
    this.values = sorted(this.values);
    if (this.formulas) this.formulas = sorted(this.formulas);
  }

  hasShared(index: number): boolean {
    return index >= 0 && index < this.shared.length;
  }

  find(r: number, c: number): number {
    // Of several cells in one place the last one counts.
    const at = this.from(r, c + 1) - 1;
    return at >= (this.starts[r] ?? this.count) && this.columns[at] === c ? at : -1;
  }
  from(r: number, c: number): number {
    let low = this.starts[r] ?? this.count;
    let high = this.end(r);
    while (low < high) {
      const middle = (low + high) >> 1;
      if (this.columns[middle]! < c) low = middle + 1;
      else high = middle;
    }
    return low;
  }
  end(r: number): number {
    return this.starts[r + 1] ?? this.count;
  }

  column(at: number): number {
    return this.columns[at]!;
  }
  type(at: number): CellType {
    return this.types[at] as CellType;
  }
  style(at: number): number {
    return this.styles[at]!;
  }
  value(at: number): number | string | boolean | null {
    const type = this.types[at];
    if (type === CELL.number) return this.values[at]!;
    if (type === CELL.boolean) return this.values[at] === 1;
    return type === CELL.empty ? null : this.text(at).text;
  }
  runs(at: number) {
    return this.types[at] === CELL.text ? this.text(at).runs : null;
  }
  private text(at: number) {
    const index = this.values[at]!;
    return (index < 0 ? this.texts.read(-1 - index) : this.shared.read(index))!;
  }

  formula(at: number): Formula | null {
    const index = this.formulas?.[at];
    return index ? this.readFormula(index - 1) : null;
  }
  sharedMaster(group: number) {
    const master = this.masters.get(group);
    return master && { r: master.r, c: master.c, f: this.readFormula(master.text).f };
  }
  private readFormula(index: number): Formula {
    const { a, t } = parseTree(this.texts.at(index)).k[0]!;
    return { f: t, type: a.get('t') ?? '', ref: a.get('ref') ?? '', si: int(a.get('si'), -1) };
  }
}

/** Where each value's places begin, once all are in order. */
function countingStarts(values: Numbers, count: number, range: number): Uint32Array {
  const starts = new Uint32Array(range + 1);
  for (let at = 0; at < count; at++) starts[values[at]! + 1]!++;
  for (let value = 1; value <= range; value++) starts[value]! += starts[value - 1]!;
  return starts;
}

function sortedBy(values: Numbers, order: Uint32Array, range: number): Uint32Array {
  const next = countingStarts(values, order.length, range);
  const sorted = new Uint32Array(order.length);
  for (const at of order) sorted[next[values[at]!]!++] = at;
  return sorted;
}
