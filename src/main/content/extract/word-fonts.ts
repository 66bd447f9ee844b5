import { oldVietnameseFont } from '../../../shared/office/old-vietnamese.ts';
import { startTags } from '../../../shared/office/relationships.ts';
import { attrMap } from '../../../shared/office/xml-scanner.ts';

/** Signs beyond ASCII have the second font, where there are two. */
const fontIn = (attrs: ReadonlyMap<string, string>): string =>
  attrs.get('w:hAnsi') ?? attrs.get('w:ascii') ?? '';

/** The font of text that has no style. */
export function usualFont(styles: string): string {
  let font = '';
  let isUsual = false;
  for (const { name, attrs } of startTags(styles)) {
    if (name === 'docDefaults') isUsual = true;
    if (name === 'style') isUsual = attrs.get('w:type') === 'paragraph' && attrs.get('w:default') === '1';
    if (name === 'rFonts' && isUsual) font = fontIn(attrs);
  }
  return font;
}

/** Follows the fonts of a Word text, since before Unicode those of Vietnam had other letters in the same places. */
export class WordFonts {
  #font = '';
  #isStyled = false;
  constructor(readonly usual = '') {}

  /** Hears of each element that begins. */
  pass(name: string, attrs: string): void {
    if (name === 'w:p') this.#isStyled = false;
    else if (name === 'w:pStyle') this.#isStyled = true;
    else if (name === 'w:r') this.#font = this.#isStyled ? '' : this.usual;
    else if (name === 'w:rStyle') this.#font = '';
    else if (name === 'w:rFonts') this.#font = fontIn(attrMap(attrs));
  }
  decode = (text: string): string => oldVietnameseFont(this.#font)?.decode(text) ?? text;
}
