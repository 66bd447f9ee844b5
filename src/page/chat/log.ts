/** Finds things among the loaded messages of a chat without walking through all of them. */

import { addTo } from '../../shared/maps.ts';
import type { CalendarEvent, HiddenKind, Message, StoredMessage } from '../../shared/messages/kinds.ts';
import { quotedIn } from '../../shared/messages/quotes.ts';
import { type EventState, eventStateOf } from '../../shared/messages/tallies.ts';
import type { ChatRecord } from '../state.ts';

interface Index {
  byId: Map<string, StoredMessage>;
  /** Messages that refer to something, under the id of the thing: votes, reactions, answers, updates, receipts. */
  about: Map<string, StoredMessage[]>;
  /** Task, poll and event messages under the id of their task, poll or event. */
  subjects: Map<string, StoredMessage>;
  albums: Map<string, StoredMessage[]>;
  /** Answers and pins under the id of the message that they quote. */
  quotes: Map<string, StoredMessage[]>;
  count: number;
  first?: StoredMessage;
  last?: StoredMessage;
}

const indexes = new WeakMap<readonly StoredMessage[], Index>();

function indexOf(messages: readonly StoredMessage[]): Index {
  let index = indexes.get(messages);
  // The list may have been changed anywhere: only when its known part still has both ends, the rest is new.
  if (!index || index.first !== messages[0] || index.last !== messages[index.count - 1]) {
    index = {
      byId: new Map(),
      about: new Map(),
      subjects: new Map(),
      albums: new Map(),
      quotes: new Map(),
      count: 0,
    };
    indexes.set(messages, index);
  }
  for (; index.count < messages.length; index.count++) enter(index, messages[index.count]!);
  index.first = messages[0];
  index.last = messages.at(-1);
  return index;
}

function enter(index: Index, message: StoredMessage) {
  index.byId.set(message.id, message);
  if (message.albumId && message.kind === 'image') addTo(index.albums, message.albumId, message);
  const subject = subjectOf(message);
  if (subject !== undefined) index.subjects.set(subject, message);
  const ref = refOf(message);
  if (ref !== undefined) addTo(index.about, ref, message);
  const quoted = quotedIn(message);
  if (quoted !== undefined) addTo(index.quotes, quoted, message);
}

function subjectOf(message: StoredMessage): string | undefined {
  if (message.kind === 'task') return message.task.taskId;
  if (message.kind === 'event') return message.event.eventId;
  const pollId = message.kind === 'poll' && message.poll.pollId;
  return typeof pollId === 'string' ? pollId : undefined;
}

/** What a message is about: another message, or a task, poll or event. Every kind that isn't drawn itself stands here. */
const REFS: { [K in HiddenKind | 'task-update']: ((message: Message<K>) => string) | null } = {
  'task-update': ({ taskUpdate }) => taskUpdate.taskId,
  'poll-vote': ({ pollVote }) => pollVote.pollId,
  'event-rsvp': ({ eventRsvp }) => eventRsvp.eventId,
  reaction: ({ reaction }) => reaction.refId,
  'announce-read': ({ announceRead }) => announceRead.refId,
  'note-update': null,
  'note-lock': null,
};
export function refOf(message: StoredMessage): string | undefined {
  const read = REFS[message.kind as HiddenKind] as ((message: StoredMessage) => string) | null | undefined;
  return read?.(message);
}

const none: readonly StoredMessage[] = [];

/** A loaded message by its id; nothing when the chat is missing or not loaded. */
export const messageById = (
  chat: Pick<ChatRecord, 'messages'> | null | undefined,
  id: string | null | undefined,
): StoredMessage | undefined => (chat?.messages ? indexOf(chat.messages).byId.get(String(id)) : undefined);

/** The loaded messages that refer to a message, task, poll or event, in list order. */
export const messagesAbout = (
  chat: Pick<ChatRecord, 'messages'> | undefined,
  id: string,
): readonly StoredMessage[] => (chat?.messages && indexOf(chat.messages).about.get(id)) ?? none;

/** What the loaded messages of its chat say about an event. */
export const answersTo = (chat: ChatRecord | undefined, { eventId }: CalendarEvent): EventState =>
  eventStateOf(messagesAbout(chat, eventId), eventId, chat?.members);

/** The loaded messages that quote one, which may be loaded or not. */
export const messagesQuoting = (
  chat: Pick<ChatRecord, 'messages'> | undefined,
  id: string,
): readonly StoredMessage[] => (chat?.messages && indexOf(chat.messages).quotes.get(id)) ?? none;

/** The loaded message that brought a task, poll or event. */
export const subjectMessage = (chat: ChatRecord | undefined, id: string): StoredMessage | undefined =>
  chat?.messages ? indexOf(chat.messages).subjects.get(id) : undefined;

/** The loaded pictures of an album that weren't recalled, in list order. */
export const albumPhotos = (
  chat: ChatRecord | undefined,
  albumId: string | undefined,
): readonly StoredMessage[] =>
  (chat?.messages &&
    albumId &&
    indexOf(chat.messages)
      .albums.get(albumId)
      ?.filter(m => !m.deleted)) ||
  none;

export type Album = readonly Message<'image'>[];
/** The pictures of a message's album, oldest first; nothing for one that has become its only picture. */
export function albumOf(chat: ChatRecord | undefined, message: StoredMessage): Album | null {
  if (!message.albumId || message.deleted || message.kind !== 'image') return null;
  const photos = albumPhotos(chat, message.albumId) as Album;
  return photos.length > 1 ? [...photos].sort((a, b) => a.ts - b.ts) : null;
}
