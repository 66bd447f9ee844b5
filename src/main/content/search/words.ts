/**
 * Texts as numbers, one for each word: they take half the room of the letters, and a search goes through those of a whole
 * office in a moment. What can be written in several ways has the same: "Đà" and "da", "1.500.000" and "1,5 triệu".
 */
import type { FileCategory } from '../../../shared/file-formats.ts';
import { inBackground } from '../../../shared/rests.ts';
import { foldText } from './fold.ts';

/** The numbers are stored, so each change of what is a word takes another version; then they are made anew. */
export const WORDS_VERSION = 6;
/**
 * From which one on the texts of documents are as they are seen. Before, old Vietnamese fonts gave gibberish, and sheets said 1/8 for
 * the eighth of January.
 */
export const AS_SEEN_SINCE: { [category in FileCategory]?: number } = { doc: 3, slide: 3, sheet: 5 };

/** Stands behind each of several texts in a row. */
export const END = 1;
/** Stands between sentences and cells, over which no words belong together. */
const BREAK = 0;

const BREAKS = '|;:!?.,';
/** Thai, Chinese and others have no blanks between words, so every letter counts, and what stands beside it. */
const UNSPACED = '\\u0e00-\\u0eff\\u1780-\\u17ff\\u3040-\\u9fff';
const PIECES = new RegExp(
  `[a-z]+|\\d+|[|;:!?]|[.,](?!\\d)|[${UNSPACED}]|(?:(?![${UNSPACED}])[\\p{L}\\p{M}])+`,
  'gu',
);

/** 1.500.000 and 0905 123 456. */
const GROUPED = /(?<![\d.,])(?:\d{1,3}(?:[.,]\d{3})+|0\d{1,3}(?:[ .-]\d{3,4}){2})(?!\d|[/-]\w)/g;
/** "143,5 triệu", "86 triệu 4" and "86tr4". */
const AMOUNT =
  /(?<![a-z0-9.,])(\d{1,3})(?:[.,](\d{1,2}))? ?(ty|ti|trieu|tr|nghin|ngan|k)(?: ?(\d)(?!\d|[.,]\d))?(?![a-z0-9])/g;
const ZEROS: Record<string, number> = { ty: 9, ti: 9, trieu: 6, tr: 6, nghin: 3, ngan: 3, k: 3 };
/** "T7" is July, "Q3" and "quý III" are the third quarter. */
const PERIOD = /(?<![a-z0-9])(?:([tq])(?=\d\d?(?!\d))|quy (i{1,3}|iv)(?![a-z0-9]))/g;

/** What the office writes in short, or calls by another name, folded. */
const SAME = {
  'dien thoai': 'sdt|so dt|di dong',
  'tai khoan': 'stk',
  'cong ty': 'cty',
  'can cuoc': 'cccd|cmnd|chung minh nhan dan',
  m2: 'm²|met vuong',
  'phan tram': '%',
};
const OTHERS = new RegExp(`(?<![a-z])(?:${Object.values(SAME).join('|')})(?![a-z0-9])`, 'g');
const sameAs = new Map(
  Object.entries(SAME).flatMap(([word, others]) => others.split('|').map(other => [other, word])),
);

/** Of a folded text. */
export const inFull = (text: string): string =>
  text
    .replace(GROUPED, number => number.replace(/\D/g, ''))
    .replace(
      AMOUNT,
      (_, whole, part = '', unit, rest = '') => whole + (part || rest).padEnd(ZEROS[unit]!, '0'),
    )
    .replace(PERIOD, (_, sign, roman) => {
      if (roman) return `quy ${roman === 'iv' ? 4 : roman.length}`;
      return sign === 't' ? 'thang ' : 'quy ';
    });

/** Long ones in threes: with a number for each there would be more of them than of all words. */
const partsOf = (digits: string): string[] =>
  digits.length < 5 ? [digits.replace(/^0(?=\d$)/, '')] : digits.replace(/^0+(?=\d)/, '').match(/\d{1,3}/g)!;

/** No syllable of Vietnamese is longer or ends in "s"; other languages' words are known by their beginnings. */
const stemOf = (word: string): string =>
  word.length > 3 ? word.slice(0, word.endsWith('s') ? Math.min(6, word.length - 1) : 6) : word;

/** The words as they are compared, with "" for each break. */
export function wordsIn(text: string): string[] {
  const folded = foldText(text.normalize()).replace(OTHERS, other => sameAs.get(other)!);
  const words: string[] = [];
  for (const piece of (/\d|quy i/.test(folded) ? inFull(folded) : folded).match(PIECES) ?? []) {
    if (BREAKS.includes(piece)) words.push('');
    else if (piece < ':') words.push(...partsOf(piece));
    else words.push(stemOf(piece));
  }
  return words;
}

/** Two words may share one. That is rare enough, since a question has several. */
export function numberOf(word: string): number {
  if (!word) return BREAK;
  let hash = 0;
  for (let i = 0; i < word.length; i++)
    hash = Math.imul(hash ^ word.charCodeAt(i), 0x9e3779b1) ^ (hash >>> 15);
  return 2 + (((hash ^ (hash >>> 16)) >>> 0) % 0xfffe);
}

/** `known`: gets each of the words. */
export function numbersOf(text: string, known?: Set<string>): Uint16Array {
  const words = wordsIn(text);
  const numbers = new Uint16Array(words.length + 1).fill(END);
  for (const [i, word] of words.entries()) {
    numbers[i] = numberOf(word);
    known?.add(word);
  }
  return numbers;
}

/** The same for several texts, one after the other, while everything else goes on. */
export async function numbersOfAll(texts: string[], known?: Set<string>): Promise<Uint16Array> {
  const each: Uint16Array[] = [];
  function* read() {
    for (const text of texts) {
      each.push(numbersOf(text, known));
      yield;
    }
  }
  await inBackground(read());
  const numbers = new Uint16Array(each.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const some of each) {
    numbers.set(some, at);
    at += some.length;
  }
  return numbers;
}
