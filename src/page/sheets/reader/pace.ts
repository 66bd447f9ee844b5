import { takeRests } from '../../../shared/rests.ts';
import { performance } from '../../../shared/web.ts';
import { LIM, XrError } from './limits.ts';

/** To be awaited now and then by lengthy work. */
export type Tick = () => Promise<void>;

/** Keeps lengthy work from freezing the page. It fails when the work takes longer than anybody waits. */
export function makeCtl(): Tick {
  const start = performance.now();
  const rest = takeRests();
  return async () => {
    if (performance.now() - start > LIM.timeMs) throw new XrError('timeout');
    if (rest.isDue()) await rest();
  };
}

const PIECE = 512 * 1024;

/** A copy that another thread may take over; a long one takes longer than a frame. */
export async function copyToSend(bytes: Uint8Array): Promise<Uint8Array<ArrayBuffer>> {
  const tick = makeCtl();
  const copy = new Uint8Array(bytes.length);
  for (let at = 0; at < bytes.length; at += PIECE) {
    copy.set(bytes.subarray(at, at + PIECE), at);
    await tick();
  }
  return copy;
}
