import type { EventEmitter } from 'node:events';
import type { CallSignal, FileChange, MessageStateChange, PinChange } from '../../shared/bridge/messages.ts';
import type { CallLog, MessageExtras, MessageKind, StoredMessage } from '../../shared/messages/kinds.ts';
import type { GroupInfo, PeerInfo } from '../../shared/people.ts';
import type { Store } from '../store/store.ts';
import type { DeviceIdentity } from './identity.ts';

export interface ChatDeps {
  getSelf: () => DeviceIdentity;
  store: Store;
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
  /**
   * To be called with every change that discovery reports. A peer that is online is caught up: with queued messages,
   * groups, history, announcements and its picture. The connection to one that is gone is closed, since it may have
   * lost its power, and what is sent into a dead connection is lost.
   */
  peerChanged(peer: PeerInfo): void;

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
}

export function createChat(deps: ChatDeps): Chat {
  throw new Error(`The chat channel of ${deps.getSelf().deviceId} is being built`);
}
