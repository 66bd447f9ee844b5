/** The number format that a formula brings into a cell: mostly that of the cells it counts with, as in other programs. */
import { shiftFormula } from '../formula/texts.ts';
import { isDateFmt, isTimeFmt, withoutLiterals } from '../numbers/codes.ts';
import {
  AMOUNT,
  builtinFmt,
  DAY,
  DAY_TIME,
  DURATION,
  GENERAL,
  HOURS,
  wholeFmt,
} from '../numbers/format-ids.ts';
import { isOtherMoney } from '../numbers/money.ts';
import { withFormat } from '../reader/styles.ts';
import type { CellRef } from '../types.ts';
import { GIVES_DAY, onlyAdds, partsOf } from './formula-parts.ts';
import type { List } from './list-above.ts';
import type { SheetEdits } from './sheet-edits.ts';
import type { StyledCell } from './text-format.ts';

/** So many cells of a range are asked for their number format. */
const MOST_ASKED = 50;

/** A number format, and its id. */
type Look = { format: string; id: number };

/** Among cells of several looks, nobody knows which one these find: a year of birth isn't 1,985. */
const FINDS = /^(?:[VHX]?LOOKUP|INDEX|OFFSET|INDIRECT|CHOOSE)$/;
const SUMS = /^(?:[-+]|SUM|SUBTOTAL)/;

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
  const own = source.format(r, c, style);
  const given = source.fits && (own === 'General' || wholeFmt(own)) ? formatOf(formula, cells) : undefined;
  // In a cell for amounts, a day stays one, as a typed one does.
  const id = own === 'General' || given === DAY || given === DAY_TIME ? given : undefined;
  if (!list) return id ? withFormat(style, id) : cells.newStyle(r, c);
  const isAmount = id === undefined && wholeFmt(list.format) === AMOUNT;
  return isAmount ? list.style : withFormat(list.style, id ?? GENERAL);
}

/** Undefined where it only adds numbers of its own, or cells that nobody has read. */
function formatOf(formula: string, cells: SheetEdits): number | undefined {
  const { steps, read: places } = partsOf(formula);
  const isAdded = onlyAdds(formula);
  const read = cellsIn(formula, cells).flatMap(lookOf);
  const daysRead = read.filter(({ format }) => isDateFmt(format) && !isTimeFmt(format));
  const days = daysRead.length + steps.filter(step => GIVES_DAY.test(step)).length;
  // 30 more than a day is another one, but between two there is a number of them.
  const isSummed = steps.some(step => SUMS.test(step));
  const isMoved = days === 1 && !places.some(place => place.includes(':'));
  const isDay = days > 0 && (isSummed ? isMoved : daysRead.length === read.length) && !steps.includes('MOD');
  const hasTime = daysRead.some(({ format }) => /h/i.test(withoutLiterals(format)));
  if (isAdded && isDay) return hasTime ? DAY_TIME : DAY;
  if (isAdded && !read.length) return;
  const looks = read.filter(({ id }) => id);
  if (!looks.length || (looks.length < read.length && steps.some(step => FINDS.test(step)))) return GENERAL;
  if (isAdded && looks.every(({ format }) => isTimeFmt(format)))
    return looks.some(({ format }) => /s/i.test(withoutLiterals(format))) ? DURATION : HOURS;
  const hasDecimals = ({ format }: Look) => /0\.0/.test(format);
  const { format, id } = looks.find(hasDecimals) ?? looks[0]!;
  // Among plain amounts, which are in đồng or baht, dollars make no sum of dollars.
  const compared = looks.some(({ format }) => isOtherMoney(format, cells.env)) ? read : looks;
  const isAlike = new Set(compared.map(({ format }) => wholeFmt(format) ?? format)).size === 1;
  if (isAdded && isAlike && !isDateFmt(format)) return id;
  // What is calculated from amounts is mostly one, too.
  const amounts = looks.filter(({ format }) => /[#0],[#0]/.test(format));
  return amounts.length ? AMOUNT + Number(amounts.some(hasDecimals)) : GENERAL;
}

export type ReadCell = CellRef & { cells: SheetEdits };
/** The cells whose values a formula gives or counts with, or the first of each range. */
export function cellsIn(formula: string, cells: SheetEdits): ReadCell[] {
  const found: ReadCell[] = [];
  for (const { cells: own, area } of cells.placesIn(partsOf(formula).read.join())) {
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
