/** What the layout library is asked for, and what is mended of all that it draws. */
import { type HElement, type Options, parseAsync, renderDocument } from 'docx-preview';
import { sanitizeTree } from './clean.ts';
import type { Drawings } from './drawings.ts';
import { MARK } from './marks.ts';
import { CELL_LINE } from './page-style.ts';
import { paintRuby } from './ruby.ts';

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

export const parse = (packed: Uint8Array) => parseAsync(packed, SETTINGS);

/** On a page that runs and loads nothing, whatever is put into it. */
export async function draw(read: unknown, drawings: Drawings): Promise<HTMLElement> {
  const page = document.implementation.createHTMLDocument();
  const h = createElements(
    page,
    text => MARKS.get(text)?.(page) ?? paintRuby(text, page) ?? drawings.paint(text, page),
  );
  page.body.append(...(await renderDocument(read, { ...SETTINGS, h })));
  return sanitizeTree(page.body);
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

/** Makes the library's elements on our page. */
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
    .replaceAll('verticalAlign:', 'vertical-align:')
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
