/** The devices and groups of the office network, as they travel and as both halves keep them. */

export interface PeerInfo {
  deviceId: string;
  name: string;
  ip: string;
  chatPort: number;
  filePort?: number;
  avatarHash?: string;
  /** "25-12" or "25-12-1990". */
  bday?: string;
  caps?: number;
  online: boolean;
  lastSeen: number;
  /** Only this device knows it: what the user has forgotten of a device that wasn't heard since. Proves nothing. */
  formerFp?: string;
}

/** Letters of a name that somebody else sends: twice what a device lets its user enter. */
export const MAX_NAME = 200;
/** Signs that aren't seen; only emoji are made of some. */
const HIDDEN = /(?<!\p{ExtPict}|\p{EMod})[\p{DI}\p{Cc}]/gu;
/** The same text however it was typed and whatever is hidden in it, or a stranger could pass for a colleague. */
export const nameAsSeen = (name: string): string =>
  name.slice(0, MAX_NAME).normalize().replace(HIDDEN, '').replace(/\s+/g, ' ').trim();

/** A peer with its picture, as the page sees it. */
export interface PeerEntry extends PeerInfo {
  avatar?: string;
  /** What it is recognised by, as `fpShort` writes it; none before its first contact. */
  code?: string;
  /** It showed another key than the remembered one, and its messages are blocked. */
  keyChanged?: boolean;
}

export interface GroupMember {
  deviceId: string;
  name: string;
}

export interface GroupInfo {
  groupId: string;
  name: string;
  /** Always an administrator; can be neither removed nor demoted. */
  createdBy: string;
  createdTs: number;
  members: GroupMember[];
  admins?: string[];
  avatar?: string;
  /** When an administrator changed it last, always later than the change before. */
  changedTs?: number;
  /**
   * When each member came or went last, and each part of the record changed: what two administrators do who don't hear
   * of each other adds up. Older versions don't send it.
   */
  changes?: [memberOrPart: string, ts: number][];
  /** The `changedTs` that `changes` reach up to. An older version may have changed the record since. */
  changesTs?: number;
  /** Whom an administrator has put out. */
  putOut?: string[];
  /** Only this device knows this and all that follows; nothing of it is ever taken from a peer. */
  left?: boolean;
  /** The user has left it by themselves, and wasn't put out. The record stays as it was then. */
  hasQuit?: boolean;
  /** Administrators whom this device hasn't seen for months. They count as having left until it sees them again. */
  gone?: string[];
  pendingInfo?: boolean;
  /** When it first heard that it's a member, on its own clock. */
  joinedTs?: number;
  /** When somebody let it in, on the same clock: it may have been away. */
  letInTs?: number;
  /** How far the clock is ahead by which the last member was let in. */
  aheadMs?: number;
  /** The user has made the group, or heard of it from somebody they know: no device can be called so. */
  isVouched?: boolean;
  /** Who has told of it first. The user may come to know them later. */
  toldBy?: string;
}

/** The own device, without its key and certificate. */
export interface PublicIdentity {
  deviceId: string;
  name: string;
  /** It is the account's name; the user hasn't given one yet. */
  unnamed?: boolean;
  avatar?: string;
  avatarHash?: string;
  bday?: string;
}

/** A device's fingerprint, for comparison by eye: 9F3A-0C7E-B12D-44E8. */
export const fpShort = (fingerprint?: string | null): string =>
  (fingerprint ?? '')
    .slice(0, 16)
    .toUpperCase()
    .match(/.{1,4}/g)
    ?.join('-') ?? '';

type Managed = Partial<Pick<GroupInfo, 'createdBy' | 'admins' | 'members' | 'gone'>>;

function appointedIn({ createdBy, admins = [], gone = [] }: Managed): Set<string | undefined> {
  const appointed = new Set([createdBy, ...admins]);
  for (const deviceId of gone) appointed.delete(deviceId);
  return appointed;
}

/** All who could change the group have left it, under an older version, or have new computers. */
export function isAbandoned(group: Managed): boolean {
  const appointed = appointedIn(group);
  return !!group.members?.length && !group.members.some(({ deviceId }) => appointed.has(deviceId));
}

/** The owner is always an administrator. Of an abandoned group every member is one, until the first of them changes it. */
export const isGroupAdmin = (group: Managed, deviceId: string): boolean =>
  appointedIn(group).has(deviceId) ||
  (isAbandoned(group) && group.members!.some(member => member.deviceId === deviceId));

/** All of them, also those who aren't members any more. */
export function adminsOf(group: Managed): Set<string> {
  const members = isAbandoned(group) ? group.members!.map(({ deviceId }) => deviceId) : [];
  return new Set([...appointedIn(group), ...members].filter(deviceId => deviceId !== undefined));
}

/** Only the creator appoints administrators. In a group that the creator has left each of them does. */
export const appointsAdmins = (group: Managed, deviceId: string): boolean => {
  const { createdBy, members, gone } = group;
  const isLeft =
    !!members && (!members.some(({ deviceId }) => deviceId === createdBy) || !!gone?.includes(createdBy!));
  return isLeft ? isGroupAdmin(group, deviceId) : createdBy === deviceId;
};

/** The ids of a group's members without this device, in their order. */
export const othersIn = (group: Pick<GroupInfo, 'members'>, ownId: string): string[] =>
  group.members.map(member => member.deviceId).filter(id => id !== ownId);
