/** The size of the pages, and what stands around their text. */
import { boxOf } from './breaks.ts';
import { toPx } from './lengths.ts';
import type { DocumentModel } from './model.ts';
import type { SectionProps } from './nodes.ts';

/** Of a page. */
export interface Margins {
  header?: Element;
  footer?: Element;
  /** The height that is left for the text. */
  room: number;
}
/** Of a section's first page, and of an even and an odd one. */
export type SectionMargins = readonly [first: Margins, even: Margins, odd: Margins];

export function sizeOf({ pageSize, pageMargins }: SectionProps) {
  const [width, height] = [toPx(pageSize?.width, 794), toPx(pageSize?.height, 1123)];
  const left = toPx(pageMargins?.left, 96) + toPx(pageMargins?.gutter);
  const right = toPx(pageMargins?.right, 96);
  const [top, bottom] = [Math.abs(toPx(pageMargins?.top, 96)), Math.abs(toPx(pageMargins?.bottom, 96))];
  const padding = `${top}px ${right}px ${bottom}px ${left}px`;
  return { width, height, padding, margins: { top, right, bottom, left }, text: width - left - right };
}

export function styleOf(section: SectionProps): string {
  const { width, height, padding } = sizeOf(section);
  return `width:${width}px;min-height:${height}px;padding:${padding}`;
}

/** Of the model's samples. Each has three pages with nothing but their margins, which are still to be measured. */
export function prepareSamples(pages: readonly HTMLElement[], { samples, sections }: DocumentModel) {
  for (const [i, page] of pages.entries()) {
    const section = sections[samples[Math.floor(i / 3)]!]!;
    const { titlePage, headerRefs, footerRefs } = section;
    // A first page of its own that has no margins has none, while the library would take the usual ones.
    if (titlePage && i % 3 === 0) {
      if (!headerRefs?.some(({ type }) => type === 'first')) page.querySelector('header')?.remove();
      if (!footerRefs?.some(({ type }) => type === 'first')) page.querySelector('footer')?.remove();
    }
    // Measured one by one, pages that the browser passes over would cost a layout each.
    page.setAttribute('style', `${styleOf(section)};content-visibility:visible`);
  }
}

/** Those of all sections. */
export function measureMargins(
  pages: readonly HTMLElement[],
  { samples, alike }: DocumentModel,
): SectionMargins[] {
  const measured = new Map(
    samples.map((section, i) => {
      const [first, a, b] = pages.slice(3 * i, 3 * i + 3).map(readMargins) as [Margins, Margins, Margins];
      // The library takes every second page for an even one, beginning with the second.
      return [section, (3 * i + 2) % 2 ? ([first, a, b] as const) : ([first, b, a] as const)];
    }),
  );
  return alike.map(section => measured.get(section)!);
}

function readMargins(sample: HTMLElement): Margins {
  const header = sample.querySelector(':scope > header') ?? undefined;
  const footer = sample.querySelector(':scope > footer') ?? undefined;
  const bottom = footer
    ? boxOf(footer).top
    : boxOf(sample).bottom - Number.parseFloat(getComputedStyle(sample).paddingBottom);
  return { header, footer, room: bottom - boxOf(sample.querySelector('article')!).top };
}
