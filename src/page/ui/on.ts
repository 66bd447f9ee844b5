type Handler<E extends Event> = (element: HTMLElement, event: E) => unknown;

/**
 * Listens once on a root that outlives its redraws. The first selector that matches the target or an element around it
 * wins, so inner ones come first.
 */
export function on<K extends keyof HTMLElementEventMap>(
  root: HTMLElement | Document,
  type: K,
  handlers: Record<string, Handler<HTMLElementEventMap[K]>>,
  options?: AddEventListenerOptions,
) {
  const list = Object.entries(handlers);
  (root as HTMLElement).addEventListener(
    type,
    event => {
      const target = event.target instanceof Element ? event.target : null;
      for (const [selector, handle] of list) {
        const element = target?.closest<HTMLElement>(selector);
        if (!element || !root.contains(element)) continue;
        handle(element, event);
        return;
      }
    },
    options,
  );
}

/** Runs once in the next animation frame, however often it is asked for until then. */
export function everyFrame(draw: () => void): () => void {
  let asked = false;
  return () => {
    if (asked) return;
    asked = true;
    requestAnimationFrame(() => {
      asked = false;
      draw();
    });
  };
}

/** Runs once nobody has asked for it for so long, unless it is stopped by then. */
export function whenQuiet<A extends unknown[]>(run: (...last: A) => unknown, ms: number) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const stop = () => clearTimeout(timer);
  const ask = (...args: A) => {
    stop();
    timer = setTimeout(() => run(...args), ms);
  };
  return Object.assign(ask, { stop });
}

/**
 * Searches for a text once nobody types any more, and for nothing when it's empty. Answers come back in any order:
 * `isWanted` tells the search whether its own still counts.
 */
export function searchSoon(search: (text: string, isWanted: () => boolean) => unknown, ms: number) {
  let newest = 0;
  const begin = whenQuiet((text: string, own: number) => text && search(text, () => own === newest), ms);
  return (text: string) => begin(text, ++newest);
}
