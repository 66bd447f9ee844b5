import type { Socket } from 'node:net';
import { debuglog } from 'node:util';
import { keptAt } from '../../../shared/maps.ts';
import { sourceOf } from './addresses.ts';

const debug = debuglog('lan');

/** Ten for each device of a large office. */
const MAX_CONNECTIONS = 5_000;
/** Many users may sit at one terminal server. */
const MAX_PER_SOURCE = 1_000;

interface Guest {
  socket: Socket;
  /** It belongs to somebody whom this user knows, or does what it came for. */
  isWanted: boolean;
}

/**
 * Bounds the connections that others open to a port. When there are too many, the oldest of those that haven't proved
 * themselves gives way to the newcomer: a colleague does so within milliseconds, and whoever keeps silent loses.
 */
export function createGate(limits = { inAll: MAX_CONNECTIONS, perSource: MAX_PER_SOURCE }) {
  /** By source, then by port: the raw connection and the one over it have both in common. The oldest come first. */
  const guests = new Map<string, Map<number, Guest>>();
  let count = 0;

  /** False when all of this source are known. */
  function endOldest(source: string): boolean {
    for (const { socket, isWanted } of guests.get(source)?.values() ?? []) {
      if (isWanted) continue;
      debug('too many connections; one of %s gives way', source);
      leave(source, socket);
      socket.destroy();
      return true;
    }
    return false;
  }

  /** Those of the busiest source give way first. */
  function makeRoom(): boolean {
    const busiest = [...guests].sort(([, a], [, b]) => b.size - a.size);
    return busiest.some(([source]) => endOldest(source));
  }

  function leave(source: string, socket: Socket, port = socket.remotePort!): void {
    const ofSource = guests.get(source);
    if (ofSource?.get(port)?.socket !== socket) return;
    ofSource.delete(port);
    count--;
    if (!ofSource.size) guests.delete(source);
  }

  return {
    /** False for a connection that was turned away. */
    admit(socket: Socket): boolean {
      const source = sourceOf(socket);
      const port = socket.remotePort;
      const isFull = (guests.get(source)?.size ?? 0) >= limits.perSource;
      if (port === undefined || (isFull && !endOldest(source)) || (count >= limits.inAll && !makeRoom())) {
        socket.destroy();
        return false;
      }
      keptAt(guests, source, () => new Map()).set(port, { socket, isWanted: false });
      count++;
      socket.once('close', () => leave(source, socket, port));
      return true;
    },

    /** The connection is wanted, and stays when others have to give way. */
    vouchFor(socket: Pick<Socket, 'remoteAddress' | 'remotePort'>): void {
      const guest = guests.get(sourceOf(socket))?.get(socket.remotePort ?? 0);
      if (guest) guest.isWanted = true;
    },
  };
}
export type Gate = ReturnType<typeof createGate>;
