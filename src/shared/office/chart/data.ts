/** Charts as the values that were stored with them; no formula is calculated. */
import { schemeOrRgb } from '../theme.ts';
import { find, findAll, int, kid, kids, num, type XmlElement } from '../xml-tree.ts';

type ChartKind =
  | 'column'
  | 'bar'
  | 'line'
  | 'pie'
  | 'doughnut'
  | 'area'
  | 'scatter'
  | 'radar'
  | 'bubble'
  | 'stock'
  | 'surface';
export interface ChartData {
  /** "combo" when it joins several kinds; empty when it couldn't be read. */
  chartType: ChartKind | 'combo' | '';
  title: string;
  series: ChartSeries[];
  /** Where the axes of points begin and end, as far as the file says so. */
  ends?: { x: Ends; y: Ends };
  /** Writes a number of the lower axis where it's a date, an amount and so on. */
  xText?: (value: number) => string;
}
export type Ends = [first: number | null, last: number | null];
export interface ChartSeries {
  type: ChartKind;
  /** Which of the usual colours it takes, wherever it stands now. */
  idx?: number;
  grouping: string;
  name: string;
  /** By point; a gap is null. */
  cat: (string | null)[];
  val: (number | null)[];
  /** Of points: where they lie along the lower axis, and how large they are. */
  x?: (number | null)[];
  sizes?: (number | null)[];
  /** Whether lines join its points, and whether these are marked. */
  isJoined?: boolean;
  hasDots?: boolean;
  color: string | null;
  /** Its values belong to the axis at the right side. */
  isSecondary?: true;
  /** Its lying bars run from top to bottom. */
  isDownward?: true;
  /** Where the file took its labels, values and sizes from. */
  refs?: { cat?: string; val?: string; sizes?: string };
  /** Points with a colour of their own. */
  pts: { idx: number; color: string | null }[];
}

const CHART_TYPES = new Map<string, ChartKind>([
  ['barChart', 'column'],
  ['bar3DChart', 'column'],
  ['lineChart', 'line'],
  ['line3DChart', 'line'],
  ['pieChart', 'pie'],
  ['pie3DChart', 'pie'],
  ['ofPieChart', 'pie'],
  ['doughnutChart', 'doughnut'],
  ['areaChart', 'area'],
  ['area3DChart', 'area'],
  ['scatterChart', 'scatter'],
  ['radarChart', 'radar'],
  ['bubbleChart', 'bubble'],
  ['stockChart', 'stock'],
  ['surfaceChart', 'surface'],
  ['surface3DChart', 'surface'],
]);
const MOST_SERIES = 64;
const MOST_POINTS = 5000;

export const NO_CHART: ChartData = { chartType: '', title: '', series: [] };

/** Writes a number as its format has it; without it, categories that are dates are numbers of days. */
export type AsText = (value: number, format: string) => string;

export function readChart(part: XmlElement, theme: readonly string[], asText?: AsText): ChartData {
  const chart = find(part, 'chart');
  const kinds = new Set<ChartKind>();
  const series: ChartSeries[] = [];
  const plot = find(chart, 'plotArea');
  const [firstAxis] = valueAxes(plot);
  const isXy = !!plot?.k.every(({ n }) => !CHART_TYPES.has(n) || POINTS.has(CHART_TYPES.get(n)!));
  for (const group of plot?.k ?? []) {
    const known = CHART_TYPES.get(group.n);
    if (!known) continue;
    const lies = known === 'column' && kid(group, 'barDir')?.a.get('val') === 'bar';
    const kind = lies ? 'bar' : known;
    kinds.add(kind);
    const grouping = kid(group, 'grouping')?.a.get('val') ?? '';
    const side = valueAxisOf(group) === firstAxis ? {} : { isSecondary: true as const };
    const turned = lies && isTurned(plot, group) ? { isDownward: true as const } : {};
    for (const node of kids(group, 'ser').slice(0, MOST_SERIES - series.length))
      series.push({
        type: kind,
        grouping,
        ...side,
        ...turned,
        ...readSeries(node, theme, asText),
        ...(isXy && readPoints(node, kid(group, 'scatterStyle')?.a.get('val'))),
      });
  }
  const [only = '', another] = kinds;
  const data: ChartData = {
    chartType: another ? 'combo' : only,
    title: readTitle(kid(chart, 'title')),
    series,
  };
  return isXy ? { ...data, ...readPointAxes(plot, asText) } : data;
}

const POINTS = new Set<ChartKind>(['scatter', 'bubble']);

const numbersOf = (node: XmlElement | undefined) => cachePts(node).map(text => num(text ?? '', null));

function readPoints(node: XmlElement, style: string | undefined): Partial<ChartSeries> {
  const x = numbersOf(kid(node, 'xVal'));
  const isInvisible = !!kid(kid(kid(node, 'spPr'), 'ln'), 'noFill');
  return {
    ...(x.some(value => value !== null) && { x }),
    sizes: numbersOf(kid(node, 'bubbleSize')),
    isJoined: !isInvisible && /^(?:line|smooth)/.test(style ?? ''),
    hasDots: kid(kid(node, 'marker'), 'symbol')?.a.get('val') !== 'none',
  };
}

