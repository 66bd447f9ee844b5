import { isRange, parseA1Ref, stringifyA1Ref, tokenize } from '@borgar/fx/xlsx';
import { keptAt } from '../../../shared/maps.ts';
import { asWritten } from '../formula/texts.ts';
import { cellAt, cellKey } from '../reader/references.ts';
import type { CellRef } from '../types.ts';
import type { SheetEdits } from './cell-edits.ts';

/** So far below a list its total is looked for. */
const MOST_FREE = 100;
/** In so many columns to each side stand the other totals of a table. */
const BESIDE = 3;

/** A formula in the row of a total, and what is typed into free cells above that row. */
export type TotalBelow = CellRef & { typed: ReadonlySet<number> };

/**
 * A row that is typed right below a list, where its totals were moved down to make room, belongs to the list. Each of them reaches to it:
 * in a cash book, what comes in and what goes out never stand in the same row.
 */
export function totalsBelow(places: readonly CellRef[], edits: SheetEdits): TotalBelow[] {
  /** By row. */
  const totals = new Map<number, { columns: Set<number>; typed: Set<number> }>();
  /** By free cell, the row of what stands below it. */
  const known = new Map<number, number>();
  for (const { r, c } of places.toReversed()) {
    if (!isFree(r, c, edits)) continue;
    let below = r + 1;
    while (below < r + MOST_FREE && isFree(below, c, edits))
      below = known.get(cellKey(below, c)) ?? below + 1;
    known.set(cellKey(r, c), below);
    if (edits.held(below, c).t !== 'f') continue;
    const { columns, typed } = keptAt(totals, below, () => ({ columns: new Set(), typed: new Set() }));
    typed.add(cellKey(r, c));
    for (let k = Math.max(0, c - BESIDE); k <= c + BESIDE; k++) columns.add(k);
  }
  return [...totals].flatMap(([r, { columns, typed }]) =>
    [...columns].filter(c => edits.held(r, c).t === 'f').map(c => ({ r, c, typed })),
  );
}
/** Whether a text stands for an amount, as "?" and "12,5tr" do. One with a word may be a heading, unless it was typed there. */
function isUnsettled(r: number, c: number, edits: SheetEdits): boolean {
  const held = edits.held(r, c);
  return held.t === 's' && (edits.unsettled.has(cellKey(r, c)) || !/(?<![\p{L}\d])\p{L}/u.test(held.v));
}
const isFree = (r: number, c: number, edits: SheetEdits) =>
  edits.held(r, c).t === 'clear' || isUnsettled(r, c, edits);

/** A range of this sheet that ends somewhere. */
function rangeIn(text: string) {
  const found = parseA1Ref(text);
  if (!found || !('range' in found) || found.sheetName || found.workbookName) return;
  const { top, bottom, left, right } = found.range;
  if (top != null && bottom != null && left != null && right != null)
    return { found, top, bottom, left, right };
}

/** To be called when the cells were filled. */
export function reachTo({ r, c, typed }: TotalBelow, edits: SheetEdits) {
  const total = edits.held(r, c);
  if (total.t !== 'f') return;
  const amounts = new Set<number>();
  for (const key of typed) {
    const cell = cellAt(key);
    const held = edits.held(cell.r, cell.c);
    if (held.t === 's') edits.unsettled.add(key);
    if (held.t === 'n' || (held.t === 'f' && !held.v.includes(':'))) amounts.add(cell.r);
  }
  const rows = [...amounts].sort((a, b) => a - b);
  const tokens = tokenize(total.v).map(token => ({ token, range: isRange(token) && rangeIn(token.value) }));
  const goesOn = (last: number, row: number, column: number) => {
    let end = row - 1;
    while (end > last && isUnsettled(end, column, edits)) end--;
    const isNew = typed.has(cellKey(row, column)) || isFree(row, column, edits);
    // A discount below the list is taken off by itself.
    return (
      end === last && isNew && !tokens.some(({ range }) => range && range.top > last && range.top <= row)
    );
  };
  const v = tokens
    .map(({ token, range }) => {
      if (!range || range.top === range.bottom) return token.value;
      const { found, bottom, left, right } = range;
      const column = Math.min(right, Math.max(left, c));
      const last = rows.reduce((last, row) => (goesOn(last, row, column) ? row : last), bottom);
      return last === bottom
        ? token.value
        : stringifyA1Ref({ ...found, range: { ...found.range, bottom: last } });
    })
    .join('');
  if (v !== total.v) edits.hold(r, c, { ...total, v, raw: `=${asWritten(v)}` });
}
