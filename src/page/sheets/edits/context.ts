/** What a cell and those above it tell of a text that is typed there. */
import { isGrouped } from '../numbers/amounts.ts';
import { isDateFmt, isTimeFmt } from '../numbers/codes.ts';
import { dayOrder } from '../numbers/moments.ts';
import { isOtherMoney, namesOtherMoney } from '../numbers/money.ts';
import { dateOf, now } from '../numbers/serial.ts';
import { readTyped } from '../numbers/typed.ts';
import type { CellRef } from '../types.ts';
import type { SheetEdits } from './sheet-edits.ts';
import type { Read } from './text-format.ts';
import { parseInput } from './typed.ts';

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
  // Who completes 24,5 sees its decimals, whatever the cell shows.
  const seen = /[.,]/.test(before) ? 'General' : own;
  const env = {
    ...cells.env,
    isDayFirst: dayOrder(own),
    hasGroups: isGrouped(text.trim(), seen, cells.env),
    year: yearNearby(text, cells, { r, c }),
  };
  const into = { t: cells.source?.value(r, c).t ?? 'z', table: cells.source?.tableAt?.(r, c) };
  return format => parseInput(text, { ...into, format }, env);
}

/** As a number, it would be shown as 1.9E+13. Among others that are texts it's one, too. */
const isAccount = (text: string) => /^[1-9]\d{11,}$/.test(text);
const isCode = (text: string) => /^'?\d{6,}$/.test(text);

const MOST_ABOVE = 100;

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
