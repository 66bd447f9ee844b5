import type { Socket } from 'node:net';
import { debuglog } from 'node:util';
import { DAY_MS, MIB } from '../../shared/units.ts';
import { sourceOf } from './source.ts';

const debug = debuglog('lan');

/** Devices and groups that one computer may bring in a day. Many users may sit at one terminal server. */
const MAX_CHATS = 1_000;
/** What a record takes beside the packet that it came in. */
const RECORD_BYTES = 256;
/**
 * Of a colleague whom the user knows, and of all strangers together, with what is here from other days. All texts are
 * held in memory, and nobody types so much.
 */
const MAX_BYTES = 256 * MIB;
/** This much of it is new each day: a notebook of many pages adds up over the years, and nobody would hear of its author. */
const NEW_BYTES = 8 * MIB;
const MAX_BYTES_OF_STRANGER = 64 * MIB;
/** The last quarter is for the first words of other strangers, and new each day: a computer can take any free address. */
const LAST_QUARTER = MAX_BYTES / 4;
const FIRST_WORDS = MIB / 4;

/** What came from one source today, of colleagues or of strangers. */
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
    let ofStrangers = 0;
    for (const [deviceId, bytes] of before) if (!isKnown(deviceId)) ofStrangers += bytes;
    today = { since: now(), before, ofStrangers: Math.min(ofStrangers, MAX_BYTES - LAST_QUARTER) };
    visits.clear();
  }

  /** Whether somebody whom the user knows may leave this, too. */
  function isUsual(deviceId: string, bytes: number): boolean {
    const before = Math.min(today.before.get(deviceId) ?? 0, MAX_BYTES - NEW_BYTES);
    return before + bytes <= MAX_BYTES;
  }

  /** Whether a stranger may leave this, too. */
  function isWelcome({ chats, bytes }: Visit, more: number, ids: (string | undefined)[]): boolean {
    const added = ids.filter(id => id !== undefined && !chats.has(id) && !isRemembered(id));
    const ofAll = today.ofStrangers + more;
    const room = ofAll > MAX_BYTES - LAST_QUARTER ? FIRST_WORDS : MAX_BYTES_OF_STRANGER;
    if (chats.size + added.length > MAX_CHATS || bytes + more > room || ofAll > MAX_BYTES) return false;
    today.ofStrangers = ofAll + RECORD_BYTES;
    for (const id of added) chats.add(id!);
    return true;
  }

  return {
    isKnown,

    /** Whether a packet of this size may still be taken from a device. The group is one that it speaks of. */
    admits(deviceId: string, socket: Pick<Socket, 'remoteAddress'>, bytes = 0, groupId?: string): boolean {
      if (Math.abs(now() - today.since) > DAY_MS) begin();
      const isColleague = isKnown(deviceId);
      // Neither uses up the other's part where a stranger has a colleague's address, or works at the same computer.
      const source = `${isColleague ? 'colleagues' : 'strangers'} at ${sourceOf(socket)}`;
      const visit = visits.get(source) ?? { chats: new Set(), bytes: 0 };
      visits.set(source, visit);
      const isWithin = isColleague
        ? isUsual(deviceId, visit.bytes + bytes)
        : isWelcome(visit, bytes, [deviceId, groupId]);
      if (!isWithin) {
        debug('%s have left enough here', source);
        return false;
      }
      visit.bytes += bytes + RECORD_BYTES;
      return true;
    },
  };
}
