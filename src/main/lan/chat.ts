import type { EventEmitter } from 'node:events';
import type { CallSignal, FileChange, MessageStateChange, PinChange } from '../../shared/bridge/messages.ts';
import type { CallLog, MessageExtras, MessageKind, StoredMessage } from '../../shared/messages/kinds.ts';
import type { GroupInfo, PeerInfo } from '../../shared/people.ts';
import type { DeviceIdentity } from './identity.ts';

/** What the chat channel asks of the store. */
export interface ChatStore {
  hasMessage(id: string): boolean;
  getById(id: string): StoredMessage | undefined;
  addMessage(message: StoredMessage): void;
  /** The pin change of a message just added, if it is one. */
  applyMessageEffects(message: StoredMessage): { pinChanged?: PinChange };
  setState(id: string, state: StoredMessage['state'], readTs?: number): StoredMessage | undefined;
  markReadUpTo(chatId: string, upToTs: number, readTs: number): string[];
  deleteEmbedding(id: string): void;
  touch(message: StoredMessage): void;
  /** Notes in the message's delivery map that this device has it; `setState` follows. */
  acknowledge(message: StoredMessage, deviceId: string): void;

  /** The next five answer from indexes, since each runs for every peer that comes online. */
  getPending(chatId: string): StoredMessage[];
  getPendingGroupFor(groupId: string, memberId: string): StoredMessage[];
  /** Own announcements that this device hasn't acknowledged. */
  getPendingAnnouncesFor(deviceId: string): StoredMessage[];
  /** The time of the newest received message of a chat, from this author where one is given; 0 without any. */
  newestReceivedTs(chatId: string, from?: string): number;
  /** Own messages of a chat that are newer than `sinceTs`, oldest first. */
  getOwnSince(chatId: string, sinceTs: number): StoredMessage[];

  getGroup(groupId: string): GroupInfo | undefined;
  getGroups(): GroupInfo[];
  upsertGroup(group: GroupInfo): void;
  getPeers(): PeerInfo[];
  getFingerprint(deviceId: string): string | undefined;
  setFingerprint(deviceId: string, fingerprint: string): void;
}

export interface ChatDeps {
  getSelf: () => DeviceIdentity;
  store: ChatStore;
  /** The live record of a device heard from since the start. */
  getPeer: (deviceId: string) => PeerInfo | undefined;
  tlsOpts: { key: string; cert: string };
  now?: () => number;
}

export interface ChatEvents {
  /** `synced` marks one that came with the history of a returning peer: it raises no notice. */
  message: [message: StoredMessage, meta?: { synced: true }];
  state: [change: MessageStateChange];
  typing: [who: { peerId: string; senderName?: string }];
  group: [group: GroupInfo];
  'file-update': [change: FileChange];
  deleted: [message: { id: string; peerId: string }];
  edited: [edit: { id: string; peerId: string; text: string; editedTs: number }];
  pinned: [change: PinChange];
  avatar: [avatar: { deviceId: string; hash: string; data: string }];
  'key-changed': [device: { deviceId: string }];
  kicked: [group: { groupId: string; groupName: string }];
  'call-signal': [signal: CallSignal & { from: string }];
}

/** The TLS chat channel: messages, groups, announcements and call signals between the devices of the network. */
export interface Chat extends EventEmitter<ChatEvents> {
  /** Answers the port it listens on. */
  start(): Promise<number>;
  stop(): Promise<void>;
  /** Discovery lost the device: its connection is closed, so that the next send opens a new one. */
  disconnect(deviceId: string): void;

  isKeyWarned(deviceId: string): boolean;
  warnKeyChanged(deviceId: string): void;
  /** After the device's fingerprint was deleted: the next contact learns the new one. */
  resetKeyWarning(deviceId: string): void;

  /** Stores a new one-to-one message and settles after the first attempt to deliver it. */
  sendRich(peerId: string, kind: MessageKind, text: string, extras?: MessageExtras): Promise<StoredMessage>;
  sendRead(peerId: string): void;
  sendTyping(peerId: string): void;
  sendFileDone(peerId: string, messageId: string): void;
  requestAvatar(peerId: string): void;
  /** False when the peer can't be reached. */
  sendCallSignal(peerId: string, signal: CallSignal): Promise<boolean>;
  logCall(peerId: string, out: boolean, log: CallLog): StoredMessage;

  /** Both answer the changed record, the unchanged one when they refuse, nothing for an unknown id. */
  recall(messageId: string): StoredMessage | undefined;
  editMessage(messageId: string, text: string): StoredMessage | undefined;

  /** The group operations don't check the user's rights; their callers do. */
  createGroup(name: string, memberIds: string[]): GroupInfo;
  sendGroupRich(
    groupId: string,
    kind: MessageKind,
    text: string,
    extras?: MessageExtras,
  ): Promise<StoredMessage>;
  sendGroupTyping(groupId: string): void;
  leaveGroup(groupId: string): void;
  addMembers(groupId: string, memberIds: string[]): GroupInfo | null;
  removeMember(groupId: string, memberId: string): GroupInfo | null;
  renameGroup(groupId: string, name: string): GroupInfo | null;
  setGroupAvatar(groupId: string, avatar?: string): GroupInfo | null;
  setGroupAdmin(groupId: string, memberId: string, isAdmin: boolean): GroupInfo | null;

  sendAnnounce(title: string | undefined, text: string): Promise<StoredMessage>;
  sendAnnounceRead(announceId: string, announcerId: string): void;

  /** The catch-up of a peer that came online, in this order. */
  flushPending(peerId: string): Promise<void>;
  syncGroupsTo(peerId: string): void;
  requestSync(peerId: string): void;
  flushAnnounceTo(peerId: string): void;
}

export function createChat(deps: ChatDeps): Chat {
  throw new Error(`The chat channel of ${deps.getSelf().deviceId} is being built`);
}
