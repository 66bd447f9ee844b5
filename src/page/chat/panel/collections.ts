/** What has gathered in a conversation, taken from its loaded messages. */
import type { Message, MessageKind, StoredFile } from '../../../shared/messages/kinds.ts';
import { linksIn } from '../../../shared/messages/links.ts';
import { placeTs } from '../../../shared/messages/log.ts';
import type { ChatRecord } from '../../state.ts';

export type WithFile<K extends 'image' | 'file'> = Message<K> & { file: StoredFile };

const ofKind = <K extends MessageKind>(chat: ChatRecord, kind: K): Message<K>[] =>
  (chat.messages ?? []).filter(message => message.kind === kind && !message.deleted) as Message<K>[];

/** Downloaded pictures, newest first. */
export const photosOf = (chat: ChatRecord): WithFile<'image'>[] =>
  ofKind(chat, 'image')
    .filter((message): message is WithFile<'image'> => message.file?.fstate === 'done')
    .sort((a, b) => placeTs(b) - placeTs(a) || b.ts - a.ts);

export const filesOf = (chat: ChatRecord): WithFile<'file'>[] =>
  ofKind(chat, 'file').filter((message): message is WithFile<'file'> => !!message.file);

export const tasksOf = (chat: ChatRecord): Message<'task'>[] => ofKind(chat, 'task');

/** Earliest first. What is over stays only in notes. */
export const eventsOf = (chat: ChatRecord, now = Date.now()): Message<'event'>[] =>
  ofKind(chat, 'event')
    .filter(({ event }) => chat.kind === 'note' || event.at >= now)
    .sort((a, b) => a.event.at - b.event.at);

export interface SharedLink {
  /** The message with the link. */
  id: string;
  url: string;
  ts: number;
}

/** Newest message first; the links of one message keep their order. */
export const linksOf = (chat: ChatRecord): SharedLink[] =>
  (chat.messages ?? [])
    .filter(({ kind, deleted }) => (kind === 'text' || kind === 'announce') && !deleted)
    .flatMap(message => linksIn(message.text).map(url => ({ id: message.id, url, ts: placeTs(message) })))
    .sort((a, b) => b.ts - a.ts);
