import { colName } from '../../viewer/grid/column-name.ts';
import { COLS, columnOf, ROWS } from '../reader/references.ts';
import type { Cells, Formula } from '../types.ts';

/** What stays as it is: texts, quoted names of sheets, and names of columns in tables. */
const KEPT = String.raw`"[^"]*"?|'[^']*'?|\[(?:[^[\]]|\[[^\]]*\])*\]`;
const COLUMN = String.raw`(\$?)([A-Z]{1,3})`;
const ROW = String.raw`(\$?)(\d{1,7})`;
const CELL = COLUMN + ROW;
/** A name, a function or a sheet may look like a reference at its beginning or end. */
const REFERENCE = new RegExp(
  String.raw`${KEPT}|(?<![\p{L}\p{N}_.$])(?:${CELL}|${COLUMN}:${COLUMN}|${ROW}:${ROW})(?![\p{L}\p{N}_(!])`,
  'gu',
);

const column = (fixed: string, letters: string, by: number) => {
  const moved = columnOf(letters) + (fixed ? 0 : by);
  return moved >= 0 && moved < COLS ? fixed + colName(moved) : null;
};
const row = (fixed: string, digits: string, by: number) => {
  const moved = Number(digits) + (fixed ? 0 : by);
  return moved > 0 && moved <= ROWS ? fixed + moved : null;
};

/** The formula as it reads in another cell, so many rows and columns away. */
export function shiftFormula(text: string, dr: number, dc: number): string {
  if (!dr && !dc) return text;
  return text.replace(REFERENCE, (found, ...parts: (string | undefined)[]) => {
    const at = (index: number) => parts[index]!;
    let moved: (string | null)[] = [found];
    if (parts[1]) moved = [column(at(0), at(1), dc), row(at(2), at(3), dr)];
    else if (parts[5]) moved = [column(at(4), at(5), dc), ':', column(at(6), at(7), dc)];
    else if (parts[9]) moved = [row(at(8), at(9), dr), ':', row(at(10), at(11), dr)];
    return moved.includes(null) ? '#REF!' : moved.join('');
  });
}

/** Of a cell with a formula: its own text, or that of its group, as it reads here. Without "=". */
export function formulaText(cells: Cells, r: number, c: number, formula: Formula | null): string {
  if (!formula || formula.f || formula.type !== 'shared') return formula?.f ?? '';
  const master = cells.sharedMaster(formula.si);
  return master ? shiftFormula(master.f, r - master.r, c - master.c) : '';
}
