import { isLocalChat } from '../../shared/messages/chats.ts';
import {
  type DeliveryState,
  fileOf,
  type StoredFile,
  type StoredMessage,
} from '../../shared/messages/kinds.ts';
import { DAY_MS } from '../../shared/units.ts';
import type { Data } from './data.ts';
import type { MessageLog } from './message-log.ts';

/**
 * What colleagues are told until they have heard it: that a message was taken back or changed, that a post was read,
 * that this user has left a group, and that they are out of one.
 */
export type Topic = 'changed' | 'read' | 'left' | 'putOut';
export interface News {
  topic: Topic;
  /** Of the message or group. */
  id: string;
}

/** Of each topic. Some colleagues never come back. */
const MAX_UNTOLD = 2_000;
/** Several times the largest office. */
const MAX_READERS = 5_000;
/** Colleagues leave without a word. What the user has removed here isn't kept for ever, until they would come back. */
const GONE_MS = 180 * DAY_MS;
/** So long a sent file is kept as it was sent. Whoever comes later gets the chat's own, if that is still the same. */
export const FETCHED_WITHIN_MS = 30 * DAY_MS;

/** Whether the user's own file lies here, or at least what is held of it for colleagues. */
export const isServed = (file: StoredFile | undefined): file is StoredFile => !!(file?.path ?? file?.offer);

/** Whether a message between two is still to arrive. Nobody needs one that was recalled. */
export const isUnsent = ({ out, deleted, state }: StoredMessage): boolean =>
  out && !deleted && (state === 'sending' || state === 'queued');

/** Whether somebody is still to get a message, and nobody has it yet. */
export function isYetToArrive(message: StoredMessage): boolean {
  const { out, deleted, delivery } = message;
  return delivery ? out && !deleted && !Object.values(delivery).includes(true) : isUnsent(message);
}

const STEPS: Record<DeliveryState, number> = { sending: 0, queued: 1, delivered: 2, read: 3 };

/**
 * Notes how far a message has come; false for a step back, which changes nothing: news of an earlier step may come
 * late, and a group that was complete may have got a new member.
 */
export function advance(message: StoredMessage, state: DeliveryState, readTs?: number): boolean {
  if (STEPS[state] < STEPS[message.state]) return false;
  message.state = state;
  if (state === 'read' && readTs) message.readTs = readTs;
  return true;
}

/** Whether one of several whom a message goes to has it. */
export const hasAcknowledged = (delivery: Record<string, boolean>, deviceId: string): boolean =>
  Object.hasOwn(delivery, deviceId) && delivery[deviceId] === true;

/** By which stored files have it. Older versions know of messages only, and those by their own id. */
export const keyOf = ({ topic, id }: News): string =>
  topic === 'changed' || topic === 'read' ? id : `${topic}:${id}`;

/** Who still waits for something of this device's user: a message, its file, or what has become of it since. */
export class Waiting {
  readonly #data: Data;
  readonly #now: () => number;
  readonly #save: (section: 'outbox' | 'untold', id: string, value: unknown) => void;

  constructor(
    data: Data,
    now: () => number,
    save: (section: 'outbox' | 'untold', id: string, value: unknown) => void,
  ) {
    this.#data = data;
    this.#now = now;
    this.#save = save;
  }

  /** The messages of a chat that the peer, or a member, has yet to get, also what the user has removed here. */
  messages(chatId: string, deviceId?: string): StoredMessage[] {
    const pendingIn = (log: MessageLog) => log.chat(chatId).pendingFor(deviceId);
    const pending = pendingIn(this.#data.messages);
    const removed = pendingIn(this.#data.outbox);
    return removed.length ? [...removed, ...pending].sort((a, b) => a.ts - b.ts) : pending;
  }

  /** Whether somebody may still fetch a message's file. Somebody may still join a group. */
  isForFile(message: StoredMessage): boolean {
    const { peerId, out, ts, delivery } = message;
    const file = fileOf(message);
    if (!out || !isServed(file) || isLocalChat(peerId)) return false;
    return this.#now() - ts < FETCHED_WITHIN_MS && (!!delivery || !file.remoteDone);
  }

  /** What the user removes here is still to reach whoever is away. */
  keep(message: StoredMessage): void {
    if (!this.#isFor(message)) return;
    this.#data.outbox.add(message);
    this.#save('outbox', message.id, message);
  }
  /** To be called after a removed message was changed, or somebody has heard of it. */
  tidy(message: StoredMessage): void {
    if (this.#isFor(message) || !this.#data.outbox.remove(message.id)) return;
    this.#save('outbox', message.id, null);
  }
  /** At the start: what was being removed when the program ended is still in its chat, and time has passed. */
  tidyAll(): void {
    const { outbox, messages } = this.#data;
    for (const chat of [...outbox.chats.values()])
      for (const message of chat.all())
        if (messages.get(message.id) || !this.#isFor(message)) outbox.remove(message.id);
  }

  #isFor(message: StoredMessage): boolean {
    const { id, peerId, out, deleted, delivery } = message;
    if (!out) return false;
    if (this.#data.untold.get(id)?.some(this.#mayCome) || this.isForFile(message)) return true;
    if (!delivery) return isUnsent(message) && this.#mayCome(peerId);
    const group = this.#data.groups.get(peerId);
    const readers = group?.members.map(({ deviceId }) => deviceId) ?? this.#data.peers.ids();
    const missing = readers.filter(reader => !hasAcknowledged(delivery, reader) && this.#mayCome(reader));
    return !deleted && missing.length > (group ? 1 : 0); // a group lists this device too
  }
  readonly #mayCome = (deviceId: string): boolean => {
    const { lastSeen } = this.#data.peers.get(deviceId) ?? {};
    return lastSeen === undefined || this.#now() - lastSeen < GONE_MS;
  };

  /** Notes that these devices, too, have yet to hear something. */
  addUntold(news: News, deviceIds: string[]): void {
    const { untold } = this.#data;
    const all = new Set([...(untold.get(keyOf(news)) ?? []), ...deviceIds]);
    untold.delete(keyOf(news)); // the newest stand last
    this.#putUntold(keyOf(news), [...all].slice(-MAX_READERS));
    const ofTopic = untold.ids().filter(key => this.#newsOf(key).topic === news.topic);
    for (const old of ofTopic.slice(0, -MAX_UNTOLD)) this.#putUntold(old, []);
  }
  untold(deviceId: string): News[] {
    return this.#data.untold
      .entries()
      .flatMap(([key, devices]) => (devices.includes(deviceId) ? this.#newsOf(key) : []));
  }
  wasTold(news: News, deviceId: string): void {
    const devices = this.#data.untold.get(keyOf(news));
    if (!devices?.includes(deviceId)) return;
    this.#putUntold(
      keyOf(news),
      devices.filter(other => other !== deviceId),
    );
    const removed = this.#data.outbox.get(news.id);
    if (removed) this.tidy(removed);
  }
  #newsOf(key: string): News {
    const [, topic, id] = /^(left|putOut):(.*)/s.exec(key) ?? [];
    if (id !== undefined) return { topic: topic as Topic, id };
    const message = this.#data.messages.get(key) ?? this.#data.outbox.get(key);
    return { topic: message?.kind === 'announce-read' ? 'read' : 'changed', id: key };
  }
  #putUntold(key: string, deviceIds: string[]): void {
    const { untold } = this.#data;
    if (deviceIds.length) untold.set(key, deviceIds);
    else untold.delete(key);
    this.#save('untold', key, deviceIds.length ? deviceIds : null);
  }
}
