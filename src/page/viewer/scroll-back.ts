const GROWS_MS = 20_000;

/** Scrolls a view to where it was read before. It may grow to that place only after a while; whoever acts has gone on. */
export function scrollBack(view: HTMLElement, top = 0) {
  if (!top) return;
  const acted = new AbortController();
  const go = () => {
    view.scrollTo({ top, behavior: 'instant' });
    if (view.scrollTop >= top - 1) acted.abort();
  };
  const growing = new ResizeObserver(go);
  acted.signal.addEventListener('abort', () => growing.disconnect());
  for (const act of ['wheel', 'keydown', 'pointerdown'])
    view.addEventListener(act, () => acted.abort(), { signal: acted.signal, passive: true });
  setTimeout(() => acted.abort(), GROWS_MS);
  if (view.firstElementChild) growing.observe(view.firstElementChild);
  go();
}
