/** How far a text looks for room. */
const MOST_COLUMNS = 512;

interface Row {
  /** In pixels. */
  width(column: number): number;
  /** Whether the text of another cell may show there. */
  empty(column: number): boolean;
  /** The first and last column that the text may reach. */
  minC: number;
  maxC: number;
}

/** How many pixels of its neighbours a text covers that needs more room than its own column c has. */
export function overflowSpan(c: number, align: 'left' | 'right' | 'center', need: number, row: Row) {
  const extra = need - row.width(c);
  const spread = (step: 1 | -1, wanted: number) => {
    let covered = 0;
    for (let k = c + step; covered < wanted && k >= row.minC && k <= row.maxC; k += step) {
      if (Math.abs(k - c) >= MOST_COLUMNS || !row.empty(k)) break;
      covered += row.width(k);
    }
    return covered;
  };
  const share = align === 'center' ? extra / 2 : extra;
  return { l: align === 'left' ? 0 : spread(-1, share), r: align === 'right' ? 0 : spread(1, share) };
}
