/** What the devices say to each other on the chat channel. */
import type { EventEmitter } from 'node:events';
import type { CallSignal, CallSignalType } from '../../shared/bridge/messages.ts';
import type { Fields } from '../../shared/fields.ts';
import { bodyOf, type MessageBody } from '../../shared/messages/bodies.ts';
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { placeTs } from '../../shared/messages/log.ts';
import { quotedIn, setQuote } from '../../shared/messages/quotes.ts';
import type { PeerInfo } from '../../shared/people.ts';
import type { Store } from '../store/store.ts';
import type { ChatEvents } from './chat.ts';
import type { ReceivedGroup } from './groups/records.ts';
import type { DeviceIdentity } from './identity.ts';

/** One message of its author, as history sync hands it over. */
export interface SyncItem extends Aged {
  id: string;
  from: string;
  ts: number;
  body: MessageBody;
  /** For a group. */
  fromName?: string;
}

/**
 * How many milliseconds ago a message was written that had to wait. The clocks of two computers can't tell. Older
 * versions don't send it.
 */
interface Aged {
  age?: number;
}

/**
 * Every packet with its fields; `v`, `type` and `from` come with each. ACK, AVATAR, SYNC_RES, and the answers to and
 * from GROUP_INFO_REQ go back on the connection that brought the question, all others on the sender's own one.
 */
type Packets = {
  MSG: { id: string; to: string; ts: number; body: MessageBody } & Aged;
  ACK: { id: string };
  /** The file of this message is downloaded and sound. */
  FILE_DONE: { id: string };
  DELETE: { id: string };
  EDIT: { id: string; text: string; ts: number };
  AVATAR_REQ: object;
  AVATAR: { hash: string; data: string };
  /** On the reader's clock. */
  READ: { upToTs: number };
  TYPING: object;
  /** With the clock that its times are from. Older versions don't send it. */
  GROUP_INVITE: { group: ReceivedGroup; now?: number };
  GROUP_MSG: { id: string; groupId: string; fromName: string; ts: number; body: MessageBody } & Aged;
  GROUP_INFO_REQ: { groupId: string };
  /** By when its sender had come: who has been let in again since stays in. Older versions don't send it. */
  GROUP_LEAVE: { groupId: string; cameBy?: number };
  GROUP_TYPING: { groupId: string; fromName: string };
  /** A group's id, or the asking device's for the one-to-one chat. */
  SYNC_REQ: { peerScope: string; sinceTs: number };
  SYNC_RES: { peerScope: string; messages: SyncItem[] };
} & { [T in CallSignalType]: Omit<CallSignal, 'type'> };
export type PacketType = keyof Packets;

/** Writes to the connection that brought the question, unless its answers pile up there unread. */
export interface Answer {
  (makeFrame: () => Buffer): void;
  /** Whoever gets no receipt sends a message again only on another connection. */
  hangUp(): void;
}

/** Takes one type of packet from a device whose certificate was checked; its fields are as they came. */
export type Receiver = (packet: Fields, from: string, answer: Answer) => void;

/** What is too large for every reader doesn't keep back what waits behind it. */
export type Outcome = 'sent' | 'unreachable' | 'too large';

/** What all areas of the chat channel work with. */
export interface Channel {
  readonly store: Store;
  readonly events: EventEmitter<ChatEvents>;
  getSelf(): DeviceIdentity;
  getPeer(deviceId: string): PeerInfo | undefined;
  /** Whether this user has ever written to a device, alone or in a group. Strangers may do far less. */
  isColleague(deviceId: string): boolean;
  now(): number;
  /** The frame of a packet from this device. */
  pack<T extends PacketType>(type: T, packet: Packets[T]): Buffer;
  /**
   * Settles when the frame is on its way, or can't be. The id is that of the message in it, which every device
   * acknowledges: it is written once to each connection, and silence ends the connection. The frame is only made when
   * it is to be written.
   */
  send(peerId: string, makeFrame: () => Buffer, messageId?: string): Promise<Outcome>;
  /** Both sides begin anew with each other, as after a lost connection: what was refused so far is said again. */
  renew(peerId: string): void;
  /** Sends to each of them once; who isn't there does without it. */
  post(peerIds: string[], frame: Buffer): void;
}

/** What a message says to others, who may come to its chat years later. */
export function sentBody(message: StoredMessage, store: Pick<Store, 'getById' | 'getThumb'>): MessageBody {
  if (store.getById(quotedIn(message) ?? '')?.deleted) setQuote(message, '');
  const body = bodyOf(message);
  // The small picture stands in a file of its own once the store has saved it.
  if (body.file) body.file.thumb = store.getThumb(message);
  return body;
}

/** What came with a message at once has no age. */
const AT_ONCE_MS = 100;
export function ageOf(message: StoredMessage, now: number): number | undefined {
  const age = now - placeTs(message);
  return age >= AT_ONCE_MS ? age : undefined;
}
