import { withWholeAm } from '../fold.ts';
import { type StoredMessage, wordsOf } from './kinds.ts';

/** A tone on the first or the second of two vowels. Where the second has another mark as well, the tone is always there. */
const TWO_VOWELS =
  /([ou])([\u0300\u0301\u0303\u0309\u0323]?)([aey])([\u0300\u0301\u0303\u0309\u0323]?)(?!\p{M})/giu;

/** Thai "ำ" after its tone, and all that looks alike. */
const AM = /([\u0e48-\u0e4b]?)\u0e33/g;
const AM_WRITTEN = '(?:$1\u0e33|\u0e4d$1\u0e32|$1\u0e4d\u0e32)';

/** In an escaped number: "1.250" is what a sheet shows as "1,250". */
const NUMBER_SIGN = /(?<=\d)(?:\\\.|,)(?=\d)/g;
/** Sums, phone numbers and accounts are written with all kinds of signs between their digits, or with none. */
const LONG_NUMBER = /\d(?:(?:\\\.|[,\p{Zs}\p{Pd}])?\d){5,}/gu;
const inGroups = (number: string) => number.replace(/\D/g, '').split('').join('[.,\\p{Zs}\\p{Pd}]?');

/** Finds words in a text, in any case and as any keyboard writes them; null when there are none. */
export function patternOf(query: string): RegExp | null {
  const words = query.trim();
  if (!words) return null;
  const escaped = words
    .replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')
    .replace(LONG_NUMBER, inGroups)
    .replace(NUMBER_SIGN, '[.,]')
    .replace(/\p{Zs}/gu, '\\p{Zs}'); // also one at which no line breaks
  // "khoá" and "khóa" are one word: the keyboard program decides which of them is written.
  const bothWays = escaped.normalize('NFD').replace(TWO_VOWELS, (all, first, early, second, late) => {
    const tone = early || late;
    return tone ? `(?:${first}${tone}${second}|${first}${second}${tone})` : all;
  });
  // A pattern looks without making a lower-case copy of every text.
  return new RegExp(withWholeAm(bothWays.normalize('NFC')).replace(AM, AM_WRITTEN), 'iu');
}

/** Photos and files by their names; what was recalled holds nothing. */
export const holds = (message: StoredMessage, words: RegExp): boolean =>
  !message.deleted && words.test(wordsOf(message));
