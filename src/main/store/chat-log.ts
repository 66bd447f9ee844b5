import type { Fields } from '../../shared/fields.ts';
import {
  isKind,
  isNews,
  KINDS,
  type Message,
  type MessageKind,
  type StoredMessage,
} from '../../shared/messages/kinds.ts';
import { authorOf, latePlace, placeTs } from '../../shared/messages/log.ts';
import { firstWhere } from '../../shared/sorted.ts';
import type { Run } from '../disk/json-reader.ts';
import { hasAcknowledged, isUnsent } from './waiting.ts';

/** As a text they take up to twice as much. Beyond 128 KiB the engine gives each a place of its own, which takes longer. */
export const BLOCK_BYTES = 49_152;
const BLOCK_MESSAGES = 64;
/** Late messages make a block grow; beyond this it is cut in two. */
const MAX_BLOCK_MESSAGES = 512;

/** Messages that are serialized together, and again only after one of them has changed. */
export class Block {
  /** Rises from block to block. */
  place = 0;
  /** No message in it is older. */
  oldest = Number.POSITIVE_INFINITY;

  constructor(
    readonly chat: ChatLog,
    /** The items of a JSON list, without its brackets. */
    public json?: Buffer,
    public entries: Entry[] = [],
  ) {}

  get isFull(): boolean {
    return this.entries.length >= BLOCK_MESSAGES || (this.json?.length ?? 0) >= BLOCK_BYTES;
  }

  serialize(): Buffer {
    this.json ??= Buffer.from(JSON.stringify(this.entries.map(entry => entry.message)).slice(1, -1));
    return this.json;
  }
}

/** A message's place in its chat. */
export interface Entry {
  readonly message: StoredMessage;
  block: Block;
}

/** Messages that are asked for at every event, by what makes them so. */
const MARKS = {
  /** To be sent again when the peer comes online. */
  pending: isUnsent,
  /** Arrived, but not read as far as this device knows. */
  unread: (m: StoredMessage) => m.out && m.state === 'delivered',
  pinned: (m: StoredMessage) => m.pinned === true && !m.deleted,
};
type Mark = keyof typeof MARKS;
const EACH_MARK = Object.entries(MARKS) as [Mark, (message: StoredMessage) => boolean][];

/**
 * One chat's messages as they arrived, those that came late at their place by time, with what is needed to answer
 * without walking them.
 */
export class ChatLog {
  readonly blocks: Block[] = [];
  readonly #byTime: Entry[] = [];
  readonly #byKind = new Map<MessageKind, Entry[]>();
  readonly #marked: Record<Mark, Set<Entry>> = { pending: new Set(), unread: new Set(), pinned: new Set() };
  /** Each author's newest received message. */
  readonly #newest = new Map<string, StoredMessage>();
  /** Own messages that go to several devices, and how many of them each device has acknowledged. None was recalled. */
  readonly #fannedOut: Entry[] = [];
  readonly #acknowledged = new Map<string, number>();

  /** This device's user has written here, or taken a call. */
  hasOwn = false;

  constructor(readonly id: string) {}

  /** Takes a run of messages as it stands in the file. */
  load({ json, items }: Run): Entry[] {
    const block = this.#addBlock(json);
    return items.map(item => {
      const message = item as StoredMessage;
      // Older versions took messages without a time, and one of them would put the order by time in disorder.
      if (typeof message.ts !== 'number') message.ts = this.#byTime.at(-1)?.message.ts ?? 0;
      return this.#put(message, block);
    });
  }

  add(message: StoredMessage): Entry {
    if (message.lateTs !== undefined)
      for (const block of this.blocks.toReversed()) {
        const at =
          block.oldest <= message.lateTs ? latePlace(block.entries, message, entry => entry.message) : 0;
        if (at || block === this.blocks[0]) return this.#insert(message, block, at);
      }
    const last = this.blocks.at(-1);
    const block = last && !last.isFull ? last : this.#addBlock();
    block.json = undefined;
    return this.#put(message, block);
  }

