import type { ChartData, ChartSeries } from '../../../shared/office/chart/data.ts';
import { MIB } from '../../../shared/units.ts';
import { indexOfSheet } from '../formula/names.ts';
import type { Changed } from '../formula/sheet-values.ts';
import { cellInfo } from '../reader/cell-info.ts';
import { cellCount, cellKey, decodeRange } from '../reader/references.ts';
import type { Book, CellInfo, Sheet } from '../types.ts';
import { splitPlace } from './places.ts';

const MOST_CELLS = 5000;
/** Larger sheets are read only when somebody opens them. */
const MOST_READ = 5 * MIB;

/**
 * What the cells hold that charts show. The file keeps a copy of its own, which is as old as the last time that a
 * spreadsheet program wrote it, and other programs make none.
 */
export class ChartValues {
  constructor(
    private readonly book: Book,
    /** What cells of a sheet hold in place of what was read. */
    private readonly changedIn: (sheet: number) => Changed,
  ) {}

  /** Reads the sheets whose cells are shown. Answers whether any of them is new. */
  async read({ drawings }: Sheet): Promise<boolean> {
    const { book } = this;
    let isNew = false;
    for (const drawing of drawings)
      for (const { refs } of drawing.kind === 'chart' ? drawing.series : []) {
        const index = indexOfSheet(book, splitPlace(refs?.val ?? '')?.sheet ?? '');
        if (index < 0 || book.loaded(index) || book.sizeOf(index) > MOST_READ) continue;
        // Without it, the chart shows what was stored with it.
        const other = await book.loadSheet(index).catch(() => null);
        isNew ||= !!other;
      }
    return isNew;
  }

  putInto(chart: ChartData): ChartData {
    const series = chart.series.map((one): ChartSeries => {
      const { refs, val, cat, x, sizes } = one;
      if (!refs) return one;
      const numbers = (ref: string | undefined, known: (number | null)[]) =>
        this.cellsIn(ref, known.length)?.map(({ v }) => (typeof v === 'number' ? v : null)) ?? known;
      return {
        ...one,
        val: this.cellsIn(refs.val, val.length)?.map(heightOf) ?? val,
        cat: this.cellsIn(refs.cat, cat.length)?.map(({ text }) => text || null) ?? cat,
        ...(x && { x: numbers(refs.cat, x) }),
        ...(sizes && { sizes: numbers(refs.sizes, sizes) }),
      };
    });
    return { ...chart, series };
  }

  /** Null unless they are as many as the chart has; it leaves out hidden ones. */
  private cellsIn(ref: string | undefined, count: number): CellInfo[] | null {
    const place = splitPlace(ref ?? '');
    const sheet = place && this.book.loaded(indexOfSheet(this.book, place.sheet));
    const range = sheet && decodeRange(place.place);
    if (!range || cellCount(range) > MOST_CELLS) return null;
    const changed = this.changedIn(sheet.index);
    const cells: CellInfo[] = [];
    for (let r = range.r0; r <= range.r1; r++)
      for (let c = range.c0; c <= range.c1; c++) {
        const isHidden =
          sheet.rowMeta.get(r)?.hidden ||
          sheet.cols.some(({ min, max, hidden }) => hidden && min <= c && c <= max);
        if (!isHidden) cells.push(cellInfo(this.book, sheet, r, c, changed.get(cellKey(r, c))));
      }
    return !count || cells.length === count ? cells : null;
  }
}

/** A text counts as zero, also the empty one of a formula. A cell without anything leaves a gap, and so does an error. */
const heightOf = ({ t, v, f }: CellInfo): number | null =>
  typeof v === 'number' ? v : t === 's' || (t === 'z' && f !== undefined) ? 0 : null;
