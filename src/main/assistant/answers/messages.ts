/** Which messages an answer may rest on, and how the model and the user see them. */
import { type AiSource, newestToSumUp } from '../../../shared/assistant.ts';
import { keptAt } from '../../../shared/maps.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { placeTs } from '../../../shared/messages/log.ts';
import { inBackground } from '../../../shared/rests.ts';
import { looksLikeWork } from '../../../shared/work-items.ts';
import { withMarksOf } from '../../content/search/question.ts';
import { ENOUGH, type Held, Ranking } from '../../content/search/ranking.ts';
import { numbersOf } from '../../content/search/words.ts';
import type { Names } from '../../messages/names.ts';
import type { Embeddings } from '../../store/embeddings.ts';
import type { Store } from '../../store/store.ts';
import { type AssistantFilter, hasFilter, matchesFilter } from './filter.ts';
import { quoted, snippetOf } from './passages.ts';
import type { Plan } from './plans.ts';

export const TOP_K = 5;
const CANDIDATES = 80;
const LEAST_SCORE = 0.2;
/** What counts while there are too few messages to tell how a match stands out from them. */
const ASSISTANT_MIN_SCORE = 0.35;
const MIN_CORPUS_FOR_Z = 12;
/** The best message stands out so far when a question has an answer at all. */
const Z_CLEAR = 2.3;
const Z_KEEP = 1.5;
const FEW = 3;
export const BROWSED = 8;
const MESSAGE_CHARS = 500;
/** Of the best by their letters, to see whether their marks are the question's, too. */
const LOOKED_AT = 50;
/** Of a pasted log more would take as long as thousands of messages. */
const READ_CHARS = 5_000;
const startOf = (text: string): string => text.slice(0, READ_CHARS);

export function matchingMessages(
  embeddings: Pick<Embeddings, 'search'>,
  vector: number[],
  filter: AssistantFilter,
): StoredMessage[] {
  const isFiltered = hasFilter(filter);
  // What one colleague wrote yesterday may come far behind what everybody wrote in a year.
  const candidates = embeddings.search(vector, isFiltered ? Infinity : CANDIDATES, LEAST_SCORE);
  const scored = candidates.filter(({ m }) => matchesFilter(m, filter));
  const [best] = scored;
  if (!best) return [];
  const isKept =
    best.n < MIN_CORPUS_FOR_Z
      ? ({ s }: { s: number }) => s >= ASSISTANT_MIN_SCORE
      : ({ z }: { z: number }) => z >= Z_KEEP && (isFiltered || best.z >= Z_CLEAR);
  return distinct(scored.filter(isKept).map(({ m }) => m)).slice(0, TOP_K);
}

/** Everybody says the same small talk, and it would take all places. */
function distinct(messages: StoredMessage[]): StoredMessage[] {
  const said = new Set<string>();
  return messages.filter(({ text }) => !said.has(text) && said.add(text));
}

/** Whether a message has one of the question's codes, if it tells any. */
export function hasCodeOf(question: string): (message: StoredMessage) => boolean {
  const ranking = new Ranking(question);
  return ({ text }) => ranking.hasCode(ranking.read(numbersOf(startOf(text))));
}

/**
 * Those that say most of what is asked for, or a name in it: no model knows names and codes, and many servers only write.
 * `tells` answers whether a title would be among them.
 */
