/** Gives cleaned pages their places, and writes them down as documents of their own. */
import { ZipError } from '../../../shared/office/zip.ts';
import { pageZoom } from '../../ui/zoom.ts';
import { FIELD_COLOR } from './adapt-xml.ts';
import type { Piece } from './body.ts';
import { boxOf } from './breaks.ts';
import { fitTexts } from './drawing/fit-text.ts';
import { makeRoom, placeOnPages } from './drawing/place.ts';
import type { Drawings } from './drawings.ts';
import { MIDDLE } from './frames.ts';
import type { PageLink, Pages } from './layout.ts';
import { measureMargins, prepareSamples, sizeOf } from './margins.ts';
import { MARK } from './marks.ts';
import type { DocumentModel } from './model.ts';
import { CLASS } from './nodes.ts';
import { type MadePage, Paginator } from './paginate.ts';
import { placeFrames } from './place-frames.ts';
import { standBesideText } from './tables.ts';
import { layOutTabs } from './tabs.ts';

/** Between pages, and around them. */
const GAP = 16;
const TOP = 20;
const SIDE = 24;
/** Each is an element of the page itself; no table of contents is longer. */
const MOST_LINKS = 5000;
/** What the browser takes at each side of a cell for the lines around it, a little more than half of one. */
export const CELL_LINE = '0.7px';
const MAX_MARKUP = 150 * 1024 * 1024;
const POLICY =
  "default-src 'none'; img-src data:; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'";
const STYLE = `
:root { color-scheme: light; text-size-adjust: none; overflow: hidden }
body { margin: 0 }
.docx-wrapper { display: flex; flex-flow: column; align-items: center; background: none }
.docx-wrapper > section.docx { flex: none; content-visibility: auto }
.docx-wrapper > section.docx > article { display: flow-root }
.docx-wrapper > section.docx > :is(header, footer) { flex: none }
.docx-wrapper > section.docx > article:has(+ article) { margin-bottom: 0 }
.docx { --line: 1.15 }
:where(.docx) p { direction: ltr; text-align: start; line-height: var(--known-line, normal) }
.docx p { min-height: 1lh !important; list-style: none !important }
.docx p[style*="hyphens:auto"] { direction: ltr }
.docx p::before { content: none !important }
.docx span { min-height: 0 !important }
.docx span[id]:empty { line-height: 0 !important }
.docx ins { color: #1e7546; text-decoration: underline }
.docx del { color: #be3118; text-decoration: line-through }
.docx span:not([class], [style]) > math { display: block math; math-style: normal }
.docx span.${CLASS.contents}.${CLASS.contents}.${CLASS.contents} { color: inherit; text-decoration: none }
.dx-form { background: #${FIELD_COLOR} }
.docx .${MIDDLE} { margin-inline: auto }
:is(header, footer) > .${MIDDLE} { height: 0; margin-block: 0 }
.dx-break:not(td *) { display: block }
td { box-sizing: border-box }
:where(td) { padding: 0 calc(5.4pt - ${CELL_LINE}) }
.docx .dx-tab { overflow: hidden; font-size: 0; line-height: 0; white-space: pre; tab-size: 0 }
.docx :is(sup, sub) { font-size: 65%; line-height: 0 }
.dx-rest, .dx-top { margin-top: 0 !important }
.dx-rest { text-indent: 0 !important }
.dx-cut, .dx-cut-justified { margin-bottom: 0 !important }
.dx-cut-justified { text-align-last: justify }
.dx-notes { margin-top: auto; padding-top: 8px }
.dx-notes::before { display: block; width: 192px; margin-bottom: 8px; border-top: 1px solid; content: "" }
.dx-notes li, section.docx > li { display: block }
.docx-wrapper > section.docx { margin-bottom: ${GAP}px; background: white; color: black; font: 10pt "Times New Roman", "Liberation Serif", serif; box-shadow: 0 0 0 1px #0001, 0 1px 6px #0002 }
a { cursor: default }
.x-link { text-decoration: underline dotted }
`;

/** An area that nobody sees, where the pieces of a document get their places before they are shown. */
export class Stage {
  private readonly area = document.createElement('div');
  private readonly root = this.area.attachShadow({ mode: 'open' });
  private readonly wrapper: HTMLElement;
  /** The document's own styles and ours. */
  private readonly styles: Node[];
  private readonly paginator: Paginator;
  private readonly width: number;
  private isFirst = true;
  private written = 0;
  private linked = 0;

