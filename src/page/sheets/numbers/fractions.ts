/** Numbers as "1 3/4", under codes such as "# ?/?". */

/** The whole number may be missing; the lower digits are places, or one number for all. */
const FRACTION = /^([^0#?]*)(?:([0#?]+)(\s+))?([0#?]+)\/([0#?]+|\d+)([^0#?]*)$/;
/** More places than that nobody reads. */
const MOST_PLACES = 4;

/** Null for codes of another kind. */
export function formatFraction(size: number, section: string): string | null {
  const [, before, whole, blank = '', upper, lower, behind] =
    FRACTION.exec(section.replace(/"|\\|\[[^\]]*\]/g, '')) ?? [];
  if (!upper || !lower || size >= 1e12) return null;
  let first = whole ? Math.floor(size) : 0;
  let { n, d } = /[1-9]/.test(lower)
    ? { n: Math.round((size - first) * Number(lower)), d: Number(lower) }
    : nearest(size - first, 10 ** Math.min(MOST_PLACES, lower.length) - 1);
  if (whole && n === d) [first, n] = [first + 1, 0];
  // Places that are marked by "?" keep their room, so that the lines of a column match.
  const [left, right] = [upper, lower].map(places => (places.includes('?') ? places.length : 0));
  const isBlank = whole && !n;
  const fraction = isBlank
    ? ' '.repeat(left! + right! && left! + right! + 1)
    : `${String(n).padStart(left!)}/${String(d).padEnd(right!)}`;
  return `${before}${first || isBlank ? first : ''}${whole && (first || left) && (left || !isBlank) ? blank : ''}${fraction}${behind}`;
}

function nearest(value: number, most: number) {
  let best = { n: Math.round(value), d: 1 };
  for (let d = 2; d <= most; d++) {
    const n = Math.round(value * d);
    if (Math.abs(n / d - value) < Math.abs(best.n / best.d - value) - 1e-12) best = { n, d };
  }
  return best;
}

export function readFraction(text: string, format: string): number | undefined {
  const [, sign, whole = 0, upper, lower] = /^([-+]?)(?:(\d+)\s+)?(\d+)\/(\d+)$/.exec(text) ?? [];
  // 2 1/2 is a number in any cell, while 1/2 may be a day, and 5 12/26 a slip.
  const isClear = /\s\d\/\d$/.test(text) && Number(upper) < Number(lower);
  if (!Number(lower) || !(isClear || /[?#\d]\//.test(format))) return;
  return Number(`${sign}1`) * (Number(whole) + Number(upper) / Number(lower));
}
