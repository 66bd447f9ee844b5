/** Makes pages of the long one that the layout library draws. */

import { formatNumber } from '../../../../shared/office/list-numbers.ts';
import { ZipError } from '../../../../shared/office/zip.ts';
import { firstWhere } from '../../../../shared/sorted.ts';
import { before, boxOf, type Cut, findBreak, repeatedRows, takeRest } from './breaks.ts';
import { toPx } from './lengths.ts';
import { type Margins, type SectionMargins, sizeOf, styleOf } from './margins.ts';
import { MARK } from './marks.ts';
import type { DocumentModel } from './model.ts';
import { CLASS } from './nodes.ts';
import { drawPageBorder } from './page-border.ts';

/** Text in one width. */
interface Strip {
  section: number;
  article: HTMLElement;
  columns: number;
  newPage: boolean;
}
interface Page {
  section: number;
  /** Of its section. */
  isFirst: boolean;
  margins: Margins;
  number: number;
  /** What follows a cut that was `asked` for keeps its distance from the top. */
  pieces: { strip: Strip; cut?: Cut; asked?: boolean; isDropped?: boolean }[];
  notes: Element[];
  /** How much of the room is taken. */
  used: number;
}
/** A page as an element, with its height. */
export interface MadePage {
  element: HTMLElement;
  width: number;
  height: number;
}

/** With the distance that it keeps from what stands above it. */
const topOf = (element: Element) =>
  boxOf(element).top - Number.parseFloat(getComputedStyle(element).marginTop);

/** Where the first block begins that Word last began a page with. */
function wordsBreak(marks: Element[], from: number, limit: number) {
  const block = marks
    .map(mark => mark.closest('article > *'))
    .find(block => block && boxOf(block).top > from + 1);
  return block && boxOf(block).top < limit ? { cut: before(block), top: boxOf(block).top } : null;
}

/**
 * Where the text of a page ends, since its notes take their room from it. A note that finds none goes on with the line that
 * refers to it.
 */
function aboveNotes(
  from: number,
  room: number,
  gap: number,
  refs: readonly DOMRect[],
  heights: readonly number[],
): number {
  let limit = from + room;
  let notes = gap;
  for (const [i, ref] of refs.entries()) {
    if (ref.top >= limit) break;
    notes += heights[i] ?? 0;
    const left = from + room - notes;
    if (ref.bottom > left) {
      const mayWait = i || ref.top > from + room * 0.3;
      return mayWait ? Math.min(limit, ref.top) : Math.max(left, ref.bottom);
    }
    limit = left;
  }
  return limit;
}

/** What stands beside the text and would hang out of the page goes to the next one, with its paragraph. */
function aboveDrawings(from: number, limit: number, beside: readonly { top: number; bottom: number }[]) {
  let end = limit;
  for (let i = firstWhere(beside.length, i => beside[i]!.top > from + 1); beside[i]; i++) {
    const { top, bottom } = beside[i]!;
    if (top >= end) break;
    if (bottom > end + 1) end = top;
  }
  return end;
}

function isBlank(from: Cut, to: Cut) {
  if ('row' in from || 'row' in to) return false;
  const range = document.createRange();
  range.setStart(from.node, from.offset);
  range.setEnd(to.node, to.offset);
  return !range.toString().trim() && !range.cloneContents().querySelector('img, svg, table, math, hr');
}

/** So much of what is kept free below the last line may reach into the margin. */
const MAY_HANG = 24;
/** Above the notes of a page stands a line. */
const NOTES_GAP = 17;
/** A piece of the text has some dozens. Who makes the paper as small as a letter gets a million, and the window stops. */
const MOST_PAGES = 1500;
/** Elements that stand on each of these pages anew: a header may hold a whole book. */
const MOST_REPEATED = 200_000;
/** A page ends where Word last ended it, when that is so near to where ours would. */
const [SHORTER, LONGER] = [0.25, 0.04];

/**
 * Takes the text piece by piece. Each goes through three steps, so that the browser lays it out only once: `add` may still
 * be followed by changes, `plan` only measures, `cut` only moves.
 */
