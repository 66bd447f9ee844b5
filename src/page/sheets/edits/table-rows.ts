import { isRange, parseStructRef, type Token, tokenTypes } from '@borgar/fx/xlsx';
import { isSameName } from '../formula/names.ts';
import { tokensOf } from '../formula/parse.ts';
import { cellAt, cellKey, decodeRange, touches } from '../reader/references.ts';
import { type Book, CELL, type CellRef, type Sheet, type Table } from '../types.ts';
import type { SheetEdits } from './sheet-edits.ts';

/** Where tables end since rows were added, by their names. */
export type TableEnds = ReadonlyMap<string, number>;

export const tableEnds = (book: Book): TableEnds =>
  new Map(
    book.sheets.flatMap((_, index) =>
      (book.loaded(index)?.tables ?? [])
        .filter(({ g, end }) => g.r1 > end)
        .map(({ name, g }): [string, number] => [name, g.r1]),
    ),
  );

/** What is typed right below a table is a new row of it, as in other programs. To be called after each edit. */
export function growTables(sheet: Sheet, r: number, edits: SheetEdits) {
  for (const table of sheet.tables) {
    const { g, end, totals } = table;
    if (totals || r <= end || r > g.r1 + 1) continue;
    if (!isRowOf(table, r, sheet, edits)) g.r1 = r - 1;
    else while (isRowOf(table, g.r1 + 1, sheet, edits)) g.r1++;
  }
}
/** The same for all edits that a sheet has when it's read. */
export function growByAll(sheet: Sheet, edits: SheetEdits) {
  const rows = new Set([...edits.pending.keys()].map(key => cellAt(key).r));
  for (const r of sheet.tables.length ? [...rows].sort((a, b) => a - b) : []) growTables(sheet, r, edits);
}

/** What a table fills by itself when these cells make new rows of it. */
export function calculatedCells(
  { tables }: Sheet,
  edited: readonly CellRef[],
): (CellRef & { table: Table })[] {
  const keys = new Set(edited.map(({ r, c }) => cellKey(r, c)));
  return tables.flatMap(table => {
    const { g, totals, calculated } = table;
    const below = edited.filter(({ r, c }) => !totals && r > g.r1 && c >= g.c0 && c <= g.c1);
    return [...new Set(below.map(({ r }) => r))]
      .flatMap(r => calculated.map(column => ({ r, c: g.c0 + column, table })))
      .filter(({ r, c }) => !keys.has(cellKey(r, c)));
  });
}

function isRowOf(table: Table, r: number, { cells, merges, tables }: Sheet, edits: SheetEdits): boolean {
  const area = { ...table.g, r0: r, r1: r };
  // Other programs take a workbook for damaged whose tables hold merged cells, or each other's.
  if (merges.touching(area).length || tables.some(({ g }) => g !== table.g && touches(g, area))) return false;
  let isFilled = false;
  for (let { c0: c, c1 } = table.g; c <= c1; c++) {
    const at = cells.find(r, c);
    if (at >= 0 && cells.type(at) !== CELL.empty) return false; // it was there before, as something else
    const edit = edits.at(r, c);
    if (edit?.t === 'f' && tokensOf(edit.v).some(token => isTotalOf(table, token))) return false;
    if (edit && edit.t !== 'clear') isFilled = true;
  }
  return isFilled;
}
/** Whether a part of a formula speaks of several rows of a table. */
function isTotalOf({ name, g }: Table, token: Token): boolean {
  if (token.type === tokenTypes.REF_STRUCT) {
    const { table, sections } = parseStructRef(token.value) ?? {};
    return !!table && isSameName(table, name) && !sections?.includes('this row');
  }
  const range = isRange(token) && !token.value.includes('!') ? decodeRange(token.value) : null;
  return !!range && range.r1 > range.r0 && touches(range, g);
}
