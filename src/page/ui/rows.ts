import type { Html } from './html.ts';
import { append, replace } from './render.ts';

const markup = new WeakMap<Element, string>();

/**
 * Draws a long list in which little changes at a time: each row is one element, and only those with new markup are
 * touched. `render` would compare every row.
 */
export function renderRows(root: Element, rows: ReadonlyMap<string, Html>) {
  const known = new Map([...root.children].map(row => [row.getAttribute('data-key'), row]));
  let at = root.firstElementChild;
  for (const [key, content] of rows) {
    let row = known.get(key);
    if (!row) {
      append(root, content);
      row = root.lastElementChild!;
    } else if (markup.get(row) !== content.text) replace(row, content);
    markup.set(row, content.text);
    if (row === at) at = at.nextElementSibling;
    else root.moveBefore(row, at);
  }
  while (at) {
    const gone = at;
    at = at.nextElementSibling;
    gone.remove();
  }
}
