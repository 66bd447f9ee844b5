import { categoryOf, formatOf } from '../../../shared/file-formats.ts';
import type { IndexFileRecord } from '../store/records.ts';

/** Above the names stand titles. */
const FIRST_LINES = 12;
const LEAST_CELLS = 3;
/** Before any number it has a letter. */
const NAME = /^\D*\p{L}/u;

/**
 * What the columns of a passage's table are called, if it is one: without that its rows say little, and only the table's
 * beginning has it. It is the first row of words alone.
 */
export function columnsOf({ name, ext, locs }: IndexFileRecord, texts: string[], index: number): string {
  if (categoryOf(name) !== 'sheet') return '';
  const first = locs.findIndex(loc => loc?.n === locs[index]?.n);
  const lines = texts[first]!.split('\n', FIRST_LINES);
  const columns = lines.find(line => {
    const cells = line.split(formatOf(ext)?.also === 'table' ? /[,;\t]/ : ' | ').filter(Boolean);
    return cells.length >= LEAST_CELLS && cells.every(cell => NAME.test(cell));
  });
  return columns ?? '';
}
