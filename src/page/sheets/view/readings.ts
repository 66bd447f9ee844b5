/** Tells how a number or a day was read that somebody may mean otherwise, and what wasn't read as one. */

import { signsIn } from '../../../shared/office/number-signs.ts';
import { dateLocale, t } from '../../ui/texts.ts';
import { isMistyped, isReadWhole } from '../numbers/amounts.ts';
import { dayOrder } from '../numbers/moments.ts';
import { asKept } from '../numbers/rounded.ts';
import { dateOf } from '../numbers/serial.ts';
import { HOURS_ALONE, typedText } from '../numbers/typed.ts';
import type { CellRef } from '../types.ts';
import { cellText } from './cell-text.ts';
import type { SheetView } from './sheet-view.ts';
import type { Shown } from './shown.ts';

export function tellTyped(view: SheetView, cell: CellRef) {
  const { editor, shown } = view;
  const edit = editor?.at(cell.r, cell.c);
  if (edit?.t === 's' && edit.fault) return view.info.flash(t(`fm.xr.fault.${edit.fault}`));
  const isChosen = shown!.looks.style(cell.r, cell.c).fmt === '@';
  if (edit?.t === 's' && !isChosen && isMistyped(edit.raw))
    return view.info.flash(t('fm.xr.noNumber', { typed: edit.raw.trim() }));
  if (edit?.t === 'f' && edit.unclear) {
    const { unclear } = edit;
    const value = Number(unclear.replace(/[.,]/, unclear.endsWith('0') ? '.' : ''));
    return tellReading(view, unclear, value, 'General');
  }
  if (edit?.t !== 'n') return;
  const day = unclearDay(shown!, cell);
  if (day) return view.info.flash(day);
  tellReading(view, edit.raw.trim(), edit.v, shown!.looks.style(cell.r, cell.c).fmt);
}

/** A list is written in one way, so one of its numbers tells how all were read. False where nobody would mean another one. */
export function tellPasted(view: SheetView, { r, c }: CellRef, copied: string): boolean {
  const edit = view.editor!.at(r, c);
  return edit?.t === 'n' && tellReading(view, copied.trim(), edit.v, view.shown!.looks.style(r, c).fmt);
}

/** On a receipt 45.200 is an amount, and on scales it isn't. */
const IN_TWO_WAYS = /^[-+(]?([1-9]\d*)([.,])\d{3}\)?%?$/;

/** Whoever is used to the other signs may mean another number. False where nobody does. */
function tellReading({ editor, info }: SheetView, typed: string, value: number, format: string): boolean {
  const { env } = editor!;
  const [, number] = HOURS_ALONE.exec(typed) ?? [];
  if (number) info.flash(t('fm.xr.hours', { typed, number }));
  const [, before = '', sign] = IN_TWO_WAYS.exec(typed) ?? [];
  if (!sign) return !!number;
  const isMissed = before.length > 3; // a sign between groups
  const whole = typed.replace(sign, '');
  if (!isReadWhole(typed, typed.endsWith('%') ? asKept(value * 100) : value)) {
    if (!isMissed) info.flash(t('fm.xr.decimals', { typed, whole }));
    return !isMissed;
  }
  // With the sign for groups, 45.200 is an amount to everybody, but 2.375 may be a weight, and 10.500% a tenth.
  if (!isMissed && sign === signsIn(env)[0] && /0\)?$/.test(typed)) return false;
  info.flash(t('fm.xr.thousands', { typed, read: whole, decimals: typedText(value / 1000, format, env) }));
  return true;
}

const named = new Intl.DateTimeFormat(dateLocale, { day: 'numeric', month: 'long', timeZone: 'UTC' });
/** Everywhere else in the window the day comes first, so 07/01 is taken for one of January where a cell shows the month first. */
export function unclearDay(shown: Shown, { r, c }: CellRef): string | null {
  const { book, sheet, looks } = shown;
  const style = looks.style(r, c);
  if (dayOrder(style.fmt) !== false) return null;
  const { text, value } = cellText(shown, { r, c, at: sheet.cells.find(r, c) }, style, null);
  if (value === null || value < 1) return null;
  const date = dateOf(value, book.env.date1904);
  const [day, month] = [date.getUTCDate(), date.getUTCMonth() + 1];
  const isClear = day > 12 || day === month || !/^\d/.test(text);
  return isClear ? null : t('fm.xr.monthFirst', { shown: text, read: named.format(date) });
}
