import type { Socket } from 'node:net';
import { debuglog } from 'node:util';

const debug = debuglog('lan');

/**
 * Bytes that connections hold together. When they are too many, the connection ends that has held the most for the
 * longest: whoever has just come is never the one.
 */
export function createMemory(limit: number) {
  const uses = new Map<Socket, { bytes: number; since: number }>();
  let total = 0;

  function free(socket: Socket): void {
    total -= uses.get(socket)?.bytes ?? 0;
    uses.delete(socket);
  }

  function endHeaviest(): void {
    const now = performance.now();
    let heaviest: Socket | undefined;
    let most = -1;
    for (const [socket, { bytes, since }] of uses) {
      const weight = bytes * (now - since);
      if (weight <= most) continue;
      heaviest = socket;
      most = weight;
    }
    if (!heaviest) return;
    debug('too much is held; the connection of %s ends', heaviest.remoteAddress);
    free(heaviest);
    heaviest.destroy();
  }

  return {
    free,
    /** The connection holds this much now. */
    use(socket: Socket, bytes: number): void {
      const known = uses.get(socket);
      if (bytes === (known?.bytes ?? 0)) return;
      total += bytes - (known?.bytes ?? 0);
      if (known) known.bytes = bytes;
      else uses.set(socket, { bytes, since: performance.now() });
      while (total > limit) endHeaviest();
    },
  };
}
