import type { ChartData, ChartSeries } from './data.ts';
import { disc, type Mark, rectangle, wedge } from './marks.ts';
import { type Area, LETTER, plotMarks } from './plot.ts';

const MOST_ITEMS = 20;
const MOST_LETTERS = 30;

/** Surfaces and charts of several kinds have no drawing. */
export const isDrawable = ({ chartType, series }: ChartData): boolean =>
  series.length > 0 && !!chartType && chartType !== 'combo' && chartType !== 'surface';

/** Draws a chart from the values stored with it, into a picture of this size; `z` is the zoom. */
export function chartMarks(
  { title, series: all }: ChartData,
  width: number,
  height: number,
  theme: readonly string[],
  z: number,
): Mark[] {
  const marks: Mark[] = [];
  const fs = Math.max(8, Math.round(10 * z));
  let top = 8 * z;
  if (title) {
    const size = Math.round(1.4 * fs);
    marks.push({ kind: 'text', text: title, x: width / 2, y: top + 1.3 * fs, size, anchor: 'middle' });
    top += 2 * fs;
  }
  const series = all.filter(({ val }) => val.length);
  const [first] = series;
  if (!first) return marks;

  const isRound = first.type === 'pie' || first.type === 'doughnut';
  const palette = (index: number) => `#${theme[4 + (index % 6)]}`;
  const pointColors = series.map(
    ({ pts }) => new Map(pts.toReversed().map(({ idx, color }) => [idx, color])),
  );
  const colorOf = (index: number, point = -1) =>
    pointColors[index]!.get(point) ?? (isRound ? palette(point) : (series[index]!.color ?? palette(index)));

  const items = isRound ? itemsOf(first) : series.map(({ name }, i) => name || `Series${i + 1}`);
  const hasLegend = isRound || items.length > 1;
  const area: Area = { width, top, bottom: height - (hasLegend ? 2 * fs : 0) - 6 * z, fs, z };
  if (hasLegend)
    marks.push(...legend(items, height - fs - 2 * z, area, i => (isRound ? colorOf(0, i) : colorOf(i))));
  marks.push(...(isRound ? wedges(first, area, k => colorOf(0, k)) : plotMarks(series, area, colorOf)));
  return marks;
}

const itemsOf = ({ cat, val }: ChartSeries) =>
  cat.length ? cat.map(label => label ?? '') : val.map((_, k) => String(k + 1));

function legend(
  items: string[],
  y: number,
  { width, fs, z }: Area,
  colorOf: (item: number) => string,
): Mark[] {
  const shown = items.slice(0, MOST_ITEMS).map(item => item.slice(0, MOST_LETTERS));
  const widths = shown.map(({ length }) => 1.6 * fs + length * LETTER * fs);
  const whole = widths.reduce((sum, one) => sum + one, 0);
  let x = 10 * z + Math.max(0, (width - whole) / 2 - 10 * z);
  return shown.flatMap((text, i): Mark[] => {
    const at = x;
    x += widths[i]!;
    return [
      { kind: 'path', d: rectangle(at, y - 0.4 * fs, 0.8 * fs, 0.8 * fs), fill: colorOf(i) },
      { kind: 'text', text, x: at + fs, y: y + 0.35 * fs, size: fs, anchor: 'start' },
    ];
  });
}

/** Pies, and doughnuts with their hole. Only the first series shows. */
function wedges(
  { type, val }: ChartSeries,
  { width, top, bottom, z }: Area,
  colorOf: (k: number) => string,
): Mark[] {
  const values = val.map(value => Math.max(0, value ?? 0));
  const total = values.reduce((sum, value) => sum + value, 0) || 1;
  const [x, y] = [width / 2, (top + bottom) / 2];
  const radius = Math.max(4, Math.min(width / 2 - 10 * z, (bottom - top) / 2 - 4 * z));
  const marks: Mark[] = [];
  let sum = 0;
  for (const [k, value] of values.entries()) {
    if (!value) continue;
    const d = wedge(x, y, radius, sum / total, (sum + value) / total);
    marks.push({ kind: 'path', d, fill: colorOf(k), stroke: '#fff', width: 1 });
    sum += value;
  }
  if (type === 'doughnut') marks.push({ kind: 'path', d: disc(x, y, radius / 2), fill: '#fff' });
  return marks;
}
