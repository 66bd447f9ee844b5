import { isRange, parseA1Ref, stringifyA1Ref, tokenize } from '@borgar/fx/xlsx';
import { keptAt } from '../../../shared/maps.ts';
import { asTyped } from '../formula/signs.ts';
import { cellAt, cellKey } from '../reader/references.ts';
import type { CellRef } from '../types.ts';
import type { SheetEdits } from './sheet-edits.ts';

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
    const beside = Array.from({ length: 2 * BESIDE + 1 }, (_, i) => c + i - BESIDE).filter(k => k >= 0);
    const before: number[] = [];
    let below = r + 1;
    while (below < r + MOST_FREE && (isFree(below, c, edits) || isTypedBefore(below, c, edits))) {
      for (const k of beside) if (isTypedBefore(below, k, edits)) before.push(cellKey(below, k));
      below = known.get(cellKey(below, c)) ?? below + 1;
    }
    known.set(cellKey(r, c), below);
    if (edits.held(below, c).t !== 'f') continue;
    const { columns, typed } = keptAt(totals, below, () => ({ columns: new Set(), typed: new Set() }));
    for (const key of [cellKey(r, c), ...before]) typed.add(key);
    for (const k of beside) columns.add(k);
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
/** Whether an amount was typed there, maybe while the row above was still empty: now it may belong to the list, too. */
const isTypedBefore = (r: number, c: number, edits: SheetEdits) =>
  edits.unsettled.has(cellKey(r, c)) && edits.held(r, c).t === 'n';
const isFree = (r: number, c: number, edits: SheetEdits) =>
  edits.held(r, c).t === 'clear' || isUnsettled(r, c, edits);

/** Lets a total count with what was typed below its list. To be called when the cells were filled. */
export function reachTo({ r, c, typed }: TotalBelow, edits: SheetEdits) {
  const total = edits.held(r, c);
  if (total.t !== 'f') return;
  const rows = rowsWithAmounts(typed, edits);
  const parts = tokenize(total.v).map(token => ({
    text: token.value,
    range: isRange(token) ? rangeIn(token.value) : undefined,
  }));
  /** Whether a row is the next one of a list that ends at `last`. */
  const isNext = (row: number, last: number, column: number) => {
    let above = row - 1;
    while (above > last && isUnsettled(above, column, edits)) above--;
    const isNew = typed.has(cellKey(row, column)) || isFree(row, column, edits);
    // A discount below the list is taken off by itself.
    const isApart = parts.some(({ range }) => range && range.top > last && range.top <= row);
    return above === last && isNew && !isApart;
  };
  const v = parts
    .map(({ text, range }) => {
      if (!range || range.top === range.bottom) return text;
      const column = Math.min(range.right, Math.max(range.left, c));
      const bottom = rows.reduce((last, row) => (isNext(row, last, column) ? row : last), range.bottom);
      return bottom === range.bottom ? text : range.endingAt(bottom);
    })
    .join('');
  if (v !== total.v) edits.hold(r, c, { ...total, v, raw: asTyped(v, edits.env) });
}

/** The rows of typed amounts, from above. A text that was typed among them may become one yet. */
function rowsWithAmounts(typed: TotalBelow['typed'], edits: SheetEdits): number[] {
  const rows = new Set<number>();
  for (const key of typed) {
    const { r, c } = cellAt(key);
    const held = edits.held(r, c);
    if (held.t === 's' || held.t === 'n') edits.unsettled.add(key);
    if (held.t === 'n' || (held.t === 'f' && !held.v.includes(':'))) rows.add(r);
  }
  return [...rows].sort((a, b) => a - b);
}

/** A range of this sheet that ends somewhere. */
function rangeIn(text: string) {
  const found = parseA1Ref(text);
  if (!found || !('range' in found) || found.sheetName || found.workbookName) return;
  const { top, bottom, left, right } = found.range;
  if (top == null || bottom == null || left == null || right == null) return;
  const endingAt = (bottom: number) => stringifyA1Ref({ ...found, range: { ...found.range, bottom } });
  return { top, bottom, left, right, endingAt };
}
