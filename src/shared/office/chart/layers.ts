import { addTo } from '../../maps.ts';
import type { ChartSeries } from './data.ts';
import type { ChartLook } from './look.ts';
import { niceTicks } from './ticks.ts';
import { ChartValues } from './values.ts';

/** Series that are drawn together, with their numbers in the chart. */
export interface Layer {
  series: ChartSeries[];
  numbers: number[];
  values: ChartValues;
}
/** Lines lie over columns, and these over areas. */
const ORDER = ['area', 'column', 'line'];

/** Without a look, all series of one kind are drawn together. */
export function layersOf(all: ChartSeries[], look: ChartLook | undefined): Layer[] {
  const isMixed = all.some(({ type }) => type !== all[0]!.type);
  const layers = new Map<string, number[]>();
  for (const [i, { type, isSecondary = false }] of all.entries()) {
    const kind = look || isMixed ? `${ORDER.indexOf(type)} ${isSecondary}` : '';
    addTo(layers, kind, i);
  }
  return [...layers.keys()].sort().map(kind => {
    const numbers = layers.get(kind)!;
    const series = numbers.map(i => all[i]!);
    return { series, numbers, values: new ChartValues(series) };
  });
}

export interface Axis {
  ticks: number[];
  texts: string[];
}
/** One that has room for the values of all these layers. */
export function axisOf(
  layers: Layer[],
  isSecondary: boolean,
  plain: (value: number) => string,
  look: ChartLook | undefined,
): Axis {
  const ranges = layers.map(({ values }) => values.range());
  const ticks = niceTicks(Math.min(...ranges.map(([min]) => min)), Math.max(...ranges.map(([, max]) => max)));
  const whole = layers.some(({ values }) => values.isPercent) ? 100 : 1;
  return { ticks, texts: ticks.map(tick => look?.tickText(tick / whole, isSecondary) ?? plain(tick)) };
}
