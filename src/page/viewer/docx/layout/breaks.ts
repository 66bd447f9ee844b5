/** Finds where a laid-out text can be cut so that it ends above a line, and cuts it there. */
import { firstWhere } from '../../../../shared/sorted.ts';
import { CLASS } from './nodes.ts';

/** A place between two nodes or characters. */
interface Place {
  node: Node;
  offset: number;
  /** Within a paragraph whose lines all reach its right edge; then the last one before the cut does so, too. */
  justified?: boolean;
}
/** A row can be cut through its cells. */
export type Cut = Place | { row: HTMLTableRowElement; cells: (Cut | null)[] };

export const boxOf = (element: Element) => element.getBoundingClientRect();

export const before = (element: Element): Place => ({
  node: element.parentNode!,
  offset: [...element.parentNode!.childNodes].indexOf(element),
});

/**
 * Lines that are further apart than usual have that distance below them, and at the end of a page it may hang out. The browser
 * has half of it above.
 */
function distanceBelow(block: Element): number {
  if (!(block instanceof HTMLParagraphElement)) return 0;
  const look = getComputedStyle(block);
  const [times, line] = ['--below', '--line'].map(name => Number(look.getPropertyValue(name)));
  return Math.max(0, times! * line! * Number.parseFloat(look.fontSize));
}

/** Where the rest begins, with its first line's top. */
export interface Break {
  cut: Cut;
  top: number;
}

/**
 * The last place in the container where what stands before it ends above `limit`; null when all of it does. A page begins
 * at `from`. With `mustMove` something stays on it, however large it is.
 */
export function findBreak(container: Element, from: number, limit: number, mustMove = true): Break | null {
  const blocks = container.children;
  const over = firstWhere(
    blocks.length,
    i => boxOf(blocks[i]!).bottom - distanceBelow(blocks[i]!) > limit + 0.5,
  );
  const block = blocks[over];
  if (!block) return null;
  const inside =
    block instanceof HTMLTableElement
      ? breakTable(block, from, limit)
      : block instanceof HTMLParagraphElement
        ? breakParagraph(block, from, limit)
        : null;
  if (inside) return inside;
  // A heading stays with what follows it. Where whole pages are to stay together, Word gives that up.
  let at = over;
  while (at && blocks[at - 1]!.classList.contains(CLASS.keep) && boxOf(blocks[at - 1]!).top > from + 1) at--;
  if (boxOf(block).top - boxOf(blocks[at]!).top > (limit - from) / 3) at = over;
  if (mustMove && boxOf(blocks[at]!).top <= from + 1) at = over + 1;
  const next = blocks[at];
  return next ? { cut: before(next), top: boxOf(next).top } : null;
}

function breakTable(table: HTMLTableElement, from: number, limit: number): Break | null {
  const { rows } = table;
  const over = firstWhere(rows.length, i => boxOf(rows[i]!).bottom > limit + 0.5);
  const row = rows[over];
  if (!row) return null;
  const box = boxOf(row);
  const isFirst = box.top <= from + 1;
  const isTall = box.height > (limit - from) * 0.3;
  const found = [...row.cells].map(cell => findBreak(cell, from, limit, false));
  const fits = (one: Break | null, i: number) =>
    !one || one.top > boxOf(row.cells[i]!.firstElementChild!).top + 1;
  if (
    found.some((one, i) => one && fits(one, i)) &&
    (isFirst || isTall || (!isKept(row) && found.every(fits)))
  ) {
    const tops = found.flatMap(one => (one ? [one.top] : []));
    return { cut: { row, cells: found.map(one => one?.cut ?? null) }, top: Math.min(...tops) };
  }
  // Rows that share a cell stay together, unless they fill the page.
  let at = over;
  while (at && boxOf(rows[at]!).top > from + 1 && isSpanned(rows, at)) at--;
  if (!at || boxOf(rows[at]!).top <= from + 1) at = isFirst ? over + 1 : over;
  const next = rows[isFirst ? at : firstOfKept(rows, at, from, limit)];
  if (next === rows[0]) return null; // the whole table moves
  return next && boxOf(next).top > from + 1 ? { cut: before(next), top: boxOf(next).top } : null;
}

/** A row stays with the next one when its text does, as the title of a form. */
const isKept = ({ cells }: HTMLTableRowElement) =>
  !!cells[0]?.firstElementChild?.classList.contains(CLASS.keep);
function firstOfKept(
  rows: HTMLCollectionOf<HTMLTableRowElement>,
  at: number,
  from: number,
  limit: number,
): number {
  let first = at;
  while (first && isKept(rows[first - 1]!)) first--;
  if (first === at) return at;
  const { top } = boxOf(rows[first]!);
  return top > from + 1 && boxOf(rows[at]!).top - top < (limit - from) / 3 ? first : at;
}

function isSpanned(rows: HTMLCollectionOf<HTMLTableRowElement>, at: number): boolean {
  for (let above = Math.max(0, at - 30); above < at; above++)
    for (const cell of rows[above]!.cells) if (cell.rowSpan > at - above) return true;
  return false;
}

