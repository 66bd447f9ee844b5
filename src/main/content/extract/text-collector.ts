import type { DocLoc } from '../../../shared/assistant.ts';
import { withWholeAm } from '../../../shared/fold.ts';
import type { DocSegment } from './result.ts';

/** What stands in a text by mistake: control characters, and the two that aren't any. Tabs and line feeds are text. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what it looks for.
const NO_TEXT = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g;

/** With each letter as one sign: some programs write its marks apart, and nobody would find it then. */
export const cleanText = (text: string): string =>
  withWholeAm(text.normalize()).replace(/\r\n?/g, '\n').replace(NO_TEXT, ' ');

/** Takes the pieces of a document until there are enough of them. */
export class TextCollector {
  readonly segs: DocSegment[] = [];
  truncated = false;
  /** UTF-16 units that there is still room for. */
  #room: number;

  constructor(maxChars: number) {
    this.#room = maxChars;
  }

  add(given: string, loc: DocLoc | null = null): void {
    if (this.truncated) return;
    let text = cleanText(given);
    if (!text.trim()) return;
    if (text.length > this.#room) {
      text = text.slice(0, this.#room);
      this.truncated = true;
    }
    this.#room -= text.length;
    if (text.trim()) this.segs.push({ loc, text });
  }
}
