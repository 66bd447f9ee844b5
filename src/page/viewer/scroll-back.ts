import { firstWhere } from '../../shared/sorted.ts';
import { fromTop } from '../ui/zoom.ts';

const GROWS_MS = 20_000;
const STEADY_FRAMES = 3;

/** Parts whose heights are guessed until they come into view: counted from the top, the same place is elsewhere next time. */
const PARTS = '.fv-rows, .fv-md > *';

/** How far a view is scrolled: in pixels, from the beginning of that part where it has such. */
export interface Scrolled {
  part?: number;
  top: number;
}

export function scrolled(view: HTMLElement): Scrolled {
  const parts = view.querySelectorAll(PARTS);
  const part = firstWhere(parts.length, i => fromTop(view, parts[i]!, 'bottom') > 0);
  const first = parts[part];
  return first ? { part, top: -fromTop(view, first, 'top') } : { top: view.scrollTop };
}

const underWay = new WeakMap<HTMLElement, AbortController>();

/**
 * Scrolls a view to where it was read before. It may grow to that place only after a while; whoever acts has gone on.
 * `find` answers the part where another one may have its number by now.
 */
export function scrollBack(
  view: HTMLElement,
  { part, top }: Scrolled = { top: 0 },
  find = () => view.querySelectorAll(PARTS)[part!],
) {
  if (!part && !top) return;
  const acted = new AbortController();
  underWay.get(view)?.abort();
  underWay.set(view, acted);
  const root = view.closest('.fv-root') ?? view; // a button above the view may scroll it, too
  for (const act of ['wheel', 'keydown', 'pointerdown'])
    root.addEventListener(act, () => acted.abort(), { signal: acted.signal, passive: true });
  setTimeout(() => acted.abort(), GROWS_MS);
  const missing = () => {
    if (part === undefined) return top - view.scrollTop;
    const first = find();
    return first ? fromTop(view, first, 'top') + top : Number.NaN;
  };
  let steady = 0;
  const go = () => {
    if (acted.signal.aborted || !view.isConnected) return;
    const distance = missing();
    if (Math.abs(distance) < 1) steady++;
    else if (distance) {
      steady = 0;
      view.scrollBy({ top: distance, behavior: 'instant' });
    }
    if (steady === STEADY_FRAMES) acted.abort();
    else requestAnimationFrame(go);
  };
  go();
}
