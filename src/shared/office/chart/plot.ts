/*
 * Turns series that share categories into marks, listed in the order of drawing. plotMarks groups
 * the series into layers, gives each side in use one axis, and takes the room for texts and titles
 * off the area before it places anything. Grid, titles and labels come first, then the layers,
 * then the base line. DRAW picks the painter of a layer, which works from its Scale alone: place
 * puts a value on its axis, while start and band put a category on the other.
 */
import { shorten } from '../../cut.ts';
import { addTo } from '../../maps.ts';
import type { ChartSeries } from './data.ts';
import { type Axis, axisOf, type Layer, layersOf } from './layers.ts';
import type { ChartLook } from './look.ts';
import { lettersOf, line, type Mark, polyline, rectangle } from './marks.ts';
import type { ChartValues } from './values.ts';

/** Where a chart is drawn, how large its letters are, and how it writes a number without a format. */
export interface Area {
  left: number;
  right: number;
  top: number;
  bottom: number;
  fs: number;
  z: number;
  plain(value: number): string;
}
export type ColorOf = (series: number, point?: number) => string;

export const GRID = '#D9D9D9';
export const BASE = '#BFBFBF';
/** How wide a letter is, for a size of 1. */
export const LETTER = 0.55;
const longest = (texts: string[]) => texts.reduce((most, { length }) => Math.max(most, length), 0);

/** Charts with axes. Lying bars have their categories at the left side, all others below. */
export function plotMarks(series: ChartSeries[], area: Area, colorOf: ColorOf, look?: ChartLook): Mark[] {
  const { fs, z } = area;
  const isBar = series[0]!.type === 'bar';
  const layers = layersOf(series, look);
  const categories = Math.max(...layers.map(({ values }) => values.categories));
  const labels = categoryLabels(series[0]!, categories);
  const isAtRight = ({ series: [first] }: Layer) => !isBar && !!first!.isSecondary;
  // A side without layers gets no axis. If only the right one is in use, it is axes[0] and
  // axes.at(-1) at once: it counts as main, and its texts stand at the left.
  const axes = [false, true].flatMap(isRight => {
    const own = layers.filter(layer => isAtRight(layer) === isRight);
    return own.length ? [axisOf(own, isRight, area.plain, look)] : [];
  });
  const main = axes[0]!;

  const sideOf = (texts: string[]) => longest(texts) * LETTER * fs + 8 * z;
  const side = sideOf(isBar ? labels : main.texts);
  // Labels of lying bars get at most 30% of the width, so that long names leave room for the bars.
  const left = area.left + 8 * z + (isBar ? Math.min(0.3 * (area.right - area.left), side) : side);
  const right = area.right - 12 * z - (axes[1] ? sideOf(axes[1].texts) : 0);
  const { values, secondary = '', categories: shared } = look?.titles ?? {};
  // Lying bars swap the two: their categories run along the upright axis and their values along
  // the lower one.
  const [beside = '', below = ''] = isBar ? [shared, values] : [values, shared];
  const top = area.top + 4 * z + (beside || secondary ? 1.8 * fs : 0);
  const bottom = area.bottom - (isBar ? 1.6 : 1.8) * fs - (below ? 1.6 * fs : 0);
  if (right - left < 10 || bottom - top < 10) return [];

  const placeOn =
    ({ ticks }: Axis) =>
    (value: number) => {
      const [low, high] = [ticks[0]!, ticks.at(-1)!];
      // A value beyond the outer ticks is held at the edge. With ticks from 0 to 50, 20 gives a
      // share of 0.4, and 60 gives 1.
      const share = (Math.min(high, Math.max(low, value)) - low) / (high - low);
      return isBar ? left + share * (right - left) : bottom - share * (bottom - top);
    };
  const place = placeOn(main);
  const extent = isBar ? bottom - top : right - left;
  // The first of lying bars is the lowest one, unless the file turns them round.
  const isUpward = isBar && !series[0]!.isDownward;
  const start = isUpward ? bottom : isBar ? top : left;
  // Less than 0 for bars that run upwards: with top 0, bottom 200 and 4 categories it is −50, so
  // the first centre lies at 200 − 25 = 175.
  const band = ((isUpward ? -1 : 1) * extent) / Math.max(1, categories);
  const text = lettersOf(fs);
  const across = (at: number) => (isBar ? line(at, top, at, bottom) : line(left, at, right, at));

  const marks: Mark[] = [
    { kind: 'path', d: main.ticks.map(tick => across(place(tick))).join(''), stroke: GRID, width: 1 },
  ];
  // That of an upright axis stands above it, where it needs no turned letters.
  if (beside) marks.push(text(beside, area.left + 8 * z, area.top + fs, 'start'));
  if (secondary) marks.push(text(secondary, area.right - 12 * z, area.top + fs, 'end'));
  if (below) marks.push(text(below, (left + right) / 2, area.bottom - 0.3 * fs, 'middle'));
  for (const axis of axes)
    for (const [i, tick] of axis.ticks.entries()) {
      const at = placeOn(axis)(tick);
      if (isBar) marks.push(text(axis.texts[i]!, at, bottom + 1.2 * fs, 'middle'));
      else if (axis === main) marks.push(text(axis.texts[i]!, left - 4 * z, at + 0.35 * fs, 'end'));
      else marks.push(text(axis.texts[i]!, right + 4 * z, at + 0.35 * fs, 'start'));
    }
  const labelRoom = look && !isBar ? Math.max(3, longest(labels) * LETTER + 1) * fs : 3 * fs;
  // Labels are skipped evenly where they would collide: with an extent of 400 and 30 for each
  // label 13 fit, so of 40 labels every fourth is written.
  const step = Math.max(1, Math.ceil(labels.length / Math.max(1, Math.floor(extent / labelRoom))));
  for (let k = 0; k < labels.length; k += step) {
    const centre = start + band * (k + 0.5);
    marks.push(
      isBar
        ? text(labels[k]!, left - 4 * z, centre + 0.35 * fs, 'end')
        : text(labels[k]!, centre, bottom + 1.3 * fs, 'middle'),
    );
  }
  for (const layer of layers) {
    const { series, values, numbers } = layer;
    const place = placeOn(isAtRight(layer) ? axes.at(-1)! : main);
    const scale: Scale = {
      series,
      values,
      place,
      start,
      band,
      isBar,
      z,
      // A painter counts the series within its layer, but colours go by the number in the whole
      // chart.
      colorOf: (i, point) => colorOf(numbers[i]!, point),
    };
    marks.push(...(DRAW[series[0]!.type]?.(scale) ?? []));
  }
  marks.push({ kind: 'path', d: across(place(0)), stroke: BASE, width: 1 });
  return marks;
}

