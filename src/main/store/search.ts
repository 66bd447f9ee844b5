import { withWholeAm } from '../../shared/fold.ts';
import { type StoredMessage, wordsOf } from '../../shared/messages/kinds.ts';
import { placeTs } from '../../shared/messages/log.ts';
import type { ChatLog } from './chat-log.ts';

type Test = (message: StoredMessage) => boolean;

/** The newest messages that a test takes, newest first; equal times stay in the order of the chats. */
export function newestOf(chats: Iterable<ChatLog>, limit: number, takes: Test): StoredMessage[] {
  let found: StoredMessage[] = [];
  /** Nothing older can be among the answers. */
  let oldest = Number.NEGATIVE_INFINITY;
  const best = () => found.sort((a, b) => b.ts - a.ts).slice(0, limit);
  for (const chat of chats) {
    const here: StoredMessage[] = [];
    for (const message of chat.backwards()) {
      if (message.ts < oldest || (here.length >= limit && message.ts < here.at(-1)!.ts)) break;
      if (takes(message)) here.push(message);
    }
    found = found.concat(here.reverse());
    if (found.length < 2 * limit) continue;
    found = best();
    oldest = found.at(-1)?.ts ?? oldest;
  }
  return best().sort((a, b) => placeTs(b) - placeTs(a));
}

/** A tone on the first or the second of two vowels. Where the second has another mark as well, the tone is always there. */
const TWO_VOWELS =
  /([ou])([\u0300\u0301\u0303\u0309\u0323]?)([aey])([\u0300\u0301\u0303\u0309\u0323]?)(?!\p{M})/giu;

/** Thai "ำ" after its tone, and all that looks alike. */
const AM = /([\u0e48-\u0e4b]?)\u0e33/g;
const AM_WRITTEN = '(?:$1\u0e33|\u0e4d$1\u0e32|$1\u0e4d\u0e32)';

/** Whether a message contains the words, in any case; null when there are none. */
export function containing(query: string): Test | null {
  const words = query.trim();
  if (!words) return null;
  const escaped = words.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
  // "khoá" and "khóa" are one word: the keyboard program decides which of them is written.
  const bothWays = escaped.normalize('NFD').replace(TWO_VOWELS, (all, first, early, second, late) => {
    const tone = early || late;
    return tone ? `(?:${first}${tone}${second}|${first}${second}${tone})` : all;
  });
  // A pattern looks without making a lower-case copy of every text.
  const pattern = new RegExp(withWholeAm(bothWays.normalize('NFC')).replace(AM, AM_WRITTEN), 'iu');
  return message => !message.deleted && pattern.test(wordsOf(message));
}
