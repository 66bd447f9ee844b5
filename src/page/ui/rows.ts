import type { Html } from './html.ts';
import { on, whenQuiet } from './on.ts';
import { append, replace } from './render.ts';

const markup = new WeakMap<Element, string>();

/**
 * Draws a long list in which little changes at a time: each row is one element, and only those with new markup are
 * touched. `render` would compare every row.
 */
export function renderRows(root: Element, rows: ReadonlyMap<string, Html>) {
  const known = new Map([...root.children].map(row => [row.getAttribute('data-key')!, row]));
  // Before anything else, so that the rows that stay needn't be moved past them.
  for (const [key, row] of known) if (!rows.has(key)) row.remove();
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
}

/** From the last movement of the pointer to a press. */
const AIM_MS = 500;

/**
 * Answers whether the pointer is about to press something in a list: nothing in it changes places then, or the press
 * would fall on the next row. Who has asked meanwhile is redrawn afterwards.
 */
export function watchAim(list: HTMLElement, redraw: () => void): () => boolean {
  let isAimedAt = false;
  let hasAsked = false;
  const endSoon = whenQuiet(() => {
    isAimedAt = false;
    if (hasAsked) redraw();
    hasAsked = false;
  }, AIM_MS);
  const aim = ({ buttons }: PointerEvent) => {
    isAimedAt = true;
    if (buttons) endSoon.stop();
    else endSoon();
  };
  for (const type of ['pointermove', 'pointerdown'] as const) list.addEventListener(type, aim);
  // The button may be released anywhere.
  for (const type of ['pointerup', 'pointercancel'] as const)
    addEventListener(type, event => isAimedAt && aim(event));
  return () => {
    hasAsked ||= isAimedAt;
    return isAimedAt;
  };
}

/** Redraws a place. When what had the focus goes, the row that takes the Tab key gets it; without one the place itself. */
export function keepFocus(place: HTMLElement, redraw: () => void, next = '[tabindex="0"]') {
  const hadFocus = place.contains(document.activeElement);
  redraw();
  if (hadFocus && !place.contains(document.activeElement))
    (place.querySelector<HTMLElement>(next) ?? place).focus();
}

/**
 * Redraws a screen. When that takes away what had the focus, such as the bar of a choice that ended, a document that was
 * closed or a button that has done its work, the keyboard goes on in the list.
 */
export function passFocusOn(
  parts: string,
  redraw: () => void,
  list: (around: Element) => HTMLElement | null,
) {
  const focused = document.activeElement;
  const around = focused?.closest(parts);
  redraw();
  const isLeft = document.activeElement === focused || document.activeElement === document.body;
  if (focused && around && isLeft && (!focused.checkVisibility() || focused.matches(':disabled')))
    list(around)?.focus({ preventScroll: true });
}

const STEPS: Record<string, (at: number, last: number) => number> = {
  ArrowDown: at => at + 1,
  ArrowUp: at => at - 1,
  Home: () => 0,
  End: (_, last) => last,
};

/** Lets the arrow keys, Home and End go from row to row, past the headings. One row of the list takes the Tab key. */
export const walkRows = (
  root: HTMLElement,
  selector: string,
  rowsAround = (row: HTMLElement) => [
    ...row.parentElement!.querySelectorAll<HTMLElement>(`:scope > ${selector}`),
  ],
) =>
  on(root, 'keydown', {
    [selector]: (row, event) => {
      const step = STEPS[event.key];
      if (!step) return;
      const rows = rowsAround(row);
      event.preventDefault();
      rows[step(rows.indexOf(row), rows.length - 1)]?.focus();
    },
  });
