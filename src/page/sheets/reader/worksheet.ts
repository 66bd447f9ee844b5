import { find, kid, parseLongTree, type XmlElement } from '../../../shared/office/xml-tree.ts';
import type { Range, Sheet } from '../types.ts';
import { readComments, readFilter, readLinks, readTable, readValidations } from './attached.ts';
import type { OpenBook } from './book.ts';
import { CellListBuilder } from './cell-lists.ts';
import { CellTable } from './cell-table.ts';
import { readConditionalFormats } from './conditional/rules-of-sheet.ts';
import { loadChartsheet, loadDrawing } from './drawings.ts';
import { readFrame, readView } from './frame.ts';
import { readLargePart } from './large-part.ts';
import { XrError } from './limits.ts';
import { makeCtl, type Tick } from './pace.ts';
import type { Relationships } from './package.ts';
import { DisjointRanges } from './range-index.ts';
import { decodeRange } from './references.ts';
import { RowTable, rowListsOf } from './row-table.ts';

/** Reads a whole sheet. Its book remembers it. */
export async function loadSheet(book: OpenBook, index: number): Promise<Sheet> {
  const entry = book.sheets[index];
  if (!entry) throw new XrError('noSheet');
  const tick = makeCtl();
  const sheet = emptySheet(book, index);
  const { path } = entry;
  if (entry.type !== 'sheet' || !path) {
    // Without its chart the sheet says that it has none.
    if (entry.type === 'chart' && path) sheet.drawings = await loadChartsheet(book, path).catch(() => []);
    return sheet;
  }
  const { date1904 } = book.env;
  const data = await readLargePart(book.pkg, path, 'sheet', { shared: book.sst.length, date1904 });
  if (!data) throw new XrError('noSheet');
  sheet.cells = new CellTable(data.cells, book.sst, book.env);
  sheet.rowMeta = new RowTable(data.rows);
  sheet.maxR = data.maxR;
  sheet.maxC = data.maxC;
  sheet.truncated = data.isTruncated;
  const tree = await parseLongTree(data.rest, tick);
  const worksheet = find(tree, 'worksheet') ?? tree;
  const rels = await book.pkg.rels(path);
  readFrame(worksheet, sheet);
  sheet.merges = await mergesOf(data.merges, tick);
  sheet.links = readLinks(worksheet, rels);
  sheet.dv = readValidations(worksheet);
  sheet.autoFilter = decodeRange(kid(worksheet, 'autoFilter')?.a.get('ref') ?? '');
  readFilter(worksheet, sheet);
  await readRelated(worksheet, rels, sheet, book);
  sheet.cf = readConditionalFormats(worksheet, sheet, book);
  return sheet;
}

async function mergesOf(list: Uint32Array, tick: Tick): Promise<DisjointRanges<Range>> {
  const merges = new DisjointRanges<Range>();
  for (let at = 0; at < list.length; at += 4) {
    merges.add({ r0: list[at]!, c0: list[at + 1]!, r1: list[at + 2]!, c1: list[at + 3]! });
    if (at % 16_384 === 0) await tick();
  }
  return merges;
}

const emptySheet = (book: OpenBook, index: number): Sheet => ({
  index,
  type: book.sheets[index]!.type,
  cells: new CellTable(new CellListBuilder(0), book.sst, book.env),
  maxR: -1,
  maxC: -1,
  truncated: false,
  isProtected: false,
  rowMeta: new RowTable(rowListsOf(new Map())),
  cols: [],
  merges: new DisjointRanges(),
  view: readView(undefined),
  fmtPr: { zeroHeight: false, customHeight: false },
  links: new Map(),
  comments: new Map(),
  cf: [],
  dv: [],
  drawings: [],
  tables: [],
  autoFilter: null,
  filtered: [],
});

const RELATED = new Map([
  ['comments', readComments],
  ['table', readTable],
]);

/** Comments, tables and drawings have parts of their own. A sheet without one of them is better than none. */
async function readRelated(worksheet: XmlElement, rels: Relationships, sheet: Sheet, book: OpenBook) {
  for (const { kind, path = '' } of rels.values()) {
    const read = RELATED.get(kind);
    const part = read && (await book.pkg.tree(path).catch(() => undefined));
    if (part) read!(part, sheet);
  }
  const drawing = rels.get(kid(worksheet, 'drawing')?.a.get('id') ?? '')?.path;
  if (drawing) sheet.drawings = await loadDrawing(book, drawing).catch(() => []);
}
