/** What a typed text means in a cell, and the text that typing begins with. */
import type { CopiedCell } from '../../viewer/grid/copied-cells.ts';
import { asStored } from '../formula/function-names.ts';
import { isDateFmt } from '../numbers/codes.ts';
import { isTooLong, readTyped, typedText } from '../numbers/typed.ts';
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

/** What a typed text depends on. */
export interface TypedInto {
  t: string;
  format: string;
  /** The name of the table that the cell belongs to. */
  table?: string;
}

export function parseInput(raw: string, cell: TypedInto, env: Env): CellEdit {
  if (!raw) return { t: 'clear', raw };
  if (raw[0] === "'") return { t: 's', v: raw.slice(1), raw };
  if (raw[0] === '=' && raw.length > 1) return { t: 'f', v: asStored(raw.slice(1), cell.table), raw };
  const text = raw.trim();
  if (cell.t === 'b' && /^(?:true|false)$/i.test(text)) return { t: 'b', v: text.length === 4, raw };
  const { format } = cell;
  const isPlain = format === 'General';
  const value =
    format === '@' ? null : isPlain ? (isAmount(text) ? Number(text) : null) : readTyped(text, format, env);
  return value === null ? { t: 's', v: raw, raw } : { t: 'n', v: value, raw };
}

/** What a copied cell means in another one. */
export function pasted(copied: CopiedCell, format: string, env: Env) {
  const { text, number, format: own, isNumber } = copied;
  if (own === '@') return { raw: text, edit: { t: 's', v: text, raw: text } satisfies CellEdit };
  const isText = format === '@' || (number === undefined && !isNumber);
  // Without the look of a day, its number says nothing to anybody.
  const isDay = isDateFmt(own ?? '') || (own === undefined && /\d[/:]\d/.test(text));
  if (isText || (isDay && !isDateFmt(format))) {
    // A text stays one, even if it could be a formula.
    const raw = /^['=]./.test(text) ? `'${text}` : text;
    return { raw, edit: parseInput(raw, { t: 's', format }, env) };
  }
  const value = number ?? readCopied(copied, format === 'General' ? '#,##0' : format, env);
  if (value === null) return { raw: text, edit: parseInput(text, { t: 's', format }, env) };
  const raw = typedText(value, format, env);
  return { raw, edit: { t: 'n', v: value, raw } satisfies CellEdit };
}

/** 9.000 means what it meant where it comes from, whatever the language of the window. */
function readCopied({ text, decimal }: CopiedCell, format: string, env: Env): number | null {
  if (!decimal || isDateFmt(format)) return readTyped(text, format, env);
  const plain = text.replace(decimal === ',' ? /\.(?=\d{3}(?!\d))/g : /,(?=\d{3}(?!\d))/g, '');
  return readTyped(plain.replace(decimal, '.'), format, { ...env, locale: 'en' });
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
