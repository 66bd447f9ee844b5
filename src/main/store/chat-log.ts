import type { Fields } from '../../shared/fields.ts';
import {
  isKind,
  KINDS,
  type Message,
  type MessageKind,
  type StoredMessage,
  traitsOf,
} from '../../shared/messages/kinds.ts';

export const BLOCK_MESSAGES = 64;
export const BLOCK_BYTES = 65_536;

/** Messages that are serialized together, and again only after one of them has changed. */
export class Block {
  readonly messages: StoredMessage[] = [];
  /** The items of a JSON list, without its brackets. */
  json: Buffer | undefined;

  constructor(json?: Buffer) {
    this.json = json;
  }

  get isFull(): boolean {
    return this.messages.length >= BLOCK_MESSAGES || (this.json?.length ?? 0) >= BLOCK_BYTES;
  }

  serialize(): Buffer {
    this.json ??= Buffer.from(JSON.stringify(this.messages).slice(1, -1));
    return this.json;
  }
}

/** A message's place in its chat. */
export interface Entry {
  readonly message: StoredMessage;
  readonly chat: ChatLog;
  readonly block: Block;
  /** Rises in the order of adding. */
  readonly place: number;
}

/** Messages that are asked for at every event, by what makes them so. */
const MARKS = {
  /** To be sent again when the peer comes online. */
  pending: (m: StoredMessage) => m.out && (m.state === 'queued' || m.state === 'sending'),
  /** Arrived, but not read as far as this device knows. */
  unread: (m: StoredMessage) => m.out && m.state === 'delivered',
  pinned: (m: StoredMessage) => m.pinned === true && !m.deleted,
};
type Mark = keyof typeof MARKS;
const EACH_MARK = Object.entries(MARKS) as [Mark, (message: StoredMessage) => boolean][];

/** One chat's messages in the order of adding, with what is needed to answer without walking them. */
export class ChatLog {
  readonly blocks: Block[] = [];
  readonly #byTime: Entry[] = [];
  readonly #byKind = new Map<MessageKind, Entry[]>();
  readonly #marked: Record<Mark, Set<Entry>> = { pending: new Set(), unread: new Set(), pinned: new Set() };
  /** The time of each author's newest received message. */
  readonly #newest = new Map<string, number>();
  /** Own messages that go to several devices, and how many of them each device has acknowledged. */
  readonly #fannedOut: Entry[] = [];
  readonly #acknowledged = new Map<string, number>();
  #places = 0;

  constructor(readonly id: string) {}

  /** Takes a run of messages as it stands in the file. */
  load(json: Buffer): Entry[] {
    const block = new Block(json);
    this.blocks.push(block);
    return JSON.parse(`[${json}]`).map((message: StoredMessage) => {
      // Older versions took messages without a time, and one of them would put the order by time in disorder.
      if (typeof message.ts !== 'number') message.ts = this.#byTime.at(-1)?.message.ts ?? 0;
      return this.#put(message, block);
    });
  }

  add(message: StoredMessage): Entry {
    let block = this.blocks.at(-1);
    if (!block || block.isFull) {
      block = new Block();
      this.blocks.push(block);
    }
    block.json = undefined;
    return this.#put(message, block);
  }

