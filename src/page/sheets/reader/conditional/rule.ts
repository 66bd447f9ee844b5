import { bool, int, kid, kids, type XmlElement } from '../../../../shared/office/xml-tree.ts';
import { type Ast, parseFormula } from '../../formula/parse.ts';
import type { CellRef, DiffStyle, Range } from '../../types.ts';
import type { OpenBook } from '../book.ts';
import { resolveColor } from '../colors.ts';

/** A value from which on a colour, a bar's length or an icon holds. */
export interface Threshold {
  type: string;
  val: string;
  /** The value itself belongs to it. */
  gte: boolean;
}

export interface Rule {
  ranges: Range[];
  type: string;
  priority: number;
  stop: boolean;
  dxf: DiffStyle | null;
  op: string;
  text: string;
  rank: number;
  percent: boolean;
  bottom: boolean;
  above: boolean;
  equalAvg: boolean;
  stdDev: number;
  period: string;
  /** The cell for which the formulas are written. */
  origin: CellRef;
  ast: Ast[];
  /** It depends on a formula that isn't understood. */
  bad: boolean;
  cfvo: Threshold[];
  colors: string[];
  bar: {
    color: string;
    minLen: number;
    maxLen: number;
    /** Of the bars of negative numbers, which lead from 0 to the other side; null where all begin at the least number. */
    negative: { color: string; isMiddle: boolean } | null;
  } | null;
  icons: { set: string; reverse: boolean } | null;
  /** Of bars and icons. */
  showValue: boolean;
}

/** Rules without a priority come after all others, in their order. */
const LAST = 100_000;

export function parseCfRule(node: XmlElement, ranges: Range[], { env, styles }: OpenBook): Rule {
  const { a } = node;
  const type = a.get('type') ?? '';
  const ast = parseAll(kids(node, 'formula').map(({ t }) => t.trim()));
  const bar = kid(node, 'dataBar');
  const icons = kid(node, 'iconSet');
  const scale = kid(node, 'colorScale') ?? bar ?? icons;
  return {
    ranges,
    type,
    priority: int(a.get('priority'), LAST),
    stop: bool(a.get('stopIfTrue'), false),
    dxf: styles.dxfs[int(a.get('dxfId'), -1)] ?? null,
    op: a.get('operator') ?? '',
    text: a.get('text') ?? '',
    rank: int(a.get('rank'), 10) || 10,
    percent: bool(a.get('percent'), false),
    bottom: bool(a.get('bottom'), false),
    above: bool(a.get('aboveAverage'), true),
    equalAvg: bool(a.get('equalAverage'), false),
    stdDev: int(a.get('stdDev'), 0),
    period: a.get('timePeriod') ?? '',
    origin: { r: ranges[0]!.r0, c: ranges[0]!.c0 },
    ast: ast ?? [],
    bad: !ast && (type === 'expression' || type === 'cellIs'),
    cfvo: readThresholds(scale),
    colors: kids(scale, 'color').map(color => resolveColor(color, env) ?? '#FFFFFF'),
    bar: bar
      ? {
          color: resolveColor(kid(bar, 'color'), env) ?? '#638EC6',
          minLen: int(bar.a.get('minLength'), 10),
          maxLen: int(bar.a.get('maxLength'), 90),
          negative: null,
        }
      : null,
    icons: icons
      ? { set: icons.a.get('iconSet') ?? '3TrafficLights1', reverse: bool(icons.a.get('reverse'), false) }
      : null,
    showValue: bool(scale?.a.get('showValue'), true),
  };
}

/** Newer programs write the value into an element of its own. */
export const readThresholds = (scale: XmlElement | undefined): Threshold[] =>
  kids(scale, 'cfvo').map(threshold => ({
    type: threshold.a.get('type') ?? 'min',
    val: threshold.a.get('val') ?? kid(threshold, 'f')?.t ?? '',
    gte: bool(threshold.a.get('gte'), true),
  }));

function parseAll(formulas: string[]): Ast[] | null {
  try {
    return formulas.map(formula => parseFormula(formula));
  } catch {
    return null; // it uses what isn't known here
  }
}
