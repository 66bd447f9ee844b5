/** Makes pages of the long one that the layout library draws. */
import { before, boxOf, type Cut, findBreak, takeRest } from './breaks.ts';
import { CLASS, type Prepared, type SectionProps } from './model.ts';
import { formatNumber } from './numbering.ts';

/** Text in one width. */
interface Strip {
  section: number;
  article: HTMLElement;
  columns: number;
  newPage: boolean;
}
/** What stands around the text of a page. */
interface Margins {
  header?: Element;
  footer?: Element;
  /** The height that is left for the text. */
  room: number;
}
interface Page {
  section: number;
  margins: Margins;
  number: number;
  pieces: { strip: Strip; cut?: Cut }[];
  notes: Element[];
}

const UNITS: Record<string, number> = { pt: 4 / 3, px: 1 };
export function toPx(length: string | undefined, usual = 0): number {
  const [, number, unit = ''] = /^(-?[\d.]+)(\w*)$/.exec(length ?? '') ?? [];
  return number === undefined ? usual : Number(number) * (UNITS[unit] ?? 1);
}
function sizeOf({ pageSize, pageMargins }: SectionProps) {
  const [width, height] = [toPx(pageSize?.width, 794), toPx(pageSize?.height, 1123)];
  const left = toPx(pageMargins?.left, 96) + toPx(pageMargins?.gutter);
  const right = toPx(pageMargins?.right, 96);
  const [top, bottom] = [Math.abs(toPx(pageMargins?.top, 96)), Math.abs(toPx(pageMargins?.bottom, 96))];
  return { width, height, padding: `${top}px ${right}px ${bottom}px ${left}px`, text: width - left - right };
}

/** Above the notes of a page stands a line. */
const NOTES_GAP = 17;
/** A page ends where Word last ended it, when that is so near to where ours would. */
const [SHORTER, LONGER] = [0.25, 0.04];

/**
 * Goes in three steps, so that the browser lays everything out only once before the pages are cut: `unroll` may still move
 * things, `plan` only measures, `cut` only moves.
 */
export class Paginator {
  private readonly strips: Strip[] = [];
  private readonly pages: Page[] = [];
  private readonly notes: Element[];
  private readonly endnotes: Element[];
  /** For each section those of its first page, and of an even and an odd one. */
  private margins: [Margins, Margins, Margins][] = [];
  private readonly samples: HTMLElement[];
  constructor(
    private readonly wrapper: HTMLElement,
    private readonly prepared: Prepared,
  ) {
    const [long, ...samples] = [...wrapper.children] as HTMLElement[];
    this.samples = samples.slice(0, 3 * prepared.sections.length);
    this.endnotes = [...(samples.at(-1)?.querySelectorAll(':scope > ol > li') ?? [])];
    this.notes = [...(long?.querySelectorAll(':scope > ol > li') ?? [])];
    numberNotes(this.notes);
    numberNotes(this.endnotes, 'lowerRoman');
    for (const [i, ref] of wrapper.querySelectorAll(`.${CLASS.endnote} sup`).entries())
      ref.textContent = formatNumber(i + 1, 'lowerRoman');
    this.unroll([...(long?.querySelector(':scope > article')?.children ?? [])]);
    long?.remove();
  }

  private pageElement(section: number): HTMLElement {
    const { width, height, padding } = sizeOf(this.prepared.sections[section]!);
    const page = document.createElement('section');
    page.className = 'docx';
    page.setAttribute('style', `width:${width}px;min-height:${height}px;padding:${padding}`);
    return page;
  }

