import { countValues } from '../../formula/counts.ts';
import { LongWork } from '../../formula/long-work.ts';
import type { SheetValues } from '../../formula/sheet-values.ts';
import { CellError, isBlank, type Scalar } from '../../formula/values.ts';
import { CELL, type Range } from '../../types.ts';

const MOST_NUMBERS = 2_000_000;
/** So many are looked at in one go. */
const PORTION = 10_000;

/** What is known of all that a rule's ranges hold. Each part is found out when a rule first needs it. */
export class Statistics {
  readonly isLarge: boolean;
  private readonly knownFigures = new LongWork(this.findFigures());
  private readonly knownSorted = new LongWork(this.sort());
  private readonly knownCounts = new LongWork(countValues(this.values()));
  constructor(
    private readonly ranges: Range[],
    private readonly sheet: SheetValues,
  ) {
    const count = ({ r0, c0, r1, c1 }: Range) => (Math.min(r1, sheet.maxR) - r0 + 1) * (c1 - c0 + 1);
    this.isLarge = ranges.reduce((sum, range) => sum + count(range), 0) > PORTION;
  }

  /** The least, the greatest, the mean, and the standard deviation of a sample. */
  get figures() {
    return this.knownFigures.value;
  }
  /** The numbers, ascending. */
  get sorted(): Float64Array {
    return this.knownSorted.value;
  }
  /** How often each value occurs. */
  get counts(): ReadonlyMap<Scalar, number> {
    return this.knownCounts.value;
  }

  private *places(): Generator<number> {
    for (const range of this.ranges) yield* this.sheet.unchangedIn(range);
  }
  private get changed(): Scalar[] {
    return this.ranges.flatMap(range => this.sheet.changedIn(range));
  }
  private *values(): Generator<Scalar> {
    const isCounted = (value: Scalar) => !isBlank(value) && !(value instanceof CellError);
    for (const at of this.places()) {
      const value = this.sheet.valueAt(at);
      if (isCounted(value)) yield value;
    }
    yield* this.changed.filter(isCounted);
  }
  /** In portions, which are soon worked off. Each is overwritten by the next. */
  private *numbers(): Generator<Float64Array> {
    const { cells } = this.sheet;
    const portion = new Float64Array(PORTION);
    let [count, left] = [0, MOST_NUMBERS];
    for (const at of this.places()) {
      if (cells.type(at) !== CELL.number) continue;
      portion[count++] = cells.value(at) as number;
      if (!--left) break;
      if (count < portion.length) continue;
      yield portion;
      count = 0;
    }
    yield portion.subarray(0, count);
    yield Float64Array.from(this.changed.filter(value => typeof value === 'number'));
  }

  private *findFigures() {
    let [min, max, sum, count] = [Infinity, -Infinity, 0, 0];
    for (const portion of this.numbers()) {
      for (const number of portion) {
        if (number < min) min = number;
        if (number > max) max = number;
        sum += number;
      }
      count += portion.length;
      if (portion.length === PORTION) yield;
    }
    if (!count) return { min: 0, max: 0, avg: 0, sd: 0 };
    const avg = sum / count;
    let squares = 0;
    for (const portion of this.numbers()) {
      for (const number of portion) squares += (number - avg) ** 2;
      if (portion.length === PORTION) yield;
    }
    return { min, max, avg, sd: count > 1 ? Math.sqrt(squares / (count - 1)) : 0 };
  }
  private *sort() {
    const portions: Float64Array[] = [];
    for (const portion of this.numbers()) {
      portions.push(portion.slice());
      if (portion.length === PORTION) yield;
    }
    const all = new Float64Array(portions.reduce((sum, { length }) => sum + length, 0));
    let end = 0;
    for (const portion of portions) {
      all.set(portion, end);
      end += portion.length;
    }
    return all.sort();
  }
}

/** The value below which a share of all lies; between two values in proportion. */
export function percentile(sorted: Float64Array, share: number): number {
  if (!sorted.length) return 0;
  const place = (sorted.length - 1) * Math.min(1, Math.max(0, share));
  const below = sorted[Math.floor(place)]!;
  return below + (place - Math.floor(place)) * (sorted[Math.ceil(place)]! - below);
}
