/**
 * What this page remembers on this computer. The back end keeps it: the browser would write it to the disk up to a minute
 * later, and finds nothing again where the page has another address.
 */
import type { Talvero } from '../../shared/bridge/index.ts';
import { SECOND_MS } from '../../shared/units.ts';

const bridge = (globalThis as { talvero?: Talvero }).talvero;
const kept = new Map<string, string>(inBrowser());
let isForgotten = false;

/** The demo has nothing else, and versions before this one kept everything there. */
function inBrowser(): [string, string][] {
  try {
    return Object.entries(localStorage);
  } catch {
    return []; // it is switched off
  }
}

/** Called before any other part of the page runs. */
export async function loadRemembered() {
  if (!bridge) return;
  const left = [...kept];
  const known = await bridge.getRemembered();
  for (const [key, value] of Object.entries(known)) kept.set(key, value);
  for (const [key, value] of left) {
    if (Object.hasOwn(known, key)) continue;
    await bridge.remember(key, value);
    localStorage.removeItem(key); // or it would come back where the back end has lost or erased everything
  }
}

export const recall = (key: string): string | null => kept.get(key) ?? null;

/** The same as a value; null where it isn't ours any more. */
export function recallValue(key: string): unknown {
  try {
    return JSON.parse(recall(key) ?? 'null');
  } catch {
    return null;
  }
}

/**
 * Keeps what is being written, and forgets what was sent. The computer may restart or lose its power without a word, so
 * this happens whenever the user leaves the window, each second while they write, and at once after what may send it: the
 * Enter key or a click.
 */
export function keepWritten(key: string, written: () => unknown) {
  const keep = () => remember(key, JSON.stringify(written()));
  let isDue = false;
  const keepSoon = () => {
    if (isDue) return;
    isDue = true;
    setTimeout(() => {
      isDue = false;
      keep();
    }, SECOND_MS);
  };
  for (const leaving of ['pagehide', 'blur']) addEventListener(leaving, keep);
  for (const working of ['keyup', 'click']) addEventListener(working, keepSoon, { capture: true });
  addEventListener('keydown', event => event.key === 'Enter' && setTimeout(keep), { capture: true });
  addEventListener('click', () => setTimeout(keep), { capture: true });
}

/** This device forgets everything, and the page is about to go: what it would still keep then is lost, too. */
export function forgetAll() {
  isForgotten = true;
  kept.clear();
  try {
    localStorage.clear();
  } catch {
    // Nothing was ever kept there.
  }
}

export function remember(key: string, value: string) {
  if (isForgotten || kept.get(key) === value) return;
  kept.set(key, value);
  if (bridge) return void bridge.remember(key, value).catch(() => {}); // nobody is left to keep it
  try {
    localStorage.setItem(key, value);
  } catch {
    // It holds until the page is closed.
  }
}
