/** The number format that a typed text brings into a cell, and whether a format shows a number as it is. */
import { hasDecimalCommas } from '../numbers/amounts.ts';
import { builtinFmt, isDateFmt, isTimeFmt, MONEY_FMTS, moneyFmt } from '../numbers/codes.ts';
import { formatNumber } from '../numbers/format.ts';
import { isOtherMoney, moneyIn } from '../numbers/money.ts';
import { asKept, rounded } from '../numbers/rounded.ts';
import { MONTHS } from '../numbers/serial.ts';
import { type Env, readTyped } from '../numbers/typed.ts';
import { withFormat } from '../reader/styles.ts';
import type { CellRef, CellSource } from '../types.ts';
import type { CellEdit } from './typed.ts';

// Formats by their numbers. Behind those of amounts, shares and money stands the same one with decimals.
export const GENERAL = 0;
export const AMOUNT = 3;
export const SHARE = 9;
export const DAY = 14;
/** Hours beyond a day, too. */
export const DURATION = 46;

/** A cell in some style. */
export interface StyledCell extends CellRef {
  source: CellSource;
  style: number;
  env: Env;
  /** Whether the column names other money above it than this country's own. */
  isBelowOther?: () => boolean;
}
/** What a text means in a number format. */
export type Read = (format: string) => CellEdit;

/** The format of amounts, shares or money without decimals; undefined for any other. */
export function wholeFmt(format: string): number | undefined {
  if (/^0(?:\.00)?%$/.test(format)) return SHARE;
  const [isAmount, unit] = /^(?:"([^"]+)")?#,##0(?:\.00)?$/.exec(format) ?? [];
  if (!unit) return isAmount ? AMOUNT : undefined;
  const id = moneyFmt(unit);
  return format.startsWith(builtinFmt(id)) ? id : undefined;
}

/** Whether a format shows the decimals of amounts, shares or money. `whole` is the same one without them. */
export const hasCents = (format: string, whole = wholeFmt(format)): boolean =>
  !!whole && format.includes('.') && wholeFmt(format) === whole;

/** The same for the sign that an amount has. This country's own money needs none where the column names no other. */
function signFmt(text: string, { source, r, c, env, isBelowOther }: StyledCell): number | undefined {
  if (text.endsWith('%')) return SHARE;
  const money = moneyIn(text);
  if (!money) return;
  const isPlain = money.home === env.locale && !isOtherMoney(source.format(r, c), env) && !isBelowOther?.();
  return isPlain ? AMOUNT : moneyFmt(money.sign);
}
/** And for the one that a format writes beside numbers; undefined for days and times. */
export const shownSign = (format: string, cell: StyledCell): number | undefined =>
  isDateFmt(format) ? undefined : (signFmt(formatNumber(1, format, cell.env).trim(), cell) ?? AMOUNT);

const NAMED_DAY = new RegExp(`^(?:\\d\\d?[- ](?:${MONTHS})|(?:${MONTHS}) \\d)[-, \\d]*$`, 'i');
/** The format that a text of a day or a time asks for. */
function momentFmt(text: string): number | undefined {
  const [, hours, seconds, half] = /^(\d+):[0-5]\d(:[0-5]\d)?(\s*[ap]m)?$/i.exec(text) ?? [];
  if (half) return seconds ? 19 : 18;
  if (hours) return Number(hours) > 23 ? DURATION : seconds ? 21 : 20;
  const isDay = /^\d\d?\/\d\d?(?:\/(?:\d\d){1,2})?$|^\d\d?([.-])\d\d?\1\d{4}$|^\d{4}-\d\d?-\d\d?$/.test(text);
  return isDay || NAMED_DAY.test(text) ? DAY : undefined;
}

/** Nobody means a share or a day by 2.171.400, whatever the cell held before. */
function isLargeNumber(text: string, read: Read): boolean {
  const edit = /^[-+(\d.,)]+$/.test(text) && read('General');
  return !!edit && edit.t === 'n' && Math.abs(edit.v) >= 1000;
}

