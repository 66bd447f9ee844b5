/** Numbers and texts as a cell shows them. */
import { SSF } from '@e965/xlsx';
import { inLanguage, type Language, signsIn } from '../../../shared/office/number-signs.ts';
import type { BookEnv } from '../types.ts';
import { isDateFmt, splitFmt } from './codes.ts';
import { dateCode } from './dates.ts';
import { formatDigits } from './digits.ts';
import { fmtGeneral } from './general.ts';
import { rounded } from './rounded.ts';

interface Env extends Pick<BookEnv, 'date1904'>, Language {}

const isGeneral = (code: string) => !code || code === 'General' || code === '@';

/** Dates, exponents, fractions and texts; null when the code can't be read. */
function apply(code: string, value: number | string, { date1904 }: Env): string | null {
  try {
    const isDate = typeof value === 'number' && isDateFmt(code);
    const text: string = SSF.format(isDate ? dateCode(code, value, date1904) : code, value, { date1904 });
    // It knows no dates before 1900. The number itself is better than an empty cell.
    return !text && isDate ? null : text;
  } catch {
    return null;
  }
}

export function formatNumber(value: number, code: string, env: Env): string {
  const own = isGeneral(code) ? null : formatDigits(value, code, signsIn(env));
  if (own !== null) return own;
  const text = apply(code || 'General', withoutRest(value, code), env);
  return text !== null && isDateFmt(code) ? text : inLanguage(text ?? fmtGeneral(value), env);
}

/** The library cuts off decimals behind eleven digits, and rounds those of an exponent as a processor holds them. */
function withoutRest(value: number, code: string): number {
  if (isGeneral(code)) return Math.abs(value) >= 1e10 ? rounded(value, 0) : value;
  const places = /(?<![0#?.])[0#?](?:\.([0#?]*))?E[+-]/i.exec(code);
  return places && value
    ? rounded(value, (places[1]?.length ?? 0) - Math.floor(Math.log10(Math.abs(value))))
    : value;
}

export function formatText(text: string, code: string, env: Env): string {
  if (isGeneral(code)) return text;
  const formatsTexts = code.includes('@') || splitFmt(code).length > 3;
  return (formatsTexts && apply(code, text, env)) || text;
}
