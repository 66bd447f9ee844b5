/** What the library holds in all, by kinds and by folders. */
import type { FmFile } from '../../../shared/bridge/library.ts';
import { FILE_CATEGORIES, type FileCategory, perCategory } from '../../../shared/file-formats.ts';
import { keptAt } from '../../../shared/maps.ts';

interface Share {
  count: number;
  size: number;
}
export interface FolderShare extends Share {
  dir: string;
  /** Its first document, by which the system finds the folder. */
  first: FmFile;
}
export interface OverviewStats {
  total: number;
  categories: Record<FileCategory, Share>;
  /** The largest ones. */
  folders: FolderShare[];
}

const MOST_FOLDERS = 5;

/** Counts one document after the other: `add` each, and ask for the `result`. */
export function countStats() {
  let total = 0;
  const categories = perCategory((): Share => ({ count: 0, size: 0 }));
  const folders = new Map<string, FolderShare>();
  function add(file: FmFile) {
    const { dir, size, cat } = file;
    const folder = keptAt(folders, dir, () => ({ dir, first: file, count: 0, size: 0 }));
    const category = categories[cat];
    total += size;
    folder.size += size;
    folder.count++;
    category.size += size;
    category.count++;
  }
  const result = (): OverviewStats => ({
    total,
    categories,
    folders: [...folders.values()].sort((a, b) => b.size - a.size).slice(0, MOST_FOLDERS),
  });
  return { add, result };
}

/** Even the smallest part of the ring can be seen. */
const SHORTEST = 1.5;
export const RADIUS = 52;

/** The parts of the ring, one after the other: where each begins, and how long it is drawn. */
export function arcsOf({ total, categories }: OverviewStats) {
  const round = 2 * Math.PI * RADIUS;
  let start = 0;
  return FILE_CATEGORIES.flatMap(category => {
    const { size } = categories[category];
    if (!size) return [];
    const length = (size / total) * round;
    const arc = { category, size, start, length: Math.max(SHORTEST, length) };
    start += length;
    return [arc];
  });
}
