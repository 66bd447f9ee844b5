/** Numbers and texts as a cell shows them. */
import { SSF } from '@e965/xlsx';
import type { BookEnv } from '../types.ts';
import { dateFmt, isDateFmt, splitFmt } from './number-codes.ts';

type Env = Pick<BookEnv, 'date1904'>;

const isGeneral = (code: string) => !code || code === 'General';

/** Null when the code can't be read. */
function apply(code: string, value: number | string, { date1904 }: Env): string | null {
  try {
    const text: string = SSF.format(code, value, { date1904 });
    // It knows no dates before 1900. The number itself is better than an empty cell.
    if (!text && typeof value === 'number' && isDateFmt(code)) return null;
    // It writes numbers below a millionth with an exponent, however many decimals the code asks for.
    const decimals = /\.([0#?]+)(?![0#?]*E)/i.exec(code)?.[1]?.length ?? 0;
    return text.replace(/\d(?:\.\d+)?e-\d+/, small => Number(small).toFixed(decimals));
  } catch {
    return null;
  }
}

export const formatNumber = (value: number, code: string, env: Env): string =>
  apply(isGeneral(code) ? 'General' : code, value, env) ?? fmtGeneral(value);

export function formatText(text: string, code: string, env: Env): string {
  if (isGeneral(code) || code === '@') return text;
  const formatsTexts = code.includes('@') || splitFmt(code).length > 3;
  return (formatsTexts && apply(code, text, env)) || text;
}

const withoutZeros = (text: string) => (text.includes('.') ? text.replace(/\.?0+$/, '') : text);
const scientific = (value: number, decimals: number) => {
  const [mantissa, exponent] = value.toExponential(decimals).split('e') as [string, string];
  return { mantissa, exponent: `E${exponent[0]}${exponent.slice(1).padStart(2, '0')}` };
};
/** Digits before the point. */
const wholeDigits = (value: number) => Math.max(1, Math.floor(Math.log10(Math.abs(value))) + 1);
const fixed = (value: number, decimals: number) =>
  withoutZeros(value.toFixed(Math.min(15, Math.max(0, decimals))));

/** About ten digits, as many as a cell without a format has room for. */
export function fmtGeneral(value: number): string {
  if (!Number.isFinite(value) || value === 0) return String(value + 0).replace(/^-0$/, '0');
  const size = Math.abs(value);
  if (size >= 1e11 || size < 1e-9) {
    const { mantissa, exponent } = scientific(value, 5);
    return withoutZeros(mantissa) + exponent;
  }
  return Number.isInteger(value) ? String(value) : fixed(value, 10 - wholeDigits(value));
}

/** The longest form of a number that fits; null when none does. */
export function fitGeneral(value: number, fits: (text: string) => boolean): string | null {
  const size = Math.abs(value);
  const forms = function* () {
    yield fmtGeneral(value);
    if (size >= 1e-4 && size < 1e11)
      for (let decimals = Math.min(9, 10 - wholeDigits(value)); decimals >= 0; decimals--)
        yield fixed(value, decimals);
    for (let decimals = 5; decimals >= 0; decimals--) {
      const { mantissa, exponent } = scientific(value, decimals);
      yield mantissa + exponent;
    }
  };
  for (const form of forms()) if (fits(form)) return form;
  return null;
}

/** A date or time as one would type it. */
export function serialToEdit(value: number, env: Env & Pick<BookEnv, 'locale'>): string {
  const date = dateFmt(env.locale);
  const isTime = value >= 0 && value < 1;
  const code = isTime ? 'h:mm:ss' : Math.abs(value % 1) > 1e-9 ? `${date} h:mm:ss` : date;
  return apply(code, value, env) ?? fmtGeneral(value);
}