/** What a text becomes in a cell whose style stays, but for the number format. */
export function readInto(read: Read, typed: string, cell: StyledCell): CellEdit {
  const { source, r, c, style, env } = cell;
  const text = typed.trim();
  const format = source.format(r, c, style);
  const known = wholeFmt(format);
  const shownAs = shownSign(format, cell);
  const isPlain = !shownAs || shownAs === SHARE ? isLargeNumber(text, read) : false;
  const sign = signFmt(text, cell) ?? (isPlain ? AMOUNT : undefined);
  const isOther = sign && format !== '@' && sign !== shownAs;
  if (!source.fits || !(known || isOther || format === 'General')) return read(format);
  const moment = momentFmt(text);
  const named = moment && read(builtinFmt(moment));
  if (named && named.t === 'n') return { ...named, style: withFormat(style, moment) };

  const whole = (isOther ? sign : known) ?? AMOUNT;
  const isUsual = !isOther && whole < MONEY_FMTS;
  // Whatever other amounts look like, $1,300 is no dollar and thirty cents.
  const isCentless = /,\d{3}(?!\d)/.test(text);
  const edit = read(isUsual ? format : builtinFmt(isCentless ? whole : whole + 1));
  if (edit.t !== 'n') return edit;
  // Where 2,250 may be two and a quarter, nobody should take 2250 for that.
  const isUnsure = edit.raw === typed && hasDecimalCommas(env) && /^[^.,]*,\d{3}\D*$/.test(text);
  const hasGroups = Math.abs(edit.v) >= 1000 && !isUnsure && /(?<!\d)\d{1,3}[.,]\d{3}(?!\d)/.test(text);
  if (format === 'General' && whole === AMOUNT && !hasGroups) return edit;
  const shown = whole === SHARE ? asKept(edit.v * 100) : edit.v;
  // A copied text may show fewer digits than its number has.
  const isRounded = Math.round(Math.abs(shown)) === Number(text.replace(/\D/g, ''));
  const hasDecimals = !Number.isInteger(shown) && !isRounded;
  const id = hasDecimals || format === builtinFmt(whole + 1) ? whole + 1 : whole;
  // Money without its sign would be another country's, so only amounts lose their groups where they have no room for them.
  const hasRoom = whole !== AMOUNT || source.fits(r, c, edit.v, withFormat(style, id));
  const own = withFormat(style, hasRoom ? id : GENERAL);
  return source.format(r, c, own) === format ? edit : { ...edit, style: own };
}

/** Hours that somebody enters end long before; the days of our time begin behind it. */
const MOST_DAYS = 10_000;

/** Whether a format shows a number as about the same: 7,5% isn't 8%, as a day, 8:30 is none, and no day is a million hours. */
export function isLegible(v: number, { source, r, c, style, env }: StyledCell): boolean {
  const format = source.format(r, c, style);
  if (isTimeFmt(format) && v > MOST_DAYS) return false;
  const shown = readTyped(formatNumber(v, format, env).trim(), format, env);
  if (shown === null) return !isDateFmt(format) || v >= 1; // a dash, or the name of a day
  return Math.abs(shown - v) <= Math.abs(v) / 1000;
}

/**
 * Whether a plain format with so many decimals shows what was calculated. `whole` is the one without them. A quarter of a box of a
 * thousand counts, and half a đồng of a million doesn't.
 */
export const showsResult = (v: number, whole: number, decimals = 0, loss = 1e-5): boolean =>
  Math.abs(rounded(v, decimals + (whole === SHARE ? 2 : 0)) - v) <= Math.abs(v) * loss;
/** Whether it loses nothing; only a processor makes more of its decimals. */
export const isExact = (v: number, whole: number): boolean => showsResult(v, whole, 0, 1e-12);
