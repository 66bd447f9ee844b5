/** Framed paragraphs, which stand beside the others: the page numbers of most older documents are such. */
import { boxOf } from './breaks.ts';
import { type Area, startIn } from './drawing/place.ts';
import { MARK } from './marks.ts';
import { attrOf } from './xml.ts';

/** What the paragraph's properties say of its frame, as a text that `readFrame` knows; the layout library passes it over. */
export const frameText = (properties: string): string | undefined => {
  const frame = /<(?:[\w-]+:)?framePr ([^<>]*?)\/?>/.exec(properties)?.[1];
  return frame && MARK.frame + frame;
};

/** In the middle it takes no room in a margin of the page. */
export const MIDDLE = 'dx-middle';
/** It has a place on the page itself. */
const ON_PAGE = 'dx-on-page';
export const PLACE = '--place';

export function readFrame(text: string): { style: Record<string, string>; className?: string } | null {
  const attr = (name: string) => attrOf(text.slice(1), name);
  if (attr('dropCap') !== undefined) return null;
  const points = (name: string) => Number.parseInt(attr(name) ?? '', 10) / 20;
  const [width, height, space] = [points('w'), points('h'), points('hSpace') || 0];
  const style: Record<string, string> = { width: width ? `${width}pt` : 'fit-content' };
  const [align, level, anchor] = ['xAlign', 'yAlign', 'vAnchor'].map(attr);
  if (anchor !== 'text') {
    if (level === 'inline' || (!anchor && !level)) return null;
    const px = (name: string) => (points(name) * 4) / 3 || 0;
    const place = [attr('hAnchor'), align ?? px('x'), anchor ?? 'margin', level ?? px('y')];
    return { style: { ...(width && style), [PLACE]: place.join(' ') }, className: ON_PAGE };
  }
  if (height) style['min-height'] = `${height}pt`;
  if (align === 'center') return { style, className: MIDDLE };
  const isRight = align === 'right' || align === 'outside';
  style.float = isRight ? 'right' : 'left';
  style[isRight ? 'margin-left' : 'margin-right'] = `${space}pt`;
  return { style };
}

/**
 * Moves frames to their places on finished pages. Where the text needs that room they stay between its paragraphs, since
 * it can't flow around them there.
 */
export function placeFrames(root: ParentNode) {
  const placeOf = (element: Element | null) =>
    element?.classList.contains(ON_PAGE) ? (element as HTMLElement).style.getPropertyValue(PLACE) : null;
  const moves: [HTMLElement, left: number, top: number][] = [];
  for (const first of root.querySelectorAll<HTMLElement>(`article > .${ON_PAGE}`)) {
    const place = placeOf(first)!;
    // Paragraphs with the same frame share it.
    if (placeOf(first.previousElementSibling) === place) continue;
    const frame = [first];
    for (let next = first.nextElementSibling; placeOf(next) === place; next = next!.nextElementSibling)
      frame.push(next as HTMLElement);
    const page = first.closest<HTMLElement>('section.docx')!;
    const [sheet, text] = [boxOf(page), boxOf(page.querySelector(':scope > article:last-of-type')!)];
    const [from, to] = [boxOf(first), boxOf(frame.at(-1)!)];
    const height = to.bottom - from.top;
    const look = getComputedStyle(page);
    const padding = (side: string) => Number.parseFloat(look.getPropertyValue(`padding-${side}`));
    const foot = page.querySelector(':scope > .dx-notes') ?? page.querySelector(':scope > footer');
    const end = foot ? boxOf(foot).top : sheet.bottom - padding('bottom');

    const [across, x, down, y] = place.split(' ') as [string, string, string, string];
    const columns: Area =
      across === 'page' ? [0, sheet.width] : [padding('left'), sheet.width - padding('right')];
    const lines: Area = down === 'page' ? [0, sheet.height] : [padding('top'), end - sheet.top];
    const at = (area: Area, size: number, place: string) => startIn(area, size, place, Number(place) || 0);
    const top = at(lines, height, y);
    if (sheet.top + top < text.bottom - height || sheet.top + top + height > end + 1) continue;
    for (const paragraph of frame)
      moves.push([paragraph, at(columns, from.width, x), top + boxOf(paragraph).top - from.top]);
  }
  for (const [{ style }, left, top] of moves) {
    style.position = 'absolute';
    style.left = `${left}px`;
    style.top = `${top}px`;
    style.margin = '0';
  }
}
