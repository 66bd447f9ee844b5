/** Puts drawings that don't stand in the line like letters to their places. */
import { boxOf } from '../breaks.ts';
import type { Placement, Position } from './shape.ts';

/** Narrower ones have room for text beside them. */
export const fillsColumn = (width: number, column: number) => width > column * 0.85;
const HALF_LINE = 8;
const px = (value: number) => `${Math.round(value * 10) / 10}px`;

/** Where a drawing stands: its own paragraph, the column of text around it, and the page. */
function surroundings(drawing: HTMLElement) {
  const paragraph = drawing.closest('p') ?? drawing.parentElement!;
  const column = paragraph.closest('td') ?? paragraph.closest('article, header, footer') ?? paragraph;
  return { paragraph, column: boxOf(column) };
}

/** Stands at the side that it's nearer to; the text goes on at the other one. `left` counts from that of the column. */
export function besideText(left: number, down: number, width: number, column: number): string {
  const isRight = left + width / 2 > column / 2;
  const edge = px(Math.max(0, isRight ? column - left - width : left));
  const sides = isRight ? `${edge} 4px 12px` : `12px 4px ${edge}`;
  return `float:${isRight ? 'right' : 'left'};margin:${px(Math.max(0, down))} ${sides}`;
}

/** How the text makes room for it. Says so before pages are made. */
export function makeRoom(all: readonly [HTMLElement, Placement][]) {
  // What was left over from the page before has its room.
  const drawings = all.filter(([{ style }]) => style.position === 'relative' && !style.float);
  const styles = drawings.map(([drawing, { x, y, wrap }]) => {
    if (wrap === 'none') return 'position:absolute';
    const { paragraph, column } = surroundings(drawing);
    const { width, height } = boxOf(drawing);
    // A level line lies between those of the text, as below the national motto.
    if (wrap === 'square' && height < HALF_LINE) return 'position:absolute';
    const down = y.from === 'paragraph' || y.from === 'line' ? (y.offset ?? 0) : 0;
    if (wrap === 'topAndBottom' || fillsColumn(width, column.width)) {
      // The text goes on below; a drawing that begins below the first line pushes what follows.
      const isAlone = paragraph.textContent.trim() === drawing.textContent.trim();
      const own = isAlone ? 0 : Math.max(0, boxOf(paragraph).height - height); // it still stands in its line
      const atEnd = down > HALF_LINE;
      return { paragraph, atEnd, room: Math.max(0, atEnd ? down + height - own : down + height) };
    }
    return besideText(leftOf(x, width, drawing) - column.left, down, width, column.width);
  });
  /** Several drawings side by side need the room of the tallest. */
  const rooms = new Map<Element, { room: number; atEnd: boolean }>();
  for (const [i, style] of styles.entries()) {
    const [drawing] = drawings[i]!;
    if (typeof style === 'string') {
      drawing.style.cssText += `;${style}`;
      continue;
    }
    drawing.style.position = 'absolute';
    const known = rooms.get(style.paragraph);
    if (!known || known.room < style.room) rooms.set(style.paragraph, style);
  }
  for (const [paragraph, { room, atEnd }] of rooms) {
    const spacer = document.createElement('span');
    spacer.style.cssText = `display:block;height:${px(room)}`;
    if (atEnd) paragraph.append(spacer);
    else paragraph.prepend(spacer);
  }
}

export type Area = readonly [start: number, end: number];
/** Where something of this size begins in an area: at a side of it, in its middle, or so far from its start. */
export function startIn([start, end]: Area, size: number, align: string | undefined, offset = 0): number {
  if (align === 'center') return (start + end - size) / 2;
  return /^(right|bottom|outside)$/.test(align ?? '') ? end - size : start + offset;
}
/** The position of a drawing counts from one of the `areas`. */
const placeIn = (
  { from, align, offset }: Position,
  size: number,
  areas: Record<string, Area>,
  usual: string,
): number => startIn(areas[from] ?? areas[usual]!, size, align, offset);

function leftOf(x: Position, width: number, drawing: HTMLElement): number {
  const page = drawing.closest('section')!;
  const { left, right } = boxOf(page);
  const { paddingLeft, paddingRight } = getComputedStyle(page);
  const text: [number, number] = [
    left + Number.parseFloat(paddingLeft),
    right - Number.parseFloat(paddingRight),
  ];
  const { column } = surroundings(drawing);
  return placeIn(
    x,
    width,
    {
      page: [left, right],
      margin: text,
      column: [column.left, column.right],
      leftMargin: [left, text[0]],
      rightMargin: [text[1], right],
    },
    'column',
  );
}

/** How far down the page its text reaches. */
function endOfText(page: Element): number {
  const letters = (element: Element) => element.textContent.replace(/\s/g, '').length;
  const last = [...page.querySelectorAll(':scope > article > *')].findLast(block => {
    const drawn = [...block.querySelectorAll('[class*="dx-placed-"]')];
    return letters(block) > drawn.reduce((sum, drawing) => sum + letters(drawing), 0);
  });
  return last?.getBoundingClientRect().bottom ?? Number.NEGATIVE_INFINITY;
}

/**
 * Gives those that lie freely on the page their places there. So it does with those that the text goes around, where there
 * is none: the titles of Word's own covers are such.
 */
export function placeOnPages(drawings: readonly [HTMLElement, Placement][]) {
  const free = drawings.filter(
    ([drawing, { y }]) =>
      drawing.style.position === 'absolute' ||
      (drawing.style.float && /^(page|margin)$/.test(y.from) && drawing.closest('article')),
  );
  const ends = new Map<Element, number>();
  const places = free.map(([drawing, { x, y }]) => {
    const page = drawing.closest<HTMLElement>('section.docx');
    if (!page) return null;
    const sheet = boxOf(page);
    const look = getComputedStyle(page);
    const margin = (side: string) => Number.parseFloat(look.getPropertyValue(`padding-${side}`));
    const { paragraph } = surroundings(drawing);
    const { width, height } = boxOf(drawing);
    const textTop: [number, number] = [margin('top'), sheet.height - margin('bottom')];
    const lines = boxOf(paragraph);
    // A frame with a place of its own is what its drawings are placed in.
    const around = boxOf(drawing.offsetParent ?? page);
    const paragraphAt: [number, number] = [lines.top - sheet.top, lines.bottom - sheet.top];
    const down = placeIn(
      y,
      height,
      {
        page: [0, sheet.height],
        margin: textTop,
        topMargin: [0, textTop[0]],
        bottomMargin: [textTop[1], sheet.height],
        paragraph: paragraphAt,
      },
      'paragraph',
    );
    if (drawing.style.float) {
      const end = ends.get(page) ?? endOfText(page);
      ends.set(page, end);
      if (sheet.top + down < end) return null;
    }
    return {
      left: leftOf(x, width, drawing) - around.left,
      top: sheet.top - around.top + down,
    };
  });
  for (const [i, place] of places.entries()) {
    const [{ style }, { layer }] = free[i]!;
    if (!place) continue;
    style.position = 'absolute';
    style.float = '';
    style.margin = '0';
    style.left = px(place.left);
    style.top = px(place.top);
    style.zIndex = String(layer);
  }
}
