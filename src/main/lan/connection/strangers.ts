import type { Socket } from 'node:net';
import { debuglog } from 'node:util';
import { keptAt } from '../../../shared/maps.ts';
import { DAY_MS, MIB } from '../../../shared/units.ts';
import { sourceOf } from './addresses.ts';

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

/** What came today from one source, of colleagues or of strangers; or from one colleague, with what was here before. */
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
  held: () => Promise<Map<string, number>>;
  now: () => number;
}) {
  const known = new Set<string>();
  const visits = new Map<string, Visit>();
  let today = { since: Number.NEGATIVE_INFINITY, ofStrangers: 0 };

  /** Once true, it stays so. */
  function isColleague(deviceId: string): boolean {
    if (known.has(deviceId)) return true;
    if (!hasWrittenTo(deviceId)) return false;
    known.add(deviceId);
    return true;
  }

  const visitOf = (who: string): Visit => keptAt(visits, who, () => ({ chats: new Set(), bytes: 0 }));

  /** What came on earlier days is still here, so a few of them would fill the memory as well. */
  async function begin(): Promise<void> {
    visits.clear();
    today = { since: now(), ofStrangers: 0 };
    let ofStrangers = 0;
    for (const [deviceId, bytes] of await held())
      if (isColleague(deviceId))
        visitOf(`device ${deviceId}`).bytes += Math.min(bytes, MAX_BYTES - NEW_BYTES);
      else ofStrangers += bytes;
    today.ofStrangers += Math.min(ofStrangers, MAX_BYTES - LAST_QUARTER);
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
    isColleague,

    /** Whether a packet of this size may still be taken from a device. The group is one that it speaks of. */
    admits(deviceId: string, socket: Pick<Socket, 'remoteAddress'>, bytes = 0, groupId?: string): boolean {
      if (Math.abs(now() - today.since) > DAY_MS) void begin();
      const isOurs = isColleague(deviceId);
      // Neither uses up the other's part where a stranger has a colleague's address, or works at the same computer.
      const source = visitOf(`${isOurs ? 'colleagues' : 'strangers'} at ${sourceOf(socket)}`);
      // A colleague can take address after address, and bring devices of any number into a group.
      const counted = isOurs ? [source, visitOf(`device ${deviceId}`)] : [source];
      const isWithin = isOurs
        ? counted.every(visit => visit.bytes + bytes <= MAX_BYTES)
        : isWelcome(source, bytes, [deviceId, groupId]);
      if (!isWithin) {
        debug('enough has come from %s', sourceOf(socket));
        return false;
      }
      for (const visit of counted) visit.bytes += bytes + RECORD_BYTES;
      return true;
    },
  };
}
