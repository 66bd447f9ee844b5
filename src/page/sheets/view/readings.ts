/** Tells how a number or a day was read that somebody may mean otherwise, and what wasn't read as one. */

import { inLanguage } from '../../../shared/office/number-signs.ts';
import { dateLocale, t } from '../../ui/texts.ts';
import { hasDecimalsAbove, isUnlikeAbove, readerOf } from '../edits/context.ts';
import type { SheetEdits } from '../edits/sheet-edits.ts';
import { IN_TWO_WAYS, isMistyped, unusualReading } from '../numbers/amounts.ts';
import { dayOrder } from '../numbers/moments.ts';
import { dateOf } from '../numbers/serial.ts';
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
    const { unclear: typed } = edit;
    if (typed.endsWith('0'))
      return tellReading(view, cell, typed, Number(typed.replace(',', '.')), 'decimals');
    const [read, decimals] = [typed.replace('.', ''), typed.replace('.', ',')];
    return view.info.flash(t('fm.xr.thousands', { typed, read, decimals }));
  }
  if (edit?.t !== 'n') return;
  const day = unclearDay(shown!, cell);
  if (day) return view.info.flash(day);
  const typed = edit.raw.trim();
  if (mayMeanThousands(view, cell, typed, edit.v)) tellReading(view, cell, typed, edit.v, 'decimals');
  // Once for each list, but of 2.375 hardly anybody means thousands.
  else if (hasDecimalsAbove(editor!, cell) === undefined || /[1-9]$/.test(typed))
    tellReading(view, cell, typed, edit.v, isUnlikeAbove(editor!, cell) ? 'thousands' : undefined);
}

/** Whether 45.200 was taken for 45.2. */
const mayMeanThousands = ({ shown }: SheetView, { r, c }: CellRef, text: string, value: number): boolean =>
  Math.abs(value) < 1000 &&
  /^[-+]?[1-9]\d{0,2}[.,]\d\d0$/.test(text) &&
  !shown!.looks.style(r, c).fmt.includes('.000');

/** A list is written in one way, so one of its numbers tells how all were read. False where nobody would mean another one. */
export function tellPasted(view: SheetView, cell: CellRef, copied: string): boolean {
  const [text, edit] = [copied.trim(), view.editor!.at(cell.r, cell.c)];
  if (edit?.t !== 'n') return false;
  const as = mayMeanThousands(view, cell, text, edit.v) ? 'decimals' : undefined;
  return tellReading(view, cell, text, edit.v, as);
}

/** False where nobody would mean another one. */
function tellReading(
  { editor, info }: SheetView,
  cell: CellRef,
  typed: string,
  read: number,
  as = IN_TWO_WAYS.test(typed) ? unusualReading(typed, read, editor!.env) : undefined,
): boolean {
  if (!as) return false;
  const whole = typed.replace(/[.,]/, '');
  const shown = inLanguage(String(read), editor!.env);
  const text =
    as === 'decimals'
      ? t('fm.xr.decimals', { typed, read: shown, whole })
      : t('fm.xr.thousands', { typed, read: shown, decimals: decimalsFor(editor!, cell, read / 1000) });
  info.flash(text);
  return true;
}
/** Below an amount, 3.125 would be one again, and only 3.1250 isn't. */
function decimalsFor(cells: SheetEdits, cell: CellRef, value: number): string {
  const text = inLanguage(String(value), cells.env);
  const edit = readerOf(text, '', cells, cell)(cells.format(cell.r, cell.c));
  return edit.t === 'n' && edit.v === value ? text : `${text}0`;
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