function breakParagraph(paragraph: HTMLElement, from: number, limit: number): Break | null {
  const box = boxOf(paragraph);
  if (box.top >= limit) return null;
  const texts: Text[] = [];
  const walker = document.createTreeWalker(paragraph, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const text = walker.currentNode as Text;
    // What is written in a drawing isn't parted.
    if (text.length && !text.parentElement!.closest('[style*="position:"], .dx-tab')) texts.push(text);
  }
  const range = document.createRange();
  const above = distanceBelow(paragraph) / 2;
  const letter = (text: Text, offset: number) => {
    range.setStart(text, offset);
    range.setEnd(text, offset + 1);
    const { top, bottom, height } = range.getBoundingClientRect();
    return { top: top - above, bottom: bottom - above, height };
  };
  /** The beginning of the first line that reaches below. */
  const lineBelow = (edge: number) => {
    const isBelow = (text: Text, offset: number) => letter(text, offset).bottom > edge + 0.5;
    const text = texts[firstWhere(texts.length, i => isBelow(texts[i]!, texts[i]!.length - 1))];
    if (!text) return null;
    const offset = firstWhere(text.length - 1, i => isBelow(text, i));
    const { top, height } = letter(text, offset);
    return { node: text, offset, top, height };
  };
  const last = texts.at(-1);
  if (!last) return null;
  // It doesn't fit as a whole, though the letters of its last line may.
  const end = letter(last, last.length - 1);
  const isEnd = box.bottom - end.bottom < end.height * 2;
  let found = lineBelow(isEnd ? Math.min(limit, end.bottom - 1) : limit);
  if (!found) return null;
  const { lineHeight, textAlign } = getComputedStyle(paragraph);
  const line = Math.max(found.height, Number.parseFloat(lineHeight) || 0);
  // No line stands alone on its page.
  if (box.bottom - found.top < line * 1.5) found = lineBelow(found.top - (line - found.height) - 1);
  if (!found || found.top - Math.max(box.top, from) < line * 1.5) return null;
  const justified = textAlign === 'justify';
  return { cut: { node: found.node, offset: found.offset, justified }, top: found.top };
}

/** Takes everything behind the cut out of the container. Tables and rows that are parted go on with the same columns. */
export function takeRest(container: Element, cut: Cut): DocumentFragment {
  const { node, offset, justified }: Place = 'row' in cut ? before(splitRow(cut.row, cut.cells)) : cut;
  const tables: HTMLTableElement[] = [];
  let paragraph: Element | undefined;
  for (let parent: Node | null = node; parent && parent !== container; parent = parent.parentNode) {
    if (parent instanceof HTMLTableElement) tables.unshift(parent);
    if (parent instanceof HTMLParagraphElement) paragraph ??= parent;
  }
  const range = document.createRange();
  range.setStart(node, offset);
  range.setEnd(container, container.childNodes.length);
  const rest = range.extractContents();
  if (paragraph) {
    paragraph.classList.add(justified ? 'dx-cut-justified' : 'dx-cut');
    rest.querySelector('p')?.classList.add('dx-rest');
  }
  let parent: ParentNode = rest;
  for (const table of tables) {
    const next: HTMLTableElement | null = parent.querySelector('table');
    if (!next) break;
    next.prepend(
      ...[...table.querySelectorAll(':scope > colgroup'), ...headRows(table)].map(one => one.cloneNode(true)),
    );
    parent = next;
  }
  return rest;
}

/** The rows that `takeRest` will repeat behind the cut. Those that take more room than `most` are no headings. */
export function repeatedRows(cut: Cut, most: number): HTMLTableRowElement[] {
  const repeated: HTMLTableRowElement[] = [];
  const from = 'row' in cut ? cut.row : cut.node;
  for (let parent: Node | null = from; parent; parent = parent.parentNode) {
    if (!(parent instanceof HTMLTableElement)) continue;
    const heads = headRows(parent);
    if (heads.length && boxOf(heads.at(-1)!).bottom - boxOf(heads[0]!).top <= most) repeated.push(...heads);
    else for (const row of heads) row.classList.remove(CLASS.headRow);
  }
  return repeated;
}

function headRows(table: HTMLTableElement): HTMLTableRowElement[] {
  const heads: HTMLTableRowElement[] = [];
  for (const row of table.rows) {
    if (!row.classList.contains(CLASS.headRow)) break;
    heads.push(row);
  }
  return heads;
}

function splitRow(row: HTMLTableRowElement, cells: (Cut | null)[]): HTMLTableRowElement {
  const next = row.cloneNode() as HTMLTableRowElement;
  for (const [i, cell] of [...row.cells].entries()) {
    const rest = cell.cloneNode() as HTMLTableCellElement;
    const cut = cells[i];
    if (cut) rest.append(takeRest(cell, cut));
    next.append(rest);
  }
  row.style.height = next.style.height = '';
  row.after(next);
  return next;
}
