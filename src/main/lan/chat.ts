import { EventEmitter } from 'node:events';
import { debuglog } from 'node:util';
import type { CallSignal, FileChange, MessageStateChange, PinChange } from '../../shared/bridge/messages.ts';
import { type Fields, fields, isId } from '../../shared/fields.ts';
import type { StoredFile, StoredMessage } from '../../shared/messages/kinds.ts';
import { authorOf } from '../../shared/messages/log.ts';
import type { GroupInfo, PeerInfo } from '../../shared/people.ts';
import { eachInSteps } from '../../shared/rests.ts';
import type { Store } from '../store/store.ts';
import { createCalls } from './calls.ts';
import type { Address } from './connection/addresses.ts';
import { createConnections } from './connection/connections.ts';
import { fpOfPem } from './connection/fingerprint.ts';
import { encode } from './connection/frames.ts';
import { createStrangers } from './connection/strangers.ts';
import { createTrust } from './connection/trust.ts';
import { createGroups } from './groups/groups.ts';
import type { DeviceIdentity } from './identity.ts';
import { isForeignDevice } from './ids.ts';
import { createAnnouncements } from './messages/announcements.ts';
import { createCatchUp } from './messages/catch-up.ts';
import { createEdits } from './messages/edits.ts';
import { createMessages } from './messages/messages.ts';
import { createNewsroom } from './messages/news.ts';
import { createSync } from './messages/sync.ts';
import type { Channel, PacketType, Receiver } from './packets.ts';
import { PROTO_V } from './protocol.ts';

const debug = debuglog('lan');

interface ChatDeps {
  getSelf: () => DeviceIdentity;
  store: Store;
  /** The live record of a device heard from since the start. */
  getPeer: (deviceId: string) => PeerInfo | undefined;
  tlsOpts: { key: string; cert: string };
  /** Hears of each packet of a device whose certificate was checked. */
  onAlive?: (deviceId: string) => void;
  now?: () => number;
  /** The port to listen on; a free one is taken when it is in use. */
  port?: number;
}

export interface ChatEvents {
  /** `synced` marks one that came with the history of a returning peer: it raises no notice. */
  message: [message: StoredMessage, meta?: { synced: true }];
  state: [change: MessageStateChange];
  typing: [who: { peerId: string; from?: string; senderName?: string }];
  group: [group: GroupInfo];
  'file-update': [change: FileChange];
  /** With the file that it had. */
  deleted: [message: { id: string; peerId: string; wasSeen?: true; calledOffTs?: number }, file?: StoredFile];
  edited: [edit: { id: string; peerId: string; text: string; editedTs: number }];
  pinned: [change: PinChange];
  avatar: [avatar: { deviceId: string; hash: string; data: string }];
  /** Its certificate is remembered from now on. */
  met: [device: { deviceId: string; fingerprint: string }];
  /** It came online, moved, or is to be called anew, since the connection to it broke. */
  back: [device: { deviceId: string }];
  'key-changed': [device: { deviceId: string }];
  kicked: [group: { groupId: string; groupName: string }];
  'group-gone': [group: { groupId: string }];
  'call-signal': [signal: CallSignal & { from: string }];
}

/** The TLS chat channel: messages, groups, announcements and call signals between the devices of the network. */
export type Chat = ReturnType<typeof createChat>;

