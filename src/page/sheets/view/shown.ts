import { inRange } from '../reader/references.ts';
import type { Book, CellRef, Range, Sheet, Validation } from '../types.ts';
import type { Looks } from './looks.ts';
import type { Plan } from './plan.ts';

/** A worksheet as it's shown now. */
export interface Shown {
  book: Book;
  sheet: Sheet;
  looks: Looks;
  plan: Plan;
  /** What was typed into a cell, in place of what was read. */
  typed(r: number, c: number): string | undefined;
}

export const oneCell = ({ r, c }: CellRef): Range => ({ r0: r, c0: c, r1: r, c1: c });

/** The cells that are one with this cell, itself included. */
export const wholeCell = ({ sheet }: Pick<Shown, 'sheet'>, cell: CellRef): Range =>
  sheet.merges.at(cell.r, cell.c) ?? oneCell(cell);

/** Whether neither a filter nor anything else hides the cell. Merged ones are seen as long as any of them is. */
export function isSeen(shown: Shown, cell: CellRef): boolean {
  const { plan } = shown;
  if (plan.height(cell.r) && plan.width(cell.c)) return true;
  const { width, height } = plan.box(wholeCell(shown, cell));
  return width > 0 && height > 0;
}

export const validationAt = ({ sheet }: Shown, { r, c }: CellRef): Validation | undefined =>
  sheet.dv.find(({ ranges }) => ranges.some(range => inRange(range, r, c)));
