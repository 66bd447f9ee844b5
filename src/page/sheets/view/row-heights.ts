import { textAt } from '../reader/cell-info.ts';
import type { Tick } from '../reader/pace.ts';
import { type Book, CELL, type Sheet } from '../types.ts';
import { cssFont, measure, pointsToPx } from './fonts.ts';
import { autoRowHeights, columnEdges, type RowHeights } from './geometry.ts';

/** The width of a digit in the workbook's usual font, in pixels: what widths of columns are told in. */
export function digitWidth({ env }: Book): number {
  const { name, sz } = env.defaultFont;
  return Math.max(5, Math.round(measure(cssFont({ name, b: false, i: false }, pointsToPx(sz)), '0')));
}

const MOST_MEASURED = 20_000;
const LINE = 1.36;
const HIGHEST = 409;

/** They follow from a sheet alone, so they are found once. */
export const heightsOf = new WeakMap<Sheet, RowHeights>();

/** Of rows without a height of their own: what large letters and wrapped texts need, in points. */
export function rowHeights(sheet: Sheet, book: Book, tick: Tick): Promise<RowHeights> {
  const { cells, merges } = sheet;
  const edges = columnEdges(sheet, sheet.maxC + 1, digitWidth(book));
  /** By style, whether its texts wrap. */
  const wraps: boolean[] = [];
  let left = MOST_MEASURED;
  return autoRowHeights(sheet, book, tick, (at, r) => {
    const index = cells.style(at);
    wraps[index] ??= book.xf(index).wrap && !book.xf(index).rot;
    if (!wraps[index] || cells.type(at) !== CELL.text || !left) return 0;
    const c = cells.column(at);
    const merge = merges.at(r, c);
    if (merge?.r0 === r && merge.c0 === c) return 0;
    left--;
    const { font } = book.xf(index);
    const css = cssFont(font, pointsToPx(font.sz));
    const room = Math.max(8, edges[c + 1]! - edges[c]! - 6);
    let lines = 0;
    for (const paragraph of textAt(cells, at, book.xf(index)).text.split(/\r?\n/))
      lines += Math.max(1, Math.ceil(measure(css, paragraph) / room));
    return Math.min(HIGHEST, lines * font.sz * LINE);
  });
}
