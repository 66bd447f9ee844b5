/** More a spreadsheet doesn't keep. */
export const MOST_DIGITS = 15;
/** The number without what only a processor makes of it: 0.1 + 0.2 is 0.3. */
export const asKept = (value: number): number =>
  Number.isInteger(value) && Math.abs(value) < 10 ** MOST_DIGITS
    ? value
    : Number(value.toPrecision(MOST_DIGITS));

/**
 * Spreadsheets round the decimal number that they show, not what a processor makes of it: 1.005 is 1.01, and −2.5 is −3.
 * Fewer than no digits round to tens, hundreds and so on.
 */
export function rounded(value: number, digits: number, round = Math.round): number {
  const [mantissa, exponent = 0] = String(asKept(Math.abs(value))).split('e');
  const whole = round(Number(`${mantissa}e${Number(exponent) + digits}`));
  return whole < 1e21 ? Math.sign(value) * Number(`${whole}e${-digits}`) : value;
}
