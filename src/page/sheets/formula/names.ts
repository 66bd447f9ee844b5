/** What formulas and links call by a name: sheets, ranges of the workbook, and columns of its tables. */
import { refOf } from '../reader/references.ts';
import type { Book, DefinedName, Sheet } from '../types.ts';

/** Letter case says nothing in any of them. */
const isSameName = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();

/** −1 when there is none. */
export const indexOfSheet = ({ sheets }: Pick<Book, 'sheets'>, text: string): number =>
  sheets.findIndex(({ name }) => isSameName(name, text));

/** What a name stands for: on a sheet its own names come first. */
export function namedFormula(
  names: readonly DefinedName[],
  text: string,
  sheet?: number,
): string | undefined {
  const known = names.filter(({ name }) => isSameName(name, text));
  return (known.find(({ local }) => local === sheet) ?? known.find(({ local }) => local < 0))?.ref;
}

const TABLE_COLUMN = /([\p{L}_\\][\p{L}\d_.]*)\[([^[\]]+)\]/gu;

/** A formula that is a name, or that names columns of the sheet's tables, with their cells in place of the names. */
export function withoutNames(formula: string, sheet: Sheet, names: readonly DefinedName[]): string {
  const text = namedFormula(names, formula, sheet.index) ?? formula;
  return text.replace(TABLE_COLUMN, (whole, name: string, column: string) => {
    const table = sheet.tables.find(table => isSameName(table.name, name));
    const index = table?.columns.indexOf(column) ?? -1;
    if (!table || index < 0) return whole;
    const { g, header, totals } = table;
    return `${refOf(g.r0 + header, g.c0 + index)}:${refOf(g.r1 - totals, g.c0 + index)}`;
  });
}
