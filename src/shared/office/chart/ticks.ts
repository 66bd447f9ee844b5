/**
 * Chooses round steps for an axis and shortens large numbers; both round to significant digits,
 * which keeps floating-point remainders out of the results.
 */
const MOST_TICKS = 30;

/** Round values that reach over a range in about five steps. */
export function niceTicks(min: number, max: number): number[] {
  const span = (min === max ? max + 1 : max) - min;
  const base = 10 ** Math.floor(Math.log10(span / 5));
  const ratio = span / 5 / base;
  // From 0 to 47 a fifth is 9.4, so base is 1, the step 10, and the ticks run from 0 to 50.
  const step = base * (ratio >= 7.5 ? 10 : ratio >= 3 ? 5 : ratio >= 1.5 ? 2 : 1);
  const first = Math.floor(rounded(min / step, 12));
  const count = Math.ceil(rounded((min + span) / step, 12)) - first + 1;
  return Array.from({ length: Math.min(MOST_TICKS, count) }, (_, i) => rounded((first + i) * step, 12));
}

/** Such as "12.3K". */
export function shortNum(value: number): string {
  const size = Math.abs(value);
  if (size >= 1e9) return `${rounded(value / 1e9, 3)}B`;
  if (size >= 1e6) return `${rounded(value / 1e6, 3)}M`;
  return size >= 1e4 ? `${rounded(value / 1000, 3)}K` : String(rounded(value, 6));
}

const rounded = (value: number, digits: number) => Number(value.toPrecision(digits));
