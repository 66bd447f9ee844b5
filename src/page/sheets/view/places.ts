/** What texts in a workbook point at: cells of a sheet, or names for them. */

import { inLanguage } from '../../../shared/office/number-signs.ts';
import { isNumeric } from '../formula/exact.ts';
import { indexOfSheet, namedFormula } from '../formula/names.ts';
import { cellInfo } from '../reader/cell-info.ts';
import { decodeRange } from '../reader/references.ts';
import type { Book, Range, Sheet, Validation } from '../types.ts';

/** Of "'Bảng lương'!A1" the sheet and the place in it; null for a text without a sheet. */
export function splitPlace(text: string): { sheet: string; place: string } | null {
  const [, quoted, bare, place] = /^(?:'((?:[^']|'')*)'|([^!]*))!(.*)$/s.exec(text) ?? [];
  return place === undefined ? null : { sheet: quoted?.replaceAll("''", "'") ?? bare!, place };
}

/** Names may lead to other names, and back to themselves. */
const MOST_NAMES = 20;

/** Where a link leads. No range means only to the sheet; null nowhere. */
export function linkTarget(book: Book, current: number, location: string) {
  let text = location;
  for (let left = MOST_NAMES; left > 0; left--) {
    const found = splitPlace(text);
    if (found) {
      const index = indexOfSheet(book, found.sheet);
      return index >= 0 ? { index, range: decodeRange(found.place) } : null;
    }
    const named = namedFormula(book.definedNames, text, current);
    if (!named) return { index: current, range: decodeRange(text) };
    text = named;
  }
  return null;
}

const MOST_ITEMS = 500;
const MOST_COLUMNS = 21;

const cellTexts = (book: Book, sheet: Sheet, { r0, c0, r1, c1 }: Range): string[] => {
  const items: string[] = [];
  for (let r = r0; r <= Math.min(r1, r0 + MOST_ITEMS, sheet.maxR); r++)
    for (let c = c0; c <= Math.min(c1, c0 + MOST_COLUMNS - 1, sheet.maxC); c++) {
      const { text } = cellInfo(book, sheet, r, c);
      if (text) items.push(text);
    }
  return items;
};

/**
 * The values that a cell may hold; null while the sheet that they stand on isn't read. That begins then, so that they are
 * there the next time.
 */
export function listOf(book: Book, { f1 }: Validation, current: Sheet): string[] | null {
  if (f1.length > 1 && f1.startsWith('"') && f1.endsWith('"'))
    return f1
      .slice(1, -1)
      .replaceAll('""', '"')
      .split(',', MOST_ITEMS)
      .map(item => (isNumeric(item) ? inLanguage(item.trim(), book.env) : item.trim()));
  const text = f1.replace(/^=/, '');
  const ref = namedFormula(book.definedNames, text, current.index) ?? text;
  const found = splitPlace(ref);
  const range = decodeRange(found?.place ?? ref);
  const index = found ? indexOfSheet(book, found.sheet) : current.index;
  if (index < 0) return null;
  const sheet = book.loaded(index);
  if (!sheet) void book.loadSheet(index).catch(() => {}); // without it the list shows where its values stand
  return sheet && range ? cellTexts(book, sheet, range) : null;
}
