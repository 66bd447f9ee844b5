/** The number format that a typed text brings into a cell. */

import { hasDottedTimes } from '../../../shared/clock.ts';
import { monthInFigures } from '../../../shared/months.ts';
import { isReadWhole } from '../numbers/amounts.ts';
import { isDateFmt } from '../numbers/codes.ts';
import { formatNumber } from '../numbers/format.ts';
import {
  AMOUNT,
  builtinFmt,
  DAY,
  DAY_TIME,
  DURATION,
  GENERAL,
  HOURS,
  MONEY_FMTS,
  moneyFmt,
  SHARE,
  TIME,
  wholeFmt,
} from '../numbers/format-ids.ts';
import { isOtherMoney, moneyIn } from '../numbers/money.ts';
import { asKept } from '../numbers/rounded.ts';
import { type Env, HOURS_ALONE } from '../numbers/typed.ts';
import { withFormat } from '../reader/styles.ts';
import type { CellRef, CellSource } from '../types.ts';
import { type CellEdit, holdsSame } from './typed.ts';

/** A cell in some style. */
export interface StyledCell extends CellRef {
  source: CellSource;
  style: number;
  env: Env;
  /** Whether the column names other money above it than this country's own. */
  isBelowOther?: () => boolean;
  /** Whether what may be a time, such as 17.30 or 8h, is one among the cells around. */
  isTime?: (text: string, time: number) => boolean;
}
/** What a text means in a number format. */
export type Read = (format: string) => CellEdit;

/** The format for the sign that an amount has. This country's own money needs none where the column names no other. */
function signFmt(text: string, { source, r, c, env, isBelowOther }: StyledCell): number | undefined {
  if (text.endsWith('%')) return SHARE;
  const money = moneyIn(text);
  if (!money) return;
  const isPlain = money.home === env.locale && !isOtherMoney(source.format(r, c), env) && !isBelowOther?.();
  return isPlain ? AMOUNT : moneyFmt(money.sign);
}
/** The same for what a format writes beside numbers, or that of plain ones; undefined for days and times. */
export const shownFmt = (format: string, cell: StyledCell): number | undefined =>
  isDateFmt(format) ? undefined : (signFmt(formatNumber(1, format, cell.env).trim(), cell) ?? AMOUNT);

const CLOCK = /,?\s+\d\d?(?=\D)(?:[:h.][0-5]\d(?::[0-5]\d)?|h)?(?:\s*[ap]m)?$/i;
export const hasClock = (text: string): boolean => CLOCK.test(text);
/** The format that a text of a day, a time or both asks for. */
function momentFmt(text: string, { locale }: Env): number | undefined {
  const [, hours, seconds, half] =
    /^(\d+)(?![\d.]*$)(?:[:h.][0-5]\d(:[0-5]\d)?)?(\s*[ap]m)?$/i.exec(text) ?? [];
  if (half) return seconds ? 19 : 18;
  if (hours && Number(hours) > 23) return seconds ? DURATION : HOURS;
  if (hours) return seconds ? 21 : TIME;
  const day = text.replace(CLOCK, '');
  const isDay = /^\d\d?\/\d\d?(?:\/(?:\d\d){1,2})?$|^\d\d?([.-])\d\d?\1\d{4}$|^\d{4}-\d\d?-\d\d?$/;
  if (!isDay.test(monthInFigures(day, locale).trim())) return;
  return day === text ? DAY : DAY_TIME;
}

/** That of 17.30, which may be a number, and of 8h, which may stand behind 8g. */
function shortTimeFmt(text: string, read: Read, { source, r, c, env, isTime }: StyledCell) {
  const isDotted = hasDottedTimes(env.locale) && /^(?:[01]?\d|2[0-3])\.[0-5]\d$/.test(text);
  if (!(isDotted || HOURS_ALONE.test(text)) || source.format(r, c) !== 'General') return;
  const time = read(builtinFmt(TIME));
  // A copied number stays one.
  if (time.t !== 'n' || holdsSame(time, read('General')) || !isTime?.(text, time.v)) return;
  return time.v < 1 ? TIME : HOURS;
}

