/** What a question looks for: its subject, and the codes that must be there. */
import { fold, marksOf } from '../../../shared/fold.ts';
import { addTo } from '../../../shared/maps.ts';
import { foldText } from './fold.ts';
import { inFull, wordsIn } from './words.ts';

/** Words that only ask or join: what answers a question doesn't say them, and other texts do. */
const ASKING = new RegExp(
  `(?<![\\p{L}\\p{N}])(?:${[
    '(?:lúc )?mấy giờ|(?:là|của) ai|là|của|và|các|những|gì|nào|mấy|đâu|bao (?:nhiêu|lâu|giờ)|(?:khi|thế|như thế) nào|(?:tại|vì|làm|thì|ra) sao|thì|sao(?=[ ?.!]*(?:\\n|$))',
    'tóm tắt|tổng hợp|có gì mới|tin nhắn|cho (?:tôi|em|anh|chị) biết|về|tom tat|tong hop|co gi moi|tin nhan',
    '(?:luc )?may gio|la (?:gi|ai)|bao (?:nhieu|lau|gio)|(?:khi|the) nao|o dau|(?:tai|vi|lam) sao',
    'what|who|whose|which|when|where|why|how(?: (?:many|much|long))?|is|are|was|were|does|did|the|of|and',
    'apa|siapa|kapan|di mana|berapa|mengapa|bagaimana',
    'qual|quais|quem|quando|onde|quant[ao]s?|por que|como',
  ].join('|')})(?![\\p{L}\\p{N}])`,
  'giu',
);
export function subjectOf(question: string): string {
  const subject = question.normalize().replace(ASKING, ' | ');
  return /[\p{L}\p{N}]/u.test(subject) ? subject : question;
}

const MAX_TOKENS = 16;
/** The words by which a snippet is chosen and marked: folded, each once, without single letters. */
export function subjectTokens(question: string): string[] {
  const words = foldText(subjectOf(question)).split(/[^\p{L}\p{N}]+/u);
  const tokens = words.filter(word => word.length >= 2 || /\p{N}/u.test(word));
  return [...new Set(tokens)].slice(0, MAX_TOKENS);
}

const WORD = /\p{L}[\p{L}\p{M}]*/gu;
/**
 * Blanks out the words of a text that have the letters of one in the question, but other marks: "hợp" isn't "họp", nor
 * does "nhà" go on in "nhân". Who writes no marks may mean either. All else stays in its place.
 */
export function withMarksOf(question: string): (text: string) => string {
  const written = new Map<string, string[]>();
  const words = question.match(WORD) ?? [];
  for (const word of words) addTo(written, fold(word), marksOf(word));
  const last = fold(words.at(-1) ?? '');
  /** The user may still be typing the question's last word, so any word may go on after it. */
  function isOther(word: string): boolean {
    const folded = fold(word);
    const { length } = folded.startsWith(last) ? last : folded;
    return written.get(folded.slice(0, length))?.includes(marksOf(word.slice(0, length))) === false;
  }
  return text =>
    marksOf(question) && marksOf(text)
      ? text.replace(WORD, word => (isOther(word) ? '|'.padEnd(word.length) : word))
      : text;
}

/** Such as "HĐ-2024/017", "NV0088", "số 117" and "0905.123.456". */
const JOINED =
  /(?:(?<!\p{L})(?:so|no\.?|nomor|numero|#|เลขที่) ?(?=\d))?[\p{L}\p{N}]+(?:[-/_.][\p{L}\p{N}]+)*/gu;
const DATE = /^\d{1,2}\D\d{1,2}(\D\d+)?$|^\d{1,2}\D\d{4}$|^\d{4}\D\d{1,2}(\D\d{1,2})?$/;
/** Years, and amounts that are also told in thousands or millions. */
const USUAL = /^(19|20)\d\d$|^\d{1,3}0{3,}$/;

/** Each as the words that stand together in it. No model knows one from the next, so a text without them is about another. */
export function codesIn(question: string): string[][] {
  const asked = inFull(foldText(question.normalize())).match(JOINED) ?? [];
  return asked
    .filter(code => /\D|^0\d\d|^\d{5}/.test(code) && !DATE.test(code)) // a short number may count something
    .map(code => code.split(/[-/_ ]/).filter(part => /\d{3}|^\d+$/.test(part)))
    .filter(
      parts => /\d{3}/.test(parts.join('')) && parts.some(part => !DATE.test(part) && !USUAL.test(part)),
    )
    .map(parts => wordsIn(parts.join(' ')));
}
