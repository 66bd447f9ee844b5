/** What this page remembers on this computer. Where storage is switched off, it holds until the page is closed. */
import { SECOND_MS } from '../../shared/units.ts';
import { whenQuiet } from './on.ts';

const kept = new Map<string, string>();
let isForgotten = false;

export function recall(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return kept.get(key) ?? null;
  }
}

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
 * this happens whenever the user leaves the window, or pauses after a key or a click in it.
 */
export function keepWritten(key: string, written: () => unknown) {
  const keep = () => remember(key, JSON.stringify(written()));
  const keepSoon = whenQuiet(keep, SECOND_MS);
  for (const leaving of ['pagehide', 'blur']) addEventListener(leaving, keep);
  for (const working of ['keyup', 'click']) addEventListener(working, () => keepSoon(), { capture: true });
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
  if (isForgotten) return;
  try {
    localStorage.setItem(key, value);
  } catch {
    kept.set(key, value);
  }
}
