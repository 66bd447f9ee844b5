import { type Html, html } from '../../ui/html.ts';
import { copiedCell, copiedTable } from '../../viewer/grid/copied-cells.ts';
import { cellInfo } from '../reader/cell-info.ts';
import type { Tick } from '../reader/pace.ts';
import { cellCount, cellKey } from '../reader/references.ts';
import type { Range } from '../types.ts';
import type { Shown } from './shown.ts';

export const MOST_COPIED = 2_000_000;
/** So many cells are copied before anybody notices. */
export const COPIED_AT_ONCE = 20_000;

/** What is copied of a selection: whole columns and rows end with the sheet's content. */
export function copiedRange(shown: Shown, { r0, c0, r1, c1 }: Range): Range {
  const { r, c } = shown.last();
  return { r0, c0, r1: Math.max(r0, Math.min(r1, r)), c1: Math.max(c0, Math.min(c1, c)) };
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

/** The same row in a table. */
function rowMarkup(shown: Shown, r: number, { c0, c1 }: Range): Html {
  const { book, sheet } = shown;
  const changed = shown.changed();
  const cells: Html[] = [];
  for (let c = c0; c <= c1; c++) {
    const { v, text, style } = cellInfo(book, sheet, r, c, changed.get(cellKey(r, c)));
    cells.push(copiedCell({ text, ...(typeof v === 'number' && { number: v, format: style.fmt }) }));
  }
  return html`<tr>${cells}</tr>`;
}

export interface Copy {
  text: string;
  markup: string;
}

export function copyOf(shown: Shown, range: Range): Copy {
  let [text, rows] = ['', ''];
  for (let r = range.r0; r <= range.r1; r++) {
    text += rowText(shown, r, range);
    rows += rowMarkup(shown, r, range);
  }
  return { text, markup: copiedTable(rows) };
}
/** The browser looks through a table that is copied this way, and the page stands still meanwhile. */
export const MOST_IN_TABLE = 100_000;
const ROWS_AT_ONCE = 256;

/** The same for many cells: the page goes on meanwhile. Of very many, there is only the text. */
export async function longCopyOf(shown: Shown, range: Range, tick: Tick): Promise<Record<string, Blob>> {
  const hasTable = cellCount(range) <= MOST_IN_TABLE;
  const pieces: { [type: string]: Blob[] } = { 'text/plain': [], ...(hasTable && { 'text/html': [] }) };
  let [text, rows] = ['', ''];
  for (let r = range.r0; r <= range.r1; r++) {
    text += rowText(shown, r, range);
    if (hasTable) rows += rowMarkup(shown, r, range);
    if (r % 16 === 0) await tick();
    if (r % ROWS_AT_ONCE && r < range.r1) continue;
    pieces['text/plain']!.push(new Blob([text]));
    pieces['text/html']?.push(new Blob([rows]));
    [text, rows] = ['', ''];
  }
  const [before, behind] = copiedTable('|').split('|');
  return Object.fromEntries(
    Object.entries(pieces).map(([type, parts]) => [
      type,
      new Blob(type === 'text/html' ? [before!, ...parts, behind!] : parts, { type }),
    ]),
  );
}