/** The format of shares, amounts or money that a text asks for, if the cell doesn't show them. */
function broughtBy(text: string, format: string, read: Read, cell: StyledCell): number | undefined {
  if (format === '@') return;
  const shown = shownFmt(format, cell);
  // Nobody means a share by 2.171.400, nor a day or a time by that or by 7,5, whatever the cell held before.
  const plain = isPlainNumber(text) ? read('General') : undefined;
  const isNoTime = !shown && plain?.t === 'n' && plain.v >= 1 && holdsSame(plain, read(format));
  const isAmount = isNoTime || (shown === SHARE && !!plain && isLarge(plain));
  const sign = signFmt(text, cell) ?? (isAmount ? AMOUNT : undefined);
  return sign === shown ? undefined : sign;
}
export const isPlainNumber = (text: string): boolean => /^[-+(\d.,)]+$/.test(text);
export const isLarge = (edit: CellEdit): boolean => edit.t === 'n' && Math.abs(edit.v) >= 1000;

/** What a text becomes in a cell whose style stays, but for the number format. */
export function readInto(read: Read, typed: string, cell: StyledCell): CellEdit {
  const { source, r, c, style, env } = cell;
  const text = typed.trim();
  const format = source.format(r, c, style);
  const brought = broughtBy(text, format, read, cell);
  const whole = brought ?? wholeFmt(format) ?? (format === 'General' ? AMOUNT : undefined);
  if (!source.fits || !whole) return read(format);
  const moment = momentFmt(text, env) ?? shortTimeFmt(text, read, cell);
  const day = moment && read(builtinFmt(moment));
  if (day && day.t === 'n') {
    // Where both have no room, the day alone says more than nothing.
    const shown = moment === DAY_TIME && !hasRoom(moment, day.v, cell) ? DAY : moment;
    return { ...day, style: withFormat(style, shown) };
  }

  // Whatever other amounts look like, $1,300 isn't one dollar thirty.
  const isCentless = /,\d{3}(?!\d)/.test(text);
  const isOwn = !brought && whole < MONEY_FMTS;
  const edit = read(isOwn ? format : builtinFmt(isCentless ? whole : whole + 1));
  const isAsShown = format === 'General' && whole === AMOUNT && !hasGroups(edit, typed);
  if (edit.t !== 'n' || isAsShown) return edit;
  // Below $405.50, $219.00 has its cents, too. Pasted ones change no format that somebody has chosen for amounts.
  const mayHaveCents = whole !== AMOUNT || format === 'General' || edit.raw === typed;
  const isInCents = mayHaveCents && /[.,]00\D*$/.test(text) && hasRoom(whole + 1, edit.v, cell);
  return { ...edit, ...looking(edit.v, text, whole, cell, isInCents) };
}

/** Whether a number was typed with groups. */
const hasGroups = (edit: CellEdit, typed: string): boolean =>
  isLarge(edit) && /(?<!\d)\d{1,3}[.,]\d{3}(?!\d)/.test(typed);

/** The style for an amount, a share or money with the decimals that it has; none where the cell looks so already. */
function looking(
  v: number,
  text: string,
  whole: number,
  cell: StyledCell,
  isInCents: boolean,
): { style?: number } {
  const { source, r, c, style } = cell;
  const format = source.format(r, c, style);
  const shown = whole === SHARE ? asKept(v * 100) : v;
  // A copied text may show fewer digits than its number has.
  const hasDecimals = !Number.isInteger(shown) && !isReadWhole(text, Math.round(Math.abs(shown)));
  const id = isInCents || hasDecimals || format === builtinFmt(whole + 1) ? whole + 1 : whole;
  // On a scale, 14,125 isn't 14.13.
  const isFiner = hasDecimals && /[.,]\d\d\d*[1-9]0*\D*$/.test(text);
  // Money without its sign would be another country's, so only amounts lose their groups where these don't show them.
  const isSeen = whole !== AMOUNT || (hasRoom(id, v, cell) && !isFiner);
  const own = withFormat(style, isSeen ? id : GENERAL);
  return source.format(r, c, own) === format ? {} : { style: own };
}
/** Whether a cell would show a number in this format. */
export const hasRoom = (id: number, v: number, { source, r, c, style }: StyledCell): boolean =>
  source.fits!(r, c, v, withFormat(style, id));
