/** Lays a DOCX file out in pages, as markup that shows them anywhere. */
import { type HElement, type Options, parseAsync, renderDocument } from 'docx-preview';
import { sanitizeTree } from './clean.ts';
import { Drawings } from './drawings.ts';
import { MARK } from './marks.ts';
import { makePages, type Pages } from './measure.ts';
import { isRightToLeft, mendProperties } from './mend-properties.ts';
import { prepare } from './model.ts';
import { packParts, readParts } from './parts.ts';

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

export async function layOut(bytes: Uint8Array): Promise<Pages> {
  const { zip, parts } = await readParts(bytes);
  const drawings = new Drawings(zip);
  const rightToLeft = isRightToLeft(parts[0]!.xml);
  const adapted = parts.map(part => {
    const { xml, ...rest } = drawings.takeFrom(part);
    return { ...rest, xml: mendProperties(xml, rightToLeft) };
  });
  const [document] = await Promise.all([
    packParts(zip, adapted).then(packed => parseAsync(packed, SETTINGS)),
    drawings.load(),
  ]);
  const prepared = prepare(document);
  const page = inertPage();
  const h = createElements(page, text => MARKS.get(text)?.(page) ?? drawings.paint(text, page));
  page.body.append(...(await renderDocument(document, { ...SETTINGS, h })));
  return makePages(sanitizeTree(page.body), prepared, drawings);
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
      element.append(tagName === 'style' ? mendLines(String(child)) : create(child));
    return element;
  };
  return create;
}

/** The library's styles have the names of CSS, or of its properties in a program. */
const styleText = (style: Record<string, string | undefined>) =>
  mendLines(
    Object.entries(style)
      .map(([name, value]) =>
        value ? `${name.replace(/[A-Z]/g, sign => `-${sign.toLowerCase()}`)}:${value}` : '',
      )
      .join(';'),
  );

/** Distances of lines count in the height that the font gives them, and "at least" is no addition. */
const mendLines = (css: string) =>
  css.replace(
    /line-height:\s*(?:([\d.]+)(?=\s*(?:;|$))|calc\(100% \+ ([\d.]+pt)\))/g,
    (_, times?: string, least?: string) =>
      times ? `line-height:calc(${times} * var(--line))` : `line-height:max(1em * var(--line), ${least})`,
  );
