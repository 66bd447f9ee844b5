/** What formulas call by a name: ranges of the workbook, and columns of its tables. */

import { refOf } from '../reader/references.ts';
import type { DefinedName, Sheet } from '../types.ts';

/** What a name stands for on a sheet. */
export const namedFormula = (names: readonly DefinedName[], text: string, sheet: number) =>
  names.find(({ name, local }) => name.toLowerCase() === text.toLowerCase() && (local < 0 || local === sheet))
    ?.ref;

const TABLE_COLUMN = /([\p{L}_\\][\p{L}\d_.]*)\[([^[\]]+)\]/gu;

/** A formula that is a name, or that names columns of the sheet's tables, with their cells in place of the names. */
export function withoutNames(formula: string, sheet: Sheet, names: readonly DefinedName[]): string {
  const text = namedFormula(names, formula, sheet.index) ?? formula;
  return text.replace(TABLE_COLUMN, (whole, name: string, column: string) => {
    const table = sheet.tables.find(table => table.name.toLowerCase() === name.toLowerCase());
    const index = table?.columns.indexOf(column) ?? -1;
    if (!table || index < 0) return whole;
    const { g, header, totals } = table;
    return `${refOf(g.r0 + header, g.c0 + index)}:${refOf(g.r1 - totals, g.c0 + index)}`;
  });
}
