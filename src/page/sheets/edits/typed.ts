/** What a typed text means in a cell, and the text that typing begins with. */
import { asStored } from '../reader/function-names.ts';
import { isTooLong, readTyped, typedText } from '../reader/typed-numbers.ts';
import type { BookEnv, CellSource } from '../types.ts';

/** What a cell is to hold; `raw` is the text as it was typed. */
export type CellEdit = { raw: string } & (
  | { t: 'n'; v: number }
  | { t: 'b'; v: boolean }
  | { t: 's'; v: string }
  /** Without "=". */
  | { t: 'f'; v: string }
  | { t: 'clear' }
);

type Env = Pick<BookEnv, 'date1904' | 'locale'>;

const NUM_RE = /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?$/i;
/** A phone or staff number rather than an amount. */
const LEADING_ZERO = /^[+-]?0\d/;

const isAmount = (text: string): boolean =>
  NUM_RE.test(text) && !LEADING_ZERO.test(text) && !isTooLong(text) && Number.isFinite(Number(text));

export function parseInput(raw: string, cell: { t: string; format: string }, env: Env): CellEdit {
  if (!raw) return { t: 'clear', raw };
  if (raw[0] === "'") return { t: 's', v: raw.slice(1), raw };
  if (raw[0] === '=' && raw.length > 1) return { t: 'f', v: asStored(raw.slice(1)), raw };
  const text = raw.trim();
  if (cell.t === 'b' && /^(?:true|false)$/i.test(text)) return { t: 'b', v: text.length === 4, raw };
  const { format } = cell;
  const isPlain = format === 'General';
  const value =
    format === '@' ? null : isPlain ? (isAmount(text) ? Number(text) : null) : readTyped(text, format, env);
  return value === null ? { t: 's', v: raw, raw } : { t: 'n', v: value, raw };
}

/** The text that an edit of a stored cell begins with. */
export function baseEditValue(source: CellSource, r: number, c: number, env: Env): string {
  const formula = source.formula(r, c);
  if (formula) return `=${formula}`;
  const { v, isQuoted } = source.value(r, c);
  if (typeof v === 'boolean') return v ? 'TRUE' : 'FALSE';
  if (typeof v === 'number') return typedText(v, source.format(r, c), env);
  // Else it would be taken for a formula.
  return v && (isQuoted || /^['=]./.test(v)) ? `'${v}` : String(v ?? '');
}
