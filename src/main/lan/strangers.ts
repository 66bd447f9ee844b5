import type { Socket } from 'node:net';
import { debuglog } from 'node:util';
import { DAY_MS, MIB } from '../../shared/units.ts';
import { sourceOf } from './source.ts';

const debug = debuglog('lan');

/** Devices and groups that one computer may bring in a day. Many users may sit at one terminal server. */
const MAX_CHATS = 1_000;
const MAX_BYTES = 64 * MIB;
/** What a record takes beside the packet that it came in. */
const RECORD_BYTES = 256;

/** What came from one source today. */
interface Visit {
  chats: Set<string>;
  bytes: number;
  since: number;
}

/**
 * Anybody in the network may write to this device, and it keeps what it is told. So whoever this user has never
 * written to can leave only so much here. It is counted by source: a computer can make up any number of devices.
 */
export function createStrangers({
  hasWrittenTo,
  isRemembered,
  now,
}: {
  /** Whether this user has, alone or in a group. */
  hasWrittenTo: (deviceId: string) => boolean;
  /** Whether this device or group is remembered already: only new ones count. */
  isRemembered: (id: string) => boolean;
  now: () => number;
}) {
  const visits = new Map<string, Visit>();
  const known = new Set<string>();

  /** Once true, it stays so. */
  function isKnown(deviceId: string): boolean {
    if (known.has(deviceId)) return true;
    if (!hasWrittenTo(deviceId)) return false;
    known.add(deviceId);
    return true;
  }

  return {
    isKnown,

    /** Whether a packet of this size may still be taken from a device. The group is one that it speaks of. */
    admits(deviceId: string, socket: Pick<Socket, 'remoteAddress'>, bytes = 0, groupId?: string): boolean {
      const source = sourceOf(socket);
      let visit = visits.get(source);
      if (!visit || Math.abs(now() - visit.since) > DAY_MS) {
        visit = { chats: new Set(), bytes: 0, since: now() };
        visits.set(source, visit);
      }
      const { chats } = visit;
      const added = [deviceId, groupId].filter(id => id !== undefined && !chats.has(id) && !isRemembered(id));
      const isWithin = chats.size + added.length <= MAX_CHATS && visit.bytes + bytes <= MAX_BYTES;
      if (!isWithin) {
        if (isKnown(deviceId)) return true;
        debug('%s has left enough here for today', source);
        return false;
      }
      visit.bytes += bytes + RECORD_BYTES;
      for (const id of added) chats.add(id!);
      return true;
    },
  };
}