export class Paginator {
  private strips: Strip[] = [];
  private pages: Page[] = [];
  /** Those that no page has taken yet. */
  private notes: Element[] = [];
  private readonly endnotes: Element[] = [];
  private readonly seen = { note: 0, noteText: 0, endnote: 0, endnoteText: 0 };
  private section = 0;
  private repeated = 0;
  constructor(
    private readonly root: ParentNode,
    private readonly model: DocumentModel,
    private readonly margins: readonly SectionMargins[],
  ) {}

  /** Takes a long page of the library. One that `goesOn` begins with further rows of the last table. */
  add(page: Element, goesOn: boolean) {
    for (const note of page.querySelectorAll(':scope > ol > li')) {
      const isEndnote = !!note.querySelector(`.${CLASS.endnoteText}`);
      const number = isEndnote ? endnoteNumber(++this.seen.endnoteText) : String(++this.seen.noteText);
      for (const place of note.querySelectorAll('.dx-note-number')) place.textContent = number;
      (isEndnote ? this.endnotes : this.notes).push(note);
    }
    for (const ref of page.querySelectorAll(`.${CLASS.note} sup`)) ref.textContent = String(++this.seen.note);
    for (const ref of page.querySelectorAll(`.${CLASS.endnote} sup`))
      ref.textContent = endnoteNumber(++this.seen.endnote);

    const blocks = [...(page.querySelector(':scope > article')?.children ?? [])];
    page.remove();
    for (const strip of this.strips) this.lay(strip);
    const table = goesOn && this.strips.at(-1)?.article.lastElementChild;
    if (table instanceof HTMLTableElement && blocks[0] instanceof HTMLTableElement)
      table.append(...(blocks.shift() as HTMLTableElement).rows);
    let isFirst = true;
    for (const block of blocks) {
      const begins = [...block.classList].find(name => name.startsWith(CLASS.section));
      if (begins) this.section = Number(begins.slice(CLASS.section.length));
      if (begins || isFirst) this.addStrip(!!begins);
      isFirst = false;
      this.strips.at(-1)!.article.append(block);
    }
    if (!this.notes.length) return;
    const list = this.pageElement(0);
    list.append(...this.notes);
    this.root.append(list);
  }

  private pageElement(section: number): HTMLElement {
    const page = document.createElement('section');
    page.className = 'docx';
    page.setAttribute('style', styleOf(this.model.sections[section]!));
    return page;
  }
  private addStrip(begins: boolean) {
    const props = this.model.sections[this.section]!;
    const open = this.strips.at(-1);
    // What was left over from the piece before goes on in this one.
    if (!begins && open?.section === this.section) return;
    const strip: Strip = {
      section: this.section,
      article: document.createElement('article'),
      columns: Math.max(1, props.columns?.numberOfColumns ?? 1),
      newPage: begins && props.type !== 'continuous',
    };
    this.strips.push(strip);
    this.lay(strip);
  }
  /** Gives the strip a page of its own for now, as high as it takes. */
  private lay({ section, article, columns }: Strip) {
    const props = this.model.sections[section]!;
    const gap = toPx(props.columns?.space, 48);
    article.setAttribute('style', `width:${(sizeOf(props).text - gap * (columns - 1)) / columns}px`);
    const page = this.pageElement(section);
    page.style.display = 'block'; // which is laid out faster
    page.append(article);
    this.root.append(page);
  }

  /** Decides what stands on which page. */
  plan(isLast: boolean) {
    this.repeated = 0;
    const noteHeights = this.notes.map(note => boxOf(note).height);
    for (const [i, strip] of this.strips.entries()) {
      if (!this.pages.length || (strip.newPage && this.pages.at(-1)!.pieces.length))
        this.beginPage(strip.section, true);
      this.planStrip(strip, noteHeights, this.strips[i + 1]?.newPage ?? isLast);
    }
  }

