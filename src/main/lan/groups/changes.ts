import type { MessageExtras, MessageKind, StoredMessage } from '../../../shared/messages/kinds.ts';
import { adminsOf, type GroupInfo, isGroupAdmin } from '../../../shared/people.ts';
import type { Topic } from '../../store/waiting.ts';
import { newGroupId } from '../ids.ts';
import type { Messages } from '../messages/messages.ts';
import type { Newsroom, Speaker } from '../messages/news.ts';
import type { Channel } from '../packets.ts';
import type { GroupBook } from './book.ts';
import type { GroupDelivery } from './delivery.ts';
import { cameBy, lists } from './records.ts';

const NEW_GROUP = 'Nhóm mới';

/** What this device's user does with groups. Whoever calls has made sure that they may. */
export function createGroupChanges(
  { store, getSelf, getPeer, now, pack, post, send }: Channel,
  { write }: Messages,
  { others, asMember, save, invite, change }: GroupBook,
  { handOverNotebook, flushToPresent }: GroupDelivery,
  { say, tell }: Newsroom,
) {
  const operations = {
    createGroup(name: string, memberIds: string[]): GroupInfo {
      const { deviceId, name: ownName } = getSelf();
      const createdTs = now();
      const group = {
        groupId: newGroupId(),
        name: name.trim() || NEW_GROUP,
        createdBy: deviceId,
        createdTs,
        members: [{ deviceId, name: ownName }, ...memberIds.map(id => asMember(id))],
        changes: [],
        joinedTs: createdTs,
        isVouched: true,
      };
      store.upsertGroup(group);
      post(memberIds, invite(group));
      return group;
    },

    /** Answers what is stored, like `sendRich`. */
    sendGroupRich(groupId: string, kind: MessageKind, text: string, extras?: MessageExtras): StoredMessage {
      const message = write(groupId, kind, text, { delivery: {}, ...extras });
      const group = store.getGroup(groupId);
      // Whoever misses it gets it when next seen: the delivery map has no entry for them.
      if (group) void flushToPresent(groupId, others(group));
      return message;
    },

    leaveGroup(groupId: string): void {
      const known = store.getGroup(groupId);
      if (!known) return;
      const group = handOver(known);
      tell({ topic: 'left', id: groupId }, others(group), () =>
        save({ ...group, left: true, hasQuit: true }),
      );
    },

    /**
     * To be called before this device forgets its groups; settles when whoever is there has the news. The user stays
     * in them: the forgotten data may go on at another computer.
     */
    async handOverGroups(): Promise<void> {
      const sent = store.getGroups().flatMap(known => {
        const group = known.left ? known : handOver(known);
        // Once more than the change itself, for which nobody can wait.
        return group === known ? [] : others(group).map(id => send(id, () => invite(group, id)));
      });
      await Promise.all(sent);
    },

    addMembers(groupId: string, memberIds: string[]) {
      const changed = change(groupId, group => {
        const added = [...new Set(memberIds)].filter(id => !lists(group, id));
        return { members: [...group.members, ...added.map(id => asMember(id))] };
      });
      for (const member of memberIds) handOverNotebook(groupId, member);
      void flushToPresent(groupId, memberIds);
      say(memberIds);
      return changed;
    },

    removeMember: (groupId: string, memberId: string) =>
      change(groupId, ({ createdBy, members, admins, putOut = [] }) => {
        if (memberId === createdBy || !lists({ members }, memberId)) return null;
        return {
          putOut: [...putOut, memberId],
          members: members.filter(({ deviceId }) => deviceId !== memberId),
          admins: admins?.filter(id => id !== memberId),
        };
      }),

    renameGroup: (groupId: string, name: string) =>
      change(groupId, group => ({ name: name.trim() || group.name })),

    setGroupAvatar: (groupId: string, avatar?: string) =>
      change(groupId, () => ({ avatar: avatar || undefined })),

    /** An emptied list still travels, or the others would keep theirs. */
    setGroupAdmin: (groupId: string, memberId: string, isAdmin: boolean) =>
      change(groupId, ({ createdBy, admins = [] }) => {
        if (memberId === createdBy) return null;
        const rest = admins.filter(id => id !== memberId);
        if (!isAdmin) return { admins: rest };
        return { admins: admins.includes(memberId) ? admins : [...admins, memberId] };
      }),

    sendGroupTyping(groupId: string): void {
      const group = store.getGroup(groupId);
      if (group && !group.left)
        post(others(group), pack('GROUP_TYPING', { groupId, fromName: getSelf().name }));
    },
  };

  /** Without an administrator nobody could ever change the group again. Who is there hears of it at once. */
  function handOver(group: GroupInfo): GroupInfo {
    const rest = others(group);
    const admins = adminsOf(group);
    const isLast = admins.has(getSelf().deviceId) && !rest.some(id => admins.has(id));
    const heir = rest.find(member => getPeer(member)?.online) ?? rest[0];
    return (isLast && heir && operations.setGroupAdmin(group.groupId, heir, true)) || group;
  }

  return {
    operations,
    /** Whoever doesn't hear that this user has left, or that they are out themselves, writes on and gets no answer. */
    speakers: {
      left(groupId, reader) {
        const group = store.getGroup(groupId);
        if (!group?.left) return undefined;
        // What an administrator has changed last nobody else may tell, above all who looks after the group now.
        const last = () => (isGroupAdmin(group, getSelf().deviceId) ? [invite(group, reader)] : []);
        const leave = { groupId, cameBy: cameBy(group, getSelf().deviceId) };
        return () => Buffer.concat([...last(), pack('GROUP_LEAVE', leave)]);
      },
      putOut(groupId, reader) {
        const group = store.getGroup(groupId);
        return group && !lists(group, reader) ? () => invite(group, reader) : undefined;
      },
    } satisfies Partial<Record<Topic, Speaker>>,
  };
}
