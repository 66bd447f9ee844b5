import { find, isSet, kid, kids, type XmlElement } from '../xml-tree.ts';
import { type AsText, readTitle, valueAxes } from './data.ts';

export type Side = 'left' | 'right' | 'top' | 'bottom';

/** What a file says of its chart beyond the values. Without it, charts look plain. */
export interface ChartLook {
  legend: Side | null;
  /** The text of a tick at the left axis, or at the right one. */
  tickText(value: number, isSecondary: boolean): string;
  /** Empty where an axis has none. */
  titles: { values: string; secondary: string; categories: string };
}

const SIDES = new Map<string, Side>([
  ['l', 'left'],
  ['t', 'top'],
  ['b', 'bottom'],
]);

export function readLook(part: XmlElement, asText: AsText): ChartLook {
  const chart = find(part, 'chart');
  const legend = kid(chart, 'legend');
  const plot = find(chart, 'plotArea');
  const value = (node: XmlElement | undefined, name: string) => kid(node, name)?.a.get('val');
  const axes = valueAxes(plot).map(id => kids(plot, 'valAx').find(axis => value(axis, 'axId') === id));
  const formats = axes.map(axis => {
    const isHidden = isSet(kid(axis, 'delete')) || value(axis, 'tickLblPos') === 'none';
    return isHidden ? null : (kid(axis, 'numFmt')?.a.get('formatCode') ?? 'General');
  });
  const others = plot?.k.filter(({ n }) => /^(cat|date|val)Ax$/.test(n)).filter(axis => !axes.includes(axis));
  const titleOf = (axis: XmlElement | undefined) => readTitle(kid(axis, 'title'));
  return {
    titles: { values: titleOf(axes[0]), secondary: titleOf(axes[1]), categories: titleOf(others?.[0]) },
    legend: legend ? (SIDES.get(value(legend, 'legendPos') ?? '') ?? 'right') : null,
    tickText(tick, isSecondary) {
      const format = formats[isSecondary ? 1 : 0] ?? null;
      return format === null ? '' : asText(tick, format);
    },
  };
}
