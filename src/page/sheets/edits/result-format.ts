/** How the look of a cell follows the results of its formula. */
import { keptAt } from '../../../shared/maps.ts';
import { shiftFormula } from '../formula/texts.ts';
import { isUnknown, type Scalar } from '../formula/values.ts';
import { AMOUNT, GENERAL, hasCents, MONEY_FMTS, SHARE, wholeFmt } from '../numbers/format-ids.ts';
import { rounded } from '../numbers/rounded.ts';
import { inRange } from '../reader/references.ts';
import { partsOfStyle, withFormat } from '../reader/styles.ts';
import { type CellRef, type CellSource, NO_RESULT_YET } from '../types.ts';
import { cellsIn, type ReadCell } from './formula-format.ts';
import { onlyAdds } from './formula-parts.ts';
import type { SheetEdits } from './sheet-edits.ts';
import { hasRoom, type StyledCell } from './text-format.ts';
import type { CellEdit } from './typed.ts';

/** What formulas gave when their look was chosen, and the style that they had before. */
const fitted = new WeakMap<CellEdit, { v: Scalar; before: number }>();
/** A typed formula has another result. */
export function showingResult(
  edit: CellEdit & { t: 'f' },
  v: Scalar,
  cell: StyledCell,
  cells: SheetEdits,
): CellEdit {
  const { v: last, before = cell.style } = fitted.get(edit) ?? {};
  if (v === last) return edit;
  const own = { ...cell, style: before };
  const isBrought = partsOfStyle(before).numFmtId !== undefined;
  const style = (isBrought ? styleIfBrought(edit.v, v, own, cells) : styleIfChosen(v, own, cells)) ?? before;
  const shown = style === cell.style ? edit : { ...edit, style };
  fitted.set(shown, { v, before });
  return shown;
}

/** The format that a formula has brought gets decimals, or goes again, where it shows another number or none. */
function styleIfBrought(formula: string, v: Scalar, cell: StyledCell, cells: SheetEdits): number | undefined {
  const { source, r, c, style } = cell;
  const whole = wholeFmt(source.format(r, c, style));
  if (!whole) return;
  // A quotient may be a share one day, even if it's 0 or 1 now, and so may what only other programs find out.
  const isLarge = typeof v === 'number' && Math.abs(v) >= 1000;
  const mayBeShare = whole === AMOUNT && (isUnknown(v) || (formula.includes('/') && !isLarge));
  const formats = mayBeShare ? [GENERAL, AMOUNT + 1] : [partsOfStyle(style).numFmtId!, whole, whole + 1];
  const isSeen = (id: number) => {
    if (typeof v !== 'number') return true;
    if (!hasRoom(id, v, cell)) return false;
    if (id === GENERAL) return true;
    if (hasCents(source.format(r, c, withFormat(style, id)))) return showsResult(v, whole, 2);
    return showsResult(v, whole) && (isExact(v, whole) || !centsIn(formula, cells, whole).length);
  };
  // Shares and money keep their signs, whether they have room or not.
  const id = formats.find(isSeen) ?? (whole === AMOUNT ? GENERAL : Number.isInteger(v) ? whole : whole + 1);
  return withFormat(style, id);
}

/** The amounts with their cents that a formula counts with, whatever money they are. Whoever adds up a list would miss these. */
const centsIn = (formula: string, cells: SheetEdits, whole: number): ReadCell[] =>
  cellsIn(formula, cells).filter(({ cells, r, c }) => {
    const own = wholeFmt(cells.format(r, c));
    return hasCents(cells.format(r, c)) && (own === SHARE) === (whole === SHARE);
  });

/** Whether the same formula stands beside this one, as below each month. */
const isFilled = (formula: string, { r, c, source }: StyledCell): boolean =>
  [
    { r, c: c - 1 },
    { r, c: c + 1 },
    { r: r - 1, c },
    { r: r + 1, c },
  ].some(next => {
    const other = next.r >= 0 && next.c >= 0 && source.formula(next.r, next.c);
    return !!other && other === shiftFormula(formula, { r, c }, next);
  });

/** Where others have cents, these are missed in amounts up to half a million. */
const LEAST_CENTS = 1e-6;
/** From here on, what was calculated from dollars is taken for đồng. */
const DONGS = 50_000;
/** So close behind a price stands its amount. */
const NEAR = 3;
/** Whether a formula behind a cell counts with it, and shows cents. */
const isPriceInCents = ({ r, c }: CellRef, cells: SheetEdits, whole: number): boolean =>
  Array.from({ length: NEAR }, (_, i) => c + 1 + i).some(next => {
    const held = cells.held(r, next);
    return (
      held.t === 'f' &&
      hasCents(cells.format(r, next), whole) &&
      cells.placesIn(held.v).some(place => place.cells === cells && inRange(place.area, r, c))
    );
  });

