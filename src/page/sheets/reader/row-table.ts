import { firstFrom } from '../../../shared/sorted.ts';
import type { RowEntries, RowEntry } from '../types.ts';

/** What rows say about themselves, in ascending order. Some programs say it of each one. */
export interface RowLists {
  rows: Uint32Array;
  /** In points; not a number where the row has none. */
  heights: Float64Array;
  hidden: Uint8Array;
  /** From 1 on the style index; 0 for none. */
  styles: Uint32Array;
}

export function rowListsOf(entries: Map<number, RowEntry>): RowLists {
  const sorted = [...entries].sort(([a], [b]) => a - b);
  return {
    rows: Uint32Array.from(sorted, ([r]) => r),
    heights: Float64Array.from(sorted, ([, { ht }]) => ht ?? Number.NaN),
    hidden: Uint8Array.from(sorted, ([, { hidden }]) => (hidden ? 1 : 0)),
    styles: Uint32Array.from(sorted, ([, { s }]) => (s === undefined ? 0 : s + 1)),
  };
}

export class RowTable implements RowEntries {
  constructor(private readonly lists: RowLists) {}

  get(r: number): RowEntry | undefined {
    const { rows } = this.lists;
    const at = firstFrom(rows, r);
    return rows[at] === r ? this.entry(at) : undefined;
  }
  *[Symbol.iterator](): Generator<[number, RowEntry]> {
    for (let at = 0; at < this.lists.rows.length; at++) yield [this.lists.rows[at]!, this.entry(at)];
  }

  private entry(at: number): RowEntry {
    const { heights, hidden, styles } = this.lists;
    const entry: RowEntry = {};
    if (!Number.isNaN(heights[at])) entry.ht = heights[at]!;
    if (hidden[at]) entry.hidden = true;
    if (styles[at]) entry.s = styles[at]! - 1;
    return entry;
  }
}
