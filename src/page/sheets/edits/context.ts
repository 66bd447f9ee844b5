/** What a cell and those above it tell of a text that is typed there. */
import { IN_TWO_WAYS, isReadWhole, unusualReading } from '../numbers/amounts.ts';
import { isDateFmt, isTimeFmt } from '../numbers/codes.ts';
import { dayOrder } from '../numbers/moments.ts';
import { isOtherMoney, namesOtherMoney } from '../numbers/money.ts';
import { dateOf, now } from '../numbers/serial.ts';
import { readTyped } from '../numbers/typed.ts';
import type { CellRef } from '../types.ts';
import type { SheetEdits } from './sheet-edits.ts';
import type { Read } from './text-format.ts';
import { type CellEdit, parseInput } from './typed.ts';

/** How a typed text is read, whatever number format it gets. `before` is what it was completed from, if it was. */
export function readerOf(typed: string, before: string, cells: SheetEdits, { r, c }: CellRef): Read {
  const [held, own] = [cells.held(r, c), cells.format(r, c)];
  if (
    isAccount(typed) &&
    [held, cells.held(Math.max(0, r - 1), c)].some(({ t, raw }) => t === 's' && isCode(raw))
  )
    return () => ({ t: 's', v: typed, raw: typed });
  // Who changes a 0 to an amount often types behind it. Elsewhere codes and phone numbers begin so.
  const isBehindZero = !!before && own !== '@' && held.t === 'n' && !held.v;
  const isAmount = isBehindZero || /[#0][.,][#0]/.test(own);
  const text = isAmount ? typed.replace(/^0+(?=\d[\d.,]*%?$)/, '') : typed;
  const decimal = decimalIn(text, before, held, own);
  // Over 6,5 stands 6,375, too. But what was taken for thousands may be a slip that is corrected.
  const hasThousandths = IN_TWO_WAYS.test(text.trim())
    ? hasDecimals(cells, { r, c }) || isBesideWeight(cells, { r, c }) || hasDecimalsAbove(cells, { r, c })
    : undefined;
  const env = {
    ...cells.env,
    isDayFirst: dayOrder(own),
    hasThousandths,
    isBelowAmount: hasThousandths === false || isAmountAbove(cells, { r, c }),
    year: yearNearby(text, cells, { r, c }),
    ...(decimal && { decimal, hasThousandths: true }),
  };
  const into = { t: cells.source?.value(r, c).t ?? 'z', table: cells.source?.tableAt?.(r, c) };
  return format => parseInput(text, { ...into, format }, env);
}

/** As a number, it would be shown as 1.9E+13. Among others that are texts it's one, too. */
const isAccount = (text: string) => /^[1-9]\d{11,}$/.test(text);
const isCode = (text: string) => /^'?\d{6,}$/.test(text);

/** What surely stands before decimals, because it does so in what the cell holds. */
function decimalIn(text: string, before: string, held: CellEdit, format: string): string | undefined {
  if (held.t !== 'n' || Number.isInteger(held.v)) return;
  // Who completes 24.5 goes on behind its point, and over 12.345, 12.355 is no more than it looks like, either.
  const [start] = /^.*[.,]/.exec(before) ?? [];
  const isSure = (start && text.startsWith(start)) || isWeight(held, format);
  return isSure ? /[.,](?=[^.,]*$)/.exec(text)?.[0] : undefined;
}

const MOST_ABOVE = 100;

/** A number that was typed into a cell with a point or a comma. */
function typedWithSign(cells: SheetEdits, { r, c }: CellRef) {
  const edit = cells.typedAt(r, c);
  if (edit?.t !== 'n' || !edit.v || isDateFmt(cells.format(r, c))) return;
  const [, sign] = /^[-+(]?[\d.,]*([.,])\d+\D*$/.exec(edit.raw) ?? [];
  return sign ? { ...edit, sign } : undefined;
}
/** Whether this window's sign for decimals stands before such in what was typed into a cell; undefined where that doesn't tell. */
function hasDecimals(cells: SheetEdits, cell: CellRef): boolean | undefined {
  const typed = typedWithSign(cells, cell);
  const unusual = typed && unusualReading(typed.raw, typed.v, cells.env);
  // 12.5 is half a kilo more than 12 in every window.
  return !typed || unusual === 'decimals' ? undefined : !unusual;
}
/** Nobody writes one list in two ways: below 1.000, the comma of 12,500 stands before decimals. */
export function hasDecimalsAbove(cells: SheetEdits, { r, c }: CellRef): boolean | undefined {
  for (let up = r - 1; up >= Math.max(0, r - MOST_ABOVE); up--) {
    const found = hasDecimals(cells, { r: up, c });
    if (found !== undefined) return found;
  }
  return;
}

/** Whether a cell's 3,125 became thousands, though the comma of a 13,5 above it was taken for that of decimals. */
export function isUnlikeAbove(cells: SheetEdits, { r, c }: CellRef): boolean {
  const own = typedWithSign(cells, { r, c });
  if (!own || !IN_TWO_WAYS.test(own.raw.trim()) || !isReadWhole(own.raw, own.v)) return false;
  for (let up = r - 1; up >= Math.max(0, r - MOST_ABOVE); up--) {
    const typed = typedWithSign(cells, { r: up, c });
    if (typed?.sign === own.sign && !isReadWhole(typed.raw, typed.v)) return true;
  }
  return false;
}

/** On a scale, numbers have thousandths. */
const isWeight = (held: CellEdit, format: string): boolean =>
  held.t === 'n' && format === 'General' && /\.\d{3}$/.test(String(held.v));
const isBesideWeight = (cells: SheetEdits, { r, c }: CellRef): boolean =>
  [r - 1, r + 1].some(row => row >= 0 && isWeight(cells.held(row, c), cells.format(row, c)));

/** Whether a column names other money than this country's own, by an amount or at its head. */
export function hasOtherMoneyAbove(cells: SheetEdits, { r, c }: CellRef): boolean {
  const { env } = cells;
  let last = '';
  for (let up = r - 1; up >= Math.max(0, r - MOST_ABOVE); up--) {
    const [format, held] = [cells.format(up, c), cells.held(up, c)];
    if (held.t === 's' && namesOtherMoney(held.v, env.locale)) return true;
    if (format !== last && isOtherMoney(format, env)) return true;
    last = format;
  }
  return false;
}

/**
 * Whether 8h, 08.30 or 17.30 is a time in a cell. The first two are, but below other codes they are some, too, as 6h is below 6g.
 * 17.30 and 8H are times below another. On the right of one, where no number stands above, later ones are, and parts of an hour: work
 * ends after it has begun, and a break is short, but 8.50 behind 17.30 is so long as somebody has worked.
 */
export function isTimeThere(cells: SheetEdits, { r, c }: CellRef, text: string, time: number): boolean {
  const above = r ? cells.held(r - 1, c) : undefined;
  if (above?.t === 's' && /^\d+(?:\.\d\d|[a-z])$/i.test(above.v)) return false;
  if (/^0\d|h$/.test(text)) return true;
  if (above?.t === 'n') return isTimeFmt(cells.format(r - 1, c));
  const before = c ? cells.held(r, c - 1) : undefined;
  return before?.t === 'n' && isTimeFmt(cells.format(r, c - 1)) && (before.v < time || time < 1 / 24);
}

/** The year at the head of a column is none. */
function isAmountAbove(cells: SheetEdits, { r, c }: CellRef): boolean {
  const up = r - 1;
  if (up < 0 || cells.source?.isHead?.(cells.styleAt(up, c)) || isDateFmt(cells.format(up, c))) return false;
  const held = cells.held(up, c);
  return held.t === 'n' && Number.isInteger(held.v) && Math.abs(held.v) >= 1000;
}

/** So many days lie between those of a list at most; a deadline may be later. */
const QUARTER = 90;
/**
 * A list holds days that have come, or those to come. In January, one of December is still typed below the former, and in December one
 * of January below the latter: the day of another year is meant where it's near. Far from the turn of the year no list goes back behind
 * it, and what the cell held tells nothing: a slip is corrected, or the plan of last year filled in anew.
 */
function yearNearby(text: string, cells: SheetEdits, { r, c }: CellRef): number | undefined {
  const { env } = cells;
  const today = now(env.date1904);
  const thisYear = new Date().getFullYear();
  for (const row of r ? [r - 1, r] : [r]) {
    const [near, format] = [cells.held(row, c), cells.format(row, c)];
    if (near.t !== 'n' || !isDateFmt(format)) continue;
    const day = readTyped(text, format, env);
    if (day === null || day > today === near.v > today) continue;
    const year = day > today ? thisYear - 1 : thisYear + 1;
    const other = readTyped(text, format, { ...env, year });
    const isNear = (to: number) => other !== null && Math.abs(other - to) < QUARTER;
    const goesOn = row < r && year >= dateOf(near.v, env.date1904).getUTCFullYear();
    if (isNear(near.v) && (goesOn || isNear(today))) return year;
  }
  return;
}
