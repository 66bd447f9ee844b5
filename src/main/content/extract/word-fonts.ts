import { fontIn, type StyleFonts } from '../../../shared/office/docx/fonts.ts';
import { oldVietnameseFont } from '../../../shared/office/old-vietnamese.ts';
import { attrMap } from '../../../shared/office/xml-scanner.ts';

/** Follows the fonts of a Word text, since before Unicode those of Vietnam had other letters in the same places. */
export class WordFonts {
  /** What the paragraph's style gives to runs that name no font. */
  #ofParagraph = '';
  #ofRun = '';
  readonly #styles: StyleFonts | undefined;
  constructor(styles?: StyleFonts) {
    this.#styles = styles;
  }

  /** Hears of each element that begins. */
  pass(name: string, attrs: string): void {
    if (name === 'w:p') this.#ofParagraph = this.#styles?.usual ?? '';
    else if (name === 'w:pStyle') this.#ofParagraph = this.#ofStyle(attrs) ?? this.#ofParagraph;
    else if (name === 'w:r') this.#ofRun = this.#ofParagraph;
    else if (name === 'w:rStyle') this.#ofRun = this.#ofStyle(attrs) ?? this.#ofRun;
    else if (name === 'w:rFonts') this.#ofRun = fontIn(attrMap(attrs)) ?? this.#ofRun;
  }
  #ofStyle = (attrs: string) => this.#styles?.of(attrMap(attrs).get('w:val') ?? '');

  decode = (text: string): string => oldVietnameseFont(this.#ofRun)?.decode(text) ?? text;
}
