/** What formulas and links call by a name: sheets, ranges of the workbook, and columns of its tables. */
import { isRange, parseA1Ref, parseStructRef, tokenize, tokenTypes } from '@borgar/fx/xlsx';
import { refOf } from '../reader/references.ts';
import type { Book, DefinedName, Range, Sheet, Table } from '../types.ts';

/** Letter case says nothing in any of them. */
export const isSameName = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();

/** −1 when there is none. */
export const indexOfSheet = ({ sheets }: Pick<Book, 'sheets'>, text: string): number =>
  sheets.findIndex(({ name }) => isSameName(name, text));

/** Whether a formula speaks of a sheet that isn't there: other programs may take the workbook for damaged. */
export const lacksSheet = (formula: string, book: Pick<Book, 'sheets'>): boolean =>
  tokenize(formula).some(token => {
    const { sheetName, workbookName } = (isRange(token) && parseA1Ref(token.value)) || {};
    return !!sheetName && !workbookName && sheetName.split(':').some(name => indexOfSheet(book, name) < 0);
  });

/** What a name stands for: on a sheet its own names come first. */
export function namedFormula(
  names: readonly DefinedName[],
  text: string,
  sheet?: number,
): string | undefined {
  const known = names.filter(({ name }) => isSameName(name, text));
  return (known.find(({ local }) => local === sheet) ?? known.find(({ local }) => local < 0))?.ref;
}

type Rows = [first: number, last: number];

/** What is named of a table, as seen from a row. Null for rows or columns that it doesn't have. */
export function areaOf(
  { g, header, totals, columns }: Table,
  { columns: names = [], sections = [] }: { columns?: string[]; sections?: string[] },
  row: number,
): Range | null {
  const isRow = row >= g.r0 + header && row <= g.r1 - totals;
  const parts = new Map<string, Rows>([
    ['all', [g.r0, g.r1]],
    ['headers', [g.r0, g.r0 + header - 1]],
    ['data', [g.r0 + header, g.r1 - totals]],
    ['totals', [g.r1 - totals + 1, g.r1]],
    ['this row', isRow ? [row, row] : [1, 0]],
  ]);
  const rows = (sections.length ? sections : ['data']).map(section => parts.get(section)!);
  const places = names.length ? names.map(name => columns.indexOf(name)) : [0, columns.length - 1];
  if (places.includes(-1) || rows.some(([first, last]) => first > last)) return null;
  return {
    r0: Math.min(...rows.map(([first]) => first)),
    r1: Math.max(...rows.map(([, last]) => last)),
    c0: g.c0 + Math.min(...places),
    c1: g.c0 + Math.max(...places),
  };
}

/** A formula that is a name, or that names columns of the sheet's tables, with their cells in place of the names. */
export function withoutNames(formula: string, sheet: Sheet, names: readonly DefinedName[]): string {
  const tokens = tokenize(namedFormula(names, formula, sheet.index) ?? formula);
  return tokens
    .map(({ type, value }) => {
      const named = type === tokenTypes.REF_STRUCT && parseStructRef(value);
      const table = named && sheet.tables.find(({ name }) => isSameName(name, named.table ?? ''));
      const area = table && areaOf(table, named, 0);
      return area ? `${refOf(area.r0, area.c0)}:${refOf(area.r1, area.c1)}` : value;
    })
    .join('');
}
