import { keptAt } from '../../../shared/maps.ts';
import {
  type GroupInfo,
  type GroupMember,
  isAbandoned,
  isGroupAdmin,
  othersIn,
} from '../../../shared/people.ts';
import type { Newsroom } from '../messages/news.ts';
import type { Channel } from '../packets.ts';
import { createAbsences } from './absences.ts';
import { changedAt, dated, hasNewMember, isPutOut, lists, recordFor, UNKNOWN_MEMBER } from './records.ts';

/** This device's copies of the groups' records, and how a change of one reaches the members. */
export function createGroupBook(channel: Channel, { note, say }: Newsroom) {
  const { store, events, isColleague, getSelf, now, pack, renew, post } = channel;
  const { notice, goneFrom, unseenIn } = createAbsences(channel);
  const others = (group: Pick<GroupInfo, 'members'>) => othersIn(group, getSelf().deviceId);
  /** Everyone in the group sees the name, so it is to be right also for a colleague who isn't here today. */
  const asMember = (deviceId: string, name = UNKNOWN_MEMBER): GroupMember => ({
    deviceId,
    name: nameOf(deviceId) ?? name,
  });
  const nameOf = (deviceId: string): string | undefined =>
    deviceId === getSelf().deviceId ? getSelf().name : store.getPeer(deviceId)?.name;

  /** By group, whose messages weren't taken. They are to send them again once its record allows it. */
  const unheard = new Map<string, Set<string>>();
  const refuse = (groupId: string, author: string) =>
    void keptAt(unheard, groupId, () => new Set()).add(author);

  /** Stores the record, with the names that people have now, and tells of it. */
  function save(record: GroupInfo): GroupInfo {
    const before = store.getGroup(record.groupId);
    const gone = goneFrom(record);
    const group = {
      ...record,
      gone: gone.length ? gone : undefined,
      members: record.members.map(({ deviceId, name }) => asMember(deviceId, name)),
    };
    // Whoever was put out hears it from each administrator, also when next seen.
    const isToTell = !group.left && isGroupAdmin(group, getSelf().deviceId);
    const putOut = new Set(isToTell ? group.putOut : []);
    const out = before ? others(before).filter(id => putOut.has(id) && !lists(group, id)) : [];
    if (out.length) note({ topic: 'putOut', id: group.groupId }, out);
    store.upsertGroup(group);
    say(out);
    const saved = store.getGroup(group.groupId)!;
    for (const author of saved.left ? [] : (unheard.get(saved.groupId) ?? [])) {
      if (isPutOut(saved, author)) continue;
      unheard.get(saved.groupId)!.delete(author);
      renew(author);
    }
    events.emit('group', saved);
    return saved;
  }

  /** What this device alone knows stays here. */
  const invite = (
    {
      left,
      hasQuit,
      gone,
      pendingInfo,
      joinedTs,
      letInTs,
      aheadMs = 0,
      isVouched,
      toldBy,
      ...group
    }: GroupInfo,
    reader?: string,
  ) =>
    pack('GROUP_INVITE', {
      group: reader === undefined ? group : recordFor(reader, group),
      now: now() + aheadMs,
    });

  function publish(group: GroupInfo, changes?: Partial<GroupInfo>): GroupInfo {
    const next = { ...group, ...changes, changedTs: Math.max(now(), changedAt(group) + 1) };
    if (hasNewMember(group, next)) next.aheadMs = next.changedTs - now();
    const changed = save(dated(group, next));
    post(others(changed), invite(changed));
    return changed;
  }

  function change(groupId: string, edit: (group: GroupInfo) => Partial<GroupInfo> | null): GroupInfo | null {
    const group = store.getGroup(groupId);
    if (!group) return null;
    const stayed = group.admins?.filter(id => lists(group, id)) ?? [];
    const admins = isAbandoned(group) ? [...new Set([...stayed, getSelf().deviceId])] : group.admins;
    const changes = edit({ ...group, admins });
    return changes ? publish(group, { admins, ...changes }) : group;
  }

  /** The groups in which this device takes part together with a peer. */
  const sharedWith = (peerId: string): GroupInfo[] =>
    store.getGroups().filter(group => !group.left && !group.pendingInfo && lists(group, peerId));

  /** Whether the user has made it, or knows who has told of it. */
  const isVouched = (group: GroupInfo): boolean =>
    !!group.isVouched || (group.toldBy !== undefined && isColleague(group.toldBy));

  /** To be called when a device is seen, gone or called otherwise, also for this one's new name. */
  function memberChanged(deviceId: string): void {
    if (deviceId !== getSelf().deviceId) notice();
    const name = nameOf(deviceId);
    for (const group of store.getGroups()) {
      const member = group.members.find(each => each.deviceId === deviceId);
      if (member && (member.name !== name || hasOtherGone(group))) save(group);
    }
  }
  const hasOtherGone = (group: GroupInfo) => `${goneFrom(group)}` !== `${group.gone ?? []}`;
  for (const group of store.getGroups()) if (hasOtherGone(group)) save(group);

  return {
    others,
    asMember,
    unseenIn,
    save,
    refuse,
    invite,
    publish,
    change,
    sharedWith,
    isVouched,
    memberChanged,
  };
}
export type GroupBook = ReturnType<typeof createGroupBook>;