  private unroll(blocks: Element[]) {
    const { sections } = this.prepared;
    for (const block of blocks) {
      const begins = [...block.classList].find(name => name.startsWith(CLASS.section));
      if (begins || !this.strips.length) {
        const section = Number(begins?.slice(CLASS.section.length) ?? 0);
        const props = sections[section]!;
        const columns = Math.max(1, props.columns?.numberOfColumns ?? 1);
        const gap = toPx(props.columns?.space, 48);
        const page = this.pageElement(section);
        const article = document.createElement('article');
        article.style.width = `${(sizeOf(props).text - gap * (columns - 1)) / columns}px`;
        page.append(article);
        page.style.display = 'block'; // which is laid out faster
        this.wrapper.append(page);
        this.strips.push({ section, article, columns, newPage: props.type !== 'continuous' });
      }
      this.strips.at(-1)!.article.append(block);
    }
    if (this.notes.length) {
      const page = this.pageElement(0);
      page.append(...this.notes);
      this.wrapper.append(page);
    }
    for (const [i, sample] of this.samples.entries()) {
      const { titlePage, headerRefs, footerRefs } = sections[Math.floor(i / 3)]!;
      // A first page of its own that has no margins has none, while the library would take the usual ones.
      if (titlePage && i % 3 === 0) {
        if (!headerRefs?.some(({ type }) => type === 'first')) sample.querySelector('header')?.remove();
        if (!footerRefs?.some(({ type }) => type === 'first')) sample.querySelector('footer')?.remove();
      }
      sample.setAttribute('style', this.pageElement(Math.floor(i / 3)).getAttribute('style')!);
    }
  }

  /** Decides what stands on which page. */
  plan() {
    this.margins = this.prepared.sections.map((_, section) => {
      const [first, a, b] = this.samples
        .slice(3 * section, 3 * section + 3)
        .map(sample => this.readMargins(sample));
      // The library takes every second page for an even one, beginning with the second.
      return (3 * section + 2) % 2 ? [first!, a!, b!] : [first!, b!, a!];
    });
    const noteHeights = this.notes.map(note => boxOf(note).height);
    let used = 0;
    let notesSeen = 0;
    for (const strip of this.strips) {
      if (!this.pages.length || (strip.newPage && this.pages.at(-1)!.pieces.length)) {
        this.beginPage(strip.section, true);
        used = 0;
      }
      const { article, columns } = strip;
      const end = article.lastElementChild ? boxOf(article.lastElementChild).bottom : boxOf(article).top;
      const refs = [...article.querySelectorAll(`.${CLASS.note}`)].map(boxOf);
      const forced = [...article.querySelectorAll(`.dx-break, :scope > .${CLASS.newPage}`)];
      const usual =
        columns > 1 ? [] : [...article.querySelectorAll('.dx-usual-break')].map(mark => boxOf(mark).top);
      let from = boxOf(article).top;
      let ref = 0;
      for (;;) {
        const page = this.pages.at(-1)!;
        const room = Math.max(40, (page.margins.room - used) * columns);
        let limit = from + room;
        // The notes of a page take their room from the text.
        let notes = 0;
        const firstRef = ref;
        for (; ref < refs.length; ref++) {
          const needed = notes + (notes ? 0 : NOTES_GAP) + (noteHeights[notesSeen + ref - firstRef] ?? 0);
          if (refs[ref]!.bottom > from + room - needed && ref > firstRef) {
            limit = Math.min(limit - notes, refs[ref]!.top);
            break;
          }
          if (refs[ref]!.top > limit - needed) break;
          notes = needed;
        }
        limit = Math.min(limit, from + room - notes);
        const near = usual.findLast(top => top > limit - room * SHORTER && top < limit + room * LONGER);
        if (near !== undefined && near < end - 1) limit = near;
        const next = this.forcedBreak(forced, from, limit) ?? findBreak(article, from, limit);
        page.pieces.push({ strip, cut: next?.cut });
        // What the last line refers to stands on this page, whatever was thought of before.
        ref = firstRef;
        while (ref < refs.length && (!next || refs[ref]!.top < next.top - 1)) ref++;
        const count = ref - firstRef;
        page.notes.push(...this.notes.slice(notesSeen, notesSeen + count));
        notesSeen += count;
        if (!next) {
          used += (end - from) / columns + notes;
          break;
        }
        this.beginPage(strip.section, false);
        used = 0;
        from = next.top;
      }
    }
  }

