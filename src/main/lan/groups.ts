/**
 * Groups without a server: every member keeps its own copy of the record, a message goes from its author to each other
 * member, and a change travels as the whole new record.
 */
import { randomUUID } from 'node:crypto';
import { isId, isTime } from '../../shared/fields.ts';
import { bodyOf, messageFromBody } from '../../shared/messages/bodies.ts';
import { ANNOUNCE_CHAT_ID, isLocalChat } from '../../shared/messages/chats.ts';
import type { MessageExtras, MessageKind, StoredMessage } from '../../shared/messages/kinds.ts';
import { authorOf, latest } from '../../shared/messages/log.ts';
import {
  type GroupInfo,
  type GroupMember,
  isAbandoned,
  isGroupAdmin,
  othersIn,
} from '../../shared/people.ts';
import { DAY_MS } from '../../shared/units.ts';
import { createFarewells } from './group-farewells.ts';
import {
  changedAt,
  combined,
  dated,
  isAhead,
  isPutOut,
  lists,
  MAX_MEMBERS,
  MAX_NAME,
  readGroup,
  recordFor,
  UNKNOWN_MEMBER,
} from './group-records.ts';
import type { Messages } from './messages.ts';
import { type Answer, ageOf, type Channel, type Receiver } from './packets.ts';

const NEW_GROUP = 'Nhóm mới';
/** Until the record of a group arrives that is first met through a message. */
const PLACEHOLDER = 'Nhóm';
/** Clocks may be wrong by years. But once time has ended in a group, nobody could change it, or put its author out. */
const FAR_MS = 100 * 365 * DAY_MS;

