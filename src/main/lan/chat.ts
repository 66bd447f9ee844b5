import { EventEmitter } from 'node:events';
import type { CallSignal, FileChange, MessageStateChange, PinChange } from '../../shared/bridge/messages.ts';
import { fields } from '../../shared/fields.ts';
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import type { GroupInfo, PeerInfo } from '../../shared/people.ts';
import { PROTO_V } from '../../shared/protocol.ts';
import type { Store } from '../store/store.ts';
import { createAnnouncements } from './announcements.ts';
import { createCalls } from './calls.ts';
import { createCatchUp } from './catch-up.ts';
import { createConnections } from './connections.ts';
import { createEdits } from './edits.ts';
import { encode } from './frames.ts';
import { createGroups } from './groups.ts';
import type { DeviceIdentity } from './identity.ts';
import { createMessages } from './messages.ts';
import type { Channel, PacketType, Receiver } from './packets.ts';
import { isForeignDevice } from './sender.ts';
import { createSync } from './sync.ts';
import { createTrust } from './trust.ts';

export interface ChatDeps {
  getSelf: () => DeviceIdentity;
  store: Store;
  /** The live record of a device heard from since the start. */
  getPeer: (deviceId: string) => PeerInfo | undefined;
  tlsOpts: { key: string; cert: string };
  now?: () => number;
  /** The port to listen on; a free one is taken when it is in use. */
  port?: number;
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
export type Chat = ReturnType<typeof createChat>;

export function createChat({ getSelf, store, getPeer, tlsOpts, now = Date.now, port }: ChatDeps) {
  const events = new EventEmitter<ChatEvents>();
  const ownId = getSelf().deviceId;
  const isGroup = (id: string) => !!store.getGroup(id);
  const trust = createTrust(store, deviceId => events.emit('key-changed', { deviceId }));
  const connections = createConnections({
    tlsOpts,
    getPeer,
    port,
    verifyPeer: trust.verifyPeer,
    onPacket(packet, answer, socket) {
      const received = fields(packet);
      const { type, from } = received;
      if (!isForeignDevice(from, { ownId, isGroup }) || !trust.verifyPeer(from, socket)) return;
      receivers.get(type)?.(received, from, answer);
    },
    onLost: (deviceId, wasMade) => catchUp.later(deviceId, wasMade),
  });

  const channel: Channel = {
    store,
    events,
    getSelf,
    getPeer,
    now,
    pack: (type, packet) => encode({ v: PROTO_V, type, from: ownId, ...packet }),
    send: connections.send,
    post(peerIds, frame) {
      for (const peerId of peerIds) void connections.send(peerId, frame);
    },
  };
  const messages = createMessages(channel);
  const groups = createGroups(channel, messages);
  const edits = createEdits(channel);
  const calls = createCalls(channel);
  const announcements = createAnnouncements(channel);
  const sync = createSync(channel, messages, groups);
  const receivers = new Map<unknown, Receiver>(
    Object.entries({
      ...messages.receivers,
      ...groups.receivers,
      ...edits.receivers,
      ...sync.receivers,
      ...calls.receivers,
    } satisfies Record<PacketType, Receiver>),
  );

  function requestAvatar(peerId: string): void {
    const { avatarHash } = getPeer(peerId) ?? {};
    if (avatarHash && avatarHash !== store.getPeerAvatar(peerId)?.hash)
      messages.operations.requestAvatar(peerId);
  }
  const catchUp = createCatchUp({
    hangUp: connections.hangUp,
    steps: [
      messages.flushPending,
      groups.inviteAgain,
      groups.flushGroupsTo,
      sync.requestSync,
      announcements.flushAnnounceTo,
      requestAvatar,
    ],
    resends: [messages.flushPending, groups.flushGroupsTo, announcements.flushAnnounceTo, requestAvatar],
  });

  return Object.assign(events, {
    start: connections.start,
    async stop(): Promise<void> {
      catchUp.stop();
      await connections.stop();
    },
    /**
     * To be called with every change that discovery reports. A peer that is online is caught up: with queued messages,
     * groups, history, announcements and its picture. The connection to one that is gone is closed.
     */
    peerChanged: catchUp.peerChanged,
    warnKeyChanged: trust.warnKeyChanged,
    isKeyWarned: trust.isKeyWarned,
    /** After the device's fingerprint was deleted: the next contact learns the new one. */
    resetKeyWarning: trust.resetKeyWarning,
    ...messages.operations,
    ...groups.operations,
    ...edits.operations,
    ...calls.operations,
    ...announcements.operations,
  });
}
