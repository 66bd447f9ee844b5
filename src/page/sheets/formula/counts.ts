import { LongWork } from './long-work.ts';
import type { RangeValue } from './sheet-values.ts';
import { type Scalar, toNumber } from './values.ts';

/** The same for values that count as equal; the number 5 and the text 5 differ. */
export const valueKey = (value: Scalar): Scalar => (typeof value === 'string' ? value.toLowerCase() : value);

/** Counting all values pays only for a range that is asked again and again, not for one that grows from cell to cell. */
const OFTEN = 8;
const MOST_KEPT = 5_000_000;
const AT_ONCE = 10_000;

type Counted = ReadonlyMap<Scalar, number>;

/** How often each value occurs. */
export function* countValues(values: Iterable<Scalar>): Generator<void, Counted> {
  const counts = new Map<Scalar, number>();
  let left = AT_ONCE;
  for (const value of values) {
    const key = valueKey(value);
    counts.set(key, (counts.get(key) ?? 0) + 1);
    if (--left) continue;
    left = AT_ONCE;
    yield;
  }
  return counts;
}

/**
 * How often values occur. A rule that marks duplicates asks the same column once for each cell, so the answers for all
 * its values are soon looked up.
 */
export class Counts {
  /** By range: how often it was asked, and then what it holds. */
  private readonly asked = new Map<string, number | LongWork<Counted>>();
  private kept = 0;

  /** Undefined where looking through the range is less work, or the only way. */
  of(range: RangeValue, criterion: Scalar): number | undefined {
    const key = keyOfPlain(criterion);
    if (key === null) return undefined;
    const { place, width, length } = range;
    const name = `${place.r},${place.c},${width},${length}`;
    const known = this.asked.get(name) ?? 0;
    if (typeof known === 'number' && known < OFTEN) {
      this.asked.set(name, known + 1);
      return undefined;
    }
    const counted = typeof known === 'number' ? this.countAll(name, range) : known;
    return counted.value.get(key) ?? 0;
  }

  private countAll(name: string, range: RangeValue): LongWork<Counted> {
    this.kept += range.length;
    if (this.kept > MOST_KEPT) {
      this.asked.clear();
      this.kept = range.length;
    }
    const counted = new LongWork(countValues(range));
    this.asked.set(name, counted);
    return counted;
  }
}

/** Null for a criterion that isn't one value: with an operator, with wildcards, or for blank cells. */
function keyOfPlain(criterion: Scalar): Scalar {
  if (typeof criterion === 'number' || criterion === null) return criterion ?? 0;
  if (typeof criterion !== 'string' || !criterion.trim() || /^[<>=]|[*?]/.test(criterion)) return null;
  const number = toNumber(criterion);
  return valueKey(Number.isNaN(number) ? criterion : number);
}
