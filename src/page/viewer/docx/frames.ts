/** Framed paragraphs, which stand beside the others: the page numbers of most older documents are such. */
import { attrMap } from '../../../shared/office/xml-scanner.ts';
import { MARK } from './marks.ts';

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
  const attrs = new Map(
    [...attrMap(text.slice(1))].map(([name, value]) => [name.slice(name.indexOf(':') + 1), value]),
  );
  if (attrs.has('dropCap')) return null;
  const points = (name: string) => Number.parseInt(attrs.get(name) ?? '', 10) / 20;
  const [width, height, space] = [points('w'), points('h'), points('hSpace') || 0];
  const style: Record<string, string> = { width: width ? `${width}pt` : 'fit-content' };
  const align = attrs.get('xAlign');
  if (attrs.get('vAnchor') !== 'text') {
    const down = attrs.get('yAlign') ?? points('y');
    if (attrs.get('yAlign') === 'inline' || (!attrs.has('vAnchor') && !attrs.has('yAlign'))) return null;
    const place = [attrs.get('hAnchor'), align ?? (points('x') || 0), attrs.get('vAnchor') ?? 'margin', down];
    return { style: { ...(width && style), [PLACE]: place.join(' ') }, className: ON_PAGE };
  }
  if (height) style['min-height'] = `${height}pt`;
  if (align === 'center') return { style, className: MIDDLE };
  const isRight = align === 'right' || align === 'outside';
  style.float = isRight ? 'right' : 'left';
  style[isRight ? 'margin-left' : 'margin-right'] = `${space}pt`;
  return { style };
}
