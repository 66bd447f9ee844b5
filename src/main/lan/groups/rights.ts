import { keptAt } from '../../../shared/maps.ts';
import { adminsOf, type GroupInfo, isAbandoned, isGroupAdmin } from '../../../shared/people.ts';
import type { Newsroom } from '../messages/news.ts';
import type { Channel } from '../packets.ts';
import type { GroupBook } from './book.ts';
import { cameBy, hasComeAfter, hasTimes, isAhead, lists, type ReceivedGroup } from './records.ts';

/** Whose word counts in a group, and what is said where somebody's doesn't. */
export function createGroupRights(
  { store, isColleague, getSelf, pack, post }: Channel,
  { others, sharedWith, isVouched, unseenIn }: GroupBook,
  { tell }: Newsroom,
) {
  /** By group, whose record wasn't taken: they are asked for it once they have a say there. */
  const refused = new Map<string, Set<string>>();
  const ask = ({ groupId }: GroupInfo, members: string[]) =>
    post(members, pack('GROUP_INFO_REQ', { groupId }));

  const otherAdminsOf = (group: GroupInfo): string[] =>
    [...adminsOf(group)].filter(id => id !== getSelf().deviceId);

  const vouches = (deviceId: string): boolean =>
    isColleague(deviceId) || sharedWith(deviceId).some(isVouched);

  /** Whether somebody has let this user in again since they left, and not just kept them listed. */
  function isBackIn(held: GroupInfo, received: ReceivedGroup, from: string): boolean {
    const ownId = getSelf().deviceId;
    if (hasTimes(received)) return hasComeAfter(cameBy(held, ownId), received, ownId);
    // An older version doesn't note when somebody came. Its user means it if they had heard that this one was out.
    const isUnaware = store.getUntold(from).some(({ topic, id }) => topic === 'left' && id === held.groupId);
    return lists(received, ownId) && !isUnaware;
  }

  /** Tells once more that this user is out: else they would be listed for good, and never answer. */
  function leaveAgain(held: GroupInfo, received: ReceivedGroup, from: string): void {
    if (!lists(received, getSelf().deviceId)) return;
    tell({ topic: 'left', id: held.groupId }, isGroupAdmin(held, from) ? others(received) : [from]);
  }

  /**
   * Whether the record comes from somebody who has become an administrator since this user is out. From a stranger it
   * isn't taken, nor from anybody who was out before: they would get all that this user has written there since.
   */
  const isLaterAdmin = (held: GroupInfo, received: ReceivedGroup, from: string): boolean =>
    !!held.left &&
    (lists(held, from) || (!cameBy(held, from) && store.hasWrittenIn(from))) &&
    isGroupAdmin(received, from);

  function refuse(held: GroupInfo, received: ReceivedGroup, from: string): void {
    const { groupId } = held;
    const ownId = getSelf().deviceId;
    const authors = keptAt(refused, groupId, () => new Set());
    const isFirst = !authors.has(from);
    authors.add(from);
    if (!isGroupAdmin(received, from)) return;
    // Whoever has a say, or had one until they went, may know who has it now.
    if (isFirst) ask(held, otherAdminsOf(held));
    const admins = adminsOf(held);
    // A stranger has let this user in again, and nobody is left there whose word would count: they hear that it failed.
    if (held.left && lists(received, ownId) && !others(received).some(id => admins.has(id)))
      post([from], pack('GROUP_LEAVE', { groupId, cameBy: cameBy(received, ownId) }));
  }

  return {
    /** Whether a group is real that a device tells of. */
    vouches,

    /** Whether somebody's record changes the one that is held. Until there is one, anybody's does. */
    mayChange(held: GroupInfo, received: ReceivedGroup, from: string): boolean {
      if (held.hasQuit && (held.pendingInfo || !isBackIn(held, received, from))) {
        leaveAgain(held, received, from);
        return false;
      }
      if (held.pendingInfo || isGroupAdmin(held, from) || isLaterAdmin(held, received, from)) return true;
      if (isGroupAdmin({ ...held, gone: unseenIn(held) }, from)) return true;
      if (isAhead(received, held)) refuse(held, received, from);
      return false;
    },

    /** To be called when a peer is back: it may know why somebody else looks after a group now. */
    askAbout(peerId: string): void {
      for (const group of store.getGroups())
        if (refused.get(group.groupId)?.size && isGroupAdmin(group, peerId)) ask(group, [peerId]);
    },

    /**
     * What a new administrator has changed was refused so far, also if they have left since. And of a group that this
     * device first hears of, they know more than somebody who may have been away.
     */
    askNewAdmins(before: GroupInfo | undefined, group: GroupInfo, from: string): void {
      const { groupId } = group;
      // Where nobody looks after the group any more, everyone would ask everyone.
      const known = isAbandoned(group) ? adminsOf(group) : before && adminsOf(before);
      const admins = otherAdminsOf(group).filter(
        id => id !== from && (refused.get(groupId)?.has(id) || !known?.has(id)),
      );
      for (const id of admins) refused.get(groupId)?.delete(id);
      ask(group, admins);
    },
  };
}
export type GroupRights = ReturnType<typeof createGroupRights>;
