/**
 * The page listens before it reads its lists, so that nothing that happens in between is lost. What arrives until the
 * lists stand waits here, and is then applied in the order in which it came.
 */
let waiting: (() => void)[] | null = [];

/** Subscribes to a stream of the back end: `listen(API.onTyping, showTyping)`. */
export function listen<T>(
  subscribe: (listener: (payload: T) => void) => unknown,
  apply: (payload: T) => unknown,
) {
  subscribe(payload => {
    if (waiting) waiting.push(() => apply(payload));
    else apply(payload);
  });
}

/** The lists stand: applies what has waited, and from now on everything at once. */
export function applyEvents() {
  const held = waiting ?? [];
  waiting = null;
  for (const apply of held) apply();
}
