/** Amounts that cancel out come to nothing, whatever a processor makes of their decimals. */
const withoutRest = (sum: number, largest: number): number =>
  Math.abs(sum) < Math.abs(largest) * 2 ** -48 && !Number.isInteger(sum) ? 0 : sum;

export const added = (a: number, b: number): number => withoutRest(a + b, a);

/** Adds up many numbers. What each addition loses of the decimals is kept apart. */
export class Total {
  private whole = 0;
  private lost = 0;
  private largest = 0;

  add(value: number) {
    const next = this.whole + value;
    const isSmall = Math.abs(this.whole) < Math.abs(value);
    this.lost += isSmall ? value - next + this.whole : this.whole - next + value;
    this.whole = next;
    this.largest = Math.max(this.largest, Math.abs(value));
  }
  get sum(): number {
    return withoutRest(this.whole + this.lost, this.largest);
  }
}
