import type { Socket } from 'node:net';
import { debuglog } from 'node:util';
import { DAY_MS, MIB } from '../../shared/units.ts';
import { sourceOf } from './source.ts';

const debug = debuglog('lan');

/** Devices and groups that one computer may bring in a day. Many users may sit at one terminal server. */
const MAX_CHATS = 1_000;
/** What a record takes beside the packet that it came in. */
const RECORD_BYTES = 256;
/** Of somebody whom the user knows, with what is here from before. All texts are held in memory, and nobody types so much. */
const MAX_BYTES = 256 * MIB;
const MAX_BYTES_OF_STRANGER = 64 * MIB;
/** Of all strangers: a computer can take any address that is free. The last quarter is for the first words of the others. */
const MAX_BYTES_OF_STRANGERS = 256 * MIB;
const FIRST_WORDS = MIB / 4;

/** What came from one source today. */
interface Visit {
  chats: Set<string>;
  bytes: number;
}

/**
 * Anybody in the network may write to this device, and it keeps what it is told. So each can leave only so much here in
 * a day, and whoever this user has never written to far less. It is counted by source: a computer can make up any number
 * of devices.
 */
export function createStrangers({
  hasWrittenTo,
  isRemembered,
  held,
  now,
}: {
  /** Whether this user has, alone or in a group. */
  hasWrittenTo: (deviceId: string) => boolean;
  /** Whether this device or group is remembered already: only new ones count. */
  isRemembered: (id: string) => boolean;
  /** How much is here of what each device has written. */
  held: () => Map<string, number>;
  now: () => number;
}) {
  const visits = new Map<string, Visit>();
  let today = { since: Number.NEGATIVE_INFINITY, before: new Map<string, number>(), ofStrangers: 0 };
  const known = new Set<string>();

  /** Once true, it stays so. */
  function isKnown(deviceId: string): boolean {
    if (known.has(deviceId)) return true;
    if (!hasWrittenTo(deviceId)) return false;
    known.add(deviceId);
    return true;
  }

  /** What came on earlier days is still here, so a few of them would fill the memory as well. */
  function begin(): void {
    const before = held();
    const strangers = [...before].filter(([deviceId]) => !isKnown(deviceId));
    today = { since: now(), before, ofStrangers: strangers.reduce((sum, [, bytes]) => sum + bytes, 0) };
    visits.clear();
  }

  /** Whether a stranger may leave this, too. */
  function isWelcome({ chats, bytes }: Visit, more: number, ids: (string | undefined)[]): boolean {
    const added = ids.filter(id => id !== undefined && !chats.has(id) && !isRemembered(id));
    const ofAll = today.ofStrangers + more;
    const room = ofAll > 0.75 * MAX_BYTES_OF_STRANGERS ? FIRST_WORDS : MAX_BYTES_OF_STRANGER;
    if (chats.size + added.length > MAX_CHATS || bytes + more > room || ofAll > MAX_BYTES_OF_STRANGERS)
      return false;
    today.ofStrangers = ofAll + RECORD_BYTES;
    for (const id of added) chats.add(id!);
    return true;
  }

  return {
    isKnown,

    /** Whether a packet of this size may still be taken from a device. The group is one that it speaks of. */
    admits(deviceId: string, socket: Pick<Socket, 'remoteAddress'>, bytes = 0, groupId?: string): boolean {
      if (Math.abs(now() - today.since) > DAY_MS) begin();
      const source = sourceOf(socket);
      const visit = visits.get(source) ?? { chats: new Set(), bytes: 0 };
      visits.set(source, visit);
      const isWithin = isKnown(deviceId)
        ? (today.before.get(deviceId) ?? 0) + visit.bytes + bytes <= MAX_BYTES
        : isWelcome(visit, bytes, [deviceId, groupId]);
      if (!isWithin) {
        debug('%s has left enough here', source);
        return false;
      }
      visit.bytes += bytes + RECORD_BYTES;
      return true;
    },
  };
}