/** Whether a format without decimals shows another number. Half a đồng of 6,000 is none, but half a kilogram of 50 is. */
const isHidden = (v: number, whole: number): boolean =>
  !showsResult(v, whole, 0, whole === SHARE ? 1e-3 : 1e-4);

const placesOf = ({ r, c }: CellRef, whole: number) => [`${whole} R${r}`, `${whole} C${c}`];
const roundedIn = new WeakMap<CellSource, Set<string>>();
/** Whether such a format of the file rounds what was saved in the row or the column of a cell. */
function isRoundedBeside(cell: StyledCell, whole: number): boolean {
  const rounded = keptAt(roundedIn, cell.source, () => {
    const places = new Set<string>();
    for (const { format, v, ...at } of cell.source.results?.() ?? []) {
      const whole = Number.isInteger(v) ? undefined : wholeFmt(format);
      if (whole && !hasCents(format, whole) && !showsResult(v, whole))
        for (const place of placesOf(at, whole)) places.add(place);
    }
    return places;
  });
  return placesOf(cell, whole).some(place => rounded.has(place));
}

/**
 * A format of the file that rounds what was saved in its row or column was chosen for that, and stays (undefined): beside 63%, the next
 * share is 98%. Any other gets decimals where they would be missed: 50 may become 52.5. The cents of a price that somebody types or
 * calculates also go on to all that counts with it, so that rows add up to their total: where the amounts had none before, or in a
 * single total, which hardly anybody rounds below them.
 */
export function styleIfChosen(v: Scalar, cell: StyledCell, cells: SheetEdits): number | undefined {
  const { source, r, c, style } = cell;
  if (typeof v !== 'number') return;
  const format = source.format(r, c, style);
  const whole = wholeFmt(format);
  if (!whole || hasCents(format) || !hasRoom(whole + 1, v, cell)) return;
  const inCents = withFormat(style, whole + 1);
  const typed = cells.at(r, c);
  // Some programs save formulas without their results.
  const isKnown = typed || source.value(r, c).v !== NO_RESULT_YET;
  if (isHidden(v, whole) && isKnown && !isRoundedBeside(cell, whole))
    return whole === AMOUNT && !showsResult(v, whole, 2, 1e-3) ? withFormat(style, GENERAL) : inCents;
  const isWhole = isExact(v, whole);
  if (!isWhole && typed && isPriceInCents(cell, cells, whole)) return inCents;
  const formula = typed?.t === 'f' ? typed.v : source.formula(r, c);
  if (/\/|AVERAGE/.test(formula)) return;
  const isSum = onlyAdds(formula);
  // Seven and a half boxes may cost half a đồng, and what dollars are in đồng needs no cents.
  if (!isSum && (isWhole ? Math.abs(v) >= DONGS : showsResult(v, whole, 0, LEAST_CENTS))) return;
  const cents = centsIn(formula, cells, whole);
  const added = cents.filter(({ cells, r, c }) => !hasCents(cells.source!.format(r, c)));
  if (isWhole && !isSum) return isOfPrice(added) ? inCents : undefined;
  if (added.length) return inCents;
  const isMissed =
    isSum && !isWhole && !formula.includes('!') && cents.some(({ cells, r, c }) => cells.at(r, c));
  if (isMissed && !isFilled(formula, cell)) return inCents;
}
/** Two at $12.50 are 25.00: once saved as 25, the amount couldn't show the cents of three. */
const isOfPrice = (cents: ReadCell[]): boolean =>
  cents.some(({ cells, r, c }) => wholeFmt(cells.format(r, c))! >= MONEY_FMTS);

/**
 * Whether a plain format with so many decimals shows what was calculated. `whole` is the one without them. A quarter of a box of a
 * thousand counts, and half a đồng of a million doesn't.
 */
const showsResult = (v: number, whole: number, decimals = 0, loss = 1e-5): boolean =>
  Math.abs(rounded(v, decimals + (whole === SHARE ? 2 : 0)) - v) <= Math.abs(v) * loss;
/** Whether it loses nothing; only a processor makes more of its decimals. */
const isExact = (v: number, whole: number): boolean => showsResult(v, whole, 0, 1e-12);
