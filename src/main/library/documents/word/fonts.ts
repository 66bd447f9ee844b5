/** Which font an old Word file draws a character in, and what that shows. */
import { oldVietnameseFont } from '../../../../shared/office/old-vietnamese.ts';
import { isSymbolFont, symbolAt } from '../../../../shared/office/symbols.ts';
import { SINCE_97 } from './layout.ts';
import { characterProperties, type Streams, tableAt } from './properties.ts';

const PARAGRAPH_STYLE = 1;
const CHARACTER_STYLE = 2;
const NO_STYLE = 0xfff;
/** Styles build on others. A damaged list may let them do so in a circle. */
const MAX_DEPTH = 12;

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

/** The font of characters that set none themselves: their style's, else their paragraph's, else the document's. */
export function readStyleFonts(streams: Streams) {
  const table = tableAt(streams, streams.layout.styles);
  const header = table.readUInt16LE(0);
  const baseSize = table.readUInt16LE(4);
  const byDefault = table.readUInt16LE(14);
  const styles: { base: number; font?: number }[] = [];
  for (let at = header + 2; at + 2 <= table.length && styles.length < NO_STYLE; ) {
    const size = table.readUInt16LE(at);
    styles.push(styleOf(table.subarray(at + 2, at + 2 + size), baseSize, streams));
    at += 2 + size;
  }
  const fontOf = (style: number | undefined): number | undefined => {
    for (let depth = 0; depth < MAX_DEPTH && style !== undefined; depth++) {
      const found = styles[style];
      if (found?.font !== undefined) return found.font;
      style = found?.base;
    }
  };
  return (character: number | undefined, paragraph: number): number =>
    fontOf(character) ?? fontOf(paragraph) ?? byDefault;
}

function styleOf(style: Buffer, baseSize: number, { layout }: Streams): { base: number; font?: number } {
  if (style.length < baseSize + 2) return { base: NO_STYLE };
  const kind = style.readUInt16LE(2) & 15;
  const base = style.readUInt16LE(2) >> 4;
  // Behind the name stand the properties of the paragraph, if it is a style for those, and of its characters.
  const isNew = layout === SINCE_97;
  const nameSize = isNew ? 2 + style.readUInt16LE(baseSize) * 2 + 2 : 1 + style[baseSize]! + 1;
  let at = baseSize + nameSize;
  for (let skip = kind === PARAGRAPH_STYLE ? 1 : 0; ; skip--) {
    at += at & 1;
    if (at + 2 > style.length || (kind !== PARAGRAPH_STYLE && kind !== CHARACTER_STYLE)) return { base };
    const size = style.readUInt16LE(at);
    if (!skip)
      return {
        base,
        font: characterProperties(style.subarray(at + 2, at + 2 + size), layout.modifiers).font,
      };
    at += 2 + size;
  }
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