export function createChat(deps: ChatDeps) {
  const { getSelf, store, getPeer, tlsOpts, onAlive, now = Date.now, port } = deps;
  const events = new EventEmitter<ChatEvents>();
  const ownId = getSelf().deviceId;
  const isHere = (deviceId: string) => connections.addressOf(deviceId) !== undefined;
  const trust = createTrust(
    store,
    deviceId => events.emit('key-changed', { deviceId }),
    (deviceId, fingerprint) => events.emit('met', { deviceId, fingerprint }),
    isHere,
  );
  const strangers = createStrangers({
    now,
    isRemembered: id => store.getFingerprint(id) !== undefined || !!store.getGroup(id),
    held,
    hasWrittenTo: deviceId => store.hasWrittenIn(deviceId),
    groupsWith: deviceId =>
      groups
        .sharedWith(deviceId)
        .map(({ groupId }) => groupId)
        .filter(groupId => store.hasWrittenIn(groupId)),
  });
  const connections = createConnections({
    tlsOpts,
    getPeer,
    port,
    isThere: trust.isThere,
    onThere: deviceId => onAlive?.(deviceId),
    onOther: trust.suspect,
    isColleague: strangers.isColleague,
    onPacket(packet, answer, socket, bytes) {
      const received = fields(packet);
      const { type, from } = received;
      if (!isForeignDevice(from, { ownId, isGroup: groups.isReal }))
        return debug('%s from a device that cannot be', type);
      // First, or whoever only pretends to be a colleague would use up what that one may leave here in a day.
      if (!trust.verifyPeer(from, socket)) return debug('%s from %s with a wrong certificate', type, from);
      if (!strangers.admits(from, socket, bytes, groupIn(received))) return void socket.destroy();
      trust.remember(from, socket);
      connections.identify(from, socket);
      groups.giveBack(from);
      onAlive?.(from);
      const receive = receivers.get(type);
      if (receive) receive(received, from, answer);
      else debug('%s from %s is unknown', type, from);
    },
    onLost: deviceId => catchUp.later(deviceId),
  });

  /** What the log holds of each device, roughly in bytes. */
  async function held(): Promise<Map<string, number>> {
    const bytes = new Map<string, number>();
    for (const { peerId } of store.getSummary())
      await eachInSteps(store.getMessages(peerId), message => {
        if (message.out) return;
        const isShort = message.kind === 'text' && !message.mentions;
        const length = isShort ? message.text.length : JSON.stringify(message).length;
        bytes.set(authorOf(message), (bytes.get(authorOf(message)) ?? 0) + length);
      });
    return bytes;
  }

  const channel: Channel = {
    store,
    events,
    getSelf,
    getPeer,
    isColleague: strangers.isColleague,
    now,
    pack: (type, packet) => encode({ v: PROTO_V, type, from: ownId, ...packet }),
    send: connections.send,
    renew(peerId) {
      connections.renew(peerId);
      catchUp.later(peerId);
    },
    post(peerIds, frame) {
      for (const peerId of peerIds) void connections.send(peerId, () => frame);
    },
  };
  const news = createNewsroom(channel, {
    speakers: () => speakers,
    flush: async peerId => (await messages.flushPending(peerId)) && (await groups.flushGroupsTo(peerId)),
    onHeard: (heard, peerId) => edits.heard(heard, peerId),
  });
  const messages = createMessages(channel, news);
  const groups = createGroups(channel, messages, news);
  const edits = createEdits(channel, news);
  const calls = createCalls(channel, messages);
  const announcements = createAnnouncements(channel, messages, news);
  const speakers = { ...edits.speakers, ...announcements.speakers, ...groups.speakers };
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

  const isShownAt = async (address: Address, fingerprint: string | null | undefined): Promise<boolean> =>
    !!fingerprint && (await connections.shownAt(address)) === fingerprint;

  const catchUp = createCatchUp({
    hangUp: connections.hangUp,
    moved: connections.moved,
    steps: [
      messages.flushPending,
      groups.inviteAgain,
      groups.flushGroupsTo,
      news.sayTo,
      messages.sayRead,
      sync.requestSync,
      announcements.flushAnnounceTo,
      messages.requestAvatar,
      deviceId => events.emit('back', { deviceId }),
    ],
    resends: [
      messages.flushPending,
      groups.flushGroupsTo,
      announcements.flushAnnounceTo,
      messages.requestAvatar,
    ],
  });

  return Object.assign(events, {
    start: connections.start,
    async stop(): Promise<void> {
      calls.stop();
      catchUp.stop();
      await connections.stop();
    },
    /**
     * To be called with every change that discovery reports. A peer that is online is caught up: with queued messages,
     * groups, history, announcements and its picture. The connection to one that is gone is closed.
     */
    peerChanged(peer: PeerInfo): void {
      groups.memberChanged(peer.deviceId);
      catchUp.peerChanged(peer);
    },
    peerGone: catchUp.leave,
    /** Whether this user has ever written to a device, alone or in a group. */
    isColleague: strangers.isColleague,
    /** Whether another device at an address has this device's own key. */
    isSelf: (address: Address) => isShownAt(address, fpOfPem(tlsOpts.cert)),
    /** Whether a device that is remembered proves who it is at an address. */
    isAt: (deviceId: string, address: Address) => isShownAt(address, store.getFingerprint(deviceId)),
    /** Whether anybody answers where a device is said to be. */
    isReached: async (peer: PeerInfo): Promise<boolean> => !!(await connections.shownAt(peer)),
    /** Whether the certificate at a device's address only means that the device isn't there, or no longer. */
    isAnother: (deviceId: string, shown: string) => isHere(deviceId) || trust.isAnother(deviceId, shown),
    addressOf: connections.addressOf,
    warnKeyChanged: trust.warnKeyChanged,
    isKeyWarned: trust.isKeyWarned,
    isShutOut: trust.isShutOut,
    /** After the device's fingerprint was deleted: the next contact learns the new one. Whoever is connected may be false. */
    resetKeyWarning(deviceId: string): void {
      trust.resetKeyWarning(deviceId);
      connections.hangUp(deviceId);
      channel.renew(deviceId);
    },
    /** To be called when this device has another name. */
    renamed: () => groups.memberChanged(ownId),
    ...messages.operations,
    ...groups.operations,
    ...edits.operations,
    ...calls.operations,
    ...announcements.operations,
  });
}

/** The group that a packet brings or speaks of. */
function groupIn({ groupId, group }: Fields): string | undefined {
  const id = groupId ?? fields(group).groupId;
  return isId(id) ? id : undefined;
}
