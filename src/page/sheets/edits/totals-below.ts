import { isRange, parseA1Ref, stringifyA1Ref, tokenize } from '@borgar/fx/xlsx';
import { asWritten } from '../formula/texts.ts';
import { cellKey } from '../reader/references.ts';
import type { CellRef } from '../types.ts';
import type { SheetEdits } from './cell-edits.ts';

/** So close below a list stands its total. */
const NEAR = 3;

/** A formula below a cell that had no line of the list yet. */
export type TotalBelow = CellRef & { last: number };

/** A row that is typed right below a list, where its total was moved down to make room, belongs to the list. */
export const totalsBelow = (places: readonly CellRef[], edits: SheetEdits): TotalBelow[] =>
  places.flatMap(({ r, c }) => {
    let below = r + 1;
    while (below < r + NEAR && isFree(below, c, edits)) below++;
    return edits.held(below, c).t === 'f' && isFree(r, c, edits) ? { r: below, c, last: r } : [];
  });
/** Whether a text stands for an amount, as "?" and "12,5tr" do. One with a word may be a heading, unless it was typed there. */
function isUnsettled(r: number, c: number, edits: SheetEdits): boolean {
  const held = edits.held(r, c);
  return held.t === 's' && (edits.unsettled.has(cellKey(r, c)) || !/(?<![\p{L}\d])\p{L}/u.test(held.v));
}
const isFree = (r: number, c: number, edits: SheetEdits) =>
  edits.held(r, c).t === 'clear' || isUnsettled(r, c, edits);

/** To be called when the cell was filled. */
export function reachTo({ r, c, last }: TotalBelow, edits: SheetEdits) {
  const [total, typed] = [edits.held(r, c), edits.held(last, c)];
  if (typed.t === 's') edits.unsettled.add(cellKey(last, c));
  const isAmount = typed.t === 'n' || (typed.t === 'f' && !typed.v.includes(':'));
  if (total.t !== 'f' || !isAmount) return;
  let end = last - 1;
  while (end > 0 && isUnsettled(end, c, edits)) end--;
  const v = tokenize(total.v)
    .map(token => {
      const found = isRange(token) ? parseA1Ref(token.value) : undefined;
      if (!found || !('range' in found) || found.sheetName || found.workbookName) return token.value;
      const { top, bottom, left, right } = found.range;
      const isList = top != null && bottom != null && top < bottom && bottom >= end && bottom < last;
      const isHere = left != null && right != null && left <= c && right >= c;
      return isList && isHere
        ? stringifyA1Ref({ ...found, range: { ...found.range, bottom: last } })
        : token.value;
    })
    .join('');
  if (v !== total.v) edits.hold(r, c, { ...total, v, raw: `=${asWritten(v)}` });
}
