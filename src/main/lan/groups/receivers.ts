import { isId, isTime } from '../../../shared/fields.ts';
import { keep } from '../../../shared/maps.ts';
import { messageFromBody } from '../../../shared/messages/bodies.ts';
import { isWithOthers } from '../../../shared/messages/chats.ts';
import { authorOf } from '../../../shared/messages/log.ts';
import { type GroupInfo, isGroupAdmin, MAX_NAME } from '../../../shared/people.ts';
import { DAY_MS } from '../../../shared/units.ts';
import type { Messages } from '../messages/messages.ts';
import type { Newsroom } from '../messages/news.ts';
import type { Answer, Channel, Receiver } from '../packets.ts';
import type { GroupBook } from './book.ts';
import type { GroupDelivery } from './delivery.ts';
import {
  cameBy,
  changedAt,
  combined,
  dated,
  hasComeAfter,
  hasNewMember,
  isAhead,
  isNamedAdmin,
  isPutOut,
  lists,
  type ReceivedGroup,
  readGroup,
} from './records.ts';
import type { GroupRights } from './rights.ts';

/** What a group is called whose first message comes before its record. */
const PLACEHOLDER = 'Nhóm';
/**
 * Clocks may be wrong by years. But each change is later than the one before: after one from the end of time nobody
 * could change the group any more, or put that author out.
 */
const FAR_MS = 100 * 365 * DAY_MS;

const MAX_FAREWELLS = 1_000;

