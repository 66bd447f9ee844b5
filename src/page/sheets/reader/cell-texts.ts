import { keptAt } from '../../../shared/maps.ts';
import { MIB } from '../../../shared/units.ts';
import { TextDecoder } from '../../../shared/web.ts';
import type { BookEnv } from '../types.ts';
import type { PackedTexts } from './packed-texts.ts';
import { parseSi, type RichText } from './rich-text.ts';

const decoder = new TextDecoder();
/** More than anybody looks at, or than most workbooks have. */
const MOST_KNOWN = 50_000;
/** Enough for the longest text that a cell can hold, with a look of its own for each letter. */
const MOST_BYTES = 8 * MIB;

/** The texts of a workbook or of one sheet, read when a cell shows them. */
export class CellTexts {
  /** A list repeats its texts, and whole columns are read to count them. */
  private readonly known = new Map<number, RichText>();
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
    if (this.known.size > MOST_KNOWN) this.known.clear();
    return keptAt(this.known, index, () => parseSi(this.raw(index), this.env));
  }
}
