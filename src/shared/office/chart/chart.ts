import type { ChartData, ChartSeries } from './data.ts';
import type { ChartLook, Side } from './look.ts';
import { disc, type Mark, rectangle, wedge } from './marks.ts';
import { type Area, LETTER, plotMarks } from './plot.ts';
import { shortNum } from './ticks.ts';
import { isXy, xyMarks } from './xy.ts';

const MOST_ITEMS = 20;
const MOST_LETTERS = 30;

/** Surfaces have no drawing. Several kinds in one chart have one if they share their categories at the lower side. */
export const isDrawable = ({ chartType, series }: ChartData): boolean =>
  series.length > 0 &&
  !!chartType &&
  chartType !== 'surface' &&
  (chartType !== 'combo' || series.every(({ type }) => /^(?:column|line|area)$/.test(type)));

/**
 * Draws a chart from the values stored with it, into a picture of this size; `z` is the zoom. `plain` writes the numbers that have no
 * format.
 */
export function chartMarks(
  chart: ChartData,
  width: number,
  height: number,
  theme: readonly string[],
  z: number,
  look?: ChartLook,
  plain = shortNum,
): Mark[] {
  const { title, series: all } = chart;
  const marks: Mark[] = [];
  const fs = Math.max(8, Math.round((look ? 12 : 10) * z));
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
  const colorOf = (index: number, point = -1) => {
    const { idx = index, color } = series[index]!;
    return pointColors[index]!.get(point) ?? (isRound ? palette(point) : (color ?? palette(idx)));
  };

  const items = isRound ? itemsOf(first) : series.map(({ name }, i) => name || `Series${i + 1}`);
  const side = look ? look.legend : isRound || items.length > 1 ? 'bottom' : null;
  const area: Area = { left: 0, right: width, top, bottom: height, fs, z, plain };
  if (side) marks.push(...legend(items, side, area, i => (isRound ? colorOf(0, i) : colorOf(i))));
  area.bottom -= 6 * z;
  if (isRound) marks.push(...wedges(first, area, k => colorOf(0, k)));
  else if (isXy(series)) marks.push(...xyMarks(chart, series, area, colorOf, look));
  else marks.push(...plotMarks(series, area, colorOf, look));
  return marks;
}

const itemsOf = ({ cat, val }: ChartSeries) =>
  cat.length ? cat.map(label => label ?? '') : val.map((_, k) => String(k + 1));

/** Takes its room from the area. */
function legend(items: string[], side: Side, area: Area, colorOf: (item: number) => string): Mark[] {
  const { fs, z } = area;
  const shown = items.slice(0, MOST_ITEMS).map(item => item.slice(0, MOST_LETTERS));
  const widths = shown.map(({ length }) => 1.6 * fs + length * LETTER * fs);
  const item = (i: number, x: number, y: number): Mark[] => [
    { kind: 'path', d: rectangle(x, y - 0.4 * fs, 0.8 * fs, 0.8 * fs), fill: colorOf(i) },
    { kind: 'text', text: shown[i]!, x: x + fs, y: y + 0.35 * fs, size: fs, anchor: 'start' },
  ];
  if (side === 'left' || side === 'right') {
    const width = Math.min(Math.max(...widths), 0.4 * (area.right - area.left));
    const x = side === 'left' ? 8 * z : area.right - width;
    const y = (area.top + area.bottom - 1.5 * fs * (shown.length - 1)) / 2;
    if (side === 'left') area.left += width + 4 * z;
    else area.right -= width + 4 * z;
    return shown.flatMap((_, i) => item(i, x, y + 1.5 * fs * i));
  }
  const y = side === 'top' ? area.top + fs : area.bottom - fs - 2 * z;
  if (side === 'top') area.top += 2 * fs;
  else area.bottom -= 2 * fs;
  const whole = widths.reduce((sum, one) => sum + one, 0);
  let x = 10 * z + Math.max(0, (area.right - whole) / 2 - 10 * z);
  return shown.flatMap((_, i) => {
    const at = x;
    x += widths[i]!;
    return item(i, at, y);
  });
}

/** Pies, and doughnuts with their hole. Only the first series shows. */
function wedges(
  { type, val }: ChartSeries,
  { left, right, top, bottom, z }: Area,
  colorOf: (k: number) => string,
): Mark[] {
  const values = val.map(value => Math.max(0, value ?? 0));
  const total = values.reduce((sum, value) => sum + value, 0) || 1;
  const [x, y] = [(left + right) / 2, (top + bottom) / 2];
  const radius = Math.max(4, Math.min((right - left) / 2 - 10 * z, (bottom - top) / 2 - 4 * z));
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
