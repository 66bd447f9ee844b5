/** What a question looks for: its subject, and the codes that must be there. */
import { queryTokens } from './snippet.ts';
import { wordsIn } from './words.ts';

/** Words that only ask or join: what answers a question doesn't say them, and other texts do. */
const ASKING = new RegExp(
  `(?<![\\p{L}\\p{N}])(?:${[
    '(?:lúc )?mấy giờ|(?:là|của) ai|là|của|và|các|những|gì|nào|mấy|đâu|bao (?:nhiêu|lâu|giờ)|(?:khi|thế|như thế) nào|(?:tại|vì|làm) sao',
    '(?:rồi|chưa|không|vậy|nhỉ|ạ)(?=[\\s?]*$)',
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

/** By them a text is shown where it answers the question. */
export const subjectTokens = (question: string): string[] => queryTokens(subjectOf(question));

/** Such as "HĐ-2024/017", "NV0088" and "0905.123.456". */
const JOINED = /[\p{L}\p{N}]+(?:[-/_.][\p{L}\p{N}]+)*/gu;
const PHONE = /(?<!\d)0\d{1,3}(?: \d{3,4}){2}(?!\d)/g;
const DATE = /^\d{1,2}\D\d{1,2}(\D\d+)?$|^\d{1,2}\D\d{4}$|^\d{4}\D\d{1,2}(\D\d{1,2})?$/;
/** Years, and amounts that are also told in thousands or millions. */
const USUAL = /^(19|20)\d\d$|^\d{1,3}0{3,}$/;
/** What stands before the number of something. */
const NUMBERED = /(^|\P{L})(số|so|no\.?|nomor|número|n[ºo°]|#|เลขที่)\s*$/iu;

/** Each as the words that stand together in it. No model knows one from the next, so a text without them is about another. */
export function codesIn(question: string): string[][] {
  const asked = question.normalize().replace(PHONE, phone => phone.replaceAll(' ', ''));
  const codes: string[][] = [];
  for (const { 0: found, index } of asked.matchAll(JOINED)) {
    const parts = found.split(/[-/_]/).filter(part => /\d{3}|^\d+$/.test(part));
    const [number = ''] = parts;
    const digits = number.replaceAll('.', '');
    const isNumbered = number !== found || NUMBERED.test(asked.slice(0, index));
    const isCode =
      parts.length > 1
        ? !DATE.test(found) && !parts.every(part => USUAL.test(part))
        : !USUAL.test(digits) && (isNumbered ? /\d{3}/ : /\p{L}\d{3}|^0\d\d|^\d{5}/u).test(digits);
    if (isCode && !DATE.test(number)) codes.push(wordsIn(parts.join(' ')));
  }
  return codes;
}
