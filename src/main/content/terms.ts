/** What a question looks for in a text: its numbers and codes, its words, and which of them stand together. */
import { marksOf } from '../../shared/fold.ts';
import { foldText } from './fold.ts';
import { queryTokens } from './snippet.ts';

export interface Term {
  /** "code": all numbers of one as they stand together. Each of them is a term of its own, for who writes it otherwise. */
  kind: 'number' | 'code' | 'word' | 'pair';
  /** It names something. Years, counts and round amounts may be told otherwise. */
  isName?: boolean;
  /** The text is also given as it was written. */
  isIn(folded: string, text: string): boolean;
}

/** Together they have a bit each in a number. */
const MOST_TERMS = 16;
const MOST_PAIRS = 14;
const MOST_CODES = 3;

/** Words that only ask or join: what answers a question doesn't say them, and other texts do. */
const ASKING = new RegExp(
  `(?<![\\p{L}\\p{N}])(?:${[
    '(?:là|của) ai|là|của|và|các|những|gì|nào|mấy|đâu|bao (?:nhiêu|lâu|giờ)|(?:khi|thế|như thế) nào|(?:tại|vì|làm) sao',
    '(?:rồi|chưa|không|vậy|nhỉ|ạ)(?=[\\s?]*$)',
    'la (?:gi|ai)|bao (?:nhieu|lau|gio)|(?:khi|the) nao|o dau|(?:tai|vi|lam) sao',
    'what|who|whose|which|when|where|why|how(?: (?:many|much|long))?|is|are|was|were|does|did|the|of|and',
    'apa|siapa|kapan|di mana|berapa|mengapa|bagaimana',
    'qual|quais|quem|quando|onde|quant[ao]s?|por que|como',
  ].join('|')})(?![\\p{L}\\p{N}])`,
  'giu',
);
function subjectOf(question: string): string {
  const subject = question.normalize().replace(ASKING, '\n');
  return /[\p{L}\p{N}]/u.test(subject) ? subject : question;
}

/** By them a text is shown where it answers the question. */
export const subjectTokens = (question: string): string[] => queryTokens(subjectOf(question));

export function termsOf(question: string): Term[] {
  const subject = subjectOf(question);
  const words = queryTokens(subject.replace(NUMBERS, ' ')).map(wordTerm);
  const single = [...codeTerms(question), ...numberTerms(question), ...words];
  return [...single.slice(0, MOST_TERMS), ...pairTerms(subject)];
}

/** Whether a text has all codes and amounts of a question; null when that names none. */
export function codesIn(question: string): ((text: string) => boolean) | null {
  const names = termsOf(question).filter(({ isName }) => isName);
  return names.length ? text => names.every(({ isIn }) => isIn(foldText(text), text)) : null;
}

/** Such as "nv0088". */
const CODE_WORD = /\p{L}\d{3}/u;
const wordTerm = (word: string): Term => ({
  kind: 'word',
  isName: CODE_WORD.test(word),
  isIn: folded => folded.includes(word),
});

/** In Vietnamese two of them are mostly one word, while each alone stands in every text. */
function pairTerms(subject: string): Term[] {
  const pairs = subject.split(/\n|[,;:.?!]\s/).flatMap(part => {
    const words = part.match(/[\p{L}\p{N}]+/gu) ?? [];
    return words.slice(1).map((word, i) => `${words[i]} ${word}`);
  });
  return [...new Set(pairs)].slice(0, MOST_PAIRS).map(pair => {
    const pattern = new RegExp(foldText(pair).replace(' ', '[^a-z0-9]{1,3}'), 'g');
    const marks = marksOf(pair);
    return {
      kind: 'pair',
      isIn(folded, text) {
        for (const { 0: found, index } of folded.matchAll(pattern)) {
          // Whoever writes marks tells "hải âu" from "hai âu". Many write none.
          if (!marks || ['', marks].includes(marksOf(text.slice(index, index + found.length)))) return true;
        }
        return false;
      },
    };
  });
}

/** With its groups of thousands, if it has any. */
const NUMBERS = /(?<![\p{L}\p{N}])\d+(?:[.,]\d{3})*(?!\d)/gu;
/** What stands before the number of something, such as "HĐ-" and "số". */
const BEFORE_CODE = /([\p{L}\p{N}][-/_]|(^|\P{L})(số|so|no\.?|nomor|número|n[ºo°]|#|เลขที่))\s*$/iu;
const AFTER_CODE = /^[-/_]\p{L}/u;
/** A year, or an amount that is also told in thousands or millions. */
const USUAL = /^(19|20)\d\d$|^\d{1,3}0{3,}$/;

/** Written in whatever groups. */
const PHONE = /^0\d{8,10}$/;
const GROUPED_PHONE = /(?<!\d)0\d{1,3}(?:[ .-]\d{3,4}){2}(?!\d)/g;

function numberTerms(asked: string): Term[] {
  const question = asked.replace(GROUPED_PHONE, phone => phone.replace(/\D/g, ''));
  const found = [...question.matchAll(NUMBERS)].slice(0, MOST_TERMS); // a whole table may have been pasted
  return found.map(({ 0: number, index }) => {
    const [before, after] = [question.slice(0, index), question.slice(index + number.length)];
    const isNumbered = BEFORE_CODE.test(before) || AFTER_CODE.test(after);
    // At its end somebody may still be typing.
    return numberTerm(number.replace(/[.,]/g, ''), { isNumbered, isWhole: after !== '' });
  });
}

/** "1500000" is "1.500.000", and "0905123456" is "0905 123 456". */
function numberTerm(
  digits: string,
  { isNumbered, isWhole }: { isNumbered: boolean; isWhole: boolean },
): Term {
  const isPhone = PHONE.test(digits);
  const parts = isPhone ? [...digits] : digits.replace(/\B(?=(\d{3})+$)/g, ' ').split(' ');
  const pattern = new RegExp(
    `(?<!\\d)0*${parts.join(isPhone ? '[ .-]?' : '[.,]?')}${isWhole ? '(?!\\d|[.,]\\d{3})' : ''}`,
  );
  const isLong = /^0\d\d|^\d{5}/.test(digits) || (isNumbered && digits.length > 2);
  return {
    kind: 'number',
    isName: isLong && !USUAL.test(digits),
    isIn: folded => folded.includes(parts[0]!) && pattern.test(folded),
  };
}

/** Such as "2024/017". */
const CODES = /\d+(?:[-/]\d+)+/g;
const DATE = /^\d{1,2}\D\d{1,2}(\D\d+)?$|^\d{1,2}\D\d{4}$|^\d{4}\D\d{1,2}(\D\d{1,2})?$/;

/** A table has each of the numbers somewhere. */
const codeTerms = (question: string): Term[] =>
  (question.match(CODES) ?? [])
    .filter(code => !DATE.test(code))
    .slice(0, MOST_CODES)
    .map(code => {
      const pattern = new RegExp(`(?<!\\d)${code.split(/\D/).join('\\s?[-/._]\\s?')}`);
      return { kind: 'code', isIn: folded => pattern.test(folded) };
    });
