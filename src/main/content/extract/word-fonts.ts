import { fontIn } from '../../../shared/office/docx/fonts.ts';
import { oldVietnameseFont } from '../../../shared/office/old-vietnamese.ts';
import { attrMap } from '../../../shared/office/xml-scanner.ts';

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
    else if (name === 'w:rFonts') this.#font = fontIn(attrMap(attrs)) ?? '';
  }
  decode = (text: string): string => oldVietnameseFont(this.#font)?.decode(text) ?? text;
}
