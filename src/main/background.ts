import { yieldNow } from '../shared/web.ts';

const SLICE_MS = 4;

/** Does long work in small steps, while everything else goes on. */
export async function inBackground(steps: Iterable<unknown>): Promise<void> {
  let end = performance.now() + SLICE_MS;
  for (const _ of steps) {
    if (performance.now() < end) continue;
    await yieldNow();
    end = performance.now() + SLICE_MS;
  }
}
