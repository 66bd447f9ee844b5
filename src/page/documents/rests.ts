/** Lengthy work goes on in steps, so that it never holds up the window. */
import { performance, yieldNow } from '../../shared/web.ts';

export const WORK_MS = 8;
/** So few things are dealt with in a moment; after as many it's time to look at the clock. */
export const AT_ONCE = 512;

/** Lets the window go on whenever the work has taken its share: `if (rest.isDue()) await rest()`. */
export function takeRests() {
  let since = performance.now();
  const rest = async () => {
    await yieldNow();
    since = performance.now();
  };
  return Object.assign(rest, { isDue: () => performance.now() - since > WORK_MS });
}

/** Does something with each of many things. Browsers make only plain functions fast, not the loops around a wait. */
export async function eachInSteps<T>(things: Iterable<T>, work: (thing: T) => void) {
  const rest = takeRests();
  let count = 0;
  for (const thing of things) {
    work(thing);
    if (++count % AT_ONCE === 0 && rest.isDue()) await rest();
  }
}