/** The first axis that such a group names is the lower one. */
function readPointAxes(plot: XmlElement | undefined, asText?: AsText): Pick<ChartData, 'ends' | 'xText'> {
  const group = plot?.k.find(({ n }) => POINTS.has(CHART_TYPES.get(n)!));
  const ids = group ? kids(group, 'axId').map(({ a }) => a.get('val')) : [];
  const [x, y] = ids.map(id => kids(plot, 'valAx').find(axis => kid(axis, 'axId')?.a.get('val') === id));
  const endsOf = (axis: XmlElement | undefined): Ends => {
    const end = (name: string) => num(kid(kid(axis, 'scaling'), name)?.a.get('val') ?? '', null);
    return [end('min'), end('max')];
  };
  const format = kid(x, 'numFmt')?.a.get('formatCode');
  return {
    ends: { x: endsOf(x), y: endsOf(y) },
    ...(asText && format && format !== 'General' && { xText: value => asText(value, format) }),
  };
}

/** Each group of series names the axis of its values last. */
function isTurned(plot: XmlElement | undefined, group: XmlElement): boolean {
  const id = kid(group, 'axId')?.a.get('val');
  const axis = plot?.k.find(node => /Ax$/.test(node.n) && kid(node, 'axId')?.a.get('val') === id);
  return kid(kid(axis, 'scaling'), 'orientation')?.a.get('val') === 'maxMin';
}
const valueAxisOf = (group: XmlElement) => kids(group, 'axId').at(-1)?.a.get('val');
/** The ids of the left axis, and of the right one where there is one. */
export const valueAxes = (plot: XmlElement | undefined): (string | undefined)[] => [
  ...new Set(plot?.k.filter(group => CHART_TYPES.has(group.n)).map(valueAxisOf)),
];

export function readTitle(title: XmlElement | undefined): string {
  const written = [...findAll(find(title, 'rich'), 't')].map(({ t }) => t).join('');
  return (written || cachedText(title)).trim();
}
const cachedText = (node: XmlElement | undefined) =>
  [...findAll(find(node, 'strCache'), 'v')].map(({ t }) => t).join(' ');

function readSeries(node: XmlElement, theme: readonly string[], asText?: AsText) {
  const name = kid(node, 'tx');
  const look = kid(node, 'spPr');
  const idx = int(kid(node, 'idx')?.a.get('val'), -1);
  const refOf = (...names: string[]) => names.map(name => find(kid(node, name), 'f')?.t.trim()).find(Boolean);
  const [cat, val, sizes] = [refOf('cat', 'xVal'), refOf('val', 'yVal'), refOf('bubbleSize')];
  const fillOf = (properties: XmlElement | undefined) => schemeOrRgb(kid(properties, 'solidFill'), theme);
  return {
    ...(idx >= 0 && { idx }),
    ...((cat || val) && { refs: { cat, val, sizes } }),
    name: find(name, 'strCache') ? cachedText(name) : (find(name, 'v')?.t ?? ''),
    cat: cachePts(kid(node, 'cat') ?? kid(node, 'xVal'), asText),
    val: cachePts(kid(node, 'val') ?? kid(node, 'yVal')).map(text => num(text ?? '', null)),
    color: fillOf(look) ?? fillOf(kid(look, 'ln')) ?? fillOf(kid(kid(node, 'marker'), 'spPr')),
    pts: kids(node, 'dPt').map(point => ({
      idx: int(kid(point, 'idx')?.a.get('val'), 0),
      color: fillOf(kid(point, 'spPr')),
    })),
  };
}

/** The stored points by their numbers; a gap is null. */
function cachePts(reference: XmlElement | undefined, asText?: AsText): (string | null)[] {
  const cache = ['numCache', 'strCache', 'multiLvlStrCache', 'numLit', 'strLit']
    .map(name => find(reference, name))
    .find(Boolean);
  const format = kid(cache, 'formatCode')?.t;
  const count = int(find(cache, 'ptCount')?.a.get('val'), 0);
  const points: (string | null)[] = Array(Math.min(MOST_POINTS, Math.max(0, count))).fill(null);
  // Of labels in several levels, the first ones stand right at the values.
  for (const point of findAll(kid(cache, 'lvl') ?? cache, 'pt')) {
    const index = int(point.a.get('idx'), 0);
    if (index < 0 || index >= MOST_POINTS) continue;
    while (points.length < index) points.push(null);
    const value = kid(point, 'v')?.t ?? null;
    const isFormatted = value && format && Number.isFinite(Number(value));
    points[index] = isFormatted && asText ? asText(Number(value), format) : value;
  }
  return points;
}
