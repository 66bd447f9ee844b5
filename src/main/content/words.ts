/** Looks for the words of a question in the texts of all passages: models know nothing of names, codes and amounts. */
import { setImmediate as yieldLoop } from 'node:timers/promises';
import { runsOf } from '../../shared/runs.ts';
import { foldText } from './fold.ts';
import type { Passages, StoredTexts } from './passages.ts';
import type { IndexFileRecord } from './records.ts';
import { type Term, termsOf } from './terms.ts';

/** A large index on a slow disk isn't read to its end. */
const MOST_MS = 5000;
/** For so long at most the event loop waits. */
const WORK_MS = 8;
/** A disk, and the virus scanner before it, answer several at once nearly as soon as one. */
const READ_AT_ONCE = 16;
/** What it adds that the words stand together as they were asked for. */
const TOGETHER = 0.5;
/** Of a word's weight, where only the document's name has it, or another passage has the number. */
const FROM_ELSEWHERE = 0.5;
/** Of a passage's score, where its document lacks a number of the question. */
const WITHOUT_NUMBERS = 0.5;
/** Documents that a code may stand in to name them; in a large index a tenth of all. */
const FEW = 3;
/** What a word is worth that stands in every document. */
const LEAST_WEIGHT = 0.05;

/** What one document has of a question's terms, a bit for each. */
interface Held {
  passages: number[];
  /** Of its name, and the numbers if it has all of them: whatever it says is said of those. */
  elsewhere: number;
  all: number;
}

function look(terms: Term[], { name, n }: IndexFileRecord, texts: StoredTexts | null): Held {
  const numbers = bitsThat(terms, ({ kind }) => kind === 'number');
  const bitsIn = (text: string) => {
    const folded = foldText(text);
    return bitsThat(terms, ({ isIn }) => isIn(folded, text));
  };
  const inName = bitsIn(name.normalize()); // some systems write marks apart
  const held: Held = { passages: [], elsewhere: inName & ~numbers, all: inName };
  for (let index = 0; texts && index < n; index++) {
    const bits = bitsIn(texts.at(index));
    held.all |= bits;
    held.passages.push(bits);
  }
  if (hasAll(held, numbers)) held.elsewhere |= numbers;
  return held;
}

const bitsThat = (terms: Term[], holds: (term: Term) => boolean): number =>
  terms.reduce((bits, term, i) => (holds(term) ? bits | (1 << i) : bits), 0);
const hasAll = ({ all }: Held, bits: number): boolean => (all & bits) === bits;

export interface WordHits {
  /**
   * How much of the question's words a passage has, where rare ones count more, and more where they stand together: from 0
   * to 1.5. `isMeant`: nearly all, in a document that also has the question's numbers.
   */
  scoreOf(record: IndexFileRecord, index: number): { lex: number; isMeant: boolean };
  /** The question names a few other documents by their code. */
  isOther(record: IndexFileRecord): boolean;
  /** It is one of those. */
  isNamed(record: IndexFileRecord): boolean;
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
  const held = new Map<IndexFileRecord, Held>();
  const end = performance.now() + MOST_MS;
  let since = performance.now();
  let isCut = false;
  for (const run of runsOf(terms.length ? documents : [], READ_AT_ONCE)) {
    isCut = performance.now() > end || !isWanted();
    if (isCut) break;
    const read = await Promise.all(run.map(passages.read));
    for (const [i, record] of run.entries()) {
      held.set(record, look(terms, record, read[i]!));
      if (performance.now() - since < WORK_MS) continue;
      await yieldLoop();
      since = performance.now();
    }
  }
  return { isCut, ...weighWords(terms, held) };
}

function weighWords(terms: Term[], held: Map<IndexFileRecord, Held>): Omit<WordHits, 'isCut'> {
  const holding = (bits: number) => [...held.values()].filter(document => hasAll(document, bits)).length;
  const weights = terms.map(({ kind }, i) => {
    const count = holding(1 << i);
    // Somebody writes the code otherwise.
    return kind === 'code' && !count ? 0 : LEAST_WEIGHT + Math.log((held.size + 1) / (count + 1));
  });
  const weigh = (bits: number) =>
    weights.reduce((sum, weight, i) => (bits & (1 << i) ? sum + weight : sum), 0);
  const ofKind = (...kinds: Term['kind'][]) => bitsThat(terms, ({ kind }) => kinds.includes(kind));

  const numbers = ofKind('number');
  const single = ofKind('number', 'code', 'word');
  const pairs = ofKind('pair');
  const [wholeSingle, wholePairs] = [weigh(single), weigh(pairs)];
  /** Of one or two words none may be missing. */
  const enough = (terms.filter(({ kind }) => kind !== 'pair').length >= 3 ? 2 / 3 : 1) - 1e-9;

  const codes = ofKind('code');
  const names = codes && holding(codes) ? codes : bitsThat(terms, ({ isName }) => !!isName);
  const named = names ? holding(names) : 0;
  const isNaming = named > 0 && named <= Math.max(FEW, held.size / 10);
  return {
    isOther(record) {
      const document = held.get(record);
      return isNaming && !!document && !hasAll(document, names);
    },
    isNamed(record) {
      const document = held.get(record);
      return isNaming && named <= FEW && !!document && hasAll(document, names);
    },
    scoreOf(record, index) {
      const document = held.get(record);
      const bits = document?.passages[index];
      if (!document || !bits) return { lex: 0, isMeant: false };
      const weighHeld = (some: number) =>
        weigh(bits & some) + FROM_ELSEWHERE * weigh(document.elsewhere & ~bits & some);
      const share = weighHeld(single) / wholeSingle;
      const together = pairs ? weighHeld(pairs) / wholePairs : share;
      const hasNumbers = hasAll(document, numbers);
      return {
        lex: (share + TOGETHER * together) * (hasNumbers ? 1 : WITHOUT_NUMBERS),
        isMeant: hasNumbers && share >= enough,
      };
    },
  };
}
