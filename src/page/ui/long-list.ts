/** Where the rows of a long list stand, so that only those in view have to be drawn. All of them are equally high. */
export interface Stretch {
  /** The index of its first row, and how many there are. */
  from: number;
  count: number;
  /** Where its rows begin. */
  top: number;
}

export function topOfRow(stretches: readonly Stretch[], index: number, rowHeight: number): number {
  const { top, from } = stretches.findLast(stretch => stretch.from <= index)!;
  return top + (index - from) * rowHeight;
}

/** The rows between two heights: the first index, and the one behind the last. */
export function rowsBetween(
  { from, count, top }: Stretch,
  above: number,
  below: number,
  rowHeight: number,
): [number, number] {
  const at = (y: number) => from + Math.max(0, Math.min(count, y));
  return [at(Math.floor((above - top) / rowHeight)), at(Math.ceil((below - top) / rowHeight))];
}
