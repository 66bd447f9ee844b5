import type { Socket } from 'node:net';
import { sourceOf } from '../../lan/connection/addresses.ts';
import { createSlots, remember, type ShareLimits, tick } from './limits.ts';

type Connection = Pick<Socket, 'remoteAddress' | 'remotePort'>;
/** The raw connection and the one over it have both in common. */
const keyOf = (socket: Connection) => `${sourceOf(socket)}:${socket.remotePort}`;

/**
 * Sorts the connections of the file channel before anybody has proved who they are. A crowd isn't turned away, since a
 * whole office may be fetching a photo: it only has to hurry. Those who keep guessing are sent away for a while.
 */
export function createAdmission(limits: ShareLimits, onBan: (address: string) => void, now = tick) {
  const slots = createSlots({ each: limits.preAuthPerIp, total: limits.preAuthTotal });
  /** Each connection, with the way to give back its slot; nothing for one that found none. */
  const waiting = new Map<string, (() => void) | undefined>();
  const failures = new Map<string, number[]>();
  /** In the order in which they end. */
  const bans = new Map<string, number>();

  function release(key: string): void {
    waiting.get(key)?.();
    waiting.delete(key);
  }

  function isBanned(source: string): boolean {
    for (const [banned, until] of bans) {
      if (until > now()) break;
      bans.delete(banned);
    }
    return bans.has(source);
  }

  return {
    admit(raw: Socket): boolean {
      const source = sourceOf(raw);
      if (isBanned(source)) return false;
      const key = keyOf(raw);
      release(key); // one from the same port whose end wasn't heard of yet
      waiting.set(key, slots.take(source));
      raw.once('close', () => release(key));
      return true;
    },

    /** Whether it came on top of the usual number. */
    isExtra: (socket: Connection) => waiting.has(keyOf(socket)) && !waiting.get(keyOf(socket)),
    release: (socket: Connection) => release(keyOf(socket)),

    /** Somebody couldn't prove to be who they said. */
    failed(socket: Connection): void {
      const source = sourceOf(socket);
      const recent = (failures.get(source) ?? []).filter(at => now() - at < limits.authFailWindowMs);
      remember(failures, source, recent);
      if (recent.push(now()) < limits.authFailMax) return;
      failures.delete(source);
      bans.delete(source);
      bans.set(source, now() + limits.banMs);
      onBan(source);
    },

    counts: () => ({ preAuth: waiting.size, preAuthNormal: slots.total, banned: bans.size }),
  };
}
