import { setTimeout as pause } from 'node:timers/promises';

/** Far more than anything takes on a busy machine. */
export const PATIENCE_MS = 60_000;

/** Tries assertions until they hold: for whatever follows by an event, a call or a timer. Fails with their last failure. */
export async function eventually<T>(assertions: () => T | Promise<T>): Promise<T> {
  const end = performance.now() + PATIENCE_MS;
  for (;;) {
    try {
      return await assertions();
    } catch (error) {
      if (performance.now() > end) throw error;
    }
    await pause(20);
  }
}
