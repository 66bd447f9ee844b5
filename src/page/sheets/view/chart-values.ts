import type { ChartData, ChartSeries } from '../../../shared/office/chart/data.ts';
import type { Changed } from '../formula/sheet-values.ts';
import { cellInfo } from '../reader/cell-info.ts';
import { cellCount, cellKey, decodeRange } from '../reader/references.ts';
import type { Book, CellInfo, Sheet } from '../types.ts';
import { splitPlace } from './places.ts';

const MOST_CELLS = 5000;

/** A sheet that has been read, with what its cells hold in place of that. */
export interface Known {
  sheet: Sheet;
  changed: Changed;
}
export type SheetNamed = (name: string) => Known | undefined;

/**
 * A chart with what the cells hold that it shows. The file keeps a copy of its own, which is as old as the last time that
 * a spreadsheet program wrote it, and other programs make none.
 */
export function withCells(chart: ChartData, book: Book, sheetNamed: SheetNamed): ChartData {
  const cellsOf = (ref: string | undefined, count: number) => {
    const place = splitPlace(ref ?? '');
    const known = place && sheetNamed(place.sheet);
    return known ? cellsIn(place.place, count, book, known) : null;
  };
  const series = chart.series.map((one): ChartSeries => {
    const { refs, val, cat, x, sizes } = one;
    if (!refs) return one;
    const numbers = (ref: string | undefined, known: (number | null)[]) =>
      cellsOf(ref, known.length)?.map(({ v }) => (typeof v === 'number' ? v : null)) ?? known;
    return {
      ...one,
      val: cellsOf(refs.val, val.length)?.map(heightOf) ?? val,
      cat: cellsOf(refs.cat, cat.length)?.map(({ text }) => text || null) ?? cat,
      ...(x && { x: numbers(refs.cat, x) }),
      ...(sizes && { sizes: numbers(refs.sizes, sizes) }),
    };
  });
  return { ...chart, series };
}

/** A text counts as zero, also the empty one of a formula. A cell without anything leaves a gap, and so does an error. */
const heightOf = ({ t, v, f }: CellInfo): number | null =>
  typeof v === 'number' ? v : t === 's' || (t === 'z' && f !== undefined) ? 0 : null;

/** Null unless they are as many as the chart has; it leaves out hidden ones. */
function cellsIn(place: string, count: number, book: Book, { sheet, changed }: Known): CellInfo[] | null {
  const range = decodeRange(place);
  if (!range || cellCount(range) > MOST_CELLS) return null;
  const cells: CellInfo[] = [];
  for (let r = range.r0; r <= range.r1; r++)
    for (let c = range.c0; c <= range.c1; c++) {
      const isHidden =
        sheet.rowMeta.get(r)?.hidden ||
        sheet.cols.some(({ min, max, hidden }) => hidden && min <= c && c <= max);
      if (!isHidden) cells.push(cellInfo(book, sheet, r, c, changed.get(cellKey(r, c))));
    }
  return !count || cells.length === count ? cells : null;
}

/** The names of the sheets whose cells charts show. */
export const sheetsOfCharts = ({ drawings }: Sheet): Set<string> =>
  new Set(
    drawings.flatMap(drawing =>
      drawing.kind === 'chart'
        ? drawing.series.flatMap(({ refs }) => splitPlace(refs?.val ?? '')?.sheet ?? [])
        : [],
    ),
  );
