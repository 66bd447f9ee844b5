import { cellInfo } from '../reader/cell-info.ts';
import type { Tick } from '../reader/pace.ts';
import { cellKey } from '../reader/references.ts';
import type { Range } from '../types.ts';
import type { Shown } from './shown.ts';

export const MOST_COPIED = 2_000_000;
/** So many cells are copied before anybody notices. */
export const COPIED_AT_ONCE = 20_000;

export const cellsIn = ({ r0, c0, r1, c1 }: Range): number => (r1 - r0 + 1) * (c1 - c0 + 1);

/** What is copied of a selection: whole columns and rows end with the sheet's content. */
export function copiedRange({ sheet: { maxR, maxC } }: Shown, { r0, c0, r1, c1 }: Range): Range {
  return { r0, c0, r1: Math.max(r0, Math.min(r1, maxR)), c1: Math.max(c0, Math.min(c1, maxC)) };
}

/** As spreadsheets exchange cells: tabs between them, and a line end behind each row. */
function rowText(shown: Shown, r: number, { c0, c1 }: Range): string {
  const { book, sheet } = shown;
  const changed = shown.changed();
  const texts: string[] = [];
  for (let c = c0; c <= c1; c++) {
    const { text } = cellInfo(book, sheet, r, c, changed.get(cellKey(r, c)));
    texts.push(/[\t\n\r"]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text);
  }
  return `${texts.join('\t')}\r\n`;
}

export function selectionTSV(shown: Shown, range: Range): string {
  let text = '';
  for (let r = range.r0; r <= range.r1; r++) text += rowText(shown, r, range);
  return text;
}
/** The same for many cells: the page goes on meanwhile. */
export async function longSelectionTSV(shown: Shown, range: Range, tick: Tick): Promise<string> {
  const rows: string[] = [];
  for (let r = range.r0; r <= range.r1; r++) {
    rows.push(rowText(shown, r, range));
    if (r % 16 === 0) await tick();
  }
  return rows.join('');
}
