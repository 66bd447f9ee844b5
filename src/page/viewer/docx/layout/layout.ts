/** Lays a DOCX file out in pages, as markup that shows them anywhere. */
import { type HElement, type Options, parseAsync, renderDocument } from 'docx-preview';
import { yieldNow } from '../../../../shared/web.ts';
import { readBody } from './body.ts';
import { sanitizeTree } from './clean.ts';
import { Drawings } from './drawings.ts';
import { MARK } from './marks.ts';
import { isRightToLeft, mendProperties } from './mend-properties.ts';
import { DocumentModel } from './model.ts';
import { readPageBorder } from './page-border.ts';
import { CELL_LINE } from './page-style.ts';
import { type DocxPart, packParts, readParts } from './parts.ts';
import { paintRuby } from './ruby.ts';
import { Stage } from './stage.ts';

const SETTINGS: Partial<Options> = {
  className: 'docx',
  ignoreFonts: true,
  breakPages: false,
  ignoreLastRenderedPageBreak: false,
  trimXmlDeclaration: true,
  useBase64URL: true,
  renderAltChunks: false,
  renderChanges: true,
};

/** Words that lead to another place of the document, such as an entry of its contents. */
export interface PageLink {
  to: string;
  left: number;
  top: number;
  width: number;
  height: number;
}

/** Some pages that follow each other, as a document of their own. */
export interface Pages {
  /** `total` is the number of all pages, where they name it. */
  markup(total: number): Blob;
  namesTotal: boolean;
  width: number;
  height: number;
  /** Where each page begins. */
  tops: number[];
  links: PageLink[];
  /** How far down the places are that something may lead to. */
  places: Map<string, number>;
  /** How much of the text has been laid out by now, from 0 to 1. */
  progress: number;
}

/** The first pages of a long document are there long before the last. */
export async function* layOut(bytes: Uint8Array): AsyncGenerator<Pages> {
  const { zip, parts } = await readParts(bytes);
  const main = parts[0]!;
  const { head, tail, sections, pieces } = readBody(main.xml);
  const rightToLeft = isRightToLeft(main.xml);
  const drawings = await Drawings.open(zip, parts);
  const read = async (xml: string, others: DocxPart[] = []) => {
    const adapted = [{ ...main, xml: head + xml + tail }, ...others].map(part => {
      const taken = drawings.takeFrom(part);
      return { ...taken, xml: mendProperties(taken.xml, rightToLeft) };
    });
    const packed = await packParts(zip, adapted);
    const [document] = await Promise.all([parseAsync(packed, SETTINGS), drawings.load()]);
    return document;
  };
  const draw = async (document: unknown) => {
    const page = inertPage();
    const h = createElements(
      page,
      text => MARKS.get(text)?.(page) ?? paintRuby(text, page) ?? drawings.paint(text, page),
    );
    page.body.append(...(await renderDocument(document, { ...SETTINGS, h })));
    return sanitizeTree(page.body);
  };

  const asParagraphs = sections.map(section => `<p><pPr>${section}</pPr></p>`).join('') || '<p/>';
  const frame = await read(asParagraphs, parts.slice(1));
  const model = new DocumentModel(frame, isOldLayout(parts));
  for (const [i, section] of sections.entries()) {
    model.sections[i]!.border = readPageBorder(section);
    model.sections[i]!.pitch = linePitchOf(section);
  }
  const stage = new Stage(await draw(frame), model, drawings);
  try {
    let done = 0;
    for (const piece of pieces()) {
      const { xml, isLast } = piece;
      const document = await read(xml);
      document.footnotesPart = frame.footnotesPart;
      document.endnotesPart = frame.endnotesPart;
      model.add(document);
      done += xml.length;
      const pages = stage.makePages(await draw(document), piece);
      if (pages) yield { ...pages, progress: isLast ? 1 : Math.min(0.99, done / main.xml.length) };
      await yieldNow();
    }
  } finally {
    stage.remove();
  }
}

/** Word 2013 lays tables out another way; what was made before says so, or nothing. */
function isOldLayout(parts: readonly DocxPart[]): boolean {
  const settings = parts.find(({ kind }) => kind === 'settings')?.xml ?? '';
  return Number(/:name="compatibilityMode"[^<>]*:val="(\d+)"/.exec(settings)?.[1] ?? 12) < 15;
}

