/** The number format that a formula brings into a cell: mostly that of the cells it counts with, as in other programs. */
import { isRange } from '@borgar/fx/xlsx';
import { tokensOf } from '../formula/parse.ts';
import { shiftFormula } from '../formula/texts.ts';
import { isUnknown, type Scalar } from '../formula/values.ts';
import { builtinFmt, isDateFmt, isTimeFmt } from '../numbers/codes.ts';
import { inRange } from '../reader/references.ts';
import { partsOfStyle, withFormat } from '../reader/styles.ts';
import type { CellRef } from '../types.ts';
import type { SheetEdits } from './cell-edits.ts';
import type { List } from './list-above.ts';
import {
  AMOUNT,
  DAY,
  DURATION,
  GENERAL,
  hasCents,
  isExact,
  type StyledCell,
  showsResult,
  wholeFmt,
} from './text-format.ts';
import type { CellEdit } from './typed.ts';

/** So many cells of a range are asked for their number format. */
const MOST_ASKED = 50;

/** A number format, and its number. */
type Look = { format: string; id: number };

const GIVES_DAY = /\b(?:TODAY|NOW|DATE|EDATE|EOMONTH|WORKDAY)\((?:[^()]|\(\))*\)/g;
/** Among cells of several looks, nobody knows which one these find: a year of birth isn't 1,985. */
const FINDS = /\b(?:[VHX]?LOOKUP|INDEX|OFFSET|INDIRECT|CHOOSE)\(/;
/** Parts of a formula that only adds or chooses. */
const ADDS = /^(?:[-+(),\s]+|\d+|SUM|SUBTOTAL|AVERAGE|MAX|MIN)$/;
const onlyAdds = (formula: string) =>
  tokensOf(formula).every(token => isRange(token) || ADDS.test(token.value));

/**
 * The style of a cell with a formula. Below the same one it looks like that, and so do amounts that only the formula names;
 * undefined where nothing changes.
 */
export function styleOfFormula(
  formula: string,
  cells: SheetEdits,
  cell: StyledCell,
  above?: List,
): number | undefined {
  const { r, c, source, style } = cell;
  const list = above?.last.t === 's' ? undefined : above;
  if (list?.last.t === 'f' && shiftFormula(list.last.v, { r: list.r, c }, { r, c }) === formula)
    return list.style;
  const id = source.fits && source.format(r, c, style) === 'General' ? formatOf(formula, cells) : undefined;
  if (!list) return id ? withFormat(style, id) : cells.newStyle(r, c);
  const isAmount = id === undefined && wholeFmt(list.format) === AMOUNT;
  return isAmount ? list.style : withFormat(list.style, id ?? GENERAL);
}

/** Undefined where it only adds numbers of its own, or cells that nobody has read. */
function formatOf(formula: string, cells: SheetEdits): number | undefined {
  let days = 0;
  const rest = formula.replace(GIVES_DAY, () => String(days++));
  const isAdded = onlyAdds(rest);
  const read = cellsIn(rest, cells).flatMap(lookOf);
  days += read.filter(({ format }) => isDateFmt(format) && !isTimeFmt(format)).length;
  if (isAdded && days === 1 && !/[(:]/.test(rest)) return DAY;
  if (isAdded && !read.length) return;
  const looks = read.filter(({ id }) => id);
  if (!looks.length || (looks.length < read.length && FINDS.test(formula))) return GENERAL;
  if (isAdded && looks.every(({ format }) => isTimeFmt(format))) return DURATION;
  const isExact = ({ format }: Look) => /0\.0/.test(format);
  const { format, id } = looks.find(isExact) ?? looks[0]!;
  const isAlike = new Set(looks.map(({ format }) => wholeFmt(format) ?? format)).size === 1;
  const isChosen = !isDateFmt(format) || /^(?:MAX|MIN)\([^()]*\)$/.test(formula);
  if (isAdded && isAlike && isChosen) return id;
  const grouped = looks.filter(({ format }) => /[#0],[#0]/.test(format));
  return grouped.length ? AMOUNT + Number(grouped.some(isExact)) : GENERAL;
}

type ReadCell = CellRef & { cells: SheetEdits };
/** The cells that a formula reads, or the first of each range. */
function cellsIn(formula: string, cells: SheetEdits): ReadCell[] {
  const found: ReadCell[] = [];
  for (const { cells: own, area } of cells.placesIn(formula)) {
    const end = own.source ? found.length + MOST_ASKED : 0;
    for (let r = area.r0; r <= area.r1 && found.length < end; r++)
      for (let c = area.c0; c <= area.c1 && found.length < end; c++) found.push({ cells: own, r, c });
  }
  return found;
}
/** How a cell looks that holds a number, or has a format for one. Amounts without room for their groups count as if they had them. */
function lookOf({ cells, r, c }: ReadCell): Look | [] {
  const format = cells.format(r, c);
  if (format === '@') return [];
  if (format !== 'General') return { format, id: cells.source!.formatId!(r, c, cells.newStyle(r, c)) };
  const edit = cells.at(r, c);
  const v = edit ? edit.t === 'n' && edit.v : cells.source!.value(r, c).v;
  if (typeof v !== 'number') return [];
  const id = cells.source!.fits!(r, c, v, withFormat(0, AMOUNT)) ? GENERAL : AMOUNT;
  return { format: builtinFmt(id), id };
}

const hasRoom = (id: number, v: number, { source, r, c, style }: StyledCell) =>
  source.fits!(r, c, v, withFormat(style, id));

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
  const style =
    (isBrought ? broughtFor(edit.v, v, own, cells) : styleForResult(edit.v, v, own, cells)) ?? before;
  const shown = style === cell.style ? edit : { ...edit, style };
  fitted.set(shown, { v, before });
  return shown;
}

/** The format that a formula has brought gets decimals, or goes again, where it shows another number or none. */
function broughtFor(formula: string, v: Scalar, cell: StyledCell, cells: SheetEdits): number | undefined {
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
  const id = formats.find(isSeen) ?? (whole === AMOUNT ? GENERAL : Number.isInteger(v) ? whole : whole + 1);
  return withFormat(style, id);
}

/** The amounts with their cents that a formula counts with. Whoever adds up a list would miss these. */
const centsIn = (formula: string, cells: SheetEdits, whole: number): ReadCell[] =>
  cellsIn(formula, cells).filter(({ cells, r, c }) => hasCents(cells.format(r, c), whole));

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

/** So close behind a price stands its amount. */
const NEAR = 3;
/** Whether an amount with cents counts with a cell of its row: 100 at 8 aren't 840.00. */
const isInCents = ({ r, c }: CellRef, cells: SheetEdits, whole: number): boolean =>
  Array.from({ length: NEAR }, (_, i) => c + 1 + i).some(next => {
    const held = cells.held(r, next);
    return (
      held.t === 'f' &&
      hasCents(cells.format(r, next), whole) &&
      cells.placesIn(held.v).some(place => place.cells === cells && inRange(place.area, r, c))
    );
  });

/**
 * A format of the file stays as it was chosen (undefined), whatever it rounds. Only cents that somebody has typed are shown, too: where
 * the amounts had none before, or in a single total, which hardly anybody rounds below them. So are those of a price that somebody
 * calculates where it's typed.
 */
export function styleForResult(
  formula: string,
  v: Scalar,
  cell: StyledCell,
  cells: SheetEdits,
): number | undefined {
  const { source, r, c, style } = cell;
  if (typeof v !== 'number' || Number.isInteger(v)) return;
  const format = source.format(r, c, style);
  const whole = wholeFmt(format);
  if (!whole || format !== builtinFmt(whole) || isExact(v, whole) || !hasRoom(whole + 1, v, cell)) return;
  if (cells.at(r, c) && isInCents(cell, cells, whole)) return withFormat(style, whole + 1);
  if (/\/|AVERAGE/.test(formula)) return;
  const isSum = onlyAdds(formula);
  // Seven and a half boxes may cost half a đồng.
  if (!isSum && showsResult(v, whole)) return;
  const cents = centsIn(formula, cells, whole);
  const isNew = cents.some(({ cells, r, c }) => !hasCents(cells.source!.format(r, c)));
  const isMissed = isSum && !formula.includes('!') && cents.some(({ cells, r, c }) => cells.at(r, c));
  if (isNew || (isMissed && !isFilled(formula, cell))) return withFormat(style, whole + 1);
}
