import { grown, type Numbers } from '../../../shared/office/grown.ts';
import type { CellRef, CellType, Range } from '../types.ts';
import { type PackedTexts, TextPacker } from './packed-texts.ts';
import { COLS } from './references.ts';

/** The cells of a sheet in a few long lists, about 20 bytes for each cell. `CellTable` reads them. */
export interface CellLists {
  count: number;
  /** Some formulas have no result. */
  isUnsolved: boolean;
  /** Where each row begins; the last one is the end of all. */
  starts: Uint32Array;
  columns: Uint16Array;
  types: Uint8Array;
  styles: Uint16Array;
  /**
   * The number itself, 1 for true, or the index of a text: from −1 downwards those of this sheet. Not a number where a
   * formula has no result yet.
   */
  values: Float64Array;
  /** From 1 on the index of a formula in `texts`; no list when there is none. */
  formulas: Uint32Array | null;
  /** Texts that only this sheet has: written in the cells themselves, results, errors and formulas. */
  texts: PackedTexts;
  /** Cells whose formula others share, by group; the formula stands in `texts`. */
  masters: Map<number, CellRef & { text: number }>;
  /** Areas of array formulas. */
  arrays: Range[];
}

/** `add` takes cells as they stand in the file; `finish` puts them in order. */
export class CellListBuilder implements CellLists {
  count = 0;
  isUnsolved = false;
  starts: Uint32Array = new Uint32Array(1);
  columns: Uint16Array;
  types: Uint8Array;
  styles: Uint16Array;
  values: Float64Array;
  formulas: Uint32Array | null = null;
  readonly texts = new TextPacker();
  readonly masters = new Map<number, CellRef & { text: number }>();
  readonly arrays: Range[] = [];
  private rows: Uint32Array;
  private isOrdered = true;

  /** Room that isn't used costs nothing, while moving the lists takes long: so expect many cells. */
  constructor(expected: number) {
    this.rows = new Uint32Array(expected);
    this.columns = new Uint16Array(expected);
    this.types = new Uint8Array(expected);
    this.styles = new Uint16Array(expected);
    this.values = new Float64Array(expected);
  }

  add(r: number, c: number, type: CellType, value: number, style: number, formula: number) {
    const at = this.count++;
    if (at === this.rows.length) this.change(grown);
    if (at && (r < this.rows[at - 1]! || (r === this.rows[at - 1] && c < this.columns[at - 1]!)))
      this.isOrdered = false;
    this.rows[at] = r;
    this.columns[at] = c;
    this.types[at] = type;
    this.styles[at] = style < 65_536 ? style : 0;
    this.values[at] = value;
    if (formula < 0) return;
    if (Number.isNaN(value)) this.isUnsolved = true;
    this.formulas ??= new Uint32Array(this.rows.length);
    this.formulas[at] = formula + 1;
  }

  private change(changed: <T extends Numbers>(list: T) => T) {
    this.rows = changed(this.rows);
    this.columns = changed(this.columns);
    this.types = changed(this.types);
    this.styles = changed(this.styles);
    this.values = changed(this.values);
    if (this.formulas) this.formulas = changed(this.formulas);
  }

  finish() {
    if (!this.isOrdered) this.sort();
    const last = this.count ? this.rows[this.count - 1]! : -1;
    this.starts = countingStarts(this.rows, this.count, last + 1);
    this.rows = new Uint32Array(0);
  }

  /** Cells in one place keep their order. */
  private sort() {
    const asRead = Uint32Array.from({ length: this.count }, (_, at) => at);
    const last = this.rows.reduce((a, b) => Math.max(a, b), 0);
    const order = sortedBy(this.rows, sortedBy(this.columns, asRead, COLS), last + 1);
    this.change(<T extends Numbers>(list: T): T => {
      const result = list.slice() as T;
      for (let at = 0; at < order.length; at++) result[at] = list[order[at]!]!;
      return result;
    });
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
