import { isSame, spanned, touches } from '../reader/references.ts';
import type { CellRef, Range, Sheet } from '../types.ts';
import { nextVisible } from './plan.ts';
import { isEmpty, oneCell, type Shown, wholeCell } from './shown.ts';

/** Which cells are chosen, and from where they are extended. */
export interface Selection {
  active: CellRef;
  /** The corner that stays, and the one that moves; of merged cells the one that was entered. */
  anchor: CellRef;
  end: CellRef;
  /** Holds each group of merged cells as a whole, or not at all. */
  range: Range;
}

const MOST_PASSES = 20;

/** A range widened to all merged cells that it touches. */
export function expandMerges({ merges }: Sheet, range: Range): Range {
  let wide = range;
  for (let pass = 0; pass < MOST_PASSES && merges.all.length; pass++) {
    const before = wide;
    for (const merge of merges.touching(wide))
      if (touches(merge, wide))
        wide = {
          r0: Math.min(wide.r0, merge.r0),
          c0: Math.min(wide.c0, merge.c0),
          r1: Math.max(wide.r1, merge.r1),
          c1: Math.max(wide.c1, merge.c1),
        };
    if (isSame(wide, before)) break;
  }
  return wide;
}

export function selectOne(sheet: Sheet, cell: CellRef): Selection {
  const merge = sheet.merges.at(cell.r, cell.c);
  const active = merge ? { r: merge.r0, c: merge.c0 } : cell;
  return { active, anchor: active, end: cell, range: merge ?? oneCell(active) };
}
/** Where a key leads on from: who goes down a column and comes through merged cells stays in it. */
export const placeOf = ({ active, end, range }: Selection, shown: Shown): CellRef =>
  isSame(range, wholeCell(shown, active)) ? end : active;
export const extendTo = (sheet: Sheet, selection: Selection, end: CellRef): Selection => ({
  ...selection,
  end,
  range: expandMerges(sheet, spanned(selection.anchor, end)),
});

/**
 * Where Ctrl and an arrow lead: along a block of values to its end, else to the next one, else to the sheet's edge. What
 * is hidden isn't there.
 */
function jump(shown: Shown, from: CellRef, dr: number, dc: number): CellRef {
  const { plan } = shown;
  const hasValue = ({ r, c }: CellRef) => !isEmpty(shown, r, c);
  const step = ({ r, c }: CellRef) => ({
    r: dr ? (dr > 0 ? plan.rowBelow(r) : plan.rowAbove(r)) : r,
    c: dc ? (dc > 0 ? plan.columnBehind(c) : plan.columnBefore(c)) : c,
  });
  const isInside = ({ r, c }: CellRef) => r >= 0 && c >= 0 && r < plan.R && c < plan.C;
  const edge = {
    r: dr ? (dr > 0 ? plan.rowAbove(plan.R) : plan.rowBelow(-1)) : from.r,
    c: dc ? (dc > 0 ? plan.columnBefore(plan.C) : plan.columnBehind(-1)) : from.c,
  };
  let to = step(from);
  if (!isInside(to)) return from;
  if (hasValue(from) && hasValue(to)) {
    for (let next = step(to); isInside(next) && hasValue(next); next = step(to)) to = next;
    return to;
  }
  while (isInside(to) && !hasValue(to)) to = step(to);
  return isInside(to) ? to : edge;
}

const ARROWS = new Map([
  ['ArrowUp', [-1, 0]],
  ['ArrowDown', [1, 0]],
  ['ArrowLeft', [0, -1]],
  ['ArrowRight', [0, 1]],
]);

/** The arrow keys; on a sheet whose column A stands at the right, left leads on. */
export function arrowGoal(key: string, isFar: boolean, from: CellRef, shown: Shown): CellRef | null {
  const { plan, sheet } = shown;
  const [dr, dc] = ARROWS.get(key) ?? [];
  if (dr === undefined) return null;
  const across = sheet.view.rightToLeft ? -dc! : dc!;
  return isFar ? jump(shown, from, dr, across) : nextVisible(plan, sheet, from, dr, across);
}
