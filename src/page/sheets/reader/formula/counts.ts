import { critMatch } from './criteria.ts';
import type { Value } from './evaluate.ts';
import { RangeValue } from './sheet-values.ts';
import { type Scalar, toNumber } from './values.ts';

/** The same for values that count as equal. */
export const valueKey = (value: Scalar): string =>
  typeof value === 'string' ? `s${value.toLowerCase()}` : `n${String(value)}`;

const MOST_KEPT = 5_000_000;

/**
 * How often values occur. A rule that marks duplicates asks the same column once for each cell: from the second time on
 * the answer is looked up.
 */
export class Counts {
  private readonly asked = new Map<string, Map<string, number> | null>();
  private kept = 0;

  of(range: Value, criterion: Scalar): number {
    if (!(range instanceof RangeValue)) return critMatch(criterion)(range) ? 1 : 0;
    const key = keyOfPlain(criterion);
    if (key === null) return this.scan(range, criterion);
    const name = `${range.r},${range.c},${range.width},${range.length}`;
    const known = this.asked.get(name);
    if (known === undefined) {
      this.asked.set(name, null);
      return this.scan(range, criterion);
    }
    return (known ?? this.countAll(name, range)).get(key) ?? 0;
  }

  private scan(range: RangeValue, criterion: Scalar): number {
    const isWanted = critMatch(criterion);
    let found = 0;
    for (let i = 0; i < range.length; i++) if (isWanted(range.at(i))) found++;
    return found;
  }

  private countAll(name: string, range: RangeValue): Map<string, number> {
    this.kept += range.length;
    if (this.kept > MOST_KEPT) {
      this.asked.clear();
      this.kept = range.length;
    }
    const counts = new Map<string, number>();
    for (let i = 0; i < range.length; i++) {
      const key = valueKey(range.at(i));
      counts.set(key, (counts.get(key) ?? 0) + 1);
    }
    this.asked.set(name, counts);
    return counts;
  }
}

/** Null for a criterion that isn't one value: with an operator, with wildcards, or for blank cells. */
function keyOfPlain(criterion: Scalar): string | null {
  if (typeof criterion === 'number') return valueKey(criterion);
  if (typeof criterion !== 'string' || !criterion.trim() || /^[<>=]|[*?]/.test(criterion)) return null;
  const number = toNumber(criterion);
  return valueKey(Number.isNaN(number) ? criterion : number);
}
