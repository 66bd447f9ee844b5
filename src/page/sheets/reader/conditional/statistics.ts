import type { Range } from '../../types.ts';
import { valueKey } from '../formula/counts.ts';
import type { SheetValues } from '../formula/sheet-values.ts';
import { CellError, isBlank } from '../formula/values.ts';

export interface Statistics {
  /** Ascending. */
  nums: Float64Array;
  min: number;
  max: number;
  avg: number;
  /** The standard deviation of a sample. */
  sd: number;
  counts: Map<string, number>;
}

const MOST_NUMBERS = 2_000_000;

/** Of all that a rule's ranges hold. */
export function statisticsOf(ranges: Range[], sheet: SheetValues): Statistics {
  const { cells } = sheet;
  const nums: number[] = [];
  const counts = new Map<string, number>();
  for (const range of ranges) {
    const last = Math.min(range.r1, sheet.maxR);
    for (let r = range.r0; r <= last && nums.length <= MOST_NUMBERS; r++)
      for (
        let at = cells.from(r, range.c0), end = cells.end(r);
        at < end && cells.column(at) <= range.c1;
        at++
      ) {
        const value = sheet.valueAt(at);
        if (isBlank(value) || value instanceof CellError) continue;
        if (typeof value === 'number') nums.push(value);
        const key = valueKey(value);
        counts.set(key, (counts.get(key) ?? 0) + 1);
      }
  }
  const sorted = Float64Array.from(nums).sort();
  const avg = sorted.length ? sorted.reduce((sum, value) => sum + value, 0) / sorted.length : 0;
  const squares = sorted.reduce((sum, value) => sum + (value - avg) ** 2, 0);
  return {
    nums: sorted,
    min: sorted[0] ?? 0,
    max: sorted.at(-1) ?? 0,
    avg,
    sd: sorted.length > 1 ? Math.sqrt(squares / (sorted.length - 1)) : 0,
    counts,
  };
}

/** The value below which a share of all lies; between two values in proportion. */
export function percentile(sorted: Float64Array, share: number): number {
  if (!sorted.length) return 0;
  const place = (sorted.length - 1) * Math.min(1, Math.max(0, share));
  const below = sorted[Math.floor(place)]!;
  return below + (place - Math.floor(place)) * (sorted[Math.ceil(place)]! - below);
}
