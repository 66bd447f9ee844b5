import { takeRests } from '../../shared/rests.ts';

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
