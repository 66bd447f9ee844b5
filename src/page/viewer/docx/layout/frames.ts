/** Framed paragraphs, which stand beside the others: the page numbers of most older documents are such. */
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
export const ON_PAGE = 'dx-on-page';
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
