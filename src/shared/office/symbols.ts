/** Signs of fonts such as Wingdings, whose letters are pictures, as the characters that any font has. */
import { codePoint } from 'dingbat-to-unicode';

/** By their places in Wingdings and Symbol, where the exact sign is one that few fonts have. */
const USUAL: Record<number, string> = {
  108: '●',
  110: '■',
  111: '□',
  113: '❑',
  114: '❒',
  118: '❖',
  161: '○',
  167: '▪',
  168: '◻',
  178: '○',
  183: '•',
  216: '➢',
  224: '→',
  252: '✓',
  253: '☒',
  254: '☑',
};
const SYMBOL_FONT = /^(symbol|wingdings( [23])?|webdings)$/i;

export const isSymbolFont = (font: string) => SYMBOL_FONT.test(font);

/** A sign by its number in the font; both parts of the private area lead to the same place. */
export function symbolAt(font: string, code: number): string {
  const place = code >= 0xf000 && code <= 0xf0ff ? code - 0xf000 : code;
  if (/^wingdings$/i.test(font) && USUAL[place]) return USUAL[place];
  return (
    codePoint(font, place)?.string ??
    (place < 0x20 ? '' : place === code ? String.fromCodePoint(code) : (USUAL[place] ?? '•'))
  );
}

/** The text as it looks in this font. In one of letters, only the private area has signs. */
export const inSymbolFont = (font: string, text: string) =>
  text.replace(isSymbolFont(font) ? /[!-\u00ff\uf000-\uf0ff]/g : /[\uf000-\uf0ff]/g, sign =>
    symbolAt(font, sign.charCodeAt(0)),
  );