export function createGroups(channel: Channel, messages: Messages) {
  const { write, take, acknowledge, asNews } = messages;
  const { store, events, getSelf, getPeer, now, pack, send, renew, post } = channel;
  const others = (group: Pick<GroupInfo, 'members'>) => othersIn(group, getSelf().deviceId);
  /** Everyone in the group sees the name, so it is to be right also for a colleague who isn't here today. */
  const asMember = (deviceId: string, name = UNKNOWN_MEMBER): GroupMember => ({
    deviceId,
    name: nameOf(deviceId) ?? name,
  });
  const nameOf = (deviceId: string): string | undefined =>
    deviceId === getSelf().deviceId ? getSelf().name : (getPeer(deviceId) ?? store.getPeer(deviceId))?.name;

  /** Stores the record, with the names that people have now, and tells of it. */
  function save(group: GroupInfo): GroupInfo {
    const before = store.getGroup(group.groupId);
    // Whoever is away, or has just vanished, hears from each administrator when next seen that they were put out.
    const isToTell = !group.left && isGroupAdmin(group, getSelf().deviceId);
    const gone = before?.members.filter(({ deviceId }) => isToTell && isPutOut(group, deviceId)) ?? [];
    store.upsertGroup({
      ...group,
      ...(gone.length && { unaware: [...(group.unaware ?? []), ...gone.map(({ deviceId }) => deviceId)] }),
      members: group.members.map(({ deviceId, name }) => asMember(deviceId, name)),
    });
    const saved = store.getGroup(group.groupId)!;
    for (const id of before?.putOut ?? []) if (lists(saved, id) && !lists(before!, id)) renew(id);
    events.emit('group', saved);
    return saved;
  }

  /** What this device alone knows stays here. */
  const invite = ({ left, untold, unaware, pendingInfo, joinedTs, ...group }: GroupInfo, reader?: string) =>
    pack('GROUP_INVITE', { group: reader === undefined ? group : recordFor(reader, group) });

  /** Whoever was a member before or is one now learns of the change: a removed member by not being listed any more. */
  function publish(group: GroupInfo, changes?: Partial<GroupInfo>): GroupInfo {
    const before = others(group);
    const next = { ...group, ...changes, changedTs: Math.max(now(), changedAt(group) + 1) };
    const changed = save(dated(group, next));
    post([...new Set([...before, ...others(changed)])], invite(changed));
    return changed;
  }

  function change(groupId: string, edit: (group: GroupInfo) => Partial<GroupInfo> | null): GroupInfo | null {
    const group = store.getGroup(groupId);
    if (!group) return null;
    const admins = isAbandoned(group) ? [getSelf().deviceId] : group.admins;
    const changes = edit({ ...group, admins });
    return changes ? publish(group, { admins, ...changes }) : group;
  }

  const messageFrame = (message: StoredMessage, fromName = getSelf().name) =>
    pack('GROUP_MSG', {
      id: message.id,
      groupId: message.peerId,
      fromName,
      ts: message.ts,
      age: ageOf(message, now()),
      body: bodyOf(message),
    });

  const operations = {
    createGroup(name: string, memberIds: string[]): GroupInfo {
      const { deviceId, name: ownName } = getSelf();
      const group = {
        groupId: randomUUID(),
        name: name.trim() || NEW_GROUP,
        createdBy: deviceId,
        createdTs: now(),
        members: [{ deviceId, name: ownName }, ...memberIds.map(id => asMember(id))],
        changes: [],
      };
      store.upsertGroup(group);
      post(memberIds, invite(group));
      return group;
    },

    /** Settles after the first attempt to reach every other member. */
    async sendGroupRich(groupId: string, kind: MessageKind, text: string, extras?: MessageExtras) {
      const message = write(groupId, kind, text, { delivery: {}, ...extras });
      const group = store.getGroup(groupId);
      // Whoever misses it gets it when next seen: the delivery map has no entry for them.
      if (group) await flushToPresent(groupId, others(group));
      return message;
    },

    leaveGroup(groupId: string): void {
      const known = store.getGroup(groupId);
      if (!known) return;
      const group = handOver(known);
      save({ ...group, left: true, untold: [...new Set([...others(group), ...(group.unaware ?? [])])] });
      farewells.sayFarewells(groupId, others(group));
    },

    addMembers(groupId: string, memberIds: string[]) {
      const changed = change(groupId, group => {
        const added = [...new Set(memberIds)].filter(id => !lists(group, id));
        return { members: [...group.members, ...added.map(id => asMember(id))] };
      });
      for (const member of memberIds) handOverNotebook(groupId, member);
      void flushToPresent(groupId, memberIds);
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

  /**
   * It stays left, and its record as it was. Who was put out isn't listed any more, and may be let in again; in a
   * version before they stayed out all the same, though listed.
   */
  const isLeftByChoice = (group: GroupInfo) =>
    !!group.left && (!!group.pendingInfo || (!!group.untold && lists(group, getSelf().deviceId)));

  /** Without an administrator nobody could ever change the group again. Who is there hears of it at once. */
  function handOver(group: GroupInfo): GroupInfo {
    const rest = others(group);
    const isLast = isGroupAdmin(group, getSelf().deviceId) && !rest.some(id => isGroupAdmin(group, id));
    const heir = rest.find(member => getPeer(member)?.online) ?? rest[0];
    return (isLast && heir && operations.setGroupAdmin(group.groupId, heir, true)) || group;
  }

  /** The groups in which this device takes part together with a peer. */
  const sharedWith = (peerId: string): GroupInfo[] =>
    store.getGroups().filter(group => !group.left && !group.pendingInfo && lists(group, peerId));

  /** Administrators hand a member that came back the record it may have missed. Whoever has none yet asks for it. */
  function inviteAgain(peerId: string): void {
    for (const { groupId, pendingInfo, createdBy } of store.getGroups())
      if (pendingInfo && createdBy === peerId) post([peerId], pack('GROUP_INFO_REQ', { groupId }));
    for (const group of sharedWith(peerId)) {
      if (!isGroupAdmin(group, getSelf().deviceId)) continue;
      post([peerId], invite(group));
      handOverNotebook(group.groupId, peerId);
    }
  }

  /**
   * Each author sends the own messages to a new member, but whoever wrote the notebook last may be away, and what the
   * new member saved would replace everyone's text. A copy that comes later is dropped by its id.
   */
  function handOverNotebook(groupId: string, memberId: string): void {
    const text = latest(store.getOfKind(groupId, 'note-update'));
    if (text) post([memberId], messageFrame(text, text.out ? undefined : (text.senderName ?? '')));
  }

  /** To be called when a device, or this one, has another name. */
  function renameMember(deviceId: string): void {
    const name = nameOf(deviceId);
    for (const group of store.getGroups())
      if (group.members.some(member => member.deviceId === deviceId && member.name !== name)) save(group);
  }

  /** The author of each message sends it, also to members who joined later; false when the member can't be reached. */
  async function flushGroupsTo(peerId: string): Promise<boolean> {
    const left = store.getGroups().filter(group => isLeftByChoice(group) && lists(group, peerId));
    for (const { groupId } of [...sharedWith(peerId), ...left])
      if (!(await flushGroup(groupId, peerId))) return false;
    return true;
  }

  async function flushToPresent(groupId: string, members: string[]): Promise<void> {
    const present = members.filter(member => getPeer(member)?.online);
    await Promise.all(present.map(member => flushGroup(groupId, member)));
  }

  /** Sends what a member hasn't acknowledged, in the order of writing; false when it can't be reached. */
  async function flushGroup(groupId: string, member: string): Promise<boolean> {
    for (const message of store.getPendingGroupFor(groupId, member)) {
      if (message.deleted) continue; // while those before it were sent
      if ((await send(member, () => messageFrame(message), message.id)) === 'unreachable') return false;
    }
    return true;
  }

  const farewells = createFarewells(channel, messages, { invite, flushGroup });

  /** Somebody hasn't heard it, or has let this user in again, who would be listed for good and never answer. */
  function leaveAgain(held: GroupInfo, members: string[]): void {
    store.upsertGroup({
      ...held,
      untold: [...new Set([...(held.untold ?? []), ...members])].slice(-MAX_MEMBERS),
    });
    farewells.sayFarewells(held.groupId, members);
  }

  /** Who was removed while away would go on writing, and never see an answer. */
  function setRight(group: GroupInfo, from: string, answer: Answer): void {
    if (!group.left && isGroupAdmin(group, getSelf().deviceId) && !lists(group, from))
      answer(() => invite(group, from));
  }

  /** Chats of every sort share one space of ids, and a new group must not take the place of another chat. */
  const isGroupId = (id: unknown): id is string => {
    if (!isId(id) || id === ANNOUNCE_CHAT_ID || isLocalChat(id)) return false;
    const isDevice =
      id === getSelf().deviceId || getPeer(id) || store.getPeer(id) || store.getFingerprint(id);
    return !isDevice || !!store.getGroup(id);
  };

  const receivers = {
    GROUP_INVITE({ group }, from) {
      const received = readGroup(group);
      if (!received || !isGroupId(received.groupId) || changedAt(received) > now() + FAR_MS) return;
      const held = store.getGroup(received.groupId);
      const isKnown = held && !held.pendingInfo;
      const ownId = getSelf().deviceId;
      if (held && isLeftByChoice(held)) {
        if (lists(received, ownId)) leaveAgain(held, isGroupAdmin(held, from) ? others(received) : [from]);
        return;
      }
      // Whoever is out hasn't heard which of the members has become an administrator since.
      const isLater = held?.left && lists(held, from) && isGroupAdmin(received, from);
      if (isKnown && !isGroupAdmin(held, from) && !isLater) return;
      const record = isKnown ? combined(held, received) : received;
      if (!record) return;
      const isMember = lists(record, ownId);
      if (!held && !isMember) return; // it was put out before it has ever heard of the group
      const isRemoved = !!held && !held.left && lists(held, ownId) && !isMember;
      const saved = save({
        name: PLACEHOLDER,
        createdBy: from,
        createdTs: now(),
        ...held,
        ...record,
        // An administrator may change everything but who the creator is.
        ...(isKnown && { createdBy: held.createdBy }),
        left: !isMember || undefined,
        pendingInfo: false,
        joinedTs: held && !held.left ? held.joinedTs : now(),
      });
      if (isRemoved) events.emit('kicked', { groupId: saved.groupId, groupName: saved.name });
      if (!held || saved.left) return;
      // Otherwise new members see questions without answers, and polls without votes, until everyone has written again.
      void flushToPresent(
        saved.groupId,
        others(saved).filter(member => !lists(held, member)),
      );
      if (!isKnown) return;
      // What a new administrator has changed was refused so far.
      const news = others(saved).filter(
        id => id !== from && isGroupAdmin(saved, id) && !isGroupAdmin(held, id),
      );
      post(news, pack('GROUP_INFO_REQ', { groupId: saved.groupId }));
      // Two have changed it without hearing of each other, and nobody has the whole of it yet.
      if (isGroupAdmin(saved, ownId) && isAhead(held, received) && isAhead(received, held)) publish(saved);
    },

    GROUP_MSG({ id, groupId, fromName, ts, age, body }, from, answer) {
      if (!isId(id) || !body || !isGroupId(groupId)) return;
      const held = store.getById(id);
      if (held ? authorOf(held) === from : store.hasMessage(id)) return acknowledge(id, answer);
      const sentAt = isTime(ts) ? ts : now();
      if (!store.getGroup(groupId)) {
        save({
          groupId,
          name: PLACEHOLDER,
          createdBy: from,
          createdTs: sentAt,
          members: [],
          pendingInfo: true,
          joinedTs: now(),
        });
        answer(() => pack('GROUP_INFO_REQ', { groupId }));
      }
      const group = store.getGroup(groupId)!;
      if (isPutOut(group, from)) return setRight(group, from, answer);
      take(messageFromBody(id, groupId, from, sentAt, body, fromName), asNews(age, group.joinedTs), age);
      acknowledge(id, answer);
      setRight(group, from, answer);
    },

    GROUP_INFO_REQ({ groupId }, from, answer) {
      const group = typeof groupId === 'string' && store.getGroup(groupId);
      if (!group || group.left || group.pendingInfo) return;
      if (lists(group, from) || isPutOut(group, from)) answer(() => invite(group, from));
    },

    GROUP_LEAVE({ groupId }, from) {
      const group = typeof groupId === 'string' && store.getGroup(groupId);
      if (!group || !lists(group, from)) return;
      const members = group.members.filter(({ deviceId }) => deviceId !== from);
      // The record of somebody who doesn't know it yet counts as older, but any change of an administrator as newer.
      save(dated(group, { ...group, members, changedTs: changedAt(group) + 1 }));
    },

    GROUP_TYPING({ groupId, fromName }, from) {
      const group = typeof groupId === 'string' && store.getGroup(groupId);
      if (!group || !lists(group, from)) return;
      events.emit('typing', {
        peerId: group.groupId,
        from,
        senderName: typeof fromName === 'string' ? fromName.slice(0, MAX_NAME) : undefined,
      });
    },
  } satisfies Record<string, Receiver>;

  return {
    receivers,
    operations,
    sharedWith,
    inviteAgain,
    sayAgain: farewells.sayAgain,
    flushGroupsTo,
    renameMember,
  };
}
export type Groups = ReturnType<typeof createGroups>;
