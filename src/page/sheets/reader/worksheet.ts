import { performance } from '../../../shared/web.ts';
import type { CellRef, Link, Range, Sheet, SheetView, Table, Validation } from '../types.ts';
import type { OpenBook } from './book.ts';
import { CellListBuilder } from './cell-lists.ts';
import { CellTable } from './cell-table.ts';
import { parseCfRule } from './conditional/rule.ts';
import { loadChartsheet, loadDrawing } from './drawings.ts';
import { readLargePart } from './large-part.ts';
import { LIM, XrError } from './limits.ts';
import { makeCtl, type Tick } from './pace.ts';
import type { Relationship } from './package.ts';
import { DisjointRanges } from './range-index.ts';
import { COLS, cellKey, decodeCell, decodeRange, sqrefRanges } from './references.ts';
import { textOfRuns } from './rich-text.ts';
import { RowTable, rowListsOf } from './row-table.ts';
import { bool, find, findAll, int, kid, kids, num, parseLongTree, type XmlElement } from './xml.ts';

type Node = XmlElement | undefined;

/** Reads a whole sheet. Its book remembers it. */
export async function loadSheet(book: OpenBook, index: number): Promise<Sheet> {
  const entry = book.sheets[index];
  if (!entry) throw new XrError('noSheet');
  const start = performance.now();
  const sheet = emptySheet(book, index);
  const path = book.paths[index];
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
  const tick = makeCtl(start);
  const tree = await parseLongTree(data.rest, tick);
  const worksheet = find(tree, 'worksheet') ?? tree;
  const rels = await book.pkg.rels(path);
  readFrame(worksheet, sheet);
  sheet.merges = await readMerges(worksheet, tick);
  sheet.links = readLinks(worksheet, rels);
  sheet.cf = readConditionalFormats(worksheet, book);
  sheet.dv = readValidations(worksheet);
  sheet.autoFilter = rangeOf(kid(worksheet, 'autoFilter'));
  await readRelated(worksheet, rels, sheet, book);
  sheet.parseMs = performance.now() - start;
  return sheet;
}

const emptySheet = (book: OpenBook, index: number): Sheet => ({
  index,
  name: book.sheets[index]!.name,
  type: book.sheets[index]!.type,
  cells: new CellTable(new CellListBuilder(0), book.sst, book.env),
  maxR: -1,
  maxC: -1,
  truncated: false,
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
  parseMs: 0,
});

const rangeOf = (node: Node): Range | null => decodeRange(node?.a.get('ref') ?? '');
const cellOf = (text: string | undefined): CellRef | null => {
  const cell = decodeCell(text ?? '');
  return cell.r < 0 || cell.c < 0 ? null : cell;
};
const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value));

/** How the sheet is laid out and seen. */
function readFrame(worksheet: Node, sheet: Sheet) {
  const format = kid(worksheet, 'sheetFormatPr')?.a;
  sheet.fmtPr = {
    defaultRowHeight: num(format?.get('defaultRowHeight'), undefined),
    defaultColWidth: num(format?.get('defaultColWidth'), undefined),
    baseColWidth: num(format?.get('baseColWidth'), undefined),
    zeroHeight: bool(format?.get('zeroHeight'), false),
    customHeight: bool(format?.get('customHeight'), false),
  };
  sheet.cols = kids(kid(worksheet, 'cols'), 'col')
    .slice(0, COLS)
    .map(({ a }) => {
      const first = Math.max(1, int(a.get('min'), 1));
      return {
        min: first - 1,
        max: Math.min(COLS, int(a.get('max'), first)) - 1,
        width: num(a.get('width'), undefined),
        hidden: bool(a.get('hidden'), false),
        style: int(a.get('style'), 0),
      };
    })
    .sort((a, b) => a.min - b.min);
  sheet.view = readView(kid(kid(worksheet, 'sheetViews'), 'sheetView'));
}

function readView(node: Node): SheetView {
  const a = node?.a;
  const pane = kid(node, 'pane')?.a;
  // A pane that is only split, not frozen, isn't kept.
  const frozen = pane?.get('state')?.startsWith('frozen') ? pane : undefined;
  const selections = kids(node, 'selection');
  const selection =
    selections.find(({ a }) => a.get('pane') === pane?.get('activePane')) ?? selections.at(-1);
  const zoom = int(a?.get('zoomScale'), 100);
  return {
    grid: bool(a?.get('showGridLines'), true),
    headers: bool(a?.get('showRowColHeaders'), true),
    zeros: bool(a?.get('showZeros'), true),
    zoom: zoom >= 10 && zoom <= 400 ? zoom : 100,
    fr: clamp(int(frozen?.get('ySplit'), 0), 0, 10_000),
    fc: clamp(int(frozen?.get('xSplit'), 0), 0, 1000),
    top: cellOf(a?.get('topLeftCell')),
    paneTop: cellOf(frozen?.get('topLeftCell')),
    active: cellOf(selection?.a.get('activeCell')),
    sqref: sqrefRanges(selection?.a.get('sqref'))[0] ?? null,
    rightToLeft: bool(a?.get('rightToLeft'), false),
  };
}