  /** Older versions kept what had come late at the end, and showed every chat by time. */
  sortByTime(): void {
    const entries = this.blocks.flatMap(block => block.entries);
    if (entries.every((entry, i) => entry === this.#byTime[i])) return;
    this.blocks.length = 0;
    for (const entry of this.#byTime) {
      const last = this.blocks.at(-1);
      entry.block = last && !last.isFull ? last : this.#addBlock();
      entry.block.entries.push(entry);
      entry.block.oldest = Math.min(entry.block.oldest, entry.message.ts);
    }
    for (const list of [this.#fannedOut, ...this.#byKind.values()]) sort(list);
  }

  #addBlock(json?: Buffer): Block {
    const block = new Block(this, json);
    block.place = (this.blocks.at(-1)?.place ?? 0) + 1;
    this.blocks.push(block);
    return block;
  }

  #insert(message: StoredMessage, block: Block, at: number): Entry {
    block.json = undefined;
    const entry = this.#put(message, block, at);
    if (block.entries.length > MAX_BLOCK_MESSAGES) this.#cut(block);
    return entry;
  }

  /** A save that is under way knows only the old block, which stays whole for it. */
  #cut(block: Block): void {
    const middle = MAX_BLOCK_MESSAGES / 2;
    const halves = [block.entries.slice(0, middle), block.entries.slice(middle)].map(entries => {
      const half = new Block(this, undefined, entries);
      half.oldest = block.oldest;
      for (const entry of entries) entry.block = half;
      return half;
    });
    this.blocks.splice(this.blocks.indexOf(block), 1, ...halves);
    for (const [place, each] of this.blocks.entries()) each.place = place;
  }

  /** Without a place in its block, the message stands last in the chat. */
  #put(message: StoredMessage, block: Block, at?: number): Entry {
    const entry: Entry = { message, block };
    this.hasOwn ||= message.out || (message.kind === 'call-log' && message.callLog?.status === 'ended');
    const isLast = at === undefined;
    if (isLast) block.entries.push(entry);
    else block.entries.splice(at, 0, entry);
    block.oldest = Math.min(block.oldest, placeTs(message));
    const last = this.#byTime.at(-1);
    if (!last || message.ts >= last.message.ts) this.#byTime.push(entry);
    else insert(this.#byTime, entry, other => other.message.ts > message.ts);
    if (hasPayload(message)) {
      const sameKind = this.#byKind.get(message.kind);
      if (sameKind) enter(sameKind, entry, isLast);
      else this.#byKind.set(message.kind, [entry]);
    }
    // There is no mark to take away, which would take a third of a second for a million of them.
    for (const [mark, applies] of EACH_MARK) if (applies(message)) this.#marked[mark].add(entry);
    if (isReceived(message)) {
      const author = authorOf(message);
      if (message.ts >= (this.#newest.get(author)?.ts ?? 0)) this.#newest.set(author, message);
    }
    if (isFannedOut(message)) {
      enter(this.#fannedOut, entry, isLast);
      this.#countAcknowledged(message.delivery, 1);
    }
    return entry;
  }

  /** After a message was changed in place. */
  changed(entry: Entry): void {
    entry.block.json = undefined;
    this.#mark(entry);
    if (entry.message.deleted) this.#callOff(entry);
  }

  /** Who hasn't got a recalled message doesn't need it any more. */
  #callOff(entry: Entry): void {
    const { delivery } = entry.message;
    if (delivery && drop(this.#fannedOut, entry)) this.#countAcknowledged(delivery, -1);
  }

  /** Gives a message another state, with the same author, time and kind. */
  replace(entry: Entry, state: StoredMessage): void {
    const { message } = entry;
    const wasFannedOut = isFannedOut(message);
    if (wasFannedOut) this.#countAcknowledged(message.delivery, -1);
    for (const key of Object.keys(message)) delete (message as unknown as Fields)[key];
    Object.assign(message, state);
    if (wasFannedOut && message.delivery) this.#countAcknowledged(message.delivery, 1);
    this.changed(entry);
  }

  remove(entry: Entry): void {
    const { message, block } = entry;
    drop(block.entries, entry);
    block.json = undefined;
    if (!block.entries.length) drop(this.blocks, block);
    drop(this.#byTime, entry);
    drop(this.#byKind.get(message.kind) ?? [], entry);
    for (const [mark] of EACH_MARK) this.#marked[mark].delete(entry);
    const author = authorOf(message);
    if (this.#newest.get(author) === message) {
      const next = this.#lastFrom(author);
      if (next) this.#newest.set(author, next);
      else this.#newest.delete(author);
    }
    this.#callOff(entry);
  }

  all(): StoredMessage[] {
    return this.blocks.flatMap(block => block.entries.map(entry => entry.message));
  }

  /** What a list of chats shows, since some messages have nothing to tell; or the last one of others. */
  last(isMeant = this.#newsFromEnd()): StoredMessage | undefined {
    for (const { entries } of this.blocks.toReversed()) {
      const last = entries.findLast(({ message }) => isMeant(message));
      if (last) return last.message;
    }
    return undefined;
  }

  /** A reaction that was taken back is no news any more, nor is an answer to what was recalled. */
  #newsFromEnd(): (message: StoredMessage) => boolean {
    const takenBack = new Set<string>();
    return message => {
      if (message.kind !== 'reaction' || !message.reaction)
        return isNews(message) && !this.#answered(message)?.deleted;
      const own = `${authorOf(message)} ${message.reaction.refId}`;
      if (!message.reaction.on) takenBack.add(own);
      return !takenBack.has(own);
    };
  }
  /** Mostly one of the newest, so it is looked for from the end. */
  #answered(message: StoredMessage): StoredMessage | undefined {
    const find = <K extends MessageKind>(kind: K, isMeant: (message: Message<K>) => boolean) =>
      this.#byKind.get(kind)?.findLast(entry => isMeant(entry.message as Message<K>))?.message;
    if (message.kind === 'event-rsvp')
      return find('event', ({ event }) => event.eventId === message.eventRsvp?.eventId);
    if (message.kind === 'poll-vote')
      return find('poll', ({ poll }) => poll.pollId === message.pollVote?.pollId);
    if (message.kind === 'task-update')
      return find('task', ({ task }) => task.taskId === message.taskUpdate?.taskId);
    return undefined;
  }

  ofKind<K extends MessageKind>(kind: K): Message<K>[] {
    return (this.#byKind.get(kind) ?? []).map(entry => entry.message as Message<K>);
  }

  marked(mark: Mark): StoredMessage[] {
    return sort([...this.#marked[mark]]).map(entry => entry.message);
  }

  /** Up to `limit` messages that stand before an entry, or at the end. */
  page(before: Entry | undefined, limit: number): { items: StoredMessage[]; hasMore: boolean } {
    let at = before ? this.blocks.lastIndexOf(before.block) : this.blocks.length - 1;
    let entries = before ? before.block.entries.slice(0, before.block.entries.indexOf(before)) : [];
    if (!before && at >= 0) entries = this.blocks[at]!.entries;
    while (entries.length <= limit && at > 0) entries = this.blocks[--at]!.entries.concat(entries);
    const start = Math.max(0, entries.length - limit);
    return { items: entries.slice(start).map(entry => entry.message), hasMore: start > 0 };
  }

  /** Own messages newer than a time, oldest first. The next request starts behind the last one's time. */
  ownSince(sinceTs: number, limit: number): StoredMessage[] {
    const own: StoredMessage[] = [];
    for (const message of this.since(sinceTs)) {
      if (!message.out || message.deleted || message.kind === 'call-log' || message.ts === sinceTs) continue;
      if (own.length === limit) {
        // What is torn off from messages of the same time would never be asked for.
        const earlier = own.filter(({ ts }) => ts < message.ts);
        return earlier.length ? earlier : own;
      }
      own.push(message);
    }
    return own;
  }

  /** By time, from the first one at or after `from`. */
  *since(from: number): Generator<StoredMessage> {
    for (let i = placeIn(this.#byTime, entry => entry.message.ts >= from); i < this.#byTime.length; i++)
      yield this.#byTime[i]!.message;
  }

  /** By time, from the newest, or the newest up to `from`, to the oldest. */
  *backwards(from = Number.POSITIVE_INFINITY): Generator<StoredMessage> {
    for (let i = placeIn(this.#byTime, entry => entry.message.ts > from) - 1; i >= 0; i--)
      yield this.#byTime[i]!.message;
  }

  /** Everyone of whom messages were received, with the time of the newest. */
  newest(): [author: string, ts: number][] {
    return [...this.#newest].map(([author, { ts }]) => [author, ts]);
  }

  /** The newest message received from an author, of those up to a time. */
  newestFrom(author: string, upToTs = Number.POSITIVE_INFINITY): StoredMessage | undefined {
    const newest = this.#newest.get(author);
    return !newest || newest.ts <= upToTs ? newest : this.#lastFrom(author, upToTs);
  }
  #lastFrom(author: string, upToTs?: number): StoredMessage | undefined {
    for (const message of this.backwards(upToTs))
      if (isReceived(message) && authorOf(message) === author) return message;
    return undefined;
  }

  noteDelivery(entry: Entry, deviceId: string, hasIt: boolean): void {
    const { message } = entry;
    if (!isFannedOut(message) || hasAcknowledged(message.delivery, deviceId)) return;
    if (!hasIt && Object.hasOwn(message.delivery, deviceId)) return;
    // Makes a plain field of any id, "__proto__" included.
    Object.defineProperty(message.delivery, deviceId, {
      value: hasIt,
      enumerable: true,
      configurable: true,
      writable: true,
    });
    if (hasIt) this.#acknowledged.set(deviceId, (this.#acknowledged.get(deviceId) ?? 0) + 1);
    this.changed(entry);
  }

  /** Own messages that the peer hasn't acknowledged, or of those that go to several devices this one. */
  pendingFor(deviceId?: string): StoredMessage[] {
    if (deviceId === undefined) return this.marked('pending');
    const pending: StoredMessage[] = [];
    const missing = this.#fannedOut.length - (this.#acknowledged.get(deviceId) ?? 0);
    // Mostly the newest are missing, so they are found from the end.
    for (let i = this.#fannedOut.length - 1; i >= 0 && pending.length < missing; i--) {
      const { message } = this.#fannedOut[i]!;
      if (!hasAcknowledged(message.delivery!, deviceId)) pending.push(message);
    }
    return pending.reverse();
  }

  /** Whether a device has any of the own messages that go to several. */
  hasReached(deviceId: string): boolean {
    return !!this.#acknowledged.get(deviceId);
  }

  #mark(entry: Entry): void {
    for (const [mark, applies] of EACH_MARK)
      if (applies(entry.message)) this.#marked[mark].add(entry);
      else this.#marked[mark].delete(entry);
  }

  #countAcknowledged(delivery: Record<string, boolean>, change: number): void {
    for (const deviceId in delivery)
      if (delivery[deviceId])
        this.#acknowledged.set(deviceId, (this.#acknowledged.get(deviceId) ?? 0) + change);
  }
}

/** Another version may have stored less than the kind promises. A recalled file has none, and keeps its place. */
function hasPayload(message: StoredMessage): boolean {
  const field = isKind(message.kind) && KINDS[message.kind].field;
  return !field || field === 'file' || !!(message as unknown as Fields)[field];
}

/** Call logs are each side's own, so they tell nothing of what a peer has sent. */
export const isReceived = (message: StoredMessage) => !message.out && message.kind !== 'call-log';

const isFannedOut = (
  message: StoredMessage,
): message is StoredMessage & Required<Pick<StoredMessage, 'delivery'>> =>
  message.out && !!message.delivery && !message.deleted;

const sort = (entries: Entry[]) => entries.sort((a, b) => (isBefore(a, b) ? -1 : 1));

/** In the order of the chat. */
const isBefore = (a: Entry, b: Entry): boolean =>
  a.block === b.block
    ? a.block.entries.lastIndexOf(a) < a.block.entries.lastIndexOf(b)
    : a.block.place < b.block.place;

const enter = (list: Entry[], entry: Entry, isLast: boolean) =>
  isLast ? list.push(entry) : insert(list, entry, other => isBefore(entry, other));

/** Puts an entry into an ordered list, before those that follow it. */
const insert = (list: Entry[], entry: Entry, follows: (other: Entry) => boolean) =>
  list.splice(placeIn(list, follows), 0, entry);

const placeIn = (list: Entry[], holds: (entry: Entry) => boolean) =>
  firstWhere(list.length, at => holds(list[at]!));

/** From the end, where what is removed mostly stands; false when it isn't there. */
function drop<T>(list: T[], item: T): boolean {
  const at = list.lastIndexOf(item);
  if (at >= 0) list.splice(at, 1);
  return at >= 0;
}