/**
 * Without names the categories are counted from 1; where the list of names is too short, the
 * missing ones count as empty.
 */
function categoryLabels({ cat }: ChartSeries, count: number): string[] {
  return Array.from({ length: count }, (_, k) => shorten(cat.length ? (cat[k] ?? '') : String(k + 1), 14));
}

interface Scale {
  series: ChartSeries[];
  values: ChartValues;
  /** Where a value lies on its axis. */
  place(value: number): number;
  /** Where the categories begin, and how wide each is; less than 0 where they run upwards. */
  start: number;
  band: number;
  isBar: boolean;
  z: number;
  colorOf: ColorOf;
}

/** One path for each colour: a chart may have hundreds of thousands of columns. */
function columns({ series, values, place, start, band, isBar, colorOf }: Scale): Mark[] {
  // A quarter of the band stays free at either side: a band of 40 with two series gives columns of
  // 10, the second beginning 20 into it. In a band less than 0, gap and thickness are negative
  // too.
  const gap = 0.25 * band;
  const thickness = (band - 2 * gap) / (values.isStacked ? 1 : series.length);
  // Stacks grow from 0 in both directions, with two sums for a category: 5, −2 and 3 end at 8
  // above and −2 below, and the 3 begins at 5.
  const above: number[] = [];
  const below: number[] = [];
  const paths = new Map<string, string[]>();
  for (const [i, one] of series.entries())
    for (let k = 0; k < one.val.length; k++) {
      const value = values.at(one, k);
      if (value === null) continue;
      const sums = value > 0 ? above : below;
      const from = values.isStacked ? (sums[k] ?? 0) : 0;
      sums[k] = from + value;
      const [a, b] = [place(from), place(from + value)];
      const along = start + band * k + gap + (values.isStacked ? 0 : thickness * i);
      // A value of 0, or one too small to see, still leaves a thin stroke.
      const length = Math.max(0.5, Math.abs(a - b));
      const wide = Math.max(0.5, Math.abs(thickness));
      const d = isBar
        ? rectangle(Math.min(a, b), Math.min(along, along + thickness), length, wide)
        : rectangle(along, Math.min(a, b), wide, length);
      addTo(paths, colorOf(i, k), d);
    }
  return [...paths].map(([fill, pieces]) => ({ kind: 'path', d: pieces.join(''), fill }));
}

function lines(scale: Scale, draw: (points: [number, number][], color: string) => Mark): Mark[] {
  const { series, values, place, start, band, colorOf } = scale;
  const sums: number[] = [];
  return series.flatMap((one, i) => {
    const points: [number, number][] = [];
    for (let k = 0; k < one.val.length; k++) {
      const value = values.at(one, k);
      // A gap adds no point, so the line runs straight from the point before it to the one after.
      if (value === null) continue;
      // One running sum whatever the sign, unlike columns: 3 and then −1 are drawn at 3 and 2.
      sums[k] = values.isStacked ? (sums[k] ?? 0) + value : value;
      points.push([start + band * (k + 0.5), place(sums[k]!)]);
    }
    return points.length ? [draw(points, colorOf(i))] : [];
  });
}

const plainLines = (scale: Scale) =>
  lines(scale, (points, stroke) => ({
    kind: 'path',
    d: polyline(points),
    stroke,
    width: Math.max(1.5, 2.25 * scale.z),
  }));
function areas(scale: Scale): Mark[] {
  const marks = lines(scale, (points, fill) => {
    const base = scale.place(0);
    // Closes the shape along the base: under the last point, then back under the first.
    const d = polyline([...points, [points.at(-1)![0], base], [points[0]![0], base]]);
    return { kind: 'path', d: `${d}z`, fill, opacity: 0.85 };
  });
  // Each reaches down to the base, so of areas on top of each other the highest would hide all others.
  return scale.values.isStacked ? marks.reverse() : marks;
}

/** Round charts, and those of points, have no categories. */
const DRAW: { [kind in ChartSeries['type']]?: (scale: Scale) => Mark[] } = {
  column: columns,
  bar: columns,
  line: plainLines,
  radar: plainLines,
  stock: plainLines,
  area: areas,
};
