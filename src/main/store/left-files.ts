import { randomUUID } from 'node:crypto';
import { isLocalChat } from '../../shared/messages/chats.ts';
import { fileOf, type StoredMessage } from '../../shared/messages/kinds.ts';
import { placeTs } from '../../shared/messages/log.ts';
import { norm } from '../library/paths.ts';
import type { Table } from './sections.ts';

/** A document that was sent or has arrived whole, and which chat it belongs to: what outlives its message. */
export interface ChatDocument extends Pick<StoredMessage, 'id' | 'peerId' | 'out' | 'from' | 'senderName'> {
  ts: number;
  path: string;
  /** Of a copy that the user has put into a folder of their own: the message whose file it is. */
  keptFrom?: string;
  /** When it came to this place, after its message. */
  fetchedTs?: number;
  /** Of a copy that was sent: the user's own document. */
  original?: string;
  isRecalled?: true;
}

/** Nothing for pictures, voice clips and what is on its way. */
export function documentOf(message: StoredMessage | undefined): ChatDocument | undefined {
  const file = fileOf(message);
  if (message?.kind !== 'file' || message.deleted || !file?.path) return;
  if (!message.out && file.fstate !== 'done') return;
  const { path, original, fetchedTs } = file;
  return { ...chatOf(message), path, ...(original && { original }), ...(fetchedTs && { fetchedTs }) };
}
function chatOf(message: StoredMessage) {
  const { id, peerId, out, from, senderName } = message;
  return { id, peerId, out, from, senderName, ts: placeTs(message) };
}

/** More than anybody looks through. */
const MAX_LEFT = 5_000;

/** Files that belong to a chat beside those of its messages: what these have left behind, and the copies that the user keeps. */
export class LeftFiles {
  readonly #table: Table<ChatDocument>;
  readonly #put: (id: string, now: ChatDocument | undefined) => void;

  constructor(table: Table<ChatDocument>, put: (id: string, now: ChatDocument | undefined) => void) {
    this.#table = table;
    this.#put = put;
  }

  all = (): ChatDocument[] => this.#table.values();

  /** To be called before the messages go. */
  add(messages: StoredMessage[], isRecalled?: true): void {
    const left = messages.flatMap(message => documentOf(message) ?? []);
    for (const document of left)
      if (!isLocalChat(document.peerId))
        this.#put(document.id, { ...document, ...(isRecalled && { isRecalled }) });
    if (left.length) this.#dropOldest();
  }
  /** The user has a copy of a received file at this path. */
  keep(message: StoredMessage, path: string): void {
    const id = randomUUID();
    this.#put(id, { ...chatOf(message), id, keptFrom: message.id, path, fetchedTs: Date.now() });
    this.#dropOldest();
  }
  keptOf = (messageId: string): string[] =>
    this.all().flatMap(({ keptFrom, path }) => (keptFrom === messageId ? path : []));

  #dropOldest(): void {
    for (const id of this.#table.ids().slice(0, -MAX_LEFT)) this.#put(id, undefined);
  }
  /** Another file has got the name of one that was gone. */
  forget(path: string): void {
    const key = norm(path);
    for (const document of this.all()) if (norm(document.path) === key) this.#put(document.id, undefined);
  }
  /** Answers whether one has another place now, or the document that it was made from. */
  move(placeOf: (path: string) => string): boolean {
    let isAny = false;
    for (const document of this.all()) {
      const path = placeOf(document.path);
      const original = document.original && placeOf(document.original);
      if (path === document.path && original === document.original) continue;
      this.#put(document.id, { ...document, path, ...(original && { original }) });
      isAny = true;
    }
    return isAny;
  }
}
