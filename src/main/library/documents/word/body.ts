/**
 * Turns the running text of an old Word file into blocks. Where a cell, a paragraph in a cell or a heading ends, the
 * text holds a marker; every other paragraph, and every table row, ends with a line feed.
 */
import { type DocBlock, MAX_PARAS } from '../../../../shared/bridge/library.ts';
import { cleanDocText } from '../../../../shared/office/text.ts';

/** Private characters that no font of an office uses. They are taken out of the document's own text first. */
export const CELL = 0xe007;
export const CELL_PARA = 0xe020;
/** Plus the level, 1 to 9. */
export const HEAD_BASE = 0xe010;
const MARKERS = /[\n\ue007\ue011-\ue019\ue020]/g;
export const isMarker = (code: number) =>
  code === CELL || code === CELL_PARA || (code > HEAD_BASE && code <= HEAD_BASE + 9);

/** Word's own limit. */
const MAX_COLUMNS = 63;
/** Of all tables, with the empty cells that make them rectangular. */
const MAX_CELLS = 1_000_000;

const isBlank = (text: string) => !text.trim();

/** `isWhole` is false when the text holds more than was read of it. */
export function parseDocBody(body: string, maxBlocks = MAX_PARAS): { blocks: DocBlock[]; isWhole: boolean } {
  const blocks: DocBlock[] = [];
  let rows: string[][] = [];
  let row: string[] = [];
  let cell: string[] = [];
  let widest = 0;
  let cellsLeft = MAX_CELLS;
  let isWhole = true;

  const endCell = () => {
    if (row.length < MAX_COLUMNS) row.push(cell.join('\n'));
    else isWhole = false;
    cell = [];
  };
  const endRow = () => {
    rows.push(row);
    widest = Math.max(widest, row.length);
    row = [];
  };
  const endTable = () => {
    if (cell.length) endCell();
    if (row.length) endRow();
    if (!rows.length) return;
    for (const short of rows) while (short.length < widest) short.push('');
    blocks.push({ t: 'table', rows });
    cellsLeft -= rows.length * widest;
    rows = [];
    widest = 0;
  };

  const isFull = () => blocks.length >= maxBlocks || rows.length * widest >= cellsLeft;

  let at = 0;
  for (const mark of body.matchAll(MARKERS)) {
    if (isFull()) break;
    const text = cleanDocText(body.slice(at, mark.index));
    at = mark.index + 1;
    const code = mark[0].charCodeAt(0);
    if (code === CELL_PARA) cell.push(text);
    else if (code === CELL) {
      cell.push(text);
      endCell();
    } else if (row.length) {
      // A line feed directly after the last cell is the row's own mark.
      if (text || cell.length) cell.push(text);
      else endRow();
    } else {
      endTable();
      const level = code - HEAD_BASE;
      if (level > 0 && !isBlank(text)) blocks.push({ t: 'p', text, h: Math.min(level, 3) as 1 | 2 | 3 });
      else blocks.push({ t: 'p', text });
    }
  }
  if (isFull()) isWhole &&= at === body.length;
  else {
    const rest = cleanDocText(body.slice(at));
    const isInCell = row.length > 0 || cell.length > 0;
    if (isInCell) cell.push(rest);
    endTable();
    if (rest && !isInCell) blocks.push({ t: 'p', text: rest });
  }
  endTable();
  for (
    let last = blocks.at(-1);
    blocks.length > 1 && last?.t === 'p' && isBlank(last.text);
    last = blocks.at(-1)
  )
    blocks.pop();
  return { blocks, isWhole };
}

/** The lines of a header, a note and so on; never more than one blank line in a row. */
export function lines(story: string): string[] {
  const found: string[] = [];
  const text = story.replace(MARKERS, mark => (isCellMark(mark) ? '\t' : '\n'));
  for (const line of cleanDocText(text).split('\n')) {
    const kept = line.trimEnd();
    if (kept || found.at(-1)) found.push(kept);
  }
  if (found.at(-1) === '') found.pop();
  return found;
}
const isCellMark = (mark: string) => [CELL, CELL_PARA].includes(mark.charCodeAt(0));

/** A table row becomes one text, with a tab between its cells. */
export const blocksToParagraphs = (blocks: DocBlock[]): string[] =>
  blocks.flatMap(block =>
    block.t === 'p'
      ? block.text
      : block.rows.map(row => row.map(cell => cell.replaceAll('\n', ' ')).join('\t')),
  );
