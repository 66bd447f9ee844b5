import type { BookEnv } from '../types.ts';
import { PackedTexts } from './packed-texts.ts';
import { parseSi, type RichText } from './rich-text.ts';

const LONG = 10_000;

/** The texts of a workbook or of one sheet, read when a cell shows them. */
export class CellTexts extends PackedTexts {
  /** Reading these each time anew would take long. */
  private readonly long = new Map<number, RichText>();
  constructor(
    private readonly env: BookEnv,
    bytes?: Uint8Array,
  ) {
    super(bytes);
  }

  /** Nothing for an index that doesn't exist. */
  read(index: number): RichText | undefined {
    if (!(index >= 0 && index < this.length)) return undefined;
    const known = this.long.get(index);
    if (known) return known;
    const content = this.at(index);
    const text = parseSi(content, this.env);
    if (content.length > LONG) this.long.set(index, text);
    return text;
  }
}