/** How far apart the lines of a section are at least, in points; many templates of East Asia have such a grid. */
function linePitchOf(section: string): number {
  const grid = /<(?:[\w-]+:)?docGrid ([^<>]*)/.exec(section)?.[1] ?? '';
  if (!/:type="(lines|linesAndChars|snapToChars)"/.test(grid)) return 0;
  return Number(/:linePitch="(\d{1,4})"/.exec(grid)?.[1] ?? 0) / 20;
}

const marked = (tag: string, name: string) => (page: Document) => {
  const element = page.createElement(tag);
  element.className = name;
  return element;
};
const MARKS = new Map<string, (page: Document) => Node>([
  [MARK.pageBreak, marked('span', 'dx-break')],
  [MARK.usualBreak, marked('span', 'dx-usual-break')],
  [MARK.noteNumber, marked('sup', 'dx-note-number')],
]);
/** What the library draws for a tab. */
const TAB = '\u2003';

/** A document that runs and loads nothing, whatever is put into it. */
const inertPage = () => document.implementation.createHTMLDocument();

/** Makes the library's elements on the inert page. */
function createElements(page: Document, replaceText: (text: string) => Node | null): Options['h'] {
  const create = (item: HElement | Node | string): Node => {
    if (typeof item === 'string') return replaceText(item) ?? page.createTextNode(item);
    if (item instanceof Node) return item;
    const { ns, tagName, className, style, children, ...props } = item;
    if (tagName === '#comment') return page.createComment('');
    if (tagName === 'span' && !className && children?.[0] === TAB) return marked('span', 'dx-tab')(page);
    const element = ns ? page.createElementNS(ns, tagName) : page.createElement(tagName);
    if (className) element.setAttribute('class', className);
    if (style) element.setAttribute('style', typeof style === 'string' ? style : styleText(style));
    for (const [name, value] of Object.entries(props))
      if (value !== undefined) Object.assign(element, { [name]: value });
    for (const child of children ?? [])
      element.append(tagName === 'style' ? mendLengths(mendUsualStyle(String(child))) : create(child));
    return element;
  };
  return create;
}

/** The library's styles have the names of CSS, or of its properties in a program. */
const styleText = (style: Record<string, string | undefined>) =>
  mendLengths(
    Object.entries(style)
      .map(([name, value]) =>
        value ? `${name.replace(/[A-Z]/g, sign => `-${sign.toLowerCase()}`)}:${value}` : '',
      )
      .join(';'),
  );

/**
 * The usual style is for paragraphs without one; the library gives its distances to all, and its font to nothing. That of
 * tables would keep the room in their cells to itself.
 */
const mendUsualStyle = (css: string) =>
  css
    .replace(/^\.docx table, (table\.docx_\S+ td)(?=\s*\{)/gm, ':where(.docx table) td, $1')
    .replace(/^\.docx p, (p\.docx_\S+)(?=\s*\{)/gm, '.docx p:where(:not([class*="docx_"])), $1')
    .replace(/^\.docx p, (p\.docx_\S+ span)(?=\s*\{)/gm, '.docx :where(p:not([class*="docx_"])) span, $1');

/**
 * Distances of lines count in the height that the font gives them, and "at least" is no addition. Of what a cell keeps free
 * beside its text the browser would take nothing for the lines around it, and columns that are as wide as their text would
 * be too narrow.
 */
const mendLengths = (css: string) =>
  css
    .replace(/(padding-(?:left|right):\s*)([\d.]+pt)/g, `$1calc($2 - ${CELL_LINE})`)
    .replace(
      /line-height:\s*(?:([\d.]+)(pt)?(?=\s*(?:;|$))|calc\(100% \+ ([\d.]+pt)\))/g,
      (found, length?: string, unit?: string, least?: string) => {
        if (least) return `line-height:max(1em * var(--line), ${least});--below:0`;
        return unit
          ? `${found};--below:0`
          : `line-height:calc(${length} * var(--line));--below:${Number(length) - 1}`;
      },
    );
