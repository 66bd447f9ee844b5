import { categoryOf, formatOf } from '../../../shared/file-formats.ts';
import type { IndexFileRecord } from '../store/records.ts';

const TITLE_CHARS = 300;
/** Above the names of the columns stand titles. */
const FIRST_LINES = 12;
const LEAST_CELLS = 3;
/** Before any number it has a letter. */
const NAME = /^\D*\p{L}/u;

/**
 * What a passage can't be understood without, and only the document's beginning has: its title and number, or what the
 * columns of the passage's table are called. These are the first row of words alone.
 */
export function headOf({ name, ext, locs }: IndexFileRecord, texts: string[], index: number): string {
  if (categoryOf(name) !== 'sheet') return texts[0]!.slice(0, TITLE_CHARS);
  const first = locs.findIndex(loc => loc?.n === locs[index]?.n);
  const lines = texts[first]!.split('\n', FIRST_LINES);
  const columns = lines.find(line => {
    const cells = line.split(formatOf(ext)?.also === 'table' ? /[,;\t]/ : ' | ').filter(Boolean);
    return cells.length >= LEAST_CELLS && cells.every(cell => NAME.test(cell));
  });
  return columns ?? '';
}
