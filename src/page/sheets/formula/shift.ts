import { translateFormulaToA1, translateFormulaToR1C1 } from '@borgar/fx/xlsx';
import { refOf } from '../reader/references.ts';
import type { CellRef, Cells, Formula } from '../types.ts';

/** The formula of one cell as it reads in another one. */
export const shiftFormula = (formula: string, from: CellRef, to: CellRef): string =>
  translateFormulaToA1(translateFormulaToR1C1(formula, refOf(from.r, from.c)), refOf(to.r, to.c), {
    wrapEdges: false,
  });

/** Of a cell with a formula: its own text, or that of its group, as it reads here. Without "=". */
export function formulaText(cells: Cells, r: number, c: number, formula: Formula | null): string {
  if (!formula || formula.f || formula.type !== 'shared') return formula?.f ?? '';
  const master = cells.sharedMaster(formula.si);
  return master ? shiftFormula(master.f, master, { r, c }) : '';
}
