import { critMatch } from './criteria.ts';
import type { Value } from './evaluate.ts';
import { RangeValue } from './sheet-values.ts';
import { type Scalar, toNumber } from './values.ts';

/** The same for values that count as equal; the number 5 and the text 5 differ. */
export const valueKey = (value: Scalar): Scalar => (typeof value === 'string' ? value.toLowerCase() : value);

/** Counting all values pays only for a range that is asked again and again, not for one that grows from cell to cell. */
const OFTEN = 8;
const MOST_KEPT = 5_000_000;

/**
 * How often values occur. A rule that marks duplicates asks the same column once for each cell, so the answers for all
 * its values are soon looked up.
 */
export class Counts {
  /** By range: how often it was asked, and then how often each value occurs in it. */
  private readonly asked = new Map<string, number | Map<Scalar, number>>();
  private kept = 0;

  of(range: Value, criterion: Scalar): number {
    if (!(range instanceof RangeValue)) return critMatch(criterion)(range) ? 1 : 0;
    const key = keyOfPlain(criterion);
    if (key === null) return this.scan(range, criterion);
    const name = `${range.r},${range.c},${range.width},${range.length}`;
    const known = this.asked.get(name) ?? 0;
    if (typeof known === 'object') return known.get(key) ?? 0;
    if (known >= OFTEN) return this.countAll(name, range).get(key) ?? 0;
    this.asked.set(name, known + 1);
    return this.scan(range, criterion);
  }

  private scan(range: RangeValue, criterion: Scalar): number {
    const isWanted = critMatch(criterion);
    let found = 0;
    range.each(value => {
      if (isWanted(value)) found++;
    });
    return found;
  }

  private countAll(name: string, range: RangeValue): Map<Scalar, number> {
    this.kept += range.length;
    if (this.kept > MOST_KEPT) {
      this.asked.clear();
      this.kept = range.length;
    }
    const counts = new Map<Scalar, number>();
    range.each(value => {
      const key = valueKey(value);
      counts.set(key, (counts.get(key) ?? 0) + 1);
    });
    this.asked.set(name, counts);
    return counts;
  }
}

/** Null for a criterion that isn't one value: with an operator, with wildcards, or for blank cells. */
function keyOfPlain(criterion: Scalar): Scalar {
  if (typeof criterion === 'number') return criterion;
  if (typeof criterion !== 'string' || !criterion.trim() || /^[<>=]|[*?]/.test(criterion)) return null;
  const number = toNumber(criterion);
  return valueKey(Number.isNaN(number) ? criterion : number);
}
