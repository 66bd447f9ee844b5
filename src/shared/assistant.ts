/** What answers and documents of the assistant hold, as stored in messages and shown on the page. */
import type { Locale } from './texts.ts';

/** Where a passage stands in its document; text without pages has no place. */
export interface DocLoc {
  k: 'page' | 'slide' | 'sheet';
  /** From 1. */
  n: number;
  /** The last page or slide of a passage that spans several. */
  n2?: number;
  /** Of a sheet. */
  name?: string;
}

/** What an answer cites as [1], [2], …: a message, or a passage of a document. */
export interface AiSource {
  /** For a document "doc:" and its file id. */
  msgId: string;
  /** The message's chat id; empty for a document. */
  peerId: string;
  snippet: string;
  /** Who wrote the message, if not the user, and when. Answers of older versions don't tell. */
  by?: string;
  at?: number;
  /** The message is an event or a task. */
  plan?: 'event' | 'task';
  doc?: { fileId: string; path: string; name: string; loc: DocLoc | null };
}

/** A summary of a day rests on dozens of messages; so many are shown also when the answer cites none. */
const MOST_SOURCES = 8;

/** An answer names its sources by their numbers. */
export function sourcesShown(sources: AiSource[] = [], answer: string): AiSource[] {
  const cited = sources.filter((_, i) => answer.includes(`[${i + 1}]`));
  return sources.length > MOST_SOURCES && cited.length ? cited : sources.slice(0, MOST_SOURCES);
}

/** The numbers mean nothing anywhere else. */
export const withoutSources = (answer: string): string =>
  answer.replace(/^(?:\[\d+\] ?)+| ?\[\d+\](?:,? ?\[\d+\])*/gm, '');

/** Why an answer knows nothing of the documents, of the user's own tasks, or of anything: the AI could not search. */
export type AiHint = 'docsOff' | 'docsWithheld' | 'docsNotFound' | 'ownWithheld' | 'noSearch';

/** A task or event that the AI has read out of a text. Only the user makes a real one of it. */
export interface WorkItem {
  type: 'task' | 'event';
  title: string;
  /** Local time, "YYYY-MM-DDTHH:mm" or only the day. */
  at: string | null;
  assignee: string | null;
}

/** May document text go to an AI outside the office network? "sources" lists the documents without sending text. */
export type DocConsent = 'once' | 'always' | 'sources';

/** One provider writes and sees, but makes no vectors and hears no voices. */
export const isRestrictedProviderUrl = (url: string): boolean =>
  /^https?:\/\/([\w-]+\.)*anthropic\.com(:\d+)?(\/|$)/i.test(url);

/** Of a question to the assistant, which a model has to read beside all that it is told. */
export const LONGEST_QUESTION = 4_000;

/** What was summed up where there was more: the newest so many, which begin at that time. */
export interface SummedUpPart {
  used: number;
  total: number;
  from: number;
}

/** So much of what was said is summed up at once. */
export const SUMMED_UP = { messages: 80, chars: 6_000 };

/** The newest of some messages, as many as a model can sum up; the last one is always among them. */
export function newestToSumUp<T>(messages: readonly T[], textOf: (message: T) => string): T[] {
  const newest = messages.slice(-SUMMED_UP.messages);
  let room = SUMMED_UP.chars;
  const tooLong = newest.findLastIndex(message => {
    room -= textOf(message).length + 1;
    return room < 0;
  });
  return newest.slice(Math.min(tooLong + 1, newest.length - 1));
}

/** The languages to translate into, as a model is told. */
export const AI_LANG_NAMES: Record<Locale, string> = {
  vi: 'Vietnamese',
  en: 'English',
  pt: 'Portuguese',
  th: 'Thai',
  id: 'Indonesian',
};

/** Of a voice message that is written down on this computer. Decoded, an hour takes hundreds of megabytes. */
export const MOST_SPEECH_S = 30 * 60;

const DAY = { weekday: 'long', day: 'numeric', month: 'long', year: 'numeric' } as const;
/** So that a model knows which day "tomorrow" is: "Thursday, 31 December 2026". */
export const dayInWords = (day: Date): string => day.toLocaleDateString('en-GB', DAY);
/** The same with the time: "… at 18:03 GMT+07:00". */
export const momentInWords = (now: Date): string =>
  now.toLocaleString('en-GB', { ...DAY, hour: '2-digit', minute: '2-digit', timeZoneName: 'longOffset' });
