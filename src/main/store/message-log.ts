import { keptAt } from '../../shared/maps.ts';
import type { MessageKind, StoredMessage } from '../../shared/messages/kinds.ts';
import type { JsonReader } from '../disk/json-reader.ts';
import { BLOCK_BYTES, type Block, ChatLog } from './chat-log.ts';
import { EntryIndex } from './entry-index.ts';
import { objectOf, type Section } from './sections.ts';
import { SubjectIndex } from './subject-index.ts';

/** Every message of every chat: the chats in the order of their first message, and each message by its id. */
export class MessageLog implements Section {
  readonly chats = new Map<string, ChatLog>();
  readonly #byId = new EntryIndex();
  /** There once a task or pin was asked for. */
  #subjects: SubjectIndex | undefined;

  /** Takes the chats from the file, and with them the bytes that are written again until something changes. */
  read(file: JsonReader): void {
    for (const chatId of file.members()) {
      const chat = this.#open(chatId);
      for (const run of file.runs(BLOCK_BYTES)) for (const entry of chat.load(run)) this.#byId.set(entry);
    }
  }

  /** Null deletes the message with this id, an empty list the chat: a peer may call a message like one. */
  apply(id: string, value: unknown): void {
    const entry = this.#byId.get(id);
    if (value === null) this.remove(id);
    else if (Array.isArray(value)) this.removeChat(id);
    else if (entry) entry.block.chat.replace(entry, value as StoredMessage);
    else this.add(value as StoredMessage);
  }

  /** Which blocks there are is fixed at the start, their content when its turn comes. */
  pieces(): Generator<Buffer> {
    const chats = [...this.chats].map(([id, { blocks }]) => [id, [...blocks]] as const);
    return objectOf(chats, listOf);
  }

  get(id: string): StoredMessage | undefined {
    return this.#byId.get(id)?.message;
  }

  add(message: StoredMessage): void {
    this.#byId.set(this.#open(message.peerId).add(message));
    this.#subjects?.add(message);
  }

  /** After a message was changed in place. */
  changed(message: StoredMessage): void {
    const entry = this.#byId.get(message.id);
    entry?.block.chat.changed(entry);
  }

  noteDelivery(message: StoredMessage, deviceId: string, hasIt: boolean): void {
    const entry = this.#byId.get(message.id);
    entry?.block.chat.noteDelivery(entry, deviceId, hasIt);
  }

  /** The chat stays, also without messages. */
  remove(id: string): boolean {
    const entry = this.#byId.get(id);
    if (!entry) return false;
    this.#subjects?.remove(entry.message);
    entry.block.chat.remove(entry);
    return this.#byId.delete(id);
  }

  /** Removes a chat and answers the messages it held. */
  removeChat(chatId: string): StoredMessage[] {
    const messages = this.chats.get(chatId)?.all() ?? [];
    for (const message of messages) {
      this.#byId.delete(message.id);
      this.#subjects?.remove(message);
    }
    this.chats.delete(chatId);
    return messages;
  }

  /** A chat to ask; an empty one when there is none. */
  chat(chatId: string): ChatLog {
    return this.chats.get(chatId) ?? new ChatLog(chatId);
  }

  /** Up to `limit` messages that stand before one of the chat, or before its end. */
  page(chatId: string, before: string | undefined, limit: number) {
    const entry = before === undefined ? undefined : this.#byId.get(before);
    // One that is gone, or of another chat, has nothing before it.
    if (before !== undefined && entry?.block.chat.id !== chatId) return { items: [], hasMore: false };
    return this.chat(chatId).page(entry, limit);
  }

  /** The messages of some kinds in every chat, recalled ones left out. */
  *ofKind<K extends MessageKind>(...kinds: K[]) {
    for (const chat of this.chats.values())
      for (const kind of kinds) for (const message of chat.ofKind(kind)) if (!message.deleted) yield message;
  }

  /** What is there about a task, brought a file, or pins or answers a message. */
  about(subject: string) {
    if (!this.#subjects) {
      this.#subjects = new SubjectIndex();
      for (const message of this.ofKind('task')) this.#subjects.add(message);
      for (const message of this.ofKind('task-update')) this.#subjects.add(message);
      for (const message of this.ofKind('pin')) this.#subjects.add(message);
      for (const message of this.ofKind('text')) this.#subjects.add(message);
      for (const message of this.ofKind('file')) this.#subjects.add(message);
      for (const message of this.ofKind('image')) this.#subjects.add(message);
      for (const message of this.ofKind('voice')) this.#subjects.add(message);
    }
    return this.#subjects.about(subject);
  }

  #open(chatId: string): ChatLog {
    return keptAt(this.chats, chatId, () => new ChatLog(chatId));
  }
}

function* listOf(blocks: readonly Block[]): Generator<Buffer> {
  let before = '[';
  for (const block of blocks) {
    if (!block.entries.length) continue; // its last message was deleted meanwhile
    yield Buffer.from(before);
    yield block.serialize();
    before = ',';
  }
  yield Buffer.from(before === '[' ? '[]' : ']');
}
