/** The text of an old Word file as it comes back from the page's editor. */
import {
  type DocExtras,
  type DocItem,
  MAX_EXTRA_LENGTH,
  MAX_EXTRA_LINES,
  MAX_PARAS,
} from '../../../shared/bridge/library.ts';
import { fields } from '../../../shared/fields.ts';
import { keptAt } from '../../../shared/maps.ts';
import type { Block } from '../../../shared/office/write-docx.ts';

const MAX_TABLE_DIM = 1000;
const MAX_COLUMNS = 64;

const isAbsent = (value: unknown) => value === undefined || value === null;
const isWhole = (value: unknown, below: number) =>
  Number.isInteger(value) && (value as number) >= 0 && (value as number) < below;

/** The list itself, or nothing when one of its items is none. */
export const validDocItems = (value: unknown): DocItem[] | null =>
  Array.isArray(value) && value.length <= MAX_PARAS && value.every(isDocItem) ? value : null;

function isDocItem(item: unknown): item is DocItem {
  if (typeof item === 'string') return true;
  const { text, h, cell } = fields(item);
  return (
    typeof text === 'string' &&
    (isAbsent(h) || [1, 2, 3].includes(h as number)) &&
    (isAbsent(cell) || isCell(cell))
  );
}

const isCell = (cell: unknown) =>
  Array.isArray(cell) &&
  cell.length === 3 &&
  isWhole(cell[0], 100 * MAX_TABLE_DIM) &&
  isWhole(cell[1], 10 * MAX_TABLE_DIM) &&
  isWhole(cell[2], MAX_COLUMNS);

/** Header and footer lines, empty where there are none; nothing when they can't be what they should. */
export function validDocExtras(value: unknown): Required<DocExtras> | null {
  if (isAbsent(value)) return { header: [], footer: [] };
  if (typeof value !== 'object' || Array.isArray(value)) return null;
  const { header, footer } = value as Record<string, unknown>;
  const areTexts = (texts: unknown): texts is string[] | undefined =>
    isAbsent(texts) ||
    (Array.isArray(texts) &&
      texts.length <= MAX_EXTRA_LINES &&
      texts.every(text => typeof text === 'string' && text.length <= MAX_EXTRA_LENGTH));
  return areTexts(header) && areTexts(footer) ? { header: header ?? [], footer: footer ?? [] } : null;
}

/** UTF-16 units of all texts together. */
export const lengthOf = (items: DocItem[]): number =>
  items.reduce((sum, item) => sum + (typeof item === 'string' ? item : item.text).length, 0);

/** Neighbours with one table number form a table; several items with one cell are its paragraphs. */
export function* itemsToBlocks(items: Iterable<DocItem>): Generator<Block> {
  let table: { number: number; rows: Map<number, string[][]> } | null = null;
  for (const item of items) {
    const { text, h, cell }: { text: string; h?: number; cell?: number[] } =
      typeof item === 'string' ? { text: item } : item;
    if (table && table.number !== cell?.[0]) {
      yield { t: 'table', rows: filled(table.rows) };
      table = null;
    }
    if (!cell) {
      yield h ? { t: 'p', text, h } : { t: 'p', text };
      continue;
    }
    const [number, row, column] = cell as [number, number, number];
    table ??= { number, rows: new Map() };
    // Only rows that hold something are kept, because their numbers may lie far apart.
    const cells = keptAt(table.rows, row, () => []);
    cells[column] ??= [];
    cells[column].push(text);
  }
  if (table) yield { t: 'table', rows: filled(table.rows) };
}

/** In the order of their numbers, all as wide as the widest. */
function filled(rows: Map<number, string[][]>): string[][][] {
  const columns = Math.max(...[...rows.values()].map(cells => cells.length));
  return [...rows]
    .sort(([a], [b]) => a - b)
    .map(([, cells]) => Array.from({ length: columns }, (_, column) => cells[column] ?? ['']));
}
