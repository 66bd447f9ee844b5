/** Looks for the words of a question in the texts of all passages: models know nothing of names, codes and amounts. */
import { setImmediate as yieldLoop } from 'node:timers/promises';
import { runsOf } from '../../shared/runs.ts';
import { foldText } from './fold.ts';
import type { Passages, StoredTexts } from './passages.ts';
import type { IndexFileRecord } from './records.ts';
import { queryTokens } from './snippet.ts';

/** A large index on a slow disk isn't read to its end. */
const MOST_MS = 5000;
/** For so long at most the event loop waits. */
const WORK_MS = 8;
/** A disk, and the virus scanner before it, answer several at once nearly as soon as one. */
const READ_AT_ONCE = 16;
const MOST_TERMS = 16;
const PHRASE_BONUS = 0.5;
const MIN_PHRASE = 4;
/** Of a word's weight, where only the document's name has it, or another passage has the number. */
const FROM_ELSEWHERE = 0.5;
/** Documents that a code may stand in to name them; in a large index a tenth of all. */
const FEW = 3;
/** What a word is worth that stands in every document. */
const LEAST_WEIGHT = 0.05;

interface Term {
  isNumber: boolean;
  /** It names something. Years, counts and round amounts may be told otherwise. */
  isCode: boolean;
  isIn(folded: string): boolean;
}

/** With its groups of thousands, if it has any. */
const NUMBERS = /(?<![\p{L}\p{N}])\d+(?:[.,]\d{3})*(?!\d)/gu;

