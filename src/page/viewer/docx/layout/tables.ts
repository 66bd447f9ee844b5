/** Gives tables the width and the place that Word gives them; the browser would fit them between the margins. */
import { boxOf } from './breaks.ts';
import { besideText, fillsColumn, startIn } from './drawing/place.ts';
import { PLACE } from './frames.ts';
import { points } from './lengths.ts';
import { addClass, CLASS, type DocNode } from './nodes.ts';
import { attrOf } from './xml.ts';

const widthOfAll = (parts: readonly ({ width?: string } | undefined)[] = []) =>
  parts.reduce((sum, part) => sum + points(part?.width), 0);

/** Each column has this width in points where a program leaves them all to Word. */
const UNKNOWN = 5;

/** As a term of CSS; nothing where it depends on the text. */
function widthOf(table: DocNode, over: number): string | undefined {
  const own = table.cssStyle?.width;
  if (own?.endsWith('%')) return `(100% + ${over}pt) * ${Number.parseFloat(own) / 100}`;
  if (points(own)) return own;
  if (table.columns?.every(({ width }) => points(width) <= UNKNOWN)) table.columns = undefined;
  const rows = (table.children ?? []).map(row => widthOfAll(row.children?.map(cell => cell.cssStyle)));
  const width = widthOfAll(table.columns) || Math.max(0, ...rows);
  return width ? `${width.toFixed(2)}pt` : undefined;
}

/** Up to Word 2010 the cells `hangOver` the margins, so that their text is in line with that above the table. */
export function placeTable(table: DocNode, ofStyle: (name: string) => string | undefined, hangOver: boolean) {
  // `mendProperties` has put the place of a table with text around it where the library looks for a language.
  const {
    $lang: place,
    'margin-inline-start': indent = ofStyle('margin-inline-start'),
    'text-align': align = ofStyle('text-align'),
    ...css
  } = table.cssStyle ?? {};
  const padding = (side: string) =>
    hangOver ? points(table.cellStyle?.[`padding-${side}`] ?? ofStyle(`padding-${side}`) ?? '5.4pt') : 0;
  const [left, right] = [padding('left'), padding('right')];
  const width = widthOf(table, left + right);
  table.cssStyle = css;
  if (width) css.width = `calc(${width})`;
  if (place) {
    css[PLACE] = readPlace(place);
    addClass(table, BESIDE_TEXT);
  } else if (width) {
    // The library has put a table's own side into its margins.
    const isCentred = css['margin-right'] === 'auto' || (!css['margin-left'] && align === 'center');
    const isAtEnd = !isCentred && (css['margin-left'] === 'auto' || align === 'right');
    const isAtRight = isAtEnd !== (css.direction === 'rtl');
    const inset = (isAtEnd ? 0 : points(indent)) - (isAtRight ? right : left);
    css['margin-left'] = isCentred
      ? `calc((100% - ${width}) / 2)`
      : isAtRight
        ? `calc(100% - ${width} - ${inset}pt)`
        : `${inset}pt`;
    css['margin-right'] = 'auto';
  }
}

/**
 * The style of a table may have looks for its first and last row and column, and for every second one between them. Word
 * says of each row and cell which of them it has; other programs leave that to the reader.
 */
export function markCells({ className, children = [] }: DocNode) {
  if (className === undefined) return;
  const rows = children.filter(({ type }) => type === 'row');
  const cells = rows.map(row => (row.children ?? []).filter(({ type }) => type === 'cell'));
  if ([...rows, ...cells.flat()].some(node => node.className !== undefined)) return;
  const looks = new Set(className.split(' '));
  const mark = (nodes: DocNode[], kind: 'row' | 'col', noBands: string) => {
    const first = looks.has(`first-${kind}`) ? 1 : 0;
    const last = nodes.length - (looks.has(`last-${kind}`) ? 1 : 0);
    for (const [i, node] of nodes.entries())
      if (i < first) addClass(node, `first-${kind}`);
      else if (i >= last) addClass(node, `last-${kind}`);
      else if (!looks.has(noBands)) addClass(node, `${(i - first) % 2 ? 'even' : 'odd'}-${kind}`);
  };
  mark(rows, 'row', 'no-hband');
  for (const row of cells) mark(row, 'col', 'no-vband');
}

const BESIDE_TEXT = 'dx-beside-text';

