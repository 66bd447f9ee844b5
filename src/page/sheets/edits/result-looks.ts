import { eachInSteps } from '../../../shared/rests.ts';
import type { Changed } from '../formula/sheet-values.ts';
import { cellAt, cellKey } from '../reader/references.ts';
import type { Reach } from '../types.ts';
import { styleIfChosen } from './result-format.ts';
import type { SheetEdits } from './sheet-edits.ts';
import { widthsOf } from './widths.ts';

/** So many totals of totals are asked for their look. */
const MOST_DEEP = 200;
let depth = 0;

/** What the newest results of a sheet's formulas need to be seen: decimals in cells of the file, and wider columns. */
export class ResultLooks {
  /** By column. */
  widths: Reach['widths'] = new Map();
  private readonly styles = new Map<number, number | undefined>();
  constructor(
    private readonly cells: SheetEdits,
    private readonly results: () => Changed | undefined,
  ) {}

  /** Undefined where the style of the file stays. */
  styleAt(r: number, c: number): number | undefined {
    const { source, env } = this.cells;
    const key = cellKey(r, c);
    const v = this.results()?.get(key);
    if (typeof v !== 'number' || !source?.fits) return;
    if (this.styles.has(key) || depth > MOST_DEEP) return this.styles.get(key);
    const cell = { r, c, source, env, style: source.style!(r, c) };
    this.styles.set(key, undefined); // it may read itself
    depth++;
    const style = styleIfChosen(v, cell, this.cells);
    depth--;
    this.styles.set(key, style);
    return style;
  }
  async allStyles(isWanted: () => boolean): Promise<Map<number, number>> {
    const styles = new Map<number, number>();
    await eachInSteps(this.results() ?? [], ([key]) => {
      if (!isWanted()) return;
      const { r, c } = cellAt(key);
      const style = this.cells.at(r, c) ? undefined : this.styleAt(r, c);
      if (style !== undefined) styles.set(key, style);
    });
    return styles;
  }
  forgetStyles() {
    this.styles.clear();
  }
  /** What replaces a total has nothing to do with its cents. */
  resetStyle(r: number, c: number) {
    this.styles.set(cellKey(r, c), undefined);
  }

  fitWidths(results: Changed) {
    const { cells } = this;
    this.widths = widthsOf(
      results,
      ({ r, c }) => cells.at(r, c)?.style ?? cells.source?.style?.(r, c) ?? 0,
      ({ r, c }, v) => cells.source?.widthFor?.(r, c, v, cells.styleAt(r, c)),
    );
  }
}
