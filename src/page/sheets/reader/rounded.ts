/**
 * Spreadsheets round the decimal number that they show, not what a processor makes of it: 1.005 is 1.01, and −2.5 is −3.
 * Fewer than no digits round to tens, hundreds and so on.
 */
export function rounded(value: number, digits: number): number {
  const [mantissa, exponent = 0] = String(Number(Math.abs(value).toPrecision(15))).split('e');
  const whole = Math.round(Number(`${mantissa}e${Number(exponent) + digits}`));
  return whole < 1e21 ? Math.sign(value) * Number(`${whole}e${-digits}`) : value;
}
