/** Gives cleaned pages their places. */
import { ZipError } from '../../../../shared/office/zip.ts';
import { pageZoom } from '../../../ui/zoom.ts';
import type { Piece } from './body.ts';
import { boxOf } from './breaks.ts';
import { fitTexts } from './drawing/fit-text.ts';
import { makeRoom, placeOnPages } from './drawing/place.ts';
import type { Drawings } from './drawings.ts';
import { placeFrames } from './frames.ts';
import type { PageLink, Pages } from './layout.ts';
import { measureMargins, prepareSamples, sizeOf } from './margins.ts';
import { MARK } from './marks.ts';
import { asDocument, MAX_MARKUP, serialize } from './markup.ts';
import type { DocumentModel } from './model.ts';
import { CLASS } from './nodes.ts';
import { GAP, PAGE_STYLE } from './page-style.ts';
import { type MadePage, Paginator } from './paginate.ts';
import { keepOnPaper, standBesideText } from './tables.ts';
import { layOutTabs } from './tabs.ts';

/** Around the pages. */
const TOP = 20;
const SIDE = 24;
/** Each is an element of the page itself; no table of contents is longer. */
const MOST_LINKS = 5000;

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
  private paras = 0;
  /** Counted as they stand in the document. What a page repeats, or goes on with, isn't among them. */
  private readonly paraNumbers = new WeakMap<Element, number>();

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
    own.textContent = PAGE_STYLE;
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
    keepOnPaper(this.wrapper);
  }

  /** Null while no page is full. */
  makePages(drawn: HTMLElement, { goesOn, isLast }: Piece): Omit<Pages, 'progress'> | null {
    const { wrapper, drawings, paginator } = this;
    const long = drawn.querySelector('section.docx');
    if (long) {
      drawings.fillBoxes(long);
      // Those of a text box stand inside of others.
      for (const para of long.querySelectorAll(':scope > article p:not(p p)'))
        this.paraNumbers.set(para, this.paras++);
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
    const found = { ...this.findLinks(pages, tops), paras: this.findParas(pages, tops) };
    // Nobody sees them, but whoever copies the text gets them: not so from a box that hides what overflows it.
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

  private findParas(pages: readonly MadePage[], tops: readonly number[]): Pages['paras'] {
    return pages.flatMap(({ element }, i) => {
      const page = boxOf(element);
      return [...element.querySelectorAll('p')].flatMap(para => {
        const number = this.paraNumbers.get(para);
        return number === undefined ? [] : [{ number, top: boxOf(para).top - page.top + tops[i]! }];
      });
    });
  }

  remove() {
    this.area.remove();
  }
}
