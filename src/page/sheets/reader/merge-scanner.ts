import { grown } from '../../../shared/office/grown.ts';
import { COLON } from '../../../shared/office/xml-signs.ts';
import { TextDecoder } from '../../../shared/web.ts';
import type { Range } from '../types.ts';
import { LIM } from './limits.ts';
import type { Tick } from './pace.ts';
import { decodeRange } from './references.ts';
import { TagScanner } from './tag-scanner.ts';

const decoder = new TextDecoder();
const MOST = { rows: 100_000, cols: 5000 };

/** Merged cells, four numbers for each range. Some sheets have so many that a tree of them would take seconds. */
export class MergeScanner {
  private found = new Uint32Array(0);
  private length = 0;

  get list(): Uint32Array {
    return this.found.subarray(0, this.length);
  }

  /** Answers the text without its merged cells. */
  async takeFrom(bytes: Uint8Array, tick: Tick): Promise<string> {
    const tags = new TagScanner(bytes);
    const isList = () => tags.is('mergeCells') && !tags.isSelf;
    let count = 0;
    let rest = '';
    let from = 0;
    while (tags.next()) {
      if (++count % 16_384 === 0) await tick();
      if (tags.isEnd || !isList()) continue;
      rest += decoder.decode(bytes.subarray(from, tags.start));
      while (tags.next() && !(tags.isEnd && isList())) {
        if (++count % 16_384 === 0) await tick();
        if (tags.is('mergeCell') && this.length < LIM.merges * 4) this.read(tags);
      }
      from = tags.end;
    }
    return rest + decoder.decode(bytes.subarray(from));
  }

  private read(tags: TagScanner) {
    while (tags.nextAttr()) {
      if (!tags.attrIs('ref')) continue;
      const range = readRange(tags);
      if (!range) return;
      const [rows, cols] = [range.r1 - range.r0, range.c1 - range.c0];
      if (rows + cols === 0 || rows >= MOST.rows || cols >= MOST.cols) return;
      if (this.length === this.found.length) this.found = grown(this.found);
      for (const edge of [range.r0, range.c0, range.r1, range.c1]) this.found[this.length++] = edge;
      return;
    }
  }
}

/** Of "B2:C9" without making a text; whatever is written otherwise takes longer. */
function readRange({ bytes, valueStart, valueEnd }: TagScanner): Range | null {
  const ends = [0, 0, 0, 0];
  let side = 0;
  for (let at = valueStart; at < valueEnd; at++) {
    const sign = bytes[at]!;
    const letter = sign - 64;
    const digit = sign - 48;
    if (letter >= 1 && letter <= 26 && !ends[side]) ends[side + 1] = ends[side + 1]! * 26 + letter;
    else if (digit >= 0 && digit <= 9) ends[side] = ends[side]! * 10 + digit;
    else if (sign === COLON && !side) side = 2;
    else side = 4;
  }
  const [r0, c0, r1, c1] = ends as [number, number, number, number];
  return side === 2 && r0 && c0 && r1 >= r0 && c1 >= c0
    ? { r0: r0 - 1, c0: c0 - 1, r1: r1 - 1, c1: c1 - 1 }
    : decodeRange(decoder.decode(bytes.subarray(valueStart, valueEnd)));
}
