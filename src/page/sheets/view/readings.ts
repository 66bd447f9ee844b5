/** Tells how a number was read that somebody may mean otherwise. */
import { t } from '../../ui/texts.ts';
import { hasDecimalsAbove, mayMeanThousands, unusualReading } from '../edits/typed.ts';
import { typedText } from '../numbers/typed.ts';
import type { CellRef } from '../types.ts';
import type { SheetView } from './sheet-view.ts';

export function tellTyped(view: SheetView, cell: CellRef) {
  const { editor, shown } = view;
  const edit = editor?.at(cell.r, cell.c);
  if (edit?.t !== 'n') return;
  const typed = edit.raw.trim();
  if (mayMeanThousands(typed, edit.v, shown!.looks.style(cell.r, cell.c).fmt))
    tellReading(view, typed, edit.v, 'decimals');
  else if (hasDecimalsAbove(editor!, cell) === undefined) tellReading(view, typed, edit.v);
}

/** False where nobody would mean another one. */
export function tellReading(
  { editor, info }: SheetView,
  typed: string,
  read: number,
  as = unusualReading(typed, read, editor!.env),
): boolean {
  if (!as) return false;
  const whole = typed.replace(/[.,]/, '');
  const decimals = typedText(read / 1000, 'General', { ...editor!.env, isBelowAmount: true });
  const text =
    as === 'decimals'
      ? t('fm.xr.decimals', { typed, read, whole })
      : t('fm.xr.thousands', { typed, read, decimals });
  info.flash(text);
  return true;
}
