import type { ChartSeries } from './data.ts';

/** The values of a chart's series as its axis shows them: alone, on top of each other, or as shares of their sum. */
export class ChartValues {
  readonly isStacked: boolean;
  readonly isPercent: boolean;
  /** Of each category the sizes of all values together. */
  private readonly totals: number[] = [];
  readonly categories: number;

  constructor(private readonly series: ChartSeries[]) {
    this.isPercent = series.some(({ grouping }) => grouping === 'percentStacked');
    this.isStacked = this.isPercent || series.some(({ grouping }) => grouping === 'stacked');
    this.categories = Math.max(0, ...series.map(({ val }) => val.length));
    for (const { val } of series)
      for (const [k, value] of val.entries()) this.totals[k] = (this.totals[k] ?? 0) + Math.abs(value ?? 0);
  }

  /** Null for a gap. */
  at(series: ChartSeries, category: number): number | null {
    const value = series.val[category] ?? null;
    if (value === null || !this.isPercent) return value;
    const total = this.totals[category]!;
    return total ? (value / total) * 100 : 0;
  }

  /** The least and the greatest that the axis has to show; 0 is always between them. */
  range(): [number, number] {
    let [min, max] = [0, 0];
    for (let k = 0; k < this.categories; k++) {
      let [below, above] = [0, 0];
      for (const series of this.series) {
        const value = this.at(series, k) ?? 0;
        if (!this.isStacked) [below, above] = [Math.min(below, value), Math.max(above, value)];
        else if (value > 0) above += value;
        else below += value;
      }
      // However the values are shared out, the axis of shares ends at 100.
      if (this.isPercent) [below, above] = [below < 0 ? -100 : 0, above > 0 ? 100 : 0];
      [min, max] = [Math.min(min, below), Math.max(max, above)];
    }
    return [min, max];
  }
}