async function readMerges(worksheet: Node, tick: Tick): Promise<DisjointRanges<Range>> {
  const merges = new DisjointRanges<Range>();
  for (const node of kids(kid(worksheet, 'mergeCells'), 'mergeCell')) {
    const range = rangeOf(node);
    if (!range) continue;
    const [rows, cols] = [range.r1 - range.r0, range.c1 - range.c0];
    if (rows + cols > 0 && rows < 100_000 && cols < 5000) merges.add(range);
    if (merges.all.length >= LIM.merges) break;
    if (merges.all.length % 4096 === 0) await tick();
  }
  return merges;
}

const MOST_LINKED_CELLS = 10_000;

function readLinks(worksheet: Node, rels: Map<string, Relationship>): Map<number, Link> {
  const links = new Map<number, Link>();
  for (const node of kids(kid(worksheet, 'hyperlinks'), 'hyperlink')) {
    const { a } = node;
    const range = rangeOf(node);
    const rel = rels.get(a.get('id') ?? '');
    const link = {
      target: rel?.external ? rel.target : '',
      location: a.get('location') ?? '',
      tooltip: a.get('tooltip') ?? '',
    };
    if (!range || !(link.target || link.location)) continue;
    if ((range.r1 - range.r0 + 1) * (range.c1 - range.c0 + 1) > MOST_LINKED_CELLS) continue;
    for (let r = range.r0; r <= range.r1; r++)
      for (let c = range.c0; c <= range.c1; c++) links.set(cellKey(r, c), link);
    if (links.size >= LIM.hyperlinks) break;
  }
  return links;
}

/** Rules without a priority come after all others, in their order. */
const WITHOUT_PRIORITY = 100_000;

function readConditionalFormats(worksheet: Node, book: OpenBook) {
  const rules: ReturnType<typeof parseCfRule>[] = [];
  let priority = WITHOUT_PRIORITY;
  for (const block of kids(worksheet, 'conditionalFormatting')) {
    const ranges = sqrefRanges(block.a.get('sqref'));
    if (!ranges.length) continue;
    for (const node of kids(block, 'cfRule').slice(0, LIM.cfRules - rules.length))
      rules.push(parseCfRule(node, ranges, book, node.a.has('priority') ? 0 : priority++));
  }
  return rules.sort((a, b) => a.priority - b.priority);
}

function readValidations(worksheet: Node): Validation[] {
  const found: Validation[] = [];
  // Those that name other sheets stand in the list of extensions, with elements in place of attributes.
  for (const node of findAll(worksheet, 'dataValidation')) {
    const { a } = node;
    const ranges = sqrefRanges(a.get('sqref') ?? kid(node, 'sqref')?.t);
    const formula = kid(node, 'formula1');
    if (ranges.length)
      found.push({
        ranges,
        type: a.get('type') ?? 'any',
        f1: (kid(formula, 'f') ?? formula)?.t.trim() ?? '',
        prompt: a.get('prompt') ?? '',
        promptTitle: a.get('promptTitle') ?? '',
        showInput: bool(a.get('showInputMessage'), false),
        noDrop: bool(a.get('showDropDown'), false),
      });
    if (found.length >= LIM.dv) break;
  }
  return found;
}

/** Comments, tables and drawings have parts of their own. A sheet without one of them is better than none. */
async function readRelated(worksheet: Node, rels: Map<string, Relationship>, sheet: Sheet, book: OpenBook) {
  for (const { type, external, target } of rels.values()) {
    const read = external
      ? undefined
      : type === 'comments'
        ? readComments
        : type === 'table'
          ? readTable
          : undefined;
    const part = read && (await book.pkg.tree(target).catch(() => undefined));
    if (part) read!(part, sheet);
  }
  const drawing = rels.get(kid(worksheet, 'drawing')?.a.get('id') ?? '');
  if (drawing && !drawing.external) sheet.drawings = await loadDrawing(book, drawing.target).catch(() => []);
}

function readComments(part: XmlElement, sheet: Sheet) {
  const authors = [...findAll(find(part, 'authors'), 'author')].map(({ t }) => t);
  for (const comment of kids(find(part, 'commentList'), 'comment')) {
    const cell = cellOf(comment.a.get('ref'));
    if (!cell) continue;
    const author = authors[int(comment.a.get('authorId'), 0)] ?? '';
    sheet.comments.set(cellKey(cell.r, cell.c), { author, text: textOfRuns(kid(comment, 'text')) });
    if (sheet.comments.size >= LIM.comments) break;
  }
}

function readTable(part: XmlElement, sheet: Sheet) {
  const table = find(part, 'table');
  const range = rangeOf(table);
  if (!table || !range) return;
  const style = kid(table, 'tableStyleInfo')?.a;
  const { a } = table;
  const found: Table = {
    g: range,
    header: a.has('headerRowCount') ? int(a.get('headerRowCount'), 0) : 1,
    totals: int(a.get('totalsRowCount'), 0),
    style: style?.get('name') ?? '',
    rowStripes: bool(style?.get('showRowStripes'), false),
    firstCol: bool(style?.get('showFirstColumn'), false),
    lastCol: bool(style?.get('showLastColumn'), false),
    filter: kid(table, 'autoFilter') !== undefined,
  };
  sheet.tables.push(found);
}
