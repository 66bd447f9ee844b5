/** What comes by itself waits while somebody aims at a document: no row moves away from under the pointer. */
import { on } from '../ui/on.ts';

/** Whoever has held still for so long is no longer about to press a row. */
const AIM_MS = 5000;
let timer: ReturnType<typeof setTimeout> | undefined;
const waiting = new Set<() => unknown>();

export function keepStill(list: HTMLElement) {
  const aim = () => {
    clearTimeout(timer);
    timer = setTimeout(rest, AIM_MS);
  };
  for (const event of ['pointermove', 'pointerdown'] as const) on(list, event, { '.row': aim });
  list.addEventListener('pointerleave', rest);
}

function rest() {
  clearTimeout(timer);
  timer = undefined;
  for (const goOn of waiting) {
    waiting.delete(goOn);
    goOn();
  }
}

/** At once, or as soon as nobody aims any more. */
export function whenAtRest(goOn: () => unknown) {
  if (timer) waiting.add(goOn);
  else goOn();
}
