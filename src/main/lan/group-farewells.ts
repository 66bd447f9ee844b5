import { type GroupInfo, isGroupAdmin } from '../../shared/people.ts';
import { lists } from './group-records.ts';
import type { Messages } from './messages.ts';
import type { Channel } from './packets.ts';

/**
 * Tells members that this device has left a group, or has put them out of it: at once, or when they are next seen,
 * until they have heard. Else they go on writing to somebody who never answers, or to a group that doesn't hear them.
 */
export function createFarewells(
  { store, getSelf, getPeer, now, pack, post }: Channel,
  { tell, whenTold }: Messages,
  groups: {
    invite: (group: GroupInfo, reader: string) => Buffer;
    /** Sends a member what it hasn't got yet; false when it can't be reached. */
    flushGroup: (groupId: string, member: string) => Promise<boolean>;
  },
) {
  async function sayFarewell(groupId: string, member: string): Promise<void> {
    const group = store.getGroup(groupId)!;
    // Nobody else may tell of the last changes, above all of who looks after the group now.
    if (isGroupAdmin(group, getSelf().deviceId)) post([member], groups.invite(group, member));
    // What was written before is still to be read.
    if (lists(group, member) && !(await groups.flushGroup(groupId, member))) return;
    const told = { topic: 'left', id: groupId, version: now() };
    await tell(member, () => pack('GROUP_LEAVE', { groupId }), told);
  }

  const sayPutOut = (groupId: string, member: string) => {
    const told = { topic: 'putOut', id: groupId, version: now() };
    return tell(member, () => groups.invite(store.getGroup(groupId)!, member), told);
  };

  for (const [topic, waiting] of [
    ['left', 'untold'],
    ['putOut', 'unaware'],
  ] as const)
    whenTold(topic, (groupId, member) => {
      const group = store.getGroup(groupId);
      if (group?.[waiting]?.includes(member))
        store.upsertGroup({ ...group, [waiting]: group[waiting].filter(other => other !== member) });
    });

  return {
    /** For a group that was left, and members who stand in its `untold`. */
    sayFarewells(groupId: string, members: string[]): void {
      for (const member of members) if (getPeer(member)?.online) void sayFarewell(groupId, member);
    },
    /** To be called when a peer is back. */
    async sayAgain(peerId: string): Promise<void> {
      for (const { groupId, untold, unaware, left } of store.getGroups()) {
        if (left && untold?.includes(peerId)) await sayFarewell(groupId, peerId);
        if (!left && unaware?.includes(peerId)) await sayPutOut(groupId, peerId);
      }
    },
  };
}
export type Farewells = ReturnType<typeof createFarewells>;
