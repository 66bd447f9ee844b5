import type { GroupInfo } from '../../../shared/people.ts';
import { DAY_MS } from '../../../shared/units.ts';
import type { Channel } from '../packets.ts';
import { idsOf } from './records.ts';

/** Whoever gets a new computer is a new device, and the old one never says goodbye. */
const GONE_MS = 60 * DAY_MS;
/** After a holiday everybody seems to have been away. */
const HOLIDAY_MS = 7 * DAY_MS;
const FLAG = 'lan.holiday';

/** Which administrators count as gone, as if they had left the group, until they are seen again. */
export function createAbsences({ store, getSelf, getPeer, now }: Channel) {
  /** When it last heard of colleagues again: after a holiday, and after so long that it counted as gone itself. */
  let [backTs = 0, returnedTs = 0] = (store.getFlag(FLAG) ?? '').split(' ').map(Number);
  const seen = store.getPeers().map(({ lastSeen }) => lastSeen);
  let lastSign = seen.reduce((latest, ts) => Math.max(latest, ts), seen.length ? 0 : now());
  /** From before the clock went back. That may last for minutes, until the system has asked for the time. */
  let formerSign = 0;

  /** To be called with every sign of a colleague: a computer may sleep for months, and go on. */
  function notice(): void {
    if (now() < lastSign) formerSign = lastSign;
    const awayMs = now() - Math.max(lastSign, formerSign <= now() ? formerSign : 0);
    if (awayMs > HOLIDAY_MS || backTs > now()) {
      backTs = now();
      returnedTs = awayMs > GONE_MS ? now() : Math.min(returnedTs, now());
      store.setFlag(FLAG, `${backTs} ${returnedTs}`);
    }
    lastSign = now();
  }
  notice();

  function isGone(deviceId: string, joinedTs = now(), since = backTs): boolean {
    const peer = getPeer(deviceId) ?? store.getPeer(deviceId);
    // Who was never seen counts from when this device came to the group.
    return !getPeer(deviceId)?.online && now() - Math.max(peer?.lastSeen ?? joinedTs, since) > GONE_MS;
  }

  /** For the others this device was gone itself, and one of them may look after the group now. */
  const wasGone = () => Math.abs(now() - returnedTs) < GONE_MS;

  function adminsIn({ createdBy, admins = [], members }: GroupInfo): string[] {
    const listed = idsOf({ members });
    return [...new Set([createdBy, ...admins])].filter(id => listed.has(id));
  }

  return {
    notice,
    /** Who counts as gone where a colleague has stepped in: one who wasn't on leave knows it sooner. */
    unseenIn: (group: GroupInfo): string[] =>
      adminsIn(group).filter(id => id !== getSelf().deviceId && isGone(id, group.joinedTs, returnedTs)),
    goneFrom(group: GroupInfo): string[] {
      const ownId = getSelf().deviceId;
      const admins = adminsIn(group);
      const gone = admins.filter(id => id !== ownId && isGone(id, group.joinedTs));
      const isOnlyOwnLeft = gone.length === admins.length - 1 && admins.includes(ownId);
      return isOnlyOwnLeft && wasGone() ? admins : gone;
    },
  };
}