/** What the members of a group say to this device. */
export function receiveGroups(
  channel: Channel,
  { take, acknowledge, asNews }: Messages,
  { others, save, refuse, invite, publish }: GroupBook,
  { flushToPresent }: GroupDelivery,
  { vouches, mayChange, askNewAdmins }: GroupRights,
  { note, say }: Newsroom,
) {
  const { store, events, getSelf, getPeer, now, pack } = channel;

  /** Tells an author who was put out while away: they would go on writing, and never see an answer. */
  function setRight(group: GroupInfo, from: string, answer: Answer): void {
    if (!group.left && isGroupAdmin(group, getSelf().deviceId) && !lists(group, from))
      answer(() => invite(group, from));
  }

  /** By when those had come who have left: a record that still lists them may arrive after their farewell. */
  const farewells = new Map<string, number>();
  const farewellOf = (groupId: string, member: string) => `${groupId} ${member}`;
  function withoutGone(record: ReceivedGroup): ReceivedGroup {
    const hasLeft = (id: string) => {
      const leftTs = farewells.get(farewellOf(record.groupId, id));
      return leftTs !== undefined && leftTs >= cameBy(record, id);
    };
    return { ...record, members: record.members.filter(({ deviceId }) => !hasLeft(deviceId)) };
  }

  /** Chats of every sort share one space of ids, and a new group must not take the place of another chat. */
  const isGroupId = (id: unknown): id is string => {
    if (!isId(id) || !isWithOthers(id)) return false;
    const isDevice =
      id === getSelf().deviceId || getPeer(id) || store.getPeer(id) || store.getFingerprint(id);
    return !isDevice || !!store.getGroup(id);
  };

  /** Whether somebody's record of a group counts here. */
  function isTaken(received: ReceivedGroup, from: string): boolean {
    if (!isGroupId(received.groupId) || changedAt(received) > now() + FAR_MS) return false;
    const held = store.getGroup(received.groupId);
    // The user has left it before its record came.
    if (held?.hasQuit && held.pendingInfo) store.upsertGroup({ ...held, ...received, pendingInfo: false });
    return !held || mayChange(held, received, from);
  }

  /** Until the record of a group has come, only its messages tell of it. */
  const toldOf = (held: GroupInfo | undefined) => (held?.pendingInfo ? undefined : held);

  /** What becomes of the held record; nothing where the received one says nothing new. */
  function recordWith(
    held: GroupInfo | undefined,
    received: ReceivedGroup,
    from: string,
    aheadMs: number,
  ): GroupInfo | undefined {
    const ownId = getSelf().deviceId;
    const known = toldOf(held);
    const current = known ? combined(known, received) : received;
    if (!current) return;
    // This user is no administrator any more. What they have changed since then, the others have refused.
    if (known && isNamedAdmin(known, ownId) && !isNamedAdmin({ ...known, ...current }, ownId))
      Object.assign(current, received);
    const record = withoutGone(current);
    const isMember = lists(record, ownId);
    if (!held && !isMember) return; // this user was put out before they ever heard of the group
    const letInAgo = now() + aheadMs - cameBy(received, ownId);
    return {
      name: PLACEHOLDER,
      createdBy: from,
      createdTs: now(),
      ...held,
      ...record,
      // An administrator may change everything but who the creator is.
      ...(known && { createdBy: known.createdBy }),
      left: !isMember || undefined,
      hasQuit: undefined,
      pendingInfo: false,
      joinedTs: held && !held.left ? held.joinedTs : now(),
      letInTs: known && !known.left ? known.letInTs : now() - Math.max(0, letInAgo),
      aheadMs: hasNewMember(known, record) ? aheadMs : known?.aheadMs,
      isVouched: held?.isVouched || vouches(from) || undefined,
      toldBy: known?.toldBy ?? from,
    };
  }

  /** Tells the user and the others what a received record has changed. */
  function spread(
    held: GroupInfo | undefined,
    received: ReceivedGroup,
    saved: GroupInfo,
    from: string,
  ): void {
    const ownId = getSelf().deviceId;
    const { groupId, name: groupName } = saved;
    if (saved.left) {
      if (held && !held.left && lists(held, ownId)) events.emit('kicked', { groupId, groupName });
      return;
    }
    const known = toldOf(held);
    askNewAdmins(known, saved, from);
    if (!held) return;
    // While this user was out, also before they heard of it, nobody took what they changed. Clocks may be hours apart.
    const outTs = cameBy(held, ownId);
    const isBack = hasComeAfter(outTs, saved, ownId);
    for (const { id, editedTs = 0, delivery } of isBack ? store.getMessages(groupId) : [])
      if (delivery && editedTs > outTs - DAY_MS) note({ topic: 'changed', id }, Object.keys(delivery));
    // Otherwise new members see questions without answers, and polls without votes, until everyone has written again.
    const before = new Set(isBack ? [] : others(held));
    const added = others(saved).filter(member => !before.has(member));
    void flushToPresent(groupId, added);
    say(added);
    if (!known || !isNamedAdmin(saved, ownId)) return;
    // Two have changed it without hearing of each other, and nobody has the whole of it yet.
    const isPartOfIt = isAhead(known, received) && isAhead(received, known);
    // Not everybody takes the word of a member who has stepped in for administrators that were away.
    if (isPartOfIt || !isNamedAdmin(known, from)) publish(saved);
  }

  return {
    GROUP_INVITE({ group, now: theirs }, from) {
      const received = readGroup(group);
      if (!received || !isTaken(received, from)) return;
      const held = store.getGroup(received.groupId);
      // Their clocks may be hours apart.
      const record = recordWith(held, received, from, isTime(theirs) ? theirs - now() : 0);
      if (record) spread(held, received, save(record), from);
    },

    GROUP_MSG({ id, groupId, fromName, ts, age, body }, from, answer) {
      if (!isId(id) || !body || !isGroupId(groupId)) return;
      const held = store.getById(id);
      if (held ? authorOf(held) === from : store.wasDeleted(id, from)) return acknowledge(id, answer);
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
      if (group.left || isPutOut(group, from)) {
        refuse(groupId, from);
        // Its author may not know that this user is out, or this device not yet that they are in again.
        return group.left ? answer(() => pack('GROUP_INFO_REQ', { groupId })) : setRight(group, from, answer);
      }
      take(
        messageFromBody(id, groupId, from, sentAt, body, fromName),
        asNews(age, group.letInTs ?? group.joinedTs),
        age,
      );
      acknowledge(id, answer);
      setRight(group, from, answer);
    },

    GROUP_INFO_REQ({ groupId }, from, answer) {
      const group = typeof groupId === 'string' && store.getGroup(groupId);
      if (!group || group.pendingInfo) return;
      // Of those who have left only an administrator answers: what they changed last, nobody else may tell.
      if (group.hasQuit && !isGroupAdmin(group, getSelf().deviceId)) return;
      if (lists(group, from) || isPutOut(group, from)) answer(() => invite(group, from));
    },

    GROUP_LEAVE({ groupId, cameBy: ts }, from) {
      const group = typeof groupId === 'string' && store.getGroup(groupId);
      // Whoever is out keeps the record as it was: else they would tell others that nobody looks after the group now.
      if (!group || group.left || !lists(group, from)) {
        // An older version doesn't say when, and nobody can let its user in again.
        const last = isTime(ts) ? ts : now();
        if (isId(groupId)) keep(farewells, farewellOf(groupId, from), last, MAX_FAREWELLS);
        return;
      }
      // Somebody has let them in again before this farewell came, or was repeated.
      if (isTime(ts) && hasComeAfter(ts, group, from)) return;
      const members = group.members.filter(({ deviceId }) => deviceId !== from);
      // The record of somebody who doesn't know it yet counts as older, but any change of an administrator as newer.
      const left = { ...group, members, changedTs: changedAt(group) + 1 };
      const saved = save(dated(group, left, cameBy(group, from) + 1));
      askNewAdmins(group, saved, from);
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
}