  private planStrip(strip: Strip, noteHeights: number[], endsPage: boolean) {
    const { article, columns } = strip;
    const end = article.lastElementChild ? boxOf(article.lastElementChild).bottom : boxOf(article).top;
    const refs = [...article.querySelectorAll(`.${CLASS.note}`)].map(boxOf);
    // Within a table Word goes past them.
    const forced = [...article.querySelectorAll(`.dx-break:not(td *), :scope > .${CLASS.newPage}`)];
    const marks = columns > 1 ? [] : [...article.querySelectorAll('.dx-usual-break')];
    const usual = marks.map(mark => boxOf(mark).top);
    const beside = [...article.querySelectorAll('[style*="float:"]:not(td *)')].map(drawing => ({
      top: boxOf(drawing.closest('article > *')!).top,
      bottom: boxOf(drawing).bottom,
    }));
    let flowed: Cut | undefined;
    for (let from = boxOf(article).top; ; ) {
      const page = this.pages.at(-1)!;
      const room = Math.max(40, (page.margins.room - page.used) * columns);
      let limit = aboveNotes(from, room, page.notes.length ? 0 : NOTES_GAP, refs, noteHeights);
      const near = usual.findLast(top => top > limit - room * SHORTER && top < limit + room * LONGER);
      if (near !== undefined && near < end - 1) limit = near;
      limit = aboveDrawings(from, limit, beside);
      const asked = this.forcedBreak(forced, from, limit, page.used);
      const begin = flowed && (asked ?? wordsBreak(marks, from, limit));
      if (flowed && begin && isBlank(flowed, begin.cut)) {
        // Only empty lines flowed over that Word had at the end of the page before.
        page.pieces.push({ strip, cut: begin.cut, isDropped: true });
        flowed = undefined;
        from = begin.top;
        continue;
      }
      const found = asked ?? findBreak(article, from, limit);
      // The browser's places end at some thirty million points, and what lies beyond them would never be passed.
      const next = found && (asked || found.top > from) ? found : null;
      // Empty lines at the end make no page, and take no room on the last one.
      const isEnd =
        !next ||
        (endsPage && !asked && isBlank(next.cut, { node: article, offset: article.childNodes.length }));
      flowed = asked ? undefined : next?.cut;
      page.pieces.push({ strip, cut: next?.cut, asked: !!asked });
      const count = next ? refs.filter(ref => ref.top < next.top - 1).length : refs.length;
      refs.splice(0, count);
      const heights = noteHeights.splice(0, count);
      page.used += heights.reduce((sum, height) => sum + height, count && !page.notes.length ? NOTES_GAP : 0);
      page.notes.push(...this.notes.splice(0, count));
      page.used += ((next?.top ?? end) - from) / columns;
      if (isEnd) {
        if (next) page.pieces.push({ strip, isDropped: true });
        return;
      }
      const following = this.beginPage(strip.section, false);
      const heads = repeatedRows(next.cut, following.margins.room / 2);
      this.repeat(heads);
      following.used = heads.reduce((sum, row) => sum + boxOf(row).height, 0);
      from = next.top;
    }
  }

  private repeat(elements: readonly (Element | undefined)[]) {
    for (const element of elements) this.repeated += element?.querySelectorAll('*').length ?? 0;
    if (this.repeated > MOST_REPEATED) throw new ZipError('tooBig');
  }

  private beginPage(section: number, isFirst: boolean): Page {
    const { titlePage, pageNumber } = this.model.sections[section]!;
    const last = this.pages.at(-1)?.number ?? 0;
    const number = isFirst && pageNumber?.start != null ? pageNumber.start : last + 1;
    const [first, even, odd] = this.margins[section]!;
    const margins = isFirst && titlePage ? first : number % 2 ? odd : even;
    if (this.pages.length === MOST_PAGES) throw new ZipError('tooBig');
    this.repeat([margins.header, margins.footer]);
    const page = { section, isFirst, margins, number, pieces: [], notes: [], used: 0 };
    this.pages.push(page);
    return page;
  }

