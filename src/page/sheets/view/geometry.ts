import type { Tick } from '../reader/pace.ts';
import { COLS, ROWS } from '../reader/references.ts';
import type { Book, Geometry, Reach, Sheet } from '../types.ts';

const ptToPx = (points: number): number => Math.round((points * 96) / 72);

/** `mdw` is the width of a digit in the workbook's usual font. */
export const colWidthPx = (characters: number, mdw: number): number =>
  Math.max(0, Math.trunc(((256 * characters + Math.trunc(128 / mdw)) / 256) * mdw));

/** The room that a line of text needs, in quarters of a point. */
const lineHeight = (sz: number) => Math.round(sz * 1.36 * 4) / 4;

/** Heights in points, by row. */
export type RowHeights = ReadonlyMap<number, number>;

interface Extent {
  mdw: number;
  /** Rows and columns beyond the content. */
  extraR: number;
  extraC: number;
  /** What else counts as content. */
  reached?: Reach;
  /** Rows that grow with what they hold. */
  autoRowPt?: RowHeights;
}

const NOWHERE: Reach = { r: 0, c: 0, widths: new Map() };

/** Where each column and row begins. */
export function sheetGeom(sheet: Sheet, book: Book, extent: Extent): Geometry {
  const { mdw, extraR, extraC, autoRowPt, reached = NOWHERE } = extent;
  const { fmtPr } = sheet;
  const { dataR, dataC } = reach(sheet);
  const R = Math.min(ROWS, Math.max(dataR, reached.r) + 1 + extraR);
  const C = Math.min(COLS, Math.max(dataC, reached.c) + 1 + extraC);
  const usualHeight = fmtPr.defaultRowHeight ?? Math.max(12.75, lineHeight(book.env.defaultFont.sz));
  const usualPx = ptToPx(usualHeight);
  const defRowPx = fmtPr.zeroHeight ? 0 : usualPx;
  const defColPx = defaultColumnWidth(sheet, mdw);
  const colX = columnEdges(sheet, C, mdw, reached.widths);
  const rowY = edges(R, defRowPx, heights => {
    if (!fmtPr.customHeight)
      for (const [r, points] of autoRowPt ?? []) if (r < R) heights[r] = Math.max(defRowPx, ptToPx(points));
    for (const [r, { hidden, ht }] of sheet.rowMeta)
      if (r < R) {
        // Rows that a sheet hides by default are seen when they are written.
        const ownPx = fmtPr.zeroHeight ? Math.max(usualPx, heights[r]!) : usualPx;
        heights[r] = hidden ? 0 : ht === undefined ? ownPx : ptToPx(ht);
      }
  });
  return { R, C, colX, rowY, widths: reached.widths, defRowPx, defColPx };
}

/** Where so many columns begin, and the last one ends. */
export function columnEdges(
  sheet: Sheet,
  count: number,
  mdw: number,
  grown: Reach['widths'] = NOWHERE.widths,
): Float64Array {
  const usual = defaultColumnWidth(sheet, mdw);
  return edges(count, usual, widths => {
    let next = 0;
    for (const { min, max, width, hidden } of sheet.cols) {
      const px = hidden ? 0 : width === undefined ? usual : colWidthPx(width, mdw);
      // Of entries that overlap, the first counts.
      if (max >= next) widths.fill(px, Math.max(min, next), max + 1);
      next = Math.max(next, max + 1);
    }
    for (const [c, width] of grown) widths[c] = Math.max(widths[c]!, colWidthPx(width, mdw));
  });
}

function defaultColumnWidth({ fmtPr }: Sheet, mdw: number): number {
  if (fmtPr.defaultColWidth !== undefined) return colWidthPx(fmtPr.defaultColWidth, mdw);
  const { baseColWidth } = fmtPr;
  return baseColWidth === undefined
    ? Math.round(8.43 * mdw + 5)
    : Math.round(baseColWidth * mdw + 5 + Math.round(0.43 * mdw));
}

/** The last row and column that cells, merged cells, drawings or frozen panes reach. */
function reach({ maxR, maxC, merges, drawings, view }: Sheet) {
  let dataR = Math.max(maxR, view.fr - 1);
  let dataC = Math.max(maxC, view.fc - 1);
  const take = (r: number, c: number) => {
    dataR = Math.max(dataR, r);
    dataC = Math.max(dataC, c);
  };
  for (const { r1, c1 } of merges.all) take(r1, c1);
  for (const { anchor } of drawings) {
    const cell = anchor.kind === 'abs' ? null : (anchor.kind === 'two' && anchor.to) || anchor.from;
    if (cell) take(cell.r, cell.c);
  }
  return { dataR, dataC };
}

/** Sizes are first the usual ones; `change` puts in the others. */
function edges(count: number, usual: number, change: (sizes: Float64Array) => void): Float64Array {
  const sizes = new Float64Array(count).fill(usual);
  change(sizes);
  const starts = new Float64Array(count + 1);
  for (let i = 0; i < count; i++) starts[i + 1] = starts[i]! + sizes[i]!;
  return starts;
}

/**
 * Rows without a height of their own that hold larger letters than usual, or cells of which `heightOf` says that they need
 * more room.
 */
export async function autoRowHeights(
  sheet: Sheet,
  book: Book,
  tick: Tick,
  heightOf: (at: number, r: number) => number = () => 0,
): Promise<RowHeights> {
  const heights = new Map<number, number>();
  if (sheet.fmtPr.customHeight) return heights;
  const usual = book.env.defaultFont.sz + 0.5;
  /** By style. */
  const sizes: number[] = [];
  const { cells } = sheet;
  for (let r = 0; r <= sheet.maxR; r++) {
    if (r % 1024 === 0) await tick();
    const end = cells.end(r);
    let at = cells.from(r, 0);
    if (at === end || sheet.rowMeta.get(r)?.ht !== undefined) continue;
    let [largest, highest] = [0, 0];
    for (; at < end; at++) {
      if (!cells.type(at)) continue;
      const style = cells.style(at);
      sizes[style] ??= book.xf(style).font.sz;
      largest = Math.max(largest, sizes[style]!);
      highest = Math.max(highest, heightOf(at, r));
    }
    if (largest > usual) highest = Math.max(highest, lineHeight(largest));
    if (highest) heights.set(r, highest);
  }
  return heights;
}

/** How far a text looks for room. */
const MOST_COLUMNS = 512;

interface Row {
  /** In pixels. */
  width(column: number): number;
  /** Whether the text of another cell may show there. */
  empty(column: number): boolean;
  /** The first and last column that the text may reach. */
  minC: number;
  maxC: number;
}

/** How many pixels of its neighbours a text covers that needs more room than its own column c has. */
export function overflowSpan(c: number, align: 'left' | 'right' | 'center', need: number, row: Row) {
  const extra = need - row.width(c);
  const spread = (step: 1 | -1, wanted: number) => {
    let covered = 0;
    for (let k = c + step; covered < wanted && k >= row.minC && k <= row.maxC; k += step) {
      if (Math.abs(k - c) >= MOST_COLUMNS || !row.empty(k)) break;
      covered += row.width(k);
    }
    return covered;
  };
  const share = align === 'center' ? extra / 2 : extra;
  return { l: align === 'left' ? 0 : spread(-1, share), r: align === 'right' ? 0 : spread(1, share) };
}
