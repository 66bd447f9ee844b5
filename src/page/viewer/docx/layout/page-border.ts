/** The border that a section draws around its pages, as most title pages have one. */
import { Xml } from './xml.ts';

export interface PageBorder {
  /** In pixels: how far each side is from the page's edge, or from its text. */
  sides: { name: Side; line: string; width: number; space: number }[];
  isFromEdge: boolean;
  on: 'all' | 'first' | 'others';
}
type Side = 'top' | 'right' | 'bottom' | 'left';
const SIDES: readonly Side[] = ['top', 'right', 'bottom', 'left'];

const POINT = 4 / 3;
const LINES: Record<string, string> = {
  single: 'solid',
  thick: 'solid',
  wave: 'solid',
  dashDotStroked: 'solid',
  dotted: 'dotted',
  dotDash: 'dotted',
  dotDotDash: 'dotted',
  dashed: 'dashed',
  dashSmallGap: 'dashed',
};
/** Lines are counted in eighths of a point, but pictures in a row in whole ones. */
const WIDEST = 8;

/** From the source of the section's properties. */
export function readPageBorder(section: string): PageBorder | undefined {
  const border = section.includes('pgBorders') && Xml.parse(section)?.kid('pgBorders');
  if (!border) return undefined;
  const sides = SIDES.flatMap(name => {
    const side = border.kid(name);
    const type = side?.attr('val') ?? 'none';
    if (type === 'none' || type === 'nil') return [];
    const single = LINES[type];
    const size = ((side!.num('sz') ?? 4) / 8) * POINT;
    const width = Math.min(WIDEST, single ? Math.max(1, size) : Math.max(3, 1.5 * size));
    const color = /^[\da-f]{6}$/i.exec(side!.attr('color') ?? '')?.[0] ?? '000000';
    const line = `${width.toFixed(1)}px ${single ?? 'double'} #${color}`;
    return { name, line, width, space: (side!.num('space') ?? 0) * POINT };
  });
  const display = border.attr('display');
  return {
    sides,
    isFromEdge: border.attr('offsetFrom') === 'page',
    on: display === 'firstPage' ? 'first' : display === 'notFirstPage' ? 'others' : 'all',
  };
}

/** `margins` are those of the text, in pixels. */
export function drawPageBorder(
  { sides, isFromEdge }: PageBorder,
  margins: Record<Side, number>,
): HTMLElement {
  const element = document.createElement('div');
  const style = SIDES.map(name => {
    const side = sides.find(side => side.name === name);
    const space = side ? side.space : 0;
    const at = isFromEdge ? space : margins[name] - space - (side?.width ?? 0);
    return `${name}:${at.toFixed(1)}px;border-${name}:${side?.line ?? 'none'}`;
  });
  element.setAttribute('style', `position:absolute;box-sizing:border-box;${style.join(';')}`);
  return element;
}
