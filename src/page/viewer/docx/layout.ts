/** Lays a DOCX file out in pages, as markup that shows them anywhere. */
import { type HElement, type Options, parseAsync, renderDocument } from 'docx-preview';
import { sanitizeTree } from './clean.ts';
import { Drawings } from './drawings.ts';
import { measurePages, type Pages } from './measure.ts';
import { packParts, readParts } from './parts.ts';

const SETTINGS: Partial<Options> = {
  className: 'docx',
  ignoreFonts: true,
  breakPages: true,
  ignoreLastRenderedPageBreak: false,
  trimXmlDeclaration: true,
  useBase64URL: true,
  renderAltChunks: false,
  renderChanges: true,
};

export async function layOut(bytes: Uint8Array): Promise<Pages> {
  const { zip, parts } = await readParts(bytes);
  const drawings = new Drawings(zip);
  const adapted = parts.map(part => drawings.takeFrom(part));
  const [document] = await Promise.all([
    packParts(zip, adapted).then(packed => parseAsync(packed, SETTINGS)),
    drawings.load(),
  ]);
  const page = inertPage();
  const h = createElements(page, text => drawings.paint(text, page));
  page.body.append(...(await renderDocument(document, { ...SETTINGS, h })));
  return measurePages(sanitizeTree(page.body));
}

/** A document that runs and loads nothing, whatever is put into it. */
const inertPage = () => document.implementation.createHTMLDocument();

/** Makes the library's elements on the inert page. */
function createElements(page: Document, replaceText: (text: string) => Node | null): Options['h'] {
  const create = (item: HElement | Node | string): Node => {
    if (typeof item === 'string') return replaceText(item) ?? page.createTextNode(item);
    if (item instanceof Node) return item;
    const { ns, tagName, className, style, children, ...props } = item;
    if (tagName === '#comment') return page.createComment('');
    const element = ns ? page.createElementNS(ns, tagName) : page.createElement(tagName);
    if (className) element.setAttribute('class', className);
    if (typeof style === 'string') element.setAttribute('style', style);
    else if (style) Object.assign((element as HTMLElement).style, style);
    for (const [name, value] of Object.entries(props))
      if (value !== undefined) Object.assign(element, { [name]: value });
    for (const child of children ?? []) element.append(create(child));
    return element;
  };
  return create;
}
