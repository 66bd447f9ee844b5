/**
 * What a text becomes that is typed or pasted into a cell, and how it looks there:
 *
 * 1. A text may say what it is: 8% is a share, $5 money, 2/1 a day, 8:30 a time, and 1.300.000 has groups. It brings the format for
 *    that into a cell that has none, or one for amounts; a sign comes along in any case (`text-format.ts`). Only this country's own
 *    money is a plain amount, as long as its column names no other.
 * 2. A formula brings the format of the cells that it counts with into a cell that has none, and that of a day into one for amounts, too
 *    (`formula-format.ts`).
 * 3. All else is read, and shown, as the cell's own format says. A cell without a style has that of the list above it: below 8% and
 *    10%, 12 is a share, too (`list-above.ts`).
 * 4. No format that was brought shows another number than the cell holds: it gets decimals, or goes again. Once saved, nobody can tell
 *    it from a chosen one, but by what it showed: a format of the file that rounded results of a list goes on to do so, and any other
 *    gets decimals, too (`result-format.ts`).
 * 5. 12,500 may have groups or decimals. The signs of the window decide, whatever stands around (`amounts.ts`), and the user hears how it
 *    was read.
 * 6. A copied number brings the format that it had where it comes from (`pasted.ts`).
 */
import type { CellRef } from '../types.ts';
import { styleOfFormula } from './formula-format.ts';
import { asNextOf, listAbove } from './list-above.ts';
import type { SheetEdits } from './sheet-edits.ts';
import { type Read, readInto } from './text-format.ts';
import type { CellEdit } from './typed.ts';

export function entered(cells: SheetEdits, { r, c }: CellRef, text: string, read: Read): CellEdit {
  const cell = cells.styled(r, c);
  const edit = read(cells.format(r, c));
  if (!cell || edit.t === 'clear') return edit;
  const list = listAbove(cells, cell);
  if (edit.t === 'f') return { ...edit, style: styleOfFormula(edit.v, cells, cell, list) };
  const inList = list && asNextOf(list, text, read, edit, cell);
  return inList ?? { style: cells.newStyle(r, c), ...readInto(read, text, cell) };
}
