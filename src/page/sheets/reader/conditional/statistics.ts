import type { Range } from '../../types.ts';
import { valueKey } from '../formula/counts.ts';
import type { SheetValues } from '../formula/sheet-values.ts';
import { CellError, isBlank, type Scalar } from '../formula/values.ts';

const MOST_NUMBERS = 2_000_000;

/** What is known of all that a rule's ranges hold. Each part is found out when a rule first needs it. */
export class Statistics {
  private knownFigures?: ReturnType<typeof figuresOf>;
  private knownSorted?: Float64Array;
  private knownCounts?: Map<Scalar, number>;
  constructor(
    private readonly ranges: Range[],
    private readonly sheet: SheetValues,
  ) {}

  /** The least, the greatest, the mean, and the standard deviation of a sample. */
  get figures() {
    this.knownFigures ??= figuresOf(this.numbers());
    return this.knownFigures;
  }
  /** The numbers, ascending. */
  get sorted(): Float64Array {
    this.knownSorted ??= Float64Array.from(this.numbers()).sort();
    return this.knownSorted;
  }
  /** How often each value occurs. */
  get counts(): ReadonlyMap<Scalar, number> {
    this.knownCounts ??= this.count();
    return this.knownCounts;
  }

  private *values(): Generator<Scalar> {
    const { cells, maxR } = this.sheet;
    for (const range of this.ranges)
      for (let r = range.r0; r <= Math.min(range.r1, maxR); r++) {
        const end = cells.end(r);
        for (let at = cells.from(r, range.c0); at < end && cells.column(at) <= range.c1; at++)
          yield this.sheet.valueAt(at);
      }
  }
  private numbers(): number[] {
    const numbers: number[] = [];
    for (const value of this.values())
      if (typeof value === 'number' && numbers.push(value) >= MOST_NUMBERS) break;
    return numbers;
  }
  private count(): Map<Scalar, number> {
    const counts = new Map<Scalar, number>();
    for (const value of this.values()) {
      if (isBlank(value) || value instanceof CellError) continue;
      const key = valueKey(value);
      counts.set(key, (counts.get(key) ?? 0) + 1);
    }
    return counts;
  }
}

function figuresOf(numbers: number[]) {
  let [min, max, sum, squares] = [numbers[0] ?? 0, numbers[0] ?? 0, 0, 0];
  for (const number of numbers) {
    if (number < min) min = number;
    if (number > max) max = number;
    sum += number;
  }
  const avg = numbers.length ? sum / numbers.length : 0;
  for (const number of numbers) squares += (number - avg) ** 2;
  return { min, max, avg, sd: numbers.length > 1 ? Math.sqrt(squares / (numbers.length - 1)) : 0 };
}

/** The value below which a share of all lies; between two values in proportion. */
export function percentile(sorted: Float64Array, share: number): number {
  if (!sorted.length) return 0;
  const place = (sorted.length - 1) * Math.min(1, Math.max(0, share));
  const below = sorted[Math.floor(place)]!;
  return below + (place - Math.floor(place)) * (sorted[Math.ceil(place)]! - below);
}
