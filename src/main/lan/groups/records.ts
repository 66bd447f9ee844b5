/** The record of a group: what a device reads of a received one, and how two of them become one. */
import { fields, isId, isTime, list } from '../../../shared/fields.ts';
import { type GroupInfo, MAX_NAME } from '../../../shared/people.ts';
import { isPortrait } from '../../picture-size.ts';

export const UNKNOWN_MEMBER = 'Không rõ';

/** Several times the largest office. */
const MAX_MEMBERS = 5_000;
const MAX_CHANGES = 2 * MAX_MEMBERS;

export type ReceivedGroup = Partial<GroupInfo> & Pick<GroupInfo, 'groupId' | 'members'>;

export const changedAt = ({ changedTs, createdTs = 0 }: Partial<GroupInfo>) => changedTs ?? createdTs;
export const lists = (group: Pick<GroupInfo, 'members'>, deviceId: string) =>
  group.members.some(member => member.deviceId === deviceId);

/**
 * An administrator put the device out, and nobody has let it in again. Of whoever left by themselves, what they wrote
 * before still counts.
 */
export const isPutOut = (group: Pick<GroupInfo, 'members' | 'putOut'>, deviceId: string) =>
  !!group.putOut?.includes(deviceId) && !lists(group, deviceId);

/** Whether somebody looks after the group by right, and didn't only step in for others. */
export const isNamedAdmin = ({ createdBy, admins }: GroupInfo, deviceId: string): boolean =>
  createdBy === deviceId || !!admins?.includes(deviceId);

const PARTS = ['name', 'avatar', 'admins'] as const;

export const idsOf = ({ members }: Pick<GroupInfo, 'members'>) =>
  new Set(members.map(({ deviceId }) => deviceId));

/** Whether somebody has come between two states of a record. */
export function hasNewMember(
  before: Pick<GroupInfo, 'members'> | undefined,
  after: Pick<GroupInfo, 'members'>,
): boolean {
  const known = idsOf(before ?? { members: [] });
  return after.members.some(({ deviceId }) => !known.has(deviceId));
}

/** Stands for all that has no time of its own. */
const REST = '*';
type Times = Map<string, number>;

/** An older version changes a record without noting when, and leaves the times as they were. */
export const hasTimes = ({ changes, changesTs, changedTs }: { [F in keyof GroupInfo]?: unknown }) =>
  !!changes && changesTs === changedTs;

/** When each member came or went, and each part became what it is; without such times, when the record was changed. */
const timesOf = (record: ReceivedGroup): Times =>
  new Map(hasTimes(record) ? record.changes : [[REST, changedAt(record)]]);
const timeOf = (times: Times, what: string): number => times.get(what) ?? times.get(REST) ?? 0;

/** The changed record, with the time of the change for each member who came or went and each part that is another. */
export function dated<G extends ReceivedGroup>(before: GroupInfo, after: G, ts = changedAt(after)): G {
  const [earlier, now] = [idsOf(before), idsOf(after)];
  const changed = [
    ...PARTS.filter(part => JSON.stringify(before[part]) !== JSON.stringify(after[part])),
    ...[...earlier].filter(id => !now.has(id)),
    ...[...now].filter(id => !earlier.has(id)),
  ];
  const changes = timesOf(before);
  for (const what of changed) {
    changes.delete(what); // the newest stand last
    changes.set(what, ts);
  }
  return {
    ...after,
    changes: [...changes].slice(-MAX_CHANGES),
    changesTs: after.changedTs,
    // Whoever is in again isn't put out any more, even if they leave by themselves later.
    putOut: after.putOut?.filter(id => !now.has(id)),
  };
}

/**
 * What a device may read of a record: where that doesn't list it any more, only what it knew when it went. So it learns
 * that it is out, but neither new names nor who has come since.
 */
export function recordFor(deviceId: string, group: GroupInfo): ReceivedGroup {
  if (lists(group, deviceId)) return group;
  const times = timesOf(group);
  const wasSo = (what: string) => timeOf(times, what) <= timeOf(times, deviceId);
  return {
    ...group,
    ...Object.fromEntries(PARTS.filter(part => !wasSo(part)).map(part => [part, undefined])),
    members: group.members.filter(member => wasSo(member.deviceId)),
    changes: group.changes?.filter(([what]) => wasSo(what)),
    putOut: group.putOut?.filter(wasSo),
  };
}

