import { performance, yieldNow } from './web.ts';

/** Shorter than a frame. */
const WORK_MS = 14;

/** Since when everything else has been waiting; null once it had its turn. */
let since: number | null = null;
function begin(): number {
  void yieldNow().then(() => {
    since = null;
  });
  since = performance.now();
  return since;
}

/**
 * Lengthy work goes on in steps, so that it never holds up the window or the network. This lets them go on whenever the work
 * has taken its share: `if (rest.isDue()) await rest()`. What it did before counts, too, since one work leads to the next.
 */
export function takeRests(workMs = WORK_MS) {
  const rest = async () => {
    await yieldNow();
    begin();
  };
  return Object.assign(rest, { isDue: () => performance.now() - (since ?? begin()) > workMs });
}

/** So few things are dealt with in a moment; after as many it's time to look at the clock. */
export const AT_ONCE = 512;

/** Does something with each of many things. Browsers make only plain functions fast, not the loops around a wait. */
export async function eachInSteps<T>(things: Iterable<T>, work: (thing: T) => void) {
  const rest = takeRests();
  let count = 0;
  for (const thing of things) {
    work(thing);
    if (++count % AT_ONCE === 0 && rest.isDue()) await rest();
  }
}

/** The window and all colleagues wait for the back end's answers. */
const BACK_END_MS = 4;

/** Does the steps of long work in the back end, while everything else goes on. */
export async function inBackground(steps: Iterable<unknown>) {
  const rest = takeRests(BACK_END_MS);
  for (const _ of steps) if (rest.isDue()) await rest();
}
