/** The text of Word and OpenDocument files, paragraph by paragraph, in the order in which they are read. */
import type { StyleFonts } from '../../../shared/office/docx/fonts.ts';
import { attrMap, decodeEntities, XmlScanner } from '../../../shared/office/xml-scanner.ts';
import { WordFonts } from './word-fonts.ts';

interface Rules {
  paragraphs: ReadonlySet<string>;
  /** What text stands in; everything inside a paragraph is text without it. */
  text?: string;
  /** The text that an element stands for; nothing for other elements. */
  sign: (name: string, attrs: string) => string | undefined;
  /** Elements whose content isn't part of the text. */
  left: ReadonlySet<string>;
}

/** Only a place where a word may be parted, but in old Vietnamese fonts a letter. */
const SOFT_HYPHEN = '\u00ad';

const WORD: Rules = {
  paragraphs: new Set(['w:p']),
  text: 'w:t',
  sign(name, attrs) {
    // With attributes it is a tab stop.
    if (name === 'w:tab') return attrs.trim() ? undefined : '\t';
    if (name === 'w:softHyphen') return SOFT_HYPHEN;
    return name === 'w:br' || name === 'w:cr' ? '\n' : undefined;
  },
  // The same text boxes again, for old programs.
  left: new Set(['mc:Fallback']),
};

const MOST_SPACES = 20;
const OPEN_DOCUMENT: Rules = {
  paragraphs: new Set(['text:p', 'text:h']),
  sign(name, attrs) {
    if (name === 'text:tab') return '\t';
    if (name === 'text:line-break') return '\n';
    if (name !== 'text:s') return;
    const count = Number.parseInt(attrMap(attrs).get('text:c') ?? '', 10);
    return ' '.repeat(count > 0 ? Math.min(count, MOST_SPACES) : 1);
  },
  // What was deleted while changes were recorded, and remarks with their authors.
  left: new Set(['text:tracked-changes', 'office:annotation']),
};

export const docxXmlParas = (xml: string, styles?: StyleFonts): string[] => [
  ...paragraphs(xml, WORD, { fonts: new WordFonts(styles) }),
];
export const odfXmlParas = (xml: string): string[] => [...paragraphs(xml, OPEN_DOCUMENT)];

/** The paragraphs of each slide of an OpenDocument presentation. */
export function* odfSlides(xml: string): Generator<string[]> {
  let slide: string[] | undefined;
  for (const found of paragraphs(xml, OPEN_DOCUMENT, { divider: 'draw:page' }))
    if (found) slide?.push(found);
    else {
      if (slide) yield slide;
      slide = [];
    }
  if (slide) yield slide;
}

/** Never blank. An empty text stands for each element called `divider`. */
function* paragraphs(
  xml: string,
  rules: Rules,
  { divider, fonts }: { divider?: string; fonts?: WordFonts } = {},
): Generator<string> {
  const scanner = new XmlScanner(xml);
  let text = '';
  /** Open paragraphs, and open elements that hold text where there are such. */
  let depth = 0;
  let isText = rules.text === undefined;
  while (scanner.next()) {
    const { kind } = scanner;
    if (kind === '#text' || kind === '#cdata') {
      if (depth && isText) text += fonts ? fonts.decode(contentOf(scanner)) : contentOf(scanner);
      continue;
    }
    if (kind !== 'open' && kind !== 'close') continue;
    const { name } = scanner;
    const isOpening = kind === 'open' && !scanner.self;
    if (kind === 'open') fonts?.pass(name, scanner.attrs);
    if (rules.paragraphs.has(name)) {
      // A text box stands inside the paragraph that it is fixed to.
      if (text.trim()) yield text;
      text = '';
      if (isOpening) depth++;
      else if (kind === 'close') depth--;
    } else if (name === rules.text) isText = isOpening;
    else if (kind === 'close') continue;
    else if (name === divider) yield '';
    else if (!rules.left.has(name)) {
      const sign = (depth && rules.sign(name, scanner.attrs)) || '';
      text += sign === SOFT_HYPHEN ? fonts!.decode(sign).replace(SOFT_HYPHEN, '') : sign;
    } else if (isOpening) passBy(scanner, name);
  }
}

const contentOf = ({ kind, text, start, end }: XmlScanner): string =>
  kind === '#text' ? decodeEntities(text.slice(start, end)) : text.slice(start + 9, end - 3);

/** Goes behind the end of the element that has just begun. */
function passBy(scanner: XmlScanner, name: string): void {
  for (let depth = 1; depth && scanner.next(); )
    if (scanner.kind === 'close') depth -= scanner.name === name ? 1 : 0;
    else if (scanner.kind === 'open' && !scanner.self) depth += scanner.name === name ? 1 : 0;
}
