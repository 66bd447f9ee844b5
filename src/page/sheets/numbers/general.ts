/** Numbers in cells without a format. */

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
