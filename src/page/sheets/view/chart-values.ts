import type { ChartData, ChartSeries } from '../../../shared/office/chart/data.ts';
import { cellInfo } from '../reader/cell-info.ts';
import { cellKey, decodeRange } from '../reader/references.ts';
import type { CellInfo } from '../types.ts';
import { splitPlace } from './places.ts';
import type { Shown } from './shown.ts';

const MOST_CELLS = 5000;

/**
 * A chart with what the cells hold that it shows, as far as they lie in the same sheet. The file keeps a copy of its own,
 * which is as old as the last time that a spreadsheet program wrote it.
 */
export function withCells(chart: ChartData, shown: Shown): ChartData {
  const series = chart.series.map((one): ChartSeries => {
    const { refs } = one;
    if (!refs) return one;
    const numbers = (ref: string | undefined, known: (number | null)[]) =>
      cellsOf(ref, known.length, shown)?.map(({ v }) => (typeof v === 'number' ? v : null)) ?? known;
    return {
      ...one,
      val: numbers(refs.val, one.val),
      cat: cellsOf(refs.cat, one.cat.length, shown)?.map(({ text }) => text || null) ?? one.cat,
      ...(one.x && { x: numbers(refs.cat, one.x) }),
      ...(one.sizes && { sizes: numbers(refs.sizes, one.sizes) }),
    };
  });
  return { ...chart, series };
}

/** Null unless they are as many as the chart has; it leaves out hidden ones. */
function cellsOf(ref: string | undefined, count: number, shown: Shown): CellInfo[] | null {
  const found = splitPlace(ref ?? '');
  const range = found?.sheet === shown.sheet.name ? decodeRange(found.place) : null;
  if (!range || !count) return null;
  const { r0, c0, r1, c1 } = range;
  if ((r1 - r0 + 1) * (c1 - c0 + 1) > MOST_CELLS) return null;
  const { book, sheet, plan } = shown;
  const cells: CellInfo[] = [];
  for (let r = r0; r <= r1; r++)
    for (let c = c0; c <= c1; c++)
      if (plan.height(r) && plan.width(c))
        cells.push(cellInfo(book, sheet, r, c, shown.changed().get(cellKey(r, c))));
  return cells.length === count ? cells : null;
}