  /** `frame` is what the library draws of a document without text. */
  constructor(
    frame: HTMLElement,
    private readonly model: DocumentModel,
    private readonly drawings: Drawings,
  ) {
    this.area.setAttribute('aria-hidden', 'true');
    this.area.style.cssText =
      'position:fixed;left:-100000px;top:0;width:8000px;visibility:hidden;pointer-events:none;contain:layout style';
    this.area.style.zoom = String(1 / pageZoom()); // here all measures are those of the paper
    const wrapper = frame.querySelector<HTMLElement>('.docx-wrapper');
    if (!wrapper) throw new Error('no pages');
    this.wrapper = wrapper;
    const own = document.createElement('style');
    own.textContent = STYLE;
    this.styles = [...frame.querySelectorAll('style'), own];
    this.root.append(...this.styles, wrapper);
    this.width = Math.max(...model.sections.map(section => sizeOf(section).width)) + 2 * SIDE;

    const samples = [...wrapper.children].slice(1, 1 + 3 * model.samples.length) as HTMLElement[];
    wrapper.replaceChildren(...samples);
    prepareSamples(samples, model);
    for (const sample of samples) drawings.fillBoxes(sample);
    document.body.append(this.area);
    this.makeRoom();
    this.paginator = new Paginator(wrapper, model, measureMargins(samples, model));
    wrapper.replaceChildren();
  }

  /** For all that takes its room from the text. */
  private makeRoom() {
    makeRoom(this.drawings.placed(this.wrapper));
    standBesideText(this.wrapper);
    layOutTabs(this.wrapper, this.model);
  }

  /** Null while no page is full. */
  makePages(drawn: HTMLElement, { goesOn, isLast }: Piece): Omit<Pages, 'progress'> | null {
    const { wrapper, drawings, paginator } = this;
    const long = drawn.querySelector('section.docx');
    if (long) {
      drawings.fillBoxes(long);
      paginator.add(long, goesOn);
    }
    this.makeRoom();
    paginator.plan(isLast);
    const pages = paginator.cut(isLast);
    if (!pages.length) return null;
    wrapper.replaceChildren(...pages.map(({ element }) => element));
    placeFrames(wrapper);
    placeOnPages(drawings.placed(wrapper));
    fitTexts(wrapper);
    let top = this.isFirst ? TOP : 0;
    wrapper.style.padding = `${top}px ${SIDE}px 0`;
    this.isFirst = false;
    const tops = pages.map(({ width, height, element }) => {
      element.style.containIntrinsicSize = `${width}px ${height}px`;
      const at = top;
      top += height + GAP;
      return at;
    });
    const found = this.findLinks(pages, tops);
    // Nobody sees them, but whoever copies the text gets them.
    for (const tab of wrapper.querySelectorAll('.dx-tab')) tab.textContent = '\t';
    const text = serialize([...this.styles, wrapper]);
    this.written += text.length;
    if (this.written > MAX_MARKUP) throw new ZipError('tooBig');
    const namesTotal = !!wrapper.querySelector(`.${CLASS.pages}`);
    wrapper.replaceChildren();
    return {
      tops,
      width: this.width,
      height: top,
      namesTotal,
      ...found,
      markup: total => asDocument(text.replaceAll(MARK.total, String(total))),
    };
  }

  private findLinks(pages: readonly MadePage[], tops: readonly number[]) {
    const links: PageLink[] = [];
    const places = new Map<string, number>();
    for (const [i, { element, width }] of pages.entries()) {
      const marked = element.querySelectorAll('[id], a[href^="#"]');
      if (!marked.length) continue;
      const page = boxOf(element);
      for (const mark of marked) {
        const { left, top, width: wide, height } = boxOf(mark);
        const at = top - page.top + tops[i]!;
        if (mark.id) places.set(mark.id, at);
        const to = mark.getAttribute('href')?.slice(1);
        if (to && this.linked++ < MOST_LINKS)
          links.push({ to, left: left - page.left + (this.width - width) / 2, top: at, width: wide, height });
      }
    }
    return { links, places };
  }

  remove() {
    this.area.remove();
  }
}

export const serialize = (nodes: readonly Node[]) => {
  const serializer = new XMLSerializer();
  return nodes.map(node => serializer.serializeToString(node)).join('');
};

/**
 * Cleaned content as a document for a frame without permissions. As XML it comes out exactly as it was measured, also
 * where HTML would close a paragraph before a table.
 */
export function asDocument(body: string, style = ''): Blob {
  if (body.length > MAX_MARKUP) throw new ZipError('tooBig');
  const head = `<meta charset="utf-8"/><meta http-equiv="Content-Security-Policy" content="${POLICY}"/><style>${style}</style>`;
  return new Blob(
    [`<html xmlns="http://www.w3.org/1999/xhtml"><head>${head}</head><body>${body}</body></html>`],
    { type: 'application/xhtml+xml' },
  );
}
