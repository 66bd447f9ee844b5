import { performance, yieldNow } from './web.ts';

/** Shorter than a frame. */
const WORK_MS = 14;

/**
 * Lengthy work goes on in steps, so that it never holds up the window or the network. This lets them go on whenever the work
 * has taken its share: `if (rest.isDue()) await rest()`.
 */
export function takeRests(workMs = WORK_MS) {
  let since = performance.now();
  const rest = async () => {
    await yieldNow();
    since = performance.now();
  };
  return Object.assign(rest, { isDue: () => performance.now() - since > workMs });
}
