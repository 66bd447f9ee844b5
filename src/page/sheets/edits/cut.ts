import type { CellPlace } from '../formula/calculator.ts';
import { afterMove, isWithin, type Move, type Place, placesIn, shifted, stepOf } from '../formula/moved.ts';
import { asTyped } from '../formula/signs.ts';
import { shiftFormula } from '../formula/texts.ts';
import { inRange, isSame, touches } from '../reader/references.ts';
import type { Book, CellRef, Range } from '../types.ts';
import type { CellEdits } from './cell-edits.ts';
import type { SheetEdits } from './sheet-edits.ts';
import type { CellEdit } from './typed.ts';

/** Cells that were cut. They stay until they're pasted; by then it's mostly known whose formulas read them. */
export interface Cut extends Place {
  readers: Promise<CellPlace[]>;
}
/** A formula that goes on with them. */
export interface Follower extends CellRef {
  owner: SheetEdits;
  edit: CellEdit;
}

const overlap = (a: Range, b: Range): Range => ({
  r0: Math.max(a.r0, b.r0),
  c0: Math.max(a.c0, b.c0),
  r1: Math.min(a.r1, b.r1),
  c1: Math.min(a.c1, b.c1),
});

/** A formula, and what it reads of cells that go elsewhere. */
function readerAt({ sheet, r, c }: CellPlace, move: Move, edits: Pick<CellEdits, 'cellsOf'>, book: Book) {
  const owner = edits.cellsOf(sheet);
  const held = owner.held(r, c);
  if (held.t !== 'f') return [];
  const places = placesIn(held.v, sheet, book);
  const moved = places.filter(place => place.sheet === move.sheet && touches(place.area, move.area));
  const whole = moved.filter(({ area }) => isWithin(area, move.area));

  const { dr, dc } = stepOf(move);
  const next = { r: r + dr, c: c + dc };
  const isInSheet = move.to.sheet === move.sheet && next.r >= 0 && next.c >= 0;
  const heir = isInSheet ? owner.held(next.r, next.c) : undefined;
  /** As far away, the same formula reads them from now on. */
  const hasHeir = heir?.t === 'f' && heir.v === shiftFormula(held.v, { r, c }, next);
  /** If it followed them, it would read the cells of another one, or some twice. */
  const isTaken = whole.some(({ area }) => {
    const goal = shifted(area, move);
    const isNew = goal.sheet !== move.sheet || !isWithin(goal.area, move.area);
    const isRead = places.some(({ sheet, area }) => sheet === goal.sheet && isSame(area, goal.area));
    return isNew && (hasHeir || isRead);
  });
  const goals = moved.map(({ area }) => shifted(overlap(area, move.area), move));
  return { sheet, r, c, owner, held, goals, hasWhole: whole.length > 0, hasHeir, isTaken };
}

/**
 * What becomes of formulas when cells go elsewhere that they read. They follow, but not from row to row of a list whose
 * formulas each read their own row: there an amount was in the wrong one. `left` are those that lose something.
 */
export function followersOf(
  move: Move,
  readers: readonly CellPlace[],
  edits: Pick<CellEdits, 'cellsOf'>,
  book: Book,
): { followers: Follower[]; left: CellPlace[] } {
  const target = shifted(move.area, move);
  const isReplaced = ({ sheet, r, c }: CellPlace) =>
    [move, target].some(place => sheet === place.sheet && inRange(place.area, r, c));
  const found = readers.flatMap(place => (isReplaced(place) ? [] : readerAt(place, move, edits, book)));
  const isList = found.some(({ isTaken }) => isTaken);

  const [followers, left]: [Follower[], CellPlace[]] = [[], []];
  for (const { sheet, r, c, owner, held, goals, hasWhole, hasHeir } of found) {
    const stays = (isList && hasWhole) || !owner.canEdit(r, c);
    const v = stays ? held.v : afterMove(held.v, move, book, sheet);
    if (v !== held.v) followers.push({ r, c, owner, edit: { ...held, v, raw: asTyped(v, owner.env) } });
    const now = placesIn(v, sheet, book);
    const isLost = (goal: Place) =>
      !now.some(({ sheet, area }) => sheet === goal.sheet && isWithin(goal.area, area));
    if (!hasHeir && goals.some(isLost)) left.push({ sheet, r, c });
  }
  return { followers, left };
}

/** Cells that are empty after a move. They look as did those where the others go, which take their own look along. */
export function emptied(move: Move, edits: Pick<CellEdits, 'cellsOf'>): Follower[] {
  const { dr, dc } = stepOf(move);
  const { sheet, area, to } = move;
  const [owner, target] = [edits.cellsOf(sheet), edits.cellsOf(to.sheet)];
  const isMoved = (r: number, c: number) => sheet === to.sheet && inRange(area, r, c);
  const found: Follower[] = [];
  for (let r = area.r0; r <= area.r1; r++)
    for (let c = area.c0; c <= area.c1; c++) {
      if (isMoved(r - dr, c - dc)) continue; // another one comes there
      let [goalR, goalC] = [r + dr, c + dc];
      while (isMoved(goalR, goalC)) [goalR, goalC] = [goalR + dr, goalC + dc];
      found.push({ r, c, owner, edit: { t: 'clear', raw: '', style: target.styleAt(goalR, goalC) } });
    }
  return found;
}
