/**
 * Texts of a document while somebody edits them. They know which of their letters are still those of the document, also
 * when it has been saved since: then these look as they did before.
 */
import type { ReadPart } from './paragraph.ts';

export interface ReadPara {
  readonly parts: readonly ReadPart[];
}
/** Letters that stand side by side: from `at` on in a paragraph's flat text, or new ones. */
interface Stretch {
  length: number;
  para: ReadPara | null;
  at: number;
}
/**
 * The first and the last stretch tell where the text begins and ends in the document, if need be without a letter. What is
 * missing between two of them was deleted there.
 */
export interface EditedText {
  readonly text: string;
  readonly stretches: readonly Stretch[];
}

export const newText = (text: string): EditedText => ({
  text,
  stretches: text ? [{ length: text.length, para: null, at: 0 }] : [],
});
export const storedText = (text: string, para: ReadPara, at: number): EditedText => ({
  text,
  stretches: [{ length: text.length, para, at }],
});
export const joined = (a: EditedText, b: EditedText): EditedText => ({
  text: a.text + b.text,
  stretches: [...a.stretches, ...b.stretches],
});

/** The stretches between two places; the one numbered `end` stays even without a letter. */
function cut(stretches: readonly Stretch[], from: number, to: number, end: number): Stretch[] {
  let begin = 0;
  return stretches.flatMap(({ length, para, at }, i) => {
    const first = Math.max(from - begin, 0);
    const left = Math.min(to - begin, length) - first;
    begin += length;
    return left > 0 || i === end ? [{ length: Math.max(left, 0), para, at: at + first }] : [];
  });
}
export const headOf = ({ text, stretches }: EditedText, to: number): EditedText => ({
  text: text.slice(0, to),
  stretches: cut(stretches, 0, to, 0),
});
export const tailOf = ({ text, stretches }: EditedText, from: number): EditedText => ({
  text: text.slice(from),
  stretches: cut(stretches, from, text.length, stretches.length - 1),
});

/** The text after one change. Where the same letter stands twice, the caret tells which one is new. */
export function retyped(old: EditedText, text: string, caret?: number | null): EditedText {
  const [same, sameEnd] = commonEnds(old.text, text, caret);
  const stretches = cut(old.stretches, 0, same, 0);
  let length = text.length - sameEnd - same;
  if (length) {
    if (stretches.at(-1)?.para === null) length += stretches.pop()!.length;
    stretches.push({ length, para: null, at: 0 });
  }
  return { text, stretches: [...stretches, ...tailOf(old, old.text.length - sameEnd).stretches] };
}

const isHigh = (text: string, at: number) => (text.charCodeAt(at) & 0xfc00) === 0xd800;
const isLow = (text: string, at: number) => (text.charCodeAt(at) & 0xfc00) === 0xdc00;

/**
 * How many characters at the beginning and at the end are the same in both. No character is cut in two. The caret, if
 * given, stands behind the change.
 */
export function commonEnds(
  old: string,
  text: string,
  caret?: number | null,
): [prefix: number, suffix: number] {
  const shorter = Math.min(old.length, text.length);
  let prefix = 0;
  while (prefix < shorter && old[prefix] === text[prefix]) prefix++;
  let suffix = 0;
  while (suffix < shorter && old.at(-1 - suffix) === text.at(-1 - suffix)) suffix++;
  suffix = Math.min(suffix, Math.max(shorter - prefix, text.length - (caret ?? text.length)));
  prefix = Math.min(prefix, shorter - suffix);
  if (prefix && isHigh(text, prefix - 1)) prefix--;
  if (suffix && isLow(text, text.length - suffix)) suffix--;
  return [prefix, suffix];
}
