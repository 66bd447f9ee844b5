/** What a typed text means in a cell, and the text that typing begins with. */
import { isDateFmt } from '../reader/number-codes.ts';
import { formatNumber } from '../reader/number-format.ts';
import { serialOf } from '../reader/serial.ts';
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

type Env = Pick<BookEnv, 'date1904'>;

const NUM_RE = /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?$/i;
/** A phone or staff number rather than an amount. */
const LEADING_ZERO = /^[+-]?0\d/;

/** An account number keeps all its digits where the cell is meant for text. */
export const isAmount = (text: string, format: string): boolean =>
  NUM_RE.test(text) && !LEADING_ZERO.test(text) && format !== '@' && Number.isFinite(Number(text));

export function parseInput(raw: string, cell: { t: string; format: string }, env: Env): CellEdit {
  if (!raw) return { t: 'clear', raw };
  if (raw[0] === "'") return { t: 's', v: raw.slice(1), raw };
  if (raw[0] === '=' && raw.length > 1) return { t: 'f', v: raw.slice(1), raw };
  const text = raw.trim();
  if (isAmount(text, cell.format)) return { t: 'n', v: Number(text), raw };
  if (cell.t === 'b' && /^(?:true|false)$/i.test(text)) return { t: 'b', v: text.length === 4, raw };
  // An empty cell of a date column waits for a date.
  const serial = 'nz'.includes(cell.t) && isDateFmt(cell.format) ? typedDate(text, cell.format, env) : null;
  return serial === null ? { t: 's', v: raw, raw } : { t: 'n', v: serial, raw };
}

function typedDate(text: string, format: string, { date1904 }: Env): number | null {
  const iso = /^(\d{4})-(\d\d?)-(\d\d?)$/.exec(text)?.slice(1).map(Number);
  if (iso) return dateSerial(iso[0]!, iso[1]!, iso[2]!, date1904);
  const [first, second, year] = /^(\d\d?)[/.-](\d\d?)[/.-](\d{4})$/.exec(text)?.slice(1).map(Number) ?? [];
  if (!year) return null;
  const [day, month] = isDayFirst(format) ? [first!, second!] : [second!, first!];
  return dateSerial(year, month, day, date1904);
}

function isDayFirst(format: string): boolean {
  const code = format.toLowerCase().replace(/"[^"]*"|\[[^\]]*\]/g, '');
  const day = code.indexOf('d');
  return day >= 0 && day < code.indexOf('m');
}

/** Days as spreadsheets count them; null for a date that doesn't exist. */
export function dateSerial(y: number, m: number, d: number, date1904 = false): number | null {
  const date = new Date(Date.UTC(y, m - 1, d));
  if (y < 1900 || y > 9999 || date.getUTCMonth() !== m - 1 || date.getUTCDate() !== d) return null;
  return serialOf(date.getTime(), date1904);
}

/** The text that an edit of a stored cell begins with. */
export function baseEditValue(source: CellSource, r: number, c: number, env: Env): string {
  const formula = source.formula(r, c);
  if (formula) return `=${formula}`;
  const { v } = source.value(r, c);
  if (typeof v === 'boolean') return v ? 'TRUE' : 'FALSE';
  const format = source.format(r, c);
  return typeof v === 'number' && isDateFmt(format) ? formatNumber(v, format, env) : String(v ?? '');
}
