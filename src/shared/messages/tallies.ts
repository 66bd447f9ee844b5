/** What the votes, reactions, answers and receipts in a list of messages add up to: one voice per person. */

import type { GroupMember } from '../people.ts';
import type { Message, MessageKind, RsvpStatus, StoredMessage } from './kinds.ts';
import { latestByAuthor, ME } from './log.ts';

/** Each author's newest message of a kind that is about the given thing. */
function voices<K extends MessageKind>(
  log: Iterable<StoredMessage>,
  kind: K,
  isAbout: (message: Message<K>) => boolean,
): Map<string, Message<K>> {
  const isMeant = (message: StoredMessage): message is StoredMessage & Message<K> =>
    message.kind === kind && isAbout(message as Message<K>);
  return latestByAuthor<Message<K>>([...log].filter(isMeant));
}

interface PollState {
  /** Voters of each option, by its index. */
  counts: Map<number, number>;
  /** People, not votes: one may choose several options. */
  total: number;
  myChoice: number[];
}

export function pollStateOf(log: Iterable<StoredMessage>, pollId: string): PollState {
  const state: PollState = { counts: new Map(), total: 0, myChoice: [] };
  for (const [author, vote] of voices(log, 'poll-vote', m => m.pollVote.pollId === pollId)) {
    const choice = [...new Set(vote.pollVote.choice)].filter(isIndex);
    for (const option of choice) state.counts.set(option, (state.counts.get(option) ?? 0) + 1);
    if (choice.length) state.total++;
    if (author === ME) state.myChoice = choice;
  }
  return state;
}
const isIndex = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 0;

interface ReactionState {
  /** People per emoji, in the order in which each was first chosen. */
  counts: Map<string, number>;
  mine: string | null;
}

export function reactionsOf(log: Iterable<StoredMessage>, messageId: string): ReactionState {
  const state: ReactionState = { counts: new Map(), mine: null };
  for (const [author, { reaction }] of voices(log, 'reaction', m => m.reaction.refId === messageId)) {
    if (!reaction.on) continue;
    state.counts.set(reaction.emoji, (state.counts.get(reaction.emoji) ?? 0) + 1);
    if (author === ME) state.mine = reaction.emoji;
  }
  return state;
}

export interface EventState {
  counts: Record<RsvpStatus, number>;
  myStatus: RsvpStatus | null;
}

/** Whoever has left the group since they answered doesn't come. */
export function eventStateOf(
  log: Iterable<StoredMessage>,
  eventId: string,
  members: readonly Pick<GroupMember, 'deviceId'>[] = [],
): EventState {
  const hasLeft = (author: string) =>
    author !== ME && members.length > 0 && !members.some(({ deviceId }) => deviceId === author);
  const state: EventState = { counts: { going: 0, maybe: 0, no: 0 }, myStatus: null };
  for (const [author, { eventRsvp }] of voices(log, 'event-rsvp', m => m.eventRsvp.eventId === eventId)) {
    if (hasLeft(author)) continue;
    state.counts[eventRsvp.status]++;
    if (author === ME) state.myStatus = eventRsvp.status;
  }
  return state;
}

/** The devices that confirmed reading an announcement. */
export function announceSeenSet(log: Iterable<StoredMessage>, announceId: string): Set<string> {
  const readers = new Set<string>();
  for (const message of log)
    if (message.kind === 'announce-read' && !message.out && !message.deleted && message.from)
      if (message.announceRead.refId === announceId) readers.add(message.from);
  return readers;
}
