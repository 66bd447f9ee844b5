import { grown } from '../../../shared/office/grown.ts';

/**
 * Texts as the bytes they came in, and where each begins and ends. They are decoded when somebody looks at them, since
 * few of a large workbook's ever are.
 */
export interface PackedTexts {
  bytes: Uint8Array;
  starts: Uint32Array;
  ends: Uint32Array;
  length: number;
}

export class TextPacker implements PackedTexts {
  length = 0;
  starts: Uint32Array = new Uint32Array(0);
  ends: Uint32Array = new Uint32Array(0);
  private used = 0;
  constructor(public bytes: Uint8Array = new Uint8Array(0)) {}

  /** Adds a piece of the bytes that were given at the beginning. */
  mark(start: number, end: number): number {
    if (this.length === this.starts.length) {
      this.starts = grown(this.starts);
      this.ends = grown(this.ends);
    }
    this.starts[this.length] = start;
    this.ends[this.length] = end;
    return this.length++;
  }

  /** Adds a copy of bytes from elsewhere. Answers their index. */
  copy(source: Uint8Array, start: number, end: number): number {
    const to = this.used + end - start;
    if (to > this.bytes.length) this.bytes = grown(this.bytes, to);
    for (let from = start, at = this.used; from < end; from++, at++) this.bytes[at] = source[from]!;
    const index = this.mark(this.used, to);
    this.used = to;
    return index;
  }
}
