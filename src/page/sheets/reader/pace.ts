import { performance, yieldNow } from '../../../shared/web.ts';
import { LIM, XrError } from './limits.ts';

const WORK_MS = 14;

/** To be awaited now and then by lengthy work. */
export type Tick = () => Promise<void>;

/** Keeps lengthy work from freezing the page. It fails when the work takes longer than anybody waits. */
export function makeCtl(start = performance.now()): Tick {
  let last = performance.now();
  return async () => {
    const now = performance.now();
    if (now - start > LIM.timeMs) throw new XrError('timeout');
    if (now - last <= WORK_MS) return;
    await yieldNow();
    last = performance.now();
  };
}
