/** References such as "B3" or "'Bảng lương'!$A$1:$C$9". */
import { colName } from '../../../shared/office/column-name.ts';
import { inRange, spanned } from '../../viewer/grid/cells.ts';
import type { CellRef, Range } from '../types.ts';

export { inRange, spanned };

export const ROWS = 1_048_576;
export const COLS = 16_384;

/** One number for each cell, for maps. */
export const cellKey = (r: number, c: number): number => r * COLS + c;
export const cellAt = (key: number): CellRef => ({ r: Math.floor(key / COLS), c: key % COLS });
export const refOf = (r: number, c: number): string => colName(c) + (r + 1);

const CELL = /^\$?([a-z]*)\$?(\d*)/i;

/** A = 0; −1 for no letters. */
export function columnOf(letters: string): number {
  let column = 0;
  for (const letter of letters.toUpperCase()) column = column * 26 + letter.charCodeAt(0) - 64;
  return column - 1;
}

/** What is missing in the text is −1. */
export function decodeCell(text: string): CellRef {
  const [, letters, digits] = CELL.exec(text)!;
  return { r: Number(digits) - 1, c: columnOf(letters!) };
}

/** Null when the text names no cell. */
export function cellOf(text: string | undefined): CellRef | null {
  const cell = decodeCell(text ?? '');
  return cell.r < 0 || cell.c < 0 ? null : cell;
}

/** The place in a sheet, without the sheet's name before it. */
const placeOf = (text: string) => text.slice(text.lastIndexOf('!') + 1);

export function decodeRange(text: string): Range | null {
  const [from, to = from, isPair] = splitOnce(placeOf(text.trim()));
  const columns = [from, to].map(side => /^\$?([a-z]{1,3})$/i.exec(side)?.[1]);
  if (columns[0] && columns[1])
    return spanned({ r: 0, c: columnOf(columns[0]) }, { r: ROWS - 1, c: columnOf(columns[1]) });
  const rows = [from, to].map(side => /^\$?(\d+)$/.exec(side)?.[1]);
  if (rows[0] && rows[1])
    return spanned({ r: Number(rows[0]) - 1, c: 0 }, { r: Number(rows[1]) - 1, c: COLS - 1 });
  const start = decodeCell(from);
  const end = isPair ? decodeCell(to) : start;
  return Math.min(start.r, start.c, end.r, end.c) < 0 ? null : spanned(start, end);
}

function splitOnce(text: string): [string, string | undefined, boolean] {
  const colon = text.indexOf(':');
  return colon < 0 ? [text, undefined, false] : [text.slice(0, colon), text.slice(colon + 1), true];
}

/** Far more than anybody selects at once. */
const MOST_RANGES = 10_000;

/** The ranges of a list with blanks between them. */
export const sqrefRanges = (text: string | undefined): Range[] =>
  (text ?? '')
    .split(/\s+/, MOST_RANGES)
    .map(decodeRange)
    .filter(range => range !== null);

export const isSame = (a: Range, b: Range): boolean =>
  a.r0 === b.r0 && a.c0 === b.c0 && a.r1 === b.r1 && a.c1 === b.c1;
export const cellCount = ({ r0, c0, r1, c1 }: Range): number => (r1 - r0 + 1) * (c1 - c0 + 1);
export const touches = (a: Range, b: Range): boolean =>
  a.r0 <= b.r1 && a.r1 >= b.r0 && a.c0 <= b.c1 && a.c1 >= b.c0;
