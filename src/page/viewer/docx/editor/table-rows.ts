/** Shows the cells of a table's row side by side, as wide beside each other as in the document. */
import type { TableCell } from '../../../../shared/office/docx/analysis.ts';
import { type Html, html } from '../../../ui/html.ts';
import { type ParaEntry, rowOf } from './paragraph-row.ts';

/** Some documents stand in a single row of a table. */
const MOST_TOGETHER = 500;

/** The first `count` entries, and what else stands in the last one's row of a table. */
export function wholeRows(entries: readonly ParaEntry[], count: number): readonly ParaEntry[] {
  const rowAt = (at: number) => entries[at]?.para.cells[0]?.row;
  let end = count;
  while (end < MOST_TOGETHER && rowAt(end) && rowAt(end) === rowAt(end - 1)) end++;
  return entries.slice(0, end);
}

/** Paragraphs that follow each other, inside so many cells. */
export const rowsOf = (entries: readonly ParaEntry[], depth = 0): Html[] =>
  together(entries, ({ para }) => para.cells[depth]?.row).flatMap(inRow => {
    const row = inRow[0]!.para.cells[depth]?.row;
    if (!row) return inRow.map(rowOf);
    const cells = together(inRow, ({ para }) => para.cells[depth]);
    return html`<div class="fv-dx-tr" role="presentation" style="--cells:${row.table.cells}" ${row.table.isRightToLeft && html`dir="rtl"`}>${cells.map(
      (inCell, i) => html`
        <div class="fv-dx-td" role="presentation" style="${placeOf(inCell[0]!.para.cells[depth]!, !i)}">${rowsOf(inCell, depth + 1)}</div>`,
    )}</div>`;
  });

/** In groups of neighbours that have the same. */
function together<T>(items: readonly T[], what: (item: T) => unknown): T[][] {
  const groups: T[][] = [];
  for (const item of items) {
    const group = groups.at(-1);
    if (group && what(group[0]!) === what(item)) group.push(item);
    else groups.push([item]);
  }
  return groups;
}

/** What is free before the first cell stays so. */
function placeOf({ row, column, span }: TableCell, isFirst: boolean): string {
  const { columns } = row.table;
  const sum = (from: number, to: number) => columns.slice(from, to).reduce((sum, width) => sum + width, 0);
  const share = (from: number, to: number) => (100 * sum(from, to)) / sum(0, columns.length);
  const before = isFirst && share(0, column);
  return `flex-basis:${share(column, column + span) || 100 * span}%${before ? `;margin-inline-start:${before}%` : ''}`;
}