/** Whether a record knows of a change that the other one lacks. */
export function isAhead(record: ReceivedGroup, other: ReceivedGroup): boolean {
  const known = timesOf(other);
  return [...timesOf(record)].some(([what, ts]) => ts > timeOf(known, what));
}

/** By when a member had come, as far as this record knows. */
export const cameBy = (record: ReceivedGroup, deviceId: string): number => timeOf(timesOf(record), deviceId);

/** Whether a record says that a member came, or came again, later than that. An older version doesn't note it. */
export const hasComeAfter = (ts: number, record: ReceivedGroup, deviceId: string): boolean =>
  lists(record, deviceId) && hasTimes(record) && (timesOf(record).get(deviceId) ?? 0) > ts;

/** The held record with what the received one adds; nothing when that one is outdated. */
export function combined(held: GroupInfo, received: ReceivedGroup): ReceivedGroup | undefined {
  // An older version sends everything as its user knew it. One who was away would undo what others have changed since.
  if (!hasTimes(received)) {
    const isOutdated = received.changedTs !== undefined && received.changedTs < changedAt(held);
    return isOutdated ? undefined : dated(held, { ...held, ...received });
  }
  const here = timesOf(held);
  const there = timesOf(received);
  const isNewer = changedAt(received) >= changedAt(held);
  const lead = (what: string) => timeOf(there, what) - timeOf(here, what);
  const wins = (what: string) => (lead(what) ? lead(what) > 0 : isNewer);
  const isHeld = idsOf(held);
  const isReceived = idsOf(received);
  const parts = PARTS.filter(part => received[part] !== undefined && wins(part));
  const changes = [...new Set([...here.keys(), ...there.keys()])].map((what): [string, number] => [
    what,
    Math.max(timeOf(here, what), timeOf(there, what)),
  ]);
  const members = [
    ...received.members.filter(({ deviceId }) => wins(deviceId) || isHeld.has(deviceId)),
    ...held.members.filter(({ deviceId }) => !wins(deviceId) && !isReceived.has(deviceId)),
  ];
  if (members.length > MAX_MEMBERS) return undefined; // each record may bring others that are made up
  const isMember = idsOf({ members });
  const putOut = new Set([
    ...(held.putOut ?? []).filter(id => lead(id) <= 0),
    ...(received.putOut ?? []).filter(id => lead(id) >= 0),
  ]);
  const changedTs = Math.max(changedAt(held), changedAt(received));
  return {
    ...held,
    ...Object.fromEntries(parts.map(part => [part, received[part]])),
    members,
    putOut: [...putOut].filter(id => !isMember.has(id)).slice(-MAX_MEMBERS),
    changedTs,
    changes: changes.sort(([, a], [, b]) => a - b).slice(-MAX_CHANGES),
    changesTs: changedTs,
  };
}

/** The usable part of a received record. A field that is missing here keeps the value held for it. */
export function readGroup(received: unknown): ReceivedGroup | null {
  const { groupId, name, createdBy, createdTs, changedTs, members, admins, avatar } = fields(received);
  if (!isId(groupId) || !Array.isArray(members) || members.length > MAX_MEMBERS) return null;
  // What was changed later than the record itself could never be changed again.
  const latest = Number(changedTs ?? createdTs);
  const isChange = (change: unknown): change is [string, number] => {
    const [what, ts] = list(change);
    return isId(what) && isTime(ts) && ts <= latest;
  };
  // An older version only passes on what a newer one has once written there.
  const { changes, changesTs, putOut } = hasTimes(fields(received)) ? fields(received) : {};
  return {
    groupId,
    members: members.map(fields).flatMap(({ deviceId, name: known }) => {
      const memberName = typeof known === 'string' ? known.slice(0, MAX_NAME) : UNKNOWN_MEMBER;
      return isId(deviceId) ? [{ deviceId, name: memberName }] : [];
    }),
    ...(typeof name === 'string' && { name: name.slice(0, MAX_NAME) }),
    ...(isId(createdBy) && { createdBy }),
    ...(isTime(createdTs) && { createdTs }),
    ...(isTime(changedTs) && { changedTs }),
    ...(Array.isArray(changes) && { changes: changes.slice(-MAX_CHANGES).filter(isChange) }),
    ...(isTime(changesTs) && { changesTs }),
    ...(Array.isArray(putOut) && { putOut: putOut.slice(-MAX_MEMBERS).filter(isId) }),
    ...(Array.isArray(admins) && { admins: admins.slice(0, MAX_MEMBERS).filter(isId) }),
    ...(isPortrait(avatar) && { avatar }),
  };
}
