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

/** What came today from one computer of strangers; or from a colleague or a group, with what was here before. */
interface Visit {
  chats: Set<string>;
  bytes: number;
}
/** Somebody may leave so many bytes there. */
type Share = [visit: Visit, most: number];

/**
 * Anybody in the network may write to this device, and it keeps what it is told. So each can leave only so much here in
 * a day, and whoever this user has never written to far less. Colleagues are counted by themselves, since anybody can
 * take their address; strangers by their address, since a computer can make up any number of devices.
 */
export function createStrangers({
  hasWrittenTo,
  groupsWith,
  isRemembered,
  held,
  now,
}: {
  /** Whether this user has, to a device alone. */
  hasWrittenTo: (deviceId: string) => boolean;
  /** The groups in which this user has written, and a device takes part. */
  groupsWith: (deviceId: string) => string[];
  /** Whether this device or group is remembered already: only new ones count. */
  isRemembered: (id: string) => boolean;
  /** How much is here of what each device has written. */
  held: () => Promise<Map<string, number>>;
  now: () => number;
}) {
  const known = new Set<string>();
  const visits = new Map<string, Visit>();
  /** Of colleagues whom this user knows only from groups: the one in which each of them counts today. */
  const groups = new Map<string, Visit | null>();
  let today = { since: Number.NEGATIVE_INFINITY, ofStrangers: 0 };

  /** Once true, it stays so. */
  function isColleague(deviceId: string): boolean {
    if (known.has(deviceId)) return true;
    if (!hasWrittenTo(deviceId) && !groupsWith(deviceId).length) return false;
    known.add(deviceId);
    return true;
  }

  const visitOf = (who: string): Visit => keptAt(visits, who, () => ({ chats: new Set(), bytes: 0 }));

  /**
   * Where a colleague's bytes count. Whoever looks after a group can bring devices of any number into it, so together
   * they may leave as much as one whom the user has written to. Whoever has gone from there has none.
   */
  function sharesOf(deviceId: string): Share[] {
    if (!isColleague(deviceId)) return [];
    const own = visitOf(`device ${deviceId}`);
    if (hasWrittenTo(deviceId)) return [[own, MAX_BYTES]];
    const group = keptAt(groups, deviceId, () => {
      const shared = groupsWith(deviceId).map(id => visitOf(`group ${id}`));
      return shared.sort((a, b) => a.bytes - b.bytes)[0] ?? null;
    });
    return group
      ? [
          [own, MAX_BYTES / 4],
          [group, MAX_BYTES],
        ]
      : [];
  }

  /** What came on earlier days is still here, so a few of them would fill the memory as well. */
  async function begin(): Promise<void> {
    visits.clear();
    groups.clear();
    today = { since: now(), ofStrangers: 0 };
    let ofStrangers = 0;
    for (const [deviceId, bytes] of await held()) {
      const shares = sharesOf(deviceId);
      for (const [visit, most] of shares) visit.bytes = Math.min(visit.bytes + bytes, most - NEW_BYTES);
      if (!shares.length) ofStrangers += bytes;
    }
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
      const shares = sharesOf(deviceId);
      if (shares.length && shares.every(([visit, most]) => visit.bytes + bytes <= most)) {
        for (const [visit] of shares) visit.bytes += bytes + RECORD_BYTES;
        return true;
      }
      // Where a group is full, its members may still do what any stranger may.
      const source = visitOf(`at ${sourceOf(socket)}`);
      if (!hasWrittenTo(deviceId) && isWelcome(source, bytes, [deviceId, groupId])) {
        source.bytes += bytes + RECORD_BYTES;
        return true;
      }
      debug('enough has come from %s', sourceOf(socket));
      return false;
    },
  };
}
