/**
 * The two parts of a workbook that can be large, from their bytes to lists that pass from one thread to another without
 * being copied.
 */
import { type ZipEntry, ZipError, type ZipPackage } from '../../../shared/office/zip.ts';
import { TextDecoder } from '../../../shared/web.ts';
import { CellListBuilder, type CellLists } from './cell-lists.ts';
import { CellScanner } from './cell-scanner.ts';
import { LIM } from './limits.ts';
import { MergeScanner } from './merge-scanner.ts';
import { makeCtl, type Tick } from './pace.ts';
import { type PackedTexts, TextPacker } from './packed-texts.ts';
import { type RowLists, rowListsOf } from './row-table.ts';
import { rowWindows } from './row-windows.ts';
import { TagScanner } from './tag-scanner.ts';
import { asUtf8 } from './utf8.ts';

/** Of the shortest that is common, with a number of one digit. */
const BYTES_OF_CELL = 22;

interface SheetData {
  cells: CellLists;
  rows: RowLists;
  maxR: number;
  maxC: number;
  isTruncated: boolean;
  /** Of each range of merged cells its first row and column, and its last. */
  merges: Uint32Array;
  /** The part without its cells. */
  rest: string;
}
export interface SheetOptions {
  /** How many texts the workbook shares. */
  shared: number;
  date1904: boolean;
}

/** Takes the cells out of a worksheet while it's unpacked, so that all of it is never in memory. */
export async function scanSheet(
  zip: ZipPackage,
  entry: ZipEntry,
  { shared, date1904 }: SheetOptions,
): Promise<SheetData> {
  const tick = makeCtl();
  const cells = new CellListBuilder(Math.min(LIM.cells, Math.ceil(entry.size / BYTES_OF_CELL)));
  const scanner = new CellScanner(cells, shared, date1904);
  const merges = new MergeScanner();
  const decoder = new TextDecoder();
  let rest = '';
  let place: 'before' | 'cells' | 'after' = 'before';
  for await (const bytes of rowWindows(zip.pieces(entry, LIM.part))) {
    const tags = new TagScanner(bytes);
    let from = 0;
    const isAtCells = () => {
      if (tags.is('sheetFormatPr')) scanner.readFormat(tags);
      return tags.is('sheetData');
    };
    if (place === 'before' && (await passTo(tags, isAtCells, tick))) {
      rest += decoder.decode(bytes.subarray(0, tags.start));
      place = tags.isSelf ? 'after' : 'cells';
      from = tags.end;
    }
    if (place === 'cells') {
      while (scanner.read(tags, 4096)) await tick();
      const isBehind = () => tags.isEnd && tags.is('sheetData');
      if (isBehind() || (await passTo(tags, isBehind, tick))) place = 'after';
      from = tags.end;
    }
    if (place !== 'cells') rest += await merges.takeFrom(bytes.subarray(from), tick);
    if (rest.length > LIM.small) throw new ZipError('tooBig', entry.name);
  }
  cells.finish();
  const { maxR, maxC, isTruncated } = scanner;
  return {
    cells,
    rows: rowListsOf(scanner.rowMeta),
    maxR,
    maxC,
    isTruncated,
    merges: merges.list,
    rest,
  };
}

async function passTo(tags: TagScanner, isThere: () => boolean, tick: Tick): Promise<boolean> {
  for (let count = 1; tags.next(); count++) {
    if (isThere()) return true;
    if (count % 16_384 === 0) await tick();
  }
  return false;
}

/** Notes where each shared text stands. Empty ones keep their place, since cells name them by number. */
export async function parseSST(zip: ZipPackage, entry: ZipEntry): Promise<PackedTexts> {
  const tick = makeCtl();
  const bytes = asUtf8(await zip.bytes(entry, LIM.part));
  const texts = new TextPacker(bytes);
  const tags = new TagScanner(bytes);
  let start = -1;
  for (let count = 1; texts.length < LIM.sst && tags.next(); count++) {
    if (count % 16_384 === 0) await tick();
    if (!tags.is('si')) continue;
    if (tags.isSelf) texts.mark(tags.end, tags.end);
    else if (!tags.isEnd) start = tags.end;
    else if (start >= 0) texts.mark(start, tags.start);
  }
  return texts;
}