  /** Takes the first of the marks off the list when the page has to end there. */
  private forcedBreak(marks: Element[], from: number, limit: number, used: number) {
    for (let mark = marks[0]; mark; mark = marks[0]) {
      const { top, bottom } = boxOf(mark);
      if (top > limit) return null;
      marks.shift();
      if (mark.classList.contains(CLASS.newPage)) {
        if (used || topOf(mark) > from + 1) return { cut: before(mark), top: topOf(mark) };
        continue;
      }
      const paragraph = mark.closest('article > *');
      const range = document.createRange();
      range.setStartAfter(mark);
      if (paragraph) range.setEndAfter(paragraph);
      if (!paragraph || range.toString().trim()) {
        const { node, offset } = before(mark);
        return { cut: { node, offset: offset + 1 }, top: bottom };
      }
      const next = paragraph.nextElementSibling;
      if (next) return { cut: before(next), top: topOf(next) };
      marks.length = 0; // the others stand behind it, where nothing follows either
    }
    return null;
  }

  /** The pages that are full. What is on the last one waits for the next piece, unless there is none. */
  cut(isLast: boolean): MadePage[] {
    const rest = new Map<Strip, HTMLElement>();
    const articles = new Map<Page['pieces'][number], HTMLElement>();
    for (const page of this.pages.toReversed())
      for (const piece of page.pieces.toReversed()) {
        const { strip, cut, asked } = piece;
        // What follows a cut belongs to the piece that was looked at before.
        const following = cut && rest.get(strip);
        following?.append(takeRest(strip.article, cut!));
        if (!asked) following?.firstElementChild?.classList.add('dx-top');
        const article = document.createElement('article');
        rest.set(strip, article);
        articles.set(piece, article);
      }
    for (const [strip, article] of rest) article.append(...strip.article.childNodes);
    const open = isLast ? undefined : this.pages.pop();
    const made = this.pages.map(page => this.makePage(page, articles));
    if (isLast && this.endnotes.length)
      made.at(-1)?.element.querySelector(':scope > article:last-of-type')?.append(noteList(this.endnotes));
    this.strips = [];
    this.pages = [];
    if (open) {
      const kept = open.pieces.filter(piece => !piece.isDropped);
      this.strips = kept.map(piece => ({
        ...piece.strip,
        article: articles.get(piece)!,
        newPage: false,
      }));
      this.notes.unshift(...open.notes);
      this.pages = [{ ...open, pieces: [], notes: [], used: 0 }];
    }
    return made;
  }

  private makePage(page: Page, articles: ReadonlyMap<Page['pieces'][number], HTMLElement>): MadePage {
    const { section, isFirst, margins, number, pieces, notes } = page;
    const element = this.pageElement(section);
    const props = this.model.sections[section]!;
    const { border } = props;
    if (border && border.on !== (isFirst ? 'others' : 'first'))
      element.append(drawPageBorder(border, sizeOf(props).margins));
    if (margins.header) element.append(margins.header.cloneNode(true));
    for (const piece of pieces) {
      if (piece.isDropped) continue;
      const article = articles.get(piece)!;
      if (piece.strip.columns > 1) article.setAttribute('style', columnStyle(piece.strip, this.model));
      element.append(article);
    }
    if (notes.length) element.append(noteList(notes));
    if (margins.footer) element.append(margins.footer.cloneNode(true));
    for (const field of element.querySelectorAll(`.${CLASS.page}`))
      field.textContent = formatNumber(number, props.pageNumber?.format);
    for (const field of element.querySelectorAll(`.${CLASS.pages}`)) field.textContent = MARK.total;
    const { width, height: usual } = sizeOf(props);
    const over = page.used - margins.room;
    const height = Math.ceil(over > MAY_HANG ? usual + over : usual);
    element.style.height = `${height}px`;
    return { element, width, height };
  }
}

function columnStyle({ section, columns }: Strip, { sections }: DocumentModel): string {
  const { space, separator } = sections[section]!.columns ?? {};
  return `column-count:${columns};column-gap:${toPx(space, 48)}px${separator ? ';column-rule:1px solid' : ''}`;
}

const endnoteNumber = (number: number) => formatNumber(number, 'lowerRoman');

function noteList(notes: readonly Element[]): HTMLElement {
  const list = document.createElement('div');
  list.className = 'dx-notes';
  list.append(...notes);
  return list;
}
