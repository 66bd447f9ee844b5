import { CellError } from '../formula/values.ts';
import { fmtColor } from '../numbers/codes.ts';
import { formatNumber, formatText } from '../numbers/format.ts';
import { textAt, textNow } from '../reader/cell-info.ts';
import { cellKey } from '../reader/references.ts';
import { CELL, type CellStyle, type ConditionalLook, type TextRun } from '../types.ts';
import type { Shown } from './shown.ts';

export interface CellText {
  text: string;
  kind: 'number' | 'text' | 'other';
  /** The number itself, where a shorter form of it may be shown. */
  value: number | null;
  runs: TextRun[] | null;
  /** The colour that the number format gives it. */
  color: string | null;
}

const NOTHING: CellText = { text: '', kind: 'other', value: null, runs: null, color: null };

/** What a cell shows, before it's known whether that fits. */
export function cellText(
  { book, sheet, changed }: Shown,
  { r, c, at }: { r: number; c: number; at: number },
  style: CellStyle,
  condition: ConditionalLook | null,
): CellText {
  const now = changed().get(cellKey(r, c));
  if (at < 0 && now === undefined) return NOTHING;
  if (condition?.bar?.showValue === false || condition?.icon?.showValue === false) return NOTHING;
  const { cells } = sheet;
  const value = now === undefined ? cells.value(at) : now instanceof CellError ? now.text : now;
  const format = condition?.numFmt ?? style.fmt;
  if (typeof value === 'number') {
    const text = value === 0 && !sheet.view.zeros ? '' : formatNumber(value, format, book.env);
    return { ...NOTHING, kind: 'number', text, value, color: fmtColor(format, value, book.env) };
  }
  if (now === undefined ? cells.type(at) === CELL.text : typeof now === 'string') {
    const { text: plain, runs } =
      now === undefined
        ? textAt(cells, at, style)
        : { text: textNow(String(value), cells, at, style), runs: null };
    const isFormatted = format !== 'General' && format !== '@' && format.includes('@');
    return {
      ...NOTHING,
      kind: 'text',
      text: formatText(plain, format, book.env),
      runs: isFormatted ? null : runs,
      color: fmtColor(format, plain, book.env),
    };
  }
  return { ...NOTHING, text: typeof value === 'boolean' ? (value ? 'TRUE' : 'FALSE') : (value ?? '') };
}
