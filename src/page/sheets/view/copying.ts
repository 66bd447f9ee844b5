import { COPIED_ROW, type CopiedCell, copiedTable } from '../../viewer/grid/copied-cells.ts';
import { copiedDay } from '../numbers/moments.ts';
import { isFiltered } from '../reader/attached.ts';
import { cellInfo } from '../reader/cell-info.ts';
import { makeCtl } from '../reader/pace.ts';
import { cellCount } from '../reader/references.ts';
import type { CellInfo, Range } from '../types.ts';
import { type Shown, seenAt, wholeCell } from './shown.ts';

export const MOST_COPIED = 2_000_000;
/** So many cells are copied before anybody notices. */
export const COPIED_AT_ONCE = 20_000;

/** What is copied of a selection, or cleared: whole columns and rows end with the sheet's content. */
export function copiedRange(shown: Shown, { r0, c0, r1, c1 }: Range): Range {
  const { r, c } = shown.last();
  return { r0, c0, r1: Math.max(r0, Math.min(r1, r)), c1: Math.max(c0, Math.min(c1, c)) };
}

/** What a filter hides isn't copied with what is seen around it. What somebody has hidden is. */
export const isLeftOut = ({ sheet }: Shown, r: number): boolean =>
  isFiltered(sheet, r) && !!sheet.rowMeta.get(r)?.hidden;

export function copiedCount(shown: Shown, range: Range): number {
  let count = cellCount(range);
  for (let r = range.r0; r <= range.r1; r++) if (isLeftOut(shown, r)) count -= range.c1 - range.c0 + 1;
  return count;
}

type Type = keyof typeof COPIED_ROW;

/** As it is shown, but an account has all its digits, even if its cell has no room for them, and a day stands before its month. */
function copiedAt(shown: Shown, r: number, c: number): CellInfo {
  const { book, sheet, looks } = shown;
  const own = looks.style(r, c);
  const fmt = looks.conditional?.formatAt(r, c);
  const info = cellInfo(book, sheet, r, c, seenAt(shown, r, c), fmt ? { ...own, fmt } : own);
  const { v, style } = info;
  if (typeof v !== 'number') return info;
  const isPlain = Number.isSafeInteger(v) && style.fmt === 'General';
  const text = isPlain ? String(v) : copiedDay(v, style.fmt, book.env);
  return text === undefined ? info : { ...info, text };
}

function rowsOf(shown: Shown, { r0, c0, r1, c1 }: Range, type: Type, isCut = false): string {
  let rows = '';
  for (let r = r0; r <= r1; r++) {
    if (isLeftOut(shown, r)) continue;
    const cells: CopiedCell[] = [];
    for (let c = c0; c <= c1; c++) {
      const { text, v, style } = copiedAt(shown, r, c);
      const isNumber = typeof v === 'number';
      const origin = type === 'text/plain' ? undefined : shown.edits.originOf(r, c, isCut, isNumber);
      if (origin && style.hiddenF) origin.formula = undefined;
      cells.push({ text, origin, ...(isNumber && { number: v, format: style.fmt }) });
    }
    rows += COPIED_ROW[type](cells);
  }
  return rows;
}

export function copyOf(shown: Shown, range: Range, isCut: boolean): Record<Type, string> {
  const { r0: r, c0: c, r1, c1 } = range;
  const one = wholeCell(shown, { r, c });
  return {
    // A single cell mostly goes into another text.
    'text/plain':
      r1 <= one.r1 && c1 <= one.c1 ? copiedAt(shown, r, c).text : rowsOf(shown, range, 'text/plain'),
    'text/html': copiedTable(rowsOf(shown, range, 'text/html', isCut)),
  };
}

/** The browser looks through a table that is copied this way, and the page stands still meanwhile. */
const MOST_IN_TABLE = 100_000;
const PIECE = 4096;

/** The same for many cells: the page goes on meanwhile. Of very many, there is only the text. */
export const longCopyOf = (shown: Shown, range: Range): Record<string, Promise<Blob>> => ({
  'text/plain': inPieces(shown, range, 'text/plain'),
  ...(cellCount(range) <= MOST_IN_TABLE && { 'text/html': inPieces(shown, range, 'text/html') }),
});
async function inPieces(shown: Shown, range: Range, type: Type): Promise<Blob> {
  const tick = makeCtl();
  const [before, behind] = type === 'text/html' ? copiedTable('|').split('|') : ['', ''];
  const pieces: (Blob | string)[] = [before!];
  const step = Math.ceil(PIECE / (range.c1 - range.c0 + 1));
  for (let r0 = range.r0; r0 <= range.r1; r0 += step) {
    const r1 = Math.min(range.r1, r0 + step - 1);
    pieces.push(new Blob([rowsOf(shown, { ...range, r0, r1 }, type)]));
    await tick();
  }
  return new Blob([...pieces, behind!], { type });
}
