import { takeRests } from '../../../shared/rests.ts';
import { type Html, html } from '../../ui/html.ts';
import { append } from '../../ui/render.ts';

/** So many come into the page at a time, and are passed over together while they are out of view. */
const AT_ONCE = 50;

/**
 * Fills `root` part by part, so that the user already works with the first rows of a long document. `next` answers about
 * `count` that are still missing; `added` hears of each part with its element.
 */
export async function addRows<T>(
  root: HTMLElement,
  next: (count: number) => readonly T[],
  draw: (items: readonly T[]) => Html[],
  added?: (items: readonly T[], part: Element) => void,
) {
  const rest = takeRests();
  for (let items = next(AT_ONCE); items.length; items = next(AT_ONCE)) {
    append(root, html`<div class="fv-rows" role="presentation">${draw(items)}</div>`);
    added?.(items, root.lastElementChild!);
    if (rest.isDue()) await rest();
  }
}