export async function tellingMessages(
  store: Pick<Store, 'texts'>,
  question: string,
  {
    filter,
    names,
    hasName,
  }: { filter: AssistantFilter; names: Names; hasName: ((text: string) => boolean) | null },
): Promise<{ messages: StoredMessage[]; hasName: boolean; tells: (title: string) => boolean }> {
  const ranking = new Ranking(question);
  const named = new Set<StoredMessage>();
  const authors = new Map<string, Held>();
  /** Who has said it belongs to what was said, though nobody writes the own name. */
  function look({ out, peerId, from = peerId, senderName }: StoredMessage, text: string): Held {
    const name = out ? '' : names.peerName(from, senderName);
    const author = keptAt(authors, name, () => ranking.read(numbersOf(name)));
    return ranking.read(numbersOf(text), 0, author);
  }
  const held = new Map<StoredMessage, Held>();
  function* read() {
    for (const message of store.texts()) {
      yield;
      if (!matchesFilter(message, filter)) continue;
      const words = look(message, startOf(message.text));
      if (!ranking.add(words) || !ranking.hasCode(words)) continue;
      held.set(message, words);
      if (hasName?.(startOf(message.text))) named.add(message);
    }
  }
  await inBackground(read());

  const isEnough = (score: number) => ranking.asksForCode || score >= ENOUGH;
  function rank(messages: Iterable<StoredMessage>, most: number): StoredMessage[] {
    const scored = Array.from(messages, message => ({ message, score: ranking.score(held.get(message)!) }));
    const telling = scored
      .filter(({ message, score }) => named.has(message) || isEnough(score))
      .sort((a, b) => b.score - a.score || b.message.ts - a.message.ts);
    return distinct(telling.map(({ message }) => message)).slice(0, most);
  }
  const best = rank(held.keys(), LOOKED_AT);
  const asWritten = withMarksOf(question);
  for (const message of best) held.set(message, look(message, asWritten(startOf(message.text))));
  return {
    messages: rank(best, hasName ? BROWSED : TOP_K),
    hasName: named.size > 0,
    tells(title) {
      const words = ranking.read(numbersOf(asWritten(title)));
      return ranking.hasCode(words) && (hasName?.(title) || isEnough(ranking.score(words)));
    },
  };
}

/**
 * "What did Bình say today?" has no topic of its own, so it is answered from what is newest. `total` tells of how many.
 */
export function withRecent(
  store: Pick<Store, 'recentTexts'>,
  found: StoredMessage[],
  { asksForNews, filter, names }: { asksForNews: boolean; filter: AssistantFilter; names: Names },
): { messages: StoredMessage[]; total?: number } {
  const isWanted = (message: StoredMessage) => matchesFilter(message, filter);
  if (asksForNews) {
    const newest = store.recentTexts(isWanted, Infinity);
    const inOrder = [...new Set([...found, ...newest])].sort((a, b) => placeTs(a) - placeTs(b));
    const messages = newestToSumUp(inOrder, message => messageLine(message, 0, names));
    return { messages, total: inOrder.length };
  }
  if (!filter.chatIds || found.length >= FEW) return { messages: found };
  const all = new Set([...found, ...store.recentTexts(isWanted, BROWSED)]);
  return { messages: [...all].slice(0, BROWSED) };
}

/** What may tell of meetings and deadlines, in the chats that are asked about. */
export const newestOfWork = (
  store: Pick<Store, 'recentTexts'>,
  chatIds: string[] | undefined,
  since: number,
): StoredMessage[] =>
  store.recentTexts(
    message =>
      placeTs(message) >= since && matchesFilter(message, { chatIds }) && looksLikeWork(message.text),
    BROWSED,
  );

const TIME = { day: '2-digit', month: '2-digit', hour: '2-digit', minute: '2-digit' } as const;

const messageOf = (hit: StoredMessage | Plan): StoredMessage => ('told' in hit ? hit.message : hit);

export function messageLine(hit: StoredMessage | Plan, n: number, names: Names): string {
  const message = messageOf(hit);
  const { peerId, from, senderName } = message;
  const sender = message.out ? 'me' : from && names.peerName(from, senderName);
  const place = [names.chatName(peerId), sender, new Date(placeTs(message)).toLocaleString('vi-VN', TIME)];
  const where = place.map(part => quoted(part ?? '', 100)).filter(Boolean);
  return `[${n}] (${where.join(', ')}) ${quoted('told' in hit ? hit.told : hit.text, MESSAGE_CHARS)}`;
}

export function messageSource(hit: StoredMessage | Plan, names: Names): AiSource {
  const message = messageOf(hit);
  const { id: msgId, peerId, from = peerId, senderName } = message;
  return {
    msgId,
    peerId,
    snippet: snippetOf('told' in hit ? hit.title : hit.text),
    at: placeTs(message),
    ...(!message.out && { by: names.peerName(from, senderName) }),
    ...('told' in hit && { plan: hit.kind }),
  };
}
