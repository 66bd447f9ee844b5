import { codesIn, subjectOf } from './question.ts';
import { END, numberOf, wordsIn } from './words.ts';

/** A whole page may have been pasted. Each term has a byte. */
const MOST_TERMS = 0x100;
/** How much more often a long text has to say a word. */
const LENGTH = 0.75;
/** A message of so many is no long text, though most have only a few. */
const SHORT_WORDS = 20;
/** What the score of a text that answers a question mostly reaches. */
export const ENOUGH = 0.15;

/** Stands behind a word that may go on. */
const BEGUN = '…';

/** How often a text has each term of a question. */
export interface Held {
  counts: Uint8ClampedArray;
  length: number;
  /** Where the next text begins. */
  end: number;
}

/**
 * Ranks texts by the words of a question, of which rare ones count more (BM25). In Vietnamese two syllables are mostly one
 * word, so each two that stand together are a term, too. All texts are added before the first is scored.
 */
export class Ranking {
  /** The terms, from 1 on: by a word's number, and by the terms of two words. */
  readonly #words = new Uint8Array(0x10000);
  readonly #pairs = new Uint8Array(0x10000);
  /** How many texts have each. */
  readonly #holding = [0];
  /** The terms of each, which stand in a row. */
  readonly #codes: number[][];
  #texts = 0;
  #length = 0;
  #weights: number[] | undefined;

  /** Whoever is still typing may have only begun the last word, which then also means those of the `known` ones. */
  constructor(question: string, known: Iterable<string> = []) {
    const words = wordsIn(subjectOf(question));
    const codes = codesIn(question);
    const last = words.at(-1) ?? '';
    this.#addTerms(words);
    if (this.#addLonger(last, known)) {
      const begun = (row: string[]) => [...row.slice(0, -1), last + BEGUN];
      this.#addTerms(begun(words.slice(-2)));
      codes.push(...codes.filter(code => code.at(-1) === last).map(begun));
    }
    this.#codes = codes.map(code => this.#addTerms(code));
  }

  /** Makes one term of all words that go on where this one ends. */
  #addLonger(word: string, known: Iterable<string>): boolean {
    if (word.length < 2 && !/\d/.test(word)) return false;
    const starts = [word, `0${word}`]; // "17" is 017, too
    const longer = [...known].filter(
      other => other !== word && starts.some(start => other.startsWith(start)),
    );
    if (longer.length) this.#addTerms([word + BEGUN]);
    for (const other of longer) this.#words[numberOf(other)] ||= this.#words[numberOf(word + BEGUN)]!;
    return longer.length > 0;
  }

  /** Answers the terms that together are these words in a row. */
  #addTerms(words: string[]): number[] {
    const termAt = (terms: Uint8Array, at: number): number => {
      if (!terms[at] && this.#holding.length < MOST_TERMS) terms[at] = this.#holding.push(0) - 1;
      return terms[at]!;
    };
    const single = words.map(word => {
      if (!word) return 0;
      const term = termAt(this.#words, numberOf(word));
      // Who asks for contract 17 means 017.
      if (/^\d\d?$/.test(word)) this.#words[numberOf(word.padStart(3, '0'))] ||= term;
      return term;
    });
    const pairs = single
      .slice(1)
      .flatMap((term, i) => (term && single[i] ? termAt(this.#pairs, (single[i] << 8) | term) : []));
    return pairs.length ? pairs : single;
  }

  /** `title`: what stands above the text, and is said of it, too. */
  read(words: Uint16Array, start = 0, title?: Held): Held {
    const counts = title ? title.counts.slice() : new Uint8ClampedArray(this.#holding.length);
    let end = start;
    let before = 0;
    for (; end < words.length && words[end] !== END; end++) {
      const term = this.#words[words[end]!]!;
      if (term) {
        counts[term]!++;
        counts[this.#pairs[(before << 8) | term]!]!++; // 0, which nobody asks for, when they are none
      }
      before = term;
    }
    return { counts, length: end - start + (title?.length ?? 0), end: end + 1 };
  }

  /** Answers whether the text has any of the terms. */
  add({ counts, length }: Held): boolean {
    let hasAny = false;
    for (let term = 1; term < counts.length; term++) {
      if (!counts[term]) continue;
      this.#holding[term]!++;
      hasAny = true;
    }
    this.#texts++;
    this.#length += length;
    return hasAny;
  }

  get asksForCode(): boolean {
    return this.#codes.length > 0;
  }
  /** Without any of the question's codes a text is about something else, however much it is like it. */
  hasCode = ({ counts }: Held): boolean =>
    !this.asksForCode || this.#codes.some(terms => terms.every(term => counts[term]));

  /** From 0 to 1, which only a text could reach that says everything all the time. */
  score({ counts, length }: Held): number {
    this.#weights ??= this.#holding.map(texts => Math.log(1 + (this.#texts - texts + 0.5) / (texts + 0.5)));
    const usual = Math.max(SHORT_WORDS, this.#length / this.#texts || 0);
    const least = 1 - LENGTH + (LENGTH * length) / usual;
    let score = 0;
    let whole = 0;
    for (let term = 1; term < counts.length; term++) {
      const weight = this.#weights[term]!;
      whole += weight;
      score += (weight * counts[term]!) / (counts[term]! + least);
    }
    return whole && score / whole;
  }
}
