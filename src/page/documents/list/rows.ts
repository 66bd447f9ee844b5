/** The rows of the list, of which only those in view are drawn. */
import type { FmFile } from '../../../shared/bridge/library.ts';
import { FILE_CATEGORIES } from '../../../shared/file-categories.ts';
import { fmtMonth } from '../../ui/format.ts';
import { t } from '../../ui/texts.ts';
import { shortFolder } from '../facts.ts';
import type { Group } from '../listing.ts';
import { AT_ONCE, takeRests } from './order.ts';

/**
 * Rows aren't measured: `layOut` adds up their places from these two heights, so they must be
 * drawn at just these heights or the list drifts.
 */
export const FILE_HEIGHT = 44;
export const HEAD_HEIGHT = 28;

export interface Head {
  label: string;
  /** The whole of what the label shortens. */
  title?: string;
  count: number;
}
export interface Layout {
  /** In the order in which they are shown. */
  files: readonly FmFile[];
  rows: readonly (FmFile | Head)[];
  /** The top of each row, and at last the height of all. */
  tops: Float64Array;
  /** The row of each file. */
  rowOf: Int32Array;
}

/**
 * Told apart by the field alone, so a file must never get a field named `label`.
 */
export const isHead = (row: FmFile | Head): row is Head => 'label' in row;

type Compare = (a: string, b: string) => number;

/**
 * Even without rows `tops` has its one last entry, 0, which is the height of all.
 */
export const NO_ROWS: Layout = { files: [], rows: [], tops: new Float64Array(1), rowOf: new Int32Array() };

/** Files keep their order inside each group. */
export async function layOut(files: readonly FmFile[], group: Group, byText: Compare): Promise<Layout> {
  const rows = group === 'none' ? files : await grouped(files, group, byText);
  const tops = new Float64Array(rows.length + 1);
  const rowOf = new Int32Array(files.length);
  const inOrder: FmFile[] = [];
  for (let i = 0; i < rows.length; i++) {
    const row = rows[i]!;
    // A head and two files give the tops 0, 28, 72 and 116.
    tops[i + 1] = tops[i]! + (isHead(row) ? HEAD_HEIGHT : FILE_HEIGHT);
    if (isHead(row)) continue;
    // Has to come before the push, while the length is still the index of this file. With a head
    // in row 0, the first two files are in rows 1 and 2.
    rowOf[inOrder.length] = i;
    inOrder.push(row);
  }
  return { files: inOrder, rows, tops, rowOf };
}

async function grouped(files: readonly FmFile[], group: Group, byText: Compare) {
  const groups = new Map<string, FmFile[]>();
  const rest = takeRests();
  let looked = 0;
  for (const file of files) {
    // The clock is asked only once in `AT_ONCE` files.
    if (++looked % AT_ONCE === 0 && rest.isDue()) await rest();
    const key = keyOf(file, group);
    const known = groups.get(key);
    if (known) known.push(file);
    else groups.set(key, [file]);
  }
  const order = {
    none: () => 0,
    folder: byText,
    type: (a: string, b: string) => CATEGORIES.indexOf(a) - CATEGORIES.indexOf(b),
    // Keys of a map are never equal, so two outcomes are enough. The newest month comes first.
    month: (a: string, b: string) => (a < b ? 1 : -1),
  }[group];
  // Any file can speak for its group, since the head needs only what they share.
  return [...groups.keys()].sort(order).flatMap(key => {
    const own = groups.get(key)!;
    return [{ ...headOf(key, own[0]!, group), count: own.length }, ...own];
  });
}

const CATEGORIES: string[] = FILE_CATEGORIES;

function keyOf({ dir, cat, mtimeMs }: FmFile, group: Group): string {
  if (group === 'folder') return dir;
  if (group === 'type') return cat;
  const date = new Date(mtimeMs);
  // Padded with zeros so that comparing text compares time; otherwise "2024-9" would come after
  // "2024-10". The month is that of the local time zone.
  return `${String(date.getFullYear()).padStart(4, '0')}-${String(date.getMonth() + 1).padStart(2, '0')}`;
}

function headOf(key: string, { cat, mtimeMs }: FmFile, group: Group) {
  if (group === 'folder') return { label: shortFolder(key), title: key };
  return { label: group === 'type' ? t(`fm.cat.${cat}`) : fmtMonth(mtimeMs) };
}

/** The last row that begins at or above a height. */
export function rowAt({ rows, tops }: Layout, y: number): number {
  // Halves the range until one row is left. With the tops 0, 28, 72 and 116, a height of 80 tries
  // row 1, then row 2, and ends there. Without rows the loop doesn't run and the answer is 0.
  let [low, high] = [0, rows.length - 1];
  while (low < high) {
    // Rounded up, as `low = middle` would otherwise never move on from two neighbouring rows.
    const middle = (low + high + 1) >> 1;
    if (tops[middle]! <= y) low = middle;
    else high = middle - 1;
  }
  return Math.max(0, low);
}