/** From the attributes: what it counts from, the distance or the side, and how far below the text before it. */
function readPlace(source: string): string {
  const attr = (name: string) => attrOf(source, name);
  const px = (name: string) => (Number.parseInt(attr(name) ?? '', 10) || 0) / 15;
  const down = attr('vertAnchor') === 'text' ? px('tblpY') : 0;
  return [attr('horzAnchor') ?? 'text', attr('tblpXSpec') ?? px('tblpX'), down].join(' ');
}

/** Puts tables with text around them to their sides. One that takes the whole width stays between the paragraphs. */
export function standBesideText(root: ParentNode) {
  const tables = [...root.querySelectorAll<HTMLElement>(`.${BESIDE_TEXT}`)];
  const styles = tables.map(table => {
    const [from, x, down] = table.style.getPropertyValue(PLACE).split(' ') as [string, string, string];
    const [{ width }, column] = [boxOf(table), boxOf(table.parentElement!)];
    const margin = from === 'page' ? column.left - boxOf(table.closest('section')!).left : 0;
    const left = startIn([0, column.width], width, x, (Number(x) || 0) - margin);
    return fillsColumn(width, column.width)
      ? `margin-left:${left}px`
      : besideText(left, Number(down), width, column.width);
  });
  for (const [i, table] of tables.entries()) {
    table.style.cssText += `;${styles[i]}`;
    table.classList.remove(BESIDE_TEXT); // what goes on with the next pages has its place
  }
}

/** Measures are no whole pixels. */
const MAY_HANG = 2;

/** Whether the paper ends before the table's text. A coloured band from edge to edge loses nothing. */
function isCut(table: HTMLElement): boolean {
  const [box, column] = [boxOf(table), boxOf(table.parentElement!)];
  if (box.left >= column.left - MAY_HANG && box.right <= column.right + MAY_HANG) return false;
  // Columns of text lie below each other here, so the distance to the paper's edge is that of the margin.
  const text = boxOf(table.closest('section > *')!);
  const { paddingLeft, paddingRight } = getComputedStyle(table.closest('section')!);
  const start = text.left - Number.parseFloat(paddingLeft) - MAY_HANG;
  const end = text.right + Number.parseFloat(paddingRight) + MAY_HANG;
  const isBeyond = ({ left, right }: DOMRect) => left < start || right > end;
  return isBeyond(box) && [...table.querySelectorAll('span')].some(span => isBeyond(boxOf(span)));
}

/** How a table stays on the paper with smaller letters. */
function shrunk(table: HTMLElement) {
  const [box, around] = [boxOf(table), boxOf(table.parentElement!)];
  const { paddingLeft, paddingRight } = getComputedStyle(table.parentElement!);
  const start = box.left - around.left - Number.parseFloat(paddingLeft);
  const room = around.width - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight);
  const taken = Math.max(room, start + box.width) - Math.min(0, start);
  const before = Number(table.style.zoom) || 1; // a long table gets further rows, which may be wider
  return {
    width: box.width / before,
    indent: Math.max(0, start) / before,
    room: room / before,
    zoom: (before * room) / taken,
  };
}

/** No amount is as long. */
const LONG_WORD = /\S{30}/;
const SMALLEST = 0.5;

/**
 * Word cuts a table at the edge of the paper, but an amount without its last digits is read as another one. A long word that
 * has made a table too wide is parted. Any other table gets smaller, as narrower columns would part its numbers; they are
 * parted only where nobody could read them any more.
 */
export function keepOnPaper(root: ParentNode) {
  const wide = [...root.querySelectorAll<HTMLElement>('table')].filter(isCut);
  const partWords = (elements: Element[]) => {
    for (const element of elements) element.classList.add(CLASS.partedWords);
  };
  const paragraphs = wide.flatMap(table => [...table.querySelectorAll('p')]);
  partWords(paragraphs.filter(({ textContent }) => LONG_WORD.test(textContent)));
  partWords(wide.filter(table => isCut(table) && shrunk(table).zoom < SMALLEST));
  const styles = wide.map(table => {
    const { width, indent, room, zoom } = shrunk(table);
    return isCut(table)
      ? `;width:${width}px;margin-left:${indent}px;zoom:${zoom}`
      : `;min-width:${room - indent}px`;
  });
  for (const [i, table] of wide.entries()) table.style.cssText += styles[i]!;
}
