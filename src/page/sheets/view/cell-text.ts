import { toText } from '../formula/values.ts';
import { fmtColor } from '../numbers/codes.ts';
import { formatNumber, formatText } from '../numbers/format.ts';
import { heldAt } from '../reader/cell-info.ts';
import type { CellStyle, ConditionalLook, TextRun } from '../types.ts';
import { type Shown, seenAt } from './shown.ts';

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
  shown: Shown,
  { r, c, at }: { r: number; c: number; at: number },
  style: CellStyle,
  condition: ConditionalLook | null,
): CellText {
  const { book, sheet } = shown;
  if (condition?.bar?.showValue === false || condition?.icon?.showValue === false) return NOTHING;
  const { t, v, runs } = heldAt(sheet.cells, at, style, seenAt(shown, r, c));
  const format = condition?.numFmt ?? style.fmt;
  if (typeof v === 'number') {
    const text = v === 0 && !sheet.view.zeros ? '' : formatNumber(v, format, book.env);
    return { ...NOTHING, kind: 'number', text, value: v, color: fmtColor(format, v, book.env) };
  }
  const plain = toText(v);
  if (t !== 's') return { ...NOTHING, text: plain };
  const isFormatted = format !== 'General' && format !== '@' && format.includes('@');
  return {
    ...NOTHING,
    kind: 'text',
    text: formatText(plain, format, book.env),
    runs: isFormatted ? null : runs,
    color: fmtColor(format, plain, book.env),
  };
}
