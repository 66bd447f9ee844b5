/** Long lists, of which only the rows in view are in the page. The rows of a list are equally high. */
import type { Html } from './html.ts';
import { renderRows } from './rows.ts';

/** Rows below each other, which may have a head. */
export interface Stretch {
  /** The index of its first row, and how many there are. */
  from: number;
  count: number;
  /** Where its rows begin. */
  top: number;
}
export const HEAD_HEIGHT = 28;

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

/** Drawn above and below what is seen. */
const MARGIN = 200;

/** Draws what is in view. Answers it by its keys: "head" and the first index for a head, and those of the rows. */
export function drawInView<S extends Stretch>(
  list: HTMLElement,
  stretches: readonly S[],
  rowHeight: number,
  rowAt: (index: number, top: number) => [key: string, Html],
  headOf?: (stretch: S) => Html | null,
): ReadonlyMap<string, Html> {
  const above = list.scrollTop - MARGIN;
  const below = list.scrollTop + list.clientHeight + MARGIN;
  const drawn = new Map<string, Html>();
  for (const stretch of stretches) {
    const { from, count, top } = stretch;
    if (top + count * rowHeight < above || top - HEAD_HEIGHT > below) continue;
    const head = headOf?.(stretch);
    if (head) drawn.set(`head ${from}`, head);
    const [first, end] = rowsBetween(stretch, above, below, rowHeight);
    for (let i = first; i < end; i++) drawn.set(...rowAt(i, top + (i - from) * rowHeight));
  }
  renderRows(list, drawn);
  return drawn;
}

/** Scrolls as little as it takes until everything between two heights is seen. */
export function scrollTo(list: HTMLElement, top: number, bottom: number) {
  if (top < list.scrollTop) list.scrollTop = top;
  else if (bottom > list.scrollTop + list.clientHeight) list.scrollTop = bottom - list.clientHeight;
}

/** How many rows a key goes on in a list, or 0. Who goes too far stays at its end. */
export function stepOf(key: string, list: Element, rowHeight: number): number {
  const page = Math.max(1, Math.floor(list.clientHeight / rowHeight));
  const steps: Partial<Record<string, number>> = {
    ArrowDown: 1,
    ArrowUp: -1,
    PageDown: page,
    PageUp: -page,
    End: Infinity,
    Home: -Infinity,
  };
  return steps[key] ?? 0;
}
