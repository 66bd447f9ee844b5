import { categoryOf } from './file-formats.ts';
import { keptAt } from './maps.ts';

/** Thai "ำ" as one sign. Older programs and PDFs have two for it, which look just alike. */
export const withWholeAm = (text: string): string =>
  text.replace(/\u0e4d([\u0e48-\u0e4b]?)\u0e32/g, '$1\u0e33');

const THAI_ZERO = '๐'.charCodeAt(0);
/** Thais have digits of their own, too, and write one number with either. */
export const withUsualDigits = (text: string): string =>
  text.replace(/[๐-๙]/g, digit => String(digit.charCodeAt(0) - THAI_ZERO));

/** Letters without their marks, so that "thao" finds "Thảo", also while the word is still being typed. */
export const fold = (text: string): string =>
  withUsualDigits(withWholeAm(text))
    .toLowerCase()
    .normalize('NFD')
    .replace(/[\u0300-\u036f]+/g, '')
    .replaceAll('đ', 'd');

/**
 * What very many names have in common, for a folded text: a search finds it by its first letters only, three at least. Short
 * words are pieces of it, such as "cũ" of "Documents".
 */
export const foldCommon = (name: string): string => `.${name.toUpperCase()}`;

/** The name of a document, or of anything else, to search in: "đỗ" and "đọc" don't mean each ".docx". */
export const foldName = (name: string): string =>
  categoryOf(name) ? fold(name).replace(/\.([^.]{3,})$/, (_, type) => foldCommon(type)) : fold(name);

/** Whether somebody means this name by a folded text. Few type middle names: "tran dat" is Trần Quốc Đạt. */
export function isCalled(name: string, wanted: string): boolean {
  const folded = ` ${fold(name)}`;
  return folded.includes(wanted) || wanted.split(/\s+/).every(word => folded.includes(` ${word}`));
}

/** What colleagues are called to their face: a name follows. */
export const TITLES = 'anh chị em cô chú bác ông bà sếp bạn thầy a c e mr mrs ms pak bu mas mbak';

/** A letter with its marks is another one here, but "hoà" and "hòa" are the same. */
const withMarks = (text: string): string =>
  text
    .toLowerCase()
    .normalize('NFD')
    .replace(/([ou])(\p{M}+)([aey])/gu, '$1$3$2');

/** How much of a name was typed, with or without the middle ones: all of it, whole words, their first letters, or less. */
function nearness(name: string, typed: string): number {
  if (name === typed) return 3;
  const holds = (end: string) => {
    let at = 0;
    return typed.split(/\s+/).every(word => {
      at = ` ${name} `.indexOf(` ${word}${end}`, at) + 1;
      return at > 0;
    });
  };
  return holds(' ') ? 2 : Number(holds(''));
}

/**
 * Of those found by a text whoever is most likely meant comes first: by "an" it's An, then Hoài An, and not each Văn. Of
 * Hùng and Hưng it's the one whose marks were typed.
 */
export function namedFirst<T extends { name: string }>(found: readonly T[], typed: string): T[] {
  const wanted = typed.trim();
  const near = ({ name }: T) =>
    nearness(fold(name), fold(wanted)) + nearness(withMarks(name), withMarks(wanted));
  return found
    .map(one => ({ one, near: near(one) }))
    .sort((a, b) => b.near - a.near)
    .map(({ one }) => one);
}

/** Tells of each word that somebody looks for whether a folded text holds it. */
export const wordsSought = (query: string) => query.split(/\s+/).filter(Boolean).map(soughtIn);

/**
 * Whether a folded text holds what somebody looks for. No file's name can have the slash of "12/QĐ-HĐQT" or "05/2026":
 * whatever else stands between letters and digits there will do.
 */
function soughtIn(wanted: string): (folded: string) => boolean {
  const [, before, name] = /^(.*\.|(?=.{3}))([a-z]+)$/i.exec(wanted) ?? [];
  const texts = [fold(wanted)];
  if (name) texts.push(fold(before!).replace(/\.$/, '') + foldCommon(name));
  const pieces = texts.map(text => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&').split('/'));
  const pattern = new RegExp(pieces.map(some => some.join('[^\\p{L}\\p{N}]+')).join('|'), 'u');
  return folded => pattern.test(folded);
}

/** The same of a text that belongs to something, and is asked for again and again. */
export function foldedOnce<T extends object>(textOf: (item: T) => string, make = fold): (item: T) => string {
  const known = new WeakMap<T, string>();
  return item => keptAt(known, item, () => make(textOf(item)));
}

/** Whether somebody may have left out the marks of what they look for: none of the letters has one. */
export const isPlain = (text: string): boolean =>
  /\p{L}/u.test(text) && !/[\p{M}đ]/iu.test(text.normalize('NFD'));

/** The marks that `fold` takes away, in one order wherever they stand: "hoà" and "hòa" have the same. */
export const marksOf = (text: string): string =>
  (
    text
      .toLowerCase()
      .normalize('NFD')
      .match(/[\u0300-\u036fđ]/g) ?? []
  )
    .sort()
    .join('');
