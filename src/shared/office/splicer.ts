/** Changes pieces of a text and leaves all the rest as it stands. */
export class Splicer {
  private readonly pieces: { from: number; to: number; text: string }[] = [];
  constructor(readonly source: string) {}

  /** Pieces don't overlap. Those for one place come out in the order in which they were added. */
  put(from: number, to: number, text: string) {
    this.pieces.push({ from, to, text });
  }
  toString(): string {
    this.pieces.sort((a, b) => a.from - b.from || a.to - b.to);
    let result = '';
    let at = 0;
    for (const { from, to, text } of this.pieces) {
      if (from < at) throw new Error('overlap');
      result += this.source.slice(at, from) + text;
      at = to;
    }
    return result + this.source.slice(at);
  }
}
