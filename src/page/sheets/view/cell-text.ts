import { isAmount } from '../edits/typed.ts';
import { fmtColor } from '../reader/number-codes.ts';
import { formatNumber, formatText } from '../reader/number-format.ts';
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
  { book, sheet, typed }: Shown,
  { r, c, at }: { r: number; c: number; at: number },
  style: CellStyle,
  condition: ConditionalLook | null,
): CellText {
  const edited = typed(r, c);
  if (edited !== undefined) {
    const isNumber = isAmount(edited.trim(), style.fmt);
    return {
      ...NOTHING,
      text: edited,
      kind: isNumber ? 'number' : 'text',
      value: isNumber ? Number(edited) : null,
    };
  }
  if (at < 0 || condition?.bar?.showValue === false || condition?.icon?.showValue === false) return NOTHING;
  const { cells } = sheet;
  const value = cells.value(at);
  const format = condition?.numFmt ?? style.fmt;
  if (typeof value === 'number') {
    const text = value === 0 && !sheet.view.zeros ? '' : formatNumber(value, format, book.env);
    return { ...NOTHING, kind: 'number', text, value, color: fmtColor(format, value, book.env) };
  }
  if (cells.type(at) === CELL.text) {
    const plain = String(value);
    const isFormatted = format !== 'General' && format !== '@' && format.includes('@');
    return {
      ...NOTHING,
      kind: 'text',
      text: formatText(plain, format, book.env),
      runs: isFormatted ? null : cells.runs(at),
      color: fmtColor(format, plain, book.env),
    };
  }
  return { ...NOTHING, text: typeof value === 'boolean' ? (value ? 'TRUE' : 'FALSE') : (value ?? '') };
}
