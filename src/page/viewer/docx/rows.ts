import { takeRests } from '../../../shared/rests.ts';
import { type Html, html } from '../../ui/html.ts';
import { append } from '../../ui/render.ts';

/** So many come into the page at a time, and are passed over together while they are out of view. */
const AT_ONCE = 50;

/**
 * Fills `root` row by row, so that the user already works with the first ones of a long document. `next` answers up to
 * `count` that are still missing; `added` hears of each with its element.
 */
export async function addRows<T>(
  root: HTMLElement,
  next: (count: number) => readonly T[],
  draw: (item: T) => Html,
  added?: (item: T, row: HTMLElement) => void,
) {
  const rest = takeRests();
  for (let items = next(AT_ONCE); items.length; items = next(AT_ONCE)) {
    append(root, html`<div class="fv-rows" role="presentation">${items.map(draw)}</div>`);
    if (added)
      for (const [i, row] of [...root.lastElementChild!.children].entries())
        added(items[i]!, row as HTMLElement);
    if (rest.isDue()) await rest();
  }
}