  #put(message: StoredMessage, block: Block): Entry {
    block.messages.push(message);
    const entry: Entry = { message, chat: this, block, place: this.#places++ };
    const last = this.#byTime.at(-1);
    // Late deliveries and synced history are older than what is here already.
    if (!last || message.ts >= last.message.ts) this.#byTime.push(entry);
    else
      this.#byTime.splice(
        this.#firstAt(ts => ts > message.ts),
        0,
        entry,
      );
    if (hasPayload(message)) {
      const sameKind = this.#byKind.get(message.kind);
      if (sameKind) sameKind.push(entry);
      else this.#byKind.set(message.kind, [entry]);
    }
    this.#mark(entry);
    if (isReceived(message)) {
      const author = message.from ?? this.id;
      if (message.ts > (this.#newest.get(author) ?? 0)) this.#newest.set(author, message.ts);
    }
    if (message.out && message.delivery) {
      this.#fannedOut.push(entry);
      this.#countAcknowledged(message.delivery, 1);
    }
    return entry;
  }

  /** After a message was changed in place. */
  changed(entry: Entry): void {
    entry.block.json = undefined;
    this.#mark(entry);
  }

  remove(entry: Entry): void {
    const { message, block } = entry;
    drop(block.messages, message);
    block.json = undefined;
    if (!block.messages.length) drop(this.blocks, block);
    drop(this.#byTime, entry);
    drop(this.#byKind.get(message.kind) ?? [], entry);
    for (const [mark] of EACH_MARK) this.#marked[mark].delete(entry);
    const author = message.from ?? this.id;
    if (isReceived(message) && this.#newest.get(author) === message.ts) {
      const next = this.#byTime.findLast(
        ({ message: other }) => isReceived(other) && (other.from ?? this.id) === author,
      );
      if (next) this.#newest.set(author, next.message.ts);
      else this.#newest.delete(author);
    }
    if (message.out && message.delivery) {
      drop(this.#fannedOut, entry);
      this.#countAcknowledged(message.delivery, -1);
    }
  }

  all(): StoredMessage[] {
    return this.blocks.flatMap(block => block.messages);
  }

  /** What a list of chats shows: some messages have nothing to tell. */
  last(): StoredMessage | undefined {
    for (const { messages } of this.blocks.toReversed()) {
      const last = messages.findLast(message => traitsOf(message).isNews);
      if (last) return last;
    }
    return undefined;
  }

  ofKind<K extends MessageKind>(kind: K): Message<K>[] {
    return (this.#byKind.get(kind) ?? []).map(entry => entry.message as Message<K>);
  }

  marked(mark: Mark): StoredMessage[] {
    return inOrder([...this.#marked[mark]]);
  }

  /** The newest messages before a time, in the order of adding; equal times are never torn apart. */
  page(before: number | undefined, limit: number): { items: StoredMessage[]; hasMore: boolean } {
    const end = before === undefined ? this.#byTime.length : this.#firstAt(ts => ts >= before);
    let start = Math.max(0, end - limit);
    const seam = this.#byTime[start]?.message.ts;
    while (start > 0 && start < end && this.#byTime[start - 1]!.message.ts === seam) start--;
    return { items: inOrder(this.#byTime.slice(start, end)), hasMore: start > 0 };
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
    for (let i = this.#firstAt(ts => ts >= from); i < this.#byTime.length; i++)
      yield this.#byTime[i]!.message;
  }

  /** By time, from the newest to the oldest. */
  *backwards(): Generator<StoredMessage> {
    for (let i = this.#byTime.length - 1; i >= 0; i--) yield this.#byTime[i]!.message;
  }

  /** The time of the newest message received from an author; 0 without any. */
  newestFrom(author: string): number {
    return this.#newest.get(author) ?? 0;
  }

  acknowledge(entry: Entry, deviceId: string): void {
    const { delivery } = entry.message;
    if (!delivery || hasAcknowledged(delivery, deviceId)) return;
    // Makes a plain field of any id, "__proto__" included.
    Object.defineProperty(delivery, deviceId, {
      value: true,
      enumerable: true,
      configurable: true,
      writable: true,
    });
    this.#acknowledged.set(deviceId, (this.#acknowledged.get(deviceId) ?? 0) + 1);
    this.changed(entry);
  }

  /** Own messages to several devices that this one hasn't acknowledged. */
  pendingFor(deviceId: string): StoredMessage[] {
    const pending: StoredMessage[] = [];
    const missing = this.#fannedOut.length - (this.#acknowledged.get(deviceId) ?? 0);
    // Mostly the newest are missing, so they are found from the end.
    for (let i = this.#fannedOut.length - 1; i >= 0 && pending.length < missing; i--) {
      const { message } = this.#fannedOut[i]!;
      if (!hasAcknowledged(message.delivery!, deviceId)) pending.push(message);
    }
    return pending.reverse();
  }

  #mark(entry: Entry): void {
    for (const [mark, applies] of EACH_MARK)
      if (applies(entry.message)) this.#marked[mark].add(entry);
      else this.#marked[mark].delete(entry);
  }

  #countAcknowledged(delivery: Record<string, boolean>, change: number): void {
    for (const [deviceId, has] of Object.entries(delivery))
      if (has) this.#acknowledged.set(deviceId, (this.#acknowledged.get(deviceId) ?? 0) + change);
  }

  /** The first position by time from which on a condition holds. */
  #firstAt(holds: (ts: number) => boolean): number {
    let low = 0;
    let high = this.#byTime.length;
    while (low < high) {
      const middle = (low + high) >>> 1;
      if (holds(this.#byTime[middle]!.message.ts)) high = middle;
      else low = middle + 1;
    }
    return low;
  }
}

/** Another version may have stored less than the kind promises. A recalled file has none, and keeps its place. */
function hasPayload(message: StoredMessage): boolean {
  const field = isKind(message.kind) && KINDS[message.kind].field;
  return !field || field === 'file' || !!(message as unknown as Fields)[field];
}

/** Call logs are each side's own, so they tell nothing of what a peer has sent. */
const isReceived = (message: StoredMessage) => !message.out && message.kind !== 'call-log';

const hasAcknowledged = (delivery: Record<string, boolean>, deviceId: string) =>
  Object.hasOwn(delivery, deviceId) && delivery[deviceId] === true;

const inOrder = (entries: Entry[]): StoredMessage[] =>
  entries.sort((a, b) => a.place - b.place).map(entry => entry.message);

/** From the end, where what is removed mostly stands. */
function drop<T>(list: T[], item: T): void {
  const at = list.lastIndexOf(item);
  if (at >= 0) list.splice(at, 1);
}
