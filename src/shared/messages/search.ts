import { cut } from '../cut.ts';
import { withUsualDigits, withWholeAm } from '../fold.ts';

/** A tone on the first or the second of two vowels. Where the second has another mark as well, the tone is always there. */
const TWO_VOWELS =
  /([ou])([\u0300\u0301\u0303\u0309\u0323]?)([aey])([\u0300\u0301\u0303\u0309\u0323]?)(?!\p{M})/giu;

/** Thai "ำ" after its tone, and all that looks alike. */
const AM = /([\u0e48-\u0e4b]?)\u0e33/g;
const AM_WRITTEN = '(?:$1\u0e33|\u0e4d$1\u0e32|$1\u0e4d\u0e32)';

const THAI_DIGITS = '๐๑๒๓๔๕๖๗๘๙';
const eitherWay = (digit: string) => `[${digit}${THAI_DIGITS[Number(digit)]}]`;

/** In an escaped number: "1.250" is what others write as "1,250" or "1250". */
const THOUSANDS = /(?<=(?<![\d.,])\d\d?)(?:\\\.|,)?(?=\d{3}(?![\d.,]))/g;
const NUMBER_SIGN = /(?<=\d)(?:\\\.|,)(?=\d)/g;
/** Sums, phone numbers and accounts are written with all kinds of signs between their digits, or with none. */
const LONG_NUMBER = /\d(?:(?:\\\.|[,\p{Zs}\p{Pd}])?\d){5,}/gu;
const inGroups = (number: string) => number.replace(/\D/g, '').split('').join('[.,\\p{Zs}\\p{Pd}]?');

/** A letter that was pasted is found by its beginning; no pattern could hold the whole. */
const MOST_SIGNS = 300;
const MOST_WORDS = 40;
const wordsIn = (query: string) => query.trim().split(/\s+/, MOST_WORDS).filter(Boolean);

/** Finds words in a text, in any case and as any keyboard writes them; null when there are none. */
function patternOf(query: string): RegExp | null {
  const words = cut(query.trim(), MOST_SIGNS);
  if (!words) return null;
  const escaped = withUsualDigits(words)
    .replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')
    .replace(LONG_NUMBER, inGroups)
    .replace(THOUSANDS, '[.,]?')
    .replace(NUMBER_SIGN, '[.,]')
    .replace(/\p{Zs}/gu, '\\p{Zs}'); // also one at which no line breaks
  // "khoá" and "khóa" are one word: the keyboard program decides which of them is written.
  const bothWays = escaped.normalize('NFD').replace(TWO_VOWELS, (all, first, early, second, late) => {
    const tone = early || late;
    return tone ? `(?:${first}${tone}${second}|${first}${second}${tone})` : all;
  });
  // A pattern looks without making a lower-case copy of every text.
  const whole = withWholeAm(bothWays.normalize('NFC'));
  return new RegExp(whole.replace(AM, AM_WRITTEN).replace(/\d/g, eitherWay), 'iu');
}

/** One for each word, for lists that are searched while somebody types. */
export const wordPatterns = (query: string): RegExp[] => wordsIn(query).map(word => patternOf(word)!);

const INSIDE_WORD = String.raw`(?<=[\p{Script=Latin}\p{M}])[\p{Script=Latin}\p{M}]`;
const INSIDE_NUMBER = String.raw`(?<=[\d๐-๙][.,]?)[.,]?[\d๐-๙]`;
const SHORT = 2;

/** Apart from its neighbours "anh" isn't meant by "thanh", "An" not by "anh", and "7" not by "2027". */
function alone(word: RegExp, { length }: string): RegExp {
  const edge = `(?!${INSIDE_WORD}|${INSIDE_NUMBER})`;
  const { source } = word;
  return new RegExp(length > SHORT ? `(?!${INSIDE_WORD})${source}` : `${edge}${source}${edge}`, 'iu');
}

/** What somebody looks for in messages. */
export interface Sought {
  /** As it was typed. */
  phrase: RegExp;
  /** Whether a text holds all of several words, wherever they stand. */
  holdsWords(text: string): boolean;
  /** Whether a text holds the one or the other. */
  test(text: string): boolean;
  /** What to show of such a text: the phrase, or else the first of the words. */
  placeIn(text: string): RegExp;
}

export function soughtBy(query: string): Sought | null {
  const phrase = patternOf(query);
  if (!phrase) return null;
  const typed = wordsIn(query);
  const words = typed.length > 1 ? typed.map(word => alone(patternOf(word)!, word)) : [];
  const holdsWords = (text: string) => words.length > 0 && words.every(word => word.test(text));
  return {
    phrase,
    holdsWords,
    test: text => phrase.test(text) || holdsWords(text),
    placeIn: text =>
      phrase.test(text) || !words.length
        ? phrase
        : new RegExp(words.map(({ source }) => source).join('|'), 'iu'),
  };
}
