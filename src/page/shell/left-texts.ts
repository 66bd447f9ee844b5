/** Whoever comes back to a screen by the rail writes on in the text that they have left there. */
import type { WindowMode } from '../state.ts';

/**
 * What somebody writes in, also while they press a button with the mouse. Whoever leaves it by the Tab key has only passed
 * it, and no search is gone on with.
 */
let text: HTMLElement | null = null;
const left = new Map<WindowMode, HTMLElement | null>();

export function followText({ target, relatedTarget }: FocusEvent) {
  const focused = target as HTMLElement;
  if (focused.closest('#overlays')) return; // it waits below them
  if (focused.matches(':read-write:not(.search-well *)')) text = focused;
  else if (relatedTarget !== text || !focused.matches(':is(button, a):not(:focus-visible)')) text = null;
}

/** Whatever else than the rail leads to the next screen is about something else. */
export function changeTexts(before: WindowMode, next: WindowMode, isByRail: boolean) {
  left.set(before, text);
  text = (isByRail && left.get(next)) || null;
}

export const writeOn = () => text?.focus({ preventScroll: true });