/** What stands before the number of something, such as "HĐ-" and "số". */
const BEFORE_CODE = /([\p{L}\p{N}][-/_]|(^|\P{L})(số|so|no\.?|nomor|número|n[ºo°]|#|เลขที่))\s*$/iu;
const AFTER_CODE = /^[-/_]\p{L}/u;

function termsOf(query: string): Term[] {
  const found = [...query.matchAll(NUMBERS)].slice(0, MOST_TERMS); // a whole table may have been pasted
  const numbers = found.map(({ 0: number, index }) => {
    const [before, after] = [query.slice(0, index), query.slice(index + number.length)];
    const isNamed = BEFORE_CODE.test(before) || AFTER_CODE.test(after);
    return numberTerm(number.replace(/[.,]/g, ''), { isNamed, isWhole: after !== '' });
  });
  const words = queryTokens(query.replace(NUMBERS, ' '));
  return [
    ...numbers,
    ...words.map(word => ({
      isNumber: false,
      isCode: false,
      isIn: (folded: string) => folded.includes(word),
    })),
  ].slice(0, MOST_TERMS);
}

/** Whether a text has all codes and amounts of a question; null when that names none. */
export function codesIn(query: string): ((text: string) => boolean) | null {
  const codes = termsOf(query).filter(({ isCode }) => isCode);
  return codes.length ? text => codes.every(({ isIn }) => isIn(text)) : null;
}

/** "1500000" is "1.500.000". At the end of a search somebody may still be typing it. */
function numberTerm(digits: string, { isNamed, isWhole }: { isNamed: boolean; isWhole: boolean }): Term {
  const [first, ...others] = digits.replace(/\B(?=(\d{3})+$)/g, ' ').split(' ') as [string, ...string[]];
  const pattern = new RegExp(
    `(?<!\\d)0*${[first, ...others].join('[.,]?')}${isWhole ? '(?!\\d|[.,]\\d{3})' : ''}`,
  );
  const isCode = /^0\d\d|^\d{5}/.test(digits) || (isNamed && digits.length > 2);
  return {
    isNumber: true,
    isCode: isCode && !/^(19|20)\d\d$|000$/.test(digits),
    isIn: folded => folded.includes(first) && pattern.test(folded),
  };
}

/** What one document has of the words, a bit for each. */
interface Held {
  /** Of each passage, with a further bit for the whole phrase. */
  passages: number[];
  /** Of its name, and the numbers if it has all of them: whatever it says is said of those. */
  elsewhere: number;
  all: number;
}

/** Answers what a document has of the question's words. */
function createLook(terms: Term[], query: string) {
  const phrase = foldText(query.replace(/\s+/g, ' '));
  const allBits = (1 << terms.length) - 1;
  const phraseBit = phrase.length >= MIN_PHRASE ? allBits + 1 : 0;
  const numbers = bitsThat(terms, ({ isNumber }) => isNumber);
  /** Passages have single blanks, and line feeds between their paragraphs. */
  const hasPhrase = (folded: string) =>
    folded.includes(phrase) || folded.replaceAll('\n', ' ').includes(phrase);

  return ({ name, n }: IndexFileRecord, texts: StoredTexts | null): Held => {
    const title = foldText(name);
    const inName = bitsThat(terms, ({ isIn }) => isIn(title));
    const held: Held = { passages: [], elsewhere: inName & ~numbers, all: inName };
    for (let index = 0; texts && index < n; index++) {
      const folded = foldText(texts.at(index));
      const bits = bitsThat(terms, ({ isIn }) => isIn(folded));
      held.all |= bits;
      held.passages.push(bits === allBits && hasPhrase(folded) ? bits | phraseBit : bits);
    }
    if (hasAll(held, numbers)) held.elsewhere |= numbers;
    return held;
  };
}

const bitsThat = (terms: Term[], holds: (term: Term) => boolean): number =>
  terms.reduce((bits, term, i) => (holds(term) ? bits | (1 << i) : bits), 0);
const hasAll = ({ all }: Held, bits: number): boolean => (all & bits) === bits;

export interface WordHits {
  /**
   * How much of the question's words a passage has, where rare ones count more, and more with the whole phrase: from 0 to
   * 1.5. `isMeant`: nearly all, in a document that also has the question's numbers.
   */
  scoreOf(record: IndexFileRecord, index: number): { lex: number; isMeant: boolean };
  /** The question names a few other documents by their code. */
  isOther(record: IndexFileRecord): boolean;
  /** Time was over before all documents were read. */
  isCut: boolean;
}

/** In the order in which the documents are given, as long as somebody wants to know. */
export async function findWords(
  query: string,
  documents: IndexFileRecord[],
  passages: Passages,
  isWanted: () => boolean,
): Promise<WordHits> {
  const terms = termsOf(query);
  const look = createLook(terms, query);
  const held = new Map<IndexFileRecord, Held>();
  const end = performance.now() + MOST_MS;
  let since = performance.now();
  let isCut = false;
  for (const run of runsOf(terms.length ? documents : [], READ_AT_ONCE)) {
    isCut = performance.now() > end || !isWanted();
    if (isCut) break;
    const read = await Promise.all(run.map(passages.read));
    for (const [i, record] of run.entries()) {
      held.set(record, look(record, read[i]!));
      if (performance.now() - since < WORK_MS) continue;
      await yieldLoop();
      since = performance.now();
    }
  }
  return { isCut, ...weighWords(terms, held) };
}

function weighWords(terms: Term[], held: Map<IndexFileRecord, Held>): Omit<WordHits, 'isCut'> {
  const holding = (bits: number) => [...held.values()].filter(document => hasAll(document, bits)).length;
  const weights = terms.map((_, i) => LEAST_WEIGHT + Math.log((held.size + 1) / (holding(1 << i) + 1)));
  const weigh = (bits: number) =>
    weights.reduce((sum, weight, i) => (bits & (1 << i) ? sum + weight : sum), 0);
  const whole = weigh(-1);
  const phraseBit = 1 << terms.length;
  /** Of one or two words none may be missing. */
  const enough = (terms.length >= 3 ? 2 / 3 : 1) - 1e-9;

  const numbers = bitsThat(terms, ({ isNumber }) => isNumber);
  const codes = bitsThat(terms, ({ isCode }) => isCode);
  const named = codes ? holding(codes) : 0;
  const isNaming = named > 0 && named <= Math.max(FEW, held.size / 10);
  return {
    isOther(record) {
      const document = held.get(record);
      return isNaming && !!document && !hasAll(document, codes);
    },
    scoreOf(record, index) {
      const document = held.get(record);
      const bits = document?.passages[index];
      if (!document || !bits) return { lex: 0, isMeant: false };
      const share = (weigh(bits) + FROM_ELSEWHERE * weigh(document.elsewhere & ~bits)) / whole;
      return {
        lex: share + (bits & phraseBit ? PHRASE_BONUS : 0),
        isMeant: hasAll(document, numbers) && share >= enough,
      };
    },
  };
}
