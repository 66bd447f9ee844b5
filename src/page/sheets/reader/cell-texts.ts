import { TextDecoder } from '../../../shared/web.ts';
import type { BookEnv } from '../types.ts';
import type { PackedTexts } from './packed-texts.ts';
import { parseSi, type RichText } from './rich-text.ts';

const decoder = new TextDecoder();
const LONG = 10_000;
/** Enough for the longest text that a cell can hold, with a look of its own for each letter. */
const MOST_BYTES = 8 * 1024 * 1024;

/** The texts of a workbook or of one sheet, read when a cell shows them. */
export class CellTexts {
  /** Reading these each time anew would take long. */
  private readonly long = new Map<number, RichText>();
  constructor(
    private readonly packed: PackedTexts,
    private readonly env: BookEnv,
  ) {}

  get length(): number {
    return this.packed.length;
  }
  /** As it stands in the file. */
  raw(index: number): string {
    const { bytes, starts, ends } = this.packed;
    const start = starts[index]!;
    return decoder.decode(bytes.subarray(start, Math.min(ends[index]!, start + MOST_BYTES)));
  }
  read(index: number): RichText {
    const known = this.long.get(index);
    if (known) return known;
    const content = this.raw(index);
    const text = parseSi(content, this.env);
    if (content.length > LONG) this.long.set(index, text);
    return text;
  }
}