  private readMargins(sample: HTMLElement): Margins {
    const header = sample.querySelector(':scope > header') ?? undefined;
    const footer = sample.querySelector(':scope > footer') ?? undefined;
    const page = boxOf(sample);
    const bottom = footer
      ? boxOf(footer).top
      : page.bottom - Number.parseFloat(getComputedStyle(sample).paddingBottom);
    return { header, footer, room: bottom - boxOf(sample.querySelector('article')!).top };
  }

  private beginPage(section: number, isFirst: boolean) {
    const { titlePage, pageNumber } = this.prepared.sections[section]!;
    const before = this.pages.at(-1)?.number ?? 0;
    const number = isFirst && pageNumber?.start != null ? pageNumber.start : before + 1;
    const [first, even, odd] = this.margins[section]!;
    const margins = isFirst && titlePage ? first : number % 2 ? odd : even;
    this.pages.push({ section, margins, number, pieces: [], notes: [] });
  }

  /** Takes the first of the marks off the list when the page has to end there. */
  private forcedBreak(marks: Element[], from: number, limit: number) {
    for (let mark = marks[0]; mark; mark = marks[0]) {
      const { top, bottom } = boxOf(mark);
      if (top > limit) return null;
      marks.shift();
      if (mark.classList.contains(CLASS.newPage)) {
        if (top > from + 1) return { cut: before(mark), top };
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
      if (next) return { cut: before(next), top: boxOf(next).top };
    }
    return null;
  }

  /** Puts the pages in the place of everything. */
  cut() {
    const last = new Map<Strip, HTMLElement>();
    const articles = new Map<Page['pieces'][number], HTMLElement>();
    for (const page of this.pages.toReversed())
      for (const piece of page.pieces.toReversed()) {
        const { strip, cut } = piece;
        // What follows a cut belongs to the piece that was looked at before.
        const rest = last.get(strip);
        if (cut && rest) rest.append(takeRest(strip.article, cut));
        const article = document.createElement('article');
        last.set(strip, article);
        articles.set(piece, article);
      }
    for (const [strip, article] of last) article.append(...strip.article.childNodes);
    const total = String(this.pages.length);
    const elements = this.pages.map(({ section, margins, number, pieces, notes }) => {
      const page = this.pageElement(section);
      const { pageNumber } = this.prepared.sections[section]!;
      if (margins.header) page.append(margins.header.cloneNode(true));
      for (const piece of pieces) page.append(this.withColumns(piece.strip, articles.get(piece)!));
      if (notes.length) page.append(noteList(notes));
      if (margins.footer) page.append(margins.footer.cloneNode(true));
      for (const field of page.querySelectorAll(`.${CLASS.page}`))
        field.textContent = formatNumber(number, pageNumber?.format);
      for (const field of page.querySelectorAll(`.${CLASS.pages}`)) field.textContent = total;
      return page;
    });
    if (this.endnotes.length)
      elements.at(-1)?.querySelector(':scope > article:last-of-type')?.append(noteList(this.endnotes));
    this.wrapper.replaceChildren(...elements);
  }

  private withColumns({ section, columns }: Strip, article: HTMLElement): HTMLElement {
    const props = this.prepared.sections[section]!.columns;
    if (columns > 1)
      article.setAttribute(
        'style',
        `column-count:${columns};column-gap:${toPx(props?.space, 48)}px${props?.separator ? ';column-rule:1px solid' : ''}`,
      );
    return article;
  }
}

function numberNotes(notes: readonly Element[], format?: string) {
  for (const [i, note] of notes.entries())
    for (const place of note.querySelectorAll('.dx-note-number'))
      place.textContent = formatNumber(i + 1, format);
}

function noteList(notes: readonly Element[]): HTMLElement {
  const list = document.createElement('div');
  list.className = 'dx-notes';
  list.append(...notes);
  return list;
}
