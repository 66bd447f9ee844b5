/** Which font an old Word file draws a character in, and what that shows. */
import { oldVietnameseFont } from '../../../../shared/office/old-vietnamese.ts';
import { isSymbolFont, symbolAt } from '../../../../shared/office/symbols.ts';
import { SINCE_97 } from './layout.ts';
import { type Streams, tableAt } from './properties.ts';

/** By the number that the text refers to. */
export function readFonts(streams: Streams): string[] {
  const table = tableAt(streams, streams.layout.fonts);
  const isNew = streams.layout === SINCE_97;
  const fonts: string[] = [];
  // The table begins with its own length or count, and each entry with its length.
  for (let at = isNew ? 4 : 2; table[at]; at += table[at]! + 1) {
    const entry = table.subarray(at + 1, at + 1 + table[at]!);
    const name = isNew ? entry.toString('utf16le', 39) : entry.toString('latin1', 5);
    fonts.push(name.split('\0', 1)[0]!);
  }
  return fonts;
}

/** The sign that a font has at a place; a dot for one that would need two characters. */
export function signOf(font: string, code: number): string {
  const sign = symbolAt(font, code);
  return sign.length === 1 ? sign : '•';
}

/** What text looks like in this font, never longer than before; nothing where it looks as it reads. */
export function translationOf(font: string): ((text: string) => string) | null {
  const old = oldVietnameseFont(font);
  if (old) return text => old.decode(text).slice(0, text.length);
  if (!isSymbolFont(font)) return null;
  return text => text.replace(/[!-\u00ff\uf000-\uf0ff]/g, sign => signOf(font, sign.charCodeAt(0)));
}
