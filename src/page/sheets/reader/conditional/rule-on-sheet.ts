/*
 * Decides whether one conditional rule holds for a cell, and what a number gets from a colour
 * scale, a data bar or an icon set. A caller prepares the rule once, then asks `matches` or
 * `measure` for each cell; both draw on statistics that rules over the same ranges share. Long
 * work is broken off by throwing `NOT_YET`, and the same call, made again, goes on with it.
 * Thresholds are kept once they are known, and the time spent on matching adds up until the rule
 * is given up.
 */
import { performance } from '../../../../shared/web.ts';
import { unwrap } from '../../formula/arguments.ts';
import { type Counts, valueKey } from '../../formula/counts.ts';
import { evalAst } from '../../formula/evaluate.ts';
import { NOT_YET } from '../../formula/long-work.ts';
import { type Ast, parseFormula } from '../../formula/parse.ts';
import type { SheetValues } from '../../formula/sheet-values.ts';
import { CellError, cmpVals, isBlank, type Scalar, toNumber, toText, truthy } from '../../formula/values.ts';
import type { Comparison } from '../../numbers/compare.ts';
import type { CellRef, ConditionalLook } from '../../types.ts';
import { mix } from '../colors.ts';
import { periodMatch } from './periods.ts';
import type { Rule, Threshold } from './rule.ts';
import { percentile, type Statistics } from './statistics.ts';

/** A rule that takes longer than this altogether isn't worth its colours. */
const MOST_MS = 3000;
/** How often a threshold is asked for again; enough for a few ranges of the greatest size. */
const MOST_TIMES = 500;

const OPERATORS = new Map<string, Comparison>([
  ['equal', '='],
  ['notEqual', '<>'],
  ['greaterThan', '>'],
  ['lessThan', '<'],
  ['greaterThanOrEqual', '>='],
  ['lessThanOrEqual', '<='],
]);

/** A rule with what it needs to know of its sheet, which is found out once. */
export class RuleOnSheet {
  /** What it makes of cells for which it holds, without gaps; null when that is nothing. */
  readonly look: ConditionalLook | null;
  /**
   * Stays false when `prepare` is broken off, so that the caller prepares again.
   */
  isPrepared = false;
  private knownLimits?: number[];
  /**
   * Milliseconds spent in `matches`, over all cells and redraws; preparing and measuring don't
   * count.
   */
  private spent = 0;
  constructor(
    readonly rule: Rule,
    private readonly sheet: SheetValues,
    private readonly counts: Counts,
    private readonly stats: Statistics,
  ) {
    const { b, i, strike, u, color } = rule.dxf?.font ?? {};
    const { fill, border, numFmt } = rule.dxf ?? {};
    // A font with nothing set becomes null, and the next step then drops it from the look.
    const font = withoutGaps({ b, i, strike, u, color: color ?? undefined });
    this.look = withoutGaps({ fill, border, numFmt, font });
  }

  /** Whether it has yet to look through a long list. */
  get isSlow(): boolean {
    // Goes by the size of the ranges alone, so even a text rule over a large range is slow until
    // it is prepared.
    return !this.isPrepared && this.stats.isLarge;
  }

  /** Finds out what the rule needs to know of its ranges. It may throw `NOT_YET`, as all that follows may. */
  prepare() {
    // The getters are read only to get their work done; the statistics keep the results.
    const { stats, rule } = this;
    if (rule.type === 'top10') void stats.sorted;
    else if (rule.type === 'aboveAverage') void stats.figures;
    else if (rule.type === 'duplicateValues' || rule.type === 'uniqueValues') void stats.counts;
    else if (rule.type === 'dataBar') void this.ends();
    else if (rule.cfvo.length) void this.limits;
    this.isPrepared = true;
  }

  /**
   * A rule that has used up its time stays useless for as long as this object is used.
   */
  get isUseless(): boolean {
    return this.rule.bad || this.spent > MOST_MS;
  }

  matches(cell: CellRef, value: Scalar): boolean {
    const start = performance.now();
    try {
      return this.test(cell, value);
    } catch (error) {
      // Must reach the caller, which would otherwise keep "doesn't hold" as the final answer for
      // this cell.
      if (error === NOT_YET) throw error;
      return false; // a range with too many cells: this rule doesn't show, all others do
    } finally {
      // Attempts that were broken off count too, so a rule can't go on for ever in small steps.
      this.spent += performance.now() - start;
    }
  }

  private test(cell: CellRef, value: Scalar): boolean {
    const { rule } = this;
    // A function, since few types need the text. Both sides are in lower case, so case doesn't
    // matter.
    const text = () => toText(value).toLowerCase();
    const wanted = rule.text.toLowerCase();
    switch (rule.type) {
      case 'cellIs':
        return this.compares(cell, value);
      case 'expression':
        return truthy(this.evaluate(rule.ast[0], cell));
      case 'containsText':
        return text().includes(wanted);
      case 'notContainsText':
        return !text().includes(wanted);
      case 'beginsWith':
        return text().startsWith(wanted);
      case 'endsWith':
        return text().endsWith(wanted);
      case 'containsBlanks':
        return isEmpty(value);
      case 'notContainsBlanks':
        return !isEmpty(value);
      case 'containsErrors':
        return value instanceof CellError;
      case 'notContainsErrors':
        return !(value instanceof CellError);
      case 'timePeriod':
        return typeof value === 'number' && periodMatch(rule.period, value);
      case 'duplicateValues':
        return !isBlank(value) && this.countOf(value) > 1;
      case 'uniqueValues':
        return !isBlank(value) && this.countOf(value) === 1;
      case 'top10':
        return typeof value === 'number' && this.isAmongTop(value);
      case 'aboveAverage':
        return typeof value === 'number' && this.isAboveAverage(value);
    }
    return false;
  }

  private evaluate(ast: Ast | undefined, cell: CellRef): Scalar {
    const { sheet, counts, rule } = this;
    // Without a formula the result is null, as for the second operand of a comparison that has
    // just one.
    return ast ? unwrap(evalAst(ast, { sheet, counts, cell, origin: rule.origin })) : null;
  }

  private compares(cell: CellRef, value: Scalar): boolean {
    const { ast, op } = this.rule;
    if (!ast.length) return false;
    const [a, b] = [this.evaluate(ast[0], cell), this.evaluate(ast[1], cell)];
    // A blank cell takes after the first operand: an empty text beside a text, otherwise 0. So it
    // is less than 5.
    const own = isBlank(value) ? (typeof a === 'string' ? '' : 0) : value;
    const operator = OPERATORS.get(op);
    if (operator) return cmpVals(operator, own, a);
    // The bounds may come in either order: 10 and 1 mean the same as 1 and 10.
    const [first, second] = [toNumber(a), toNumber(b)];
    const isBetween =
      cmpVals('>=', own, Math.min(first, second)) && cmpVals('<=', own, Math.max(first, second));
    return op === 'between' ? isBetween : op === 'notBetween' && !isBetween;
  }

  /**
   * A value without a count gives 0, which is neither duplicate nor unique; errors are left out of
   * the counting.
   */
  private countOf = (value: Scalar) => this.stats.counts.get(valueKey(value)) ?? 0;

  private isAmongTop(value: number): boolean {
    const { rank, percent, bottom } = this.rule;
    const nums = this.stats.sorted;
    // A percentage is rounded down, but to no less than one number: 10 percent of 25 numbers are
    // 2, of 5 numbers 1.
    const wanted = percent ? Math.max(1, Math.floor((nums.length * rank) / 100)) : rank;
    const count = Math.min(wanted, nums.length);
    // Compares with the last number that still belongs, so equal values all match, even if that
    // makes more than the rank. With 1 to 25 and a count of 2, the limit is `nums[23]`, which is
    // 24.
    return count > 0 && (bottom ? value <= nums[count - 1]! : value >= nums[nums.length - count]!);
  }

  private isAboveAverage(value: number): boolean {
    const { above, equalAvg, stdDev } = this.rule;
    const { avg, sd } = this.stats.figures;
    // With a mean of 50, a deviation of 10 and `stdDev` 1, the limit is 60 above and 40 below;
    // with `stdDev` 0 it is the mean itself.
    const limit = avg + (above ? stdDev : -stdDev) * sd;
    return (equalAvg && value === limit) || (above ? value > limit : value < limit);
  }

  /** What colour scales, data bars and icon sets make of a number. */
  measure(value: number): Pick<ConditionalLook, 'scale' | 'bar' | 'icon'> | null {
    const { type, colors, bar, icons, showValue } = this.rule;
    if (type === 'colorScale' && colors.length > 1) return { scale: this.scaleColor(value) };
    if (type === 'dataBar' && bar) {
      const [low, high] = this.ends();
      // Without numbers below 0 there is no axis to draw from, so the plain bar below is used.
      if (bar.negative && low < 0) return { bar: this.fromZero(value, low, high, bar.negative) };
      // Lengths are percentages: from 10 to 90, a value half way gets 10 + 80 * 0.5 = 50, thus a
      // `pct` of 0.5.
      const length = bar.minLen + (bar.maxLen - bar.minLen) * between(value, low, high);
      return { bar: { pct: length / 100, color: bar.color, showValue } };
    }
    if (type !== 'iconSet' || !icons) return null;
    // The name of the set begins with its number of icons; whatever doesn't begin with 4 or 5 has
    // three.
    const n = /^[45]/.test(icons.set) ? Number(icons.set[0]) : 3;
    const reached = (limit: number, k: number) => (this.rule.cfvo[k]!.gte ? value >= limit : value > limit);
    // The first threshold isn't tested, since what reaches no other gets icon 0 anyway. With
    // limits 0, 33 and 67, a value of 70 gets icon 2, or 0 when reversed.
    const idx = Math.max(
      0,
      this.limits.slice(0, n).findLastIndex((limit, k) => k > 0 && reached(limit, k)),
    );
    return { icon: { set: icons.set, idx: icons.reverse ? n - 1 - idx : idx, n, showValue } };
  }

  /** To the right for what is more than 0, to the left for what is less. */
  private fromZero(
    value: number,
    low: number,
    high: number,
    { color, isMiddle }: { color: string; isMiddle: boolean },
  ) {
    const { bar, showValue } = this.rule;
    const end = Math.max(0, high);
    // The share of the width left of the axis. From -20 to 60 it is 20 / 80 = 0.25; then 30 gets a
    // bar of 0.375 starting at 0.25, and -10 one of 0.125 starting at 0.125.
    const zero = isMiddle ? 0.5 : -low / (end - low);
    const isNegative = value < 0;
    // When no number is above 0, `end` is 0 and `between` would give 1, a full bar; hence the
    // check.
    const pct = isNegative
      ? zero * between(-value, 0, -low)
      : (1 - zero) * (end ? between(value, 0, end) : 0);
    return {
      pct,
      start: isNegative ? zero - pct : zero,
      isNegative,
      color: isNegative ? color : bar!.color,
      showValue,
    };
  }

  private scaleColor(value: number): string {
    const { colors } = this.rule;
    const [first = 0, second = 0, third] = this.limits;
    // With three colours the middle limit parts two scales: for limits 0, 50 and 100, a value of
    // 75 lies half way between the second and the third colour.
    const isUpper = colors.length > 2 && third !== undefined && value > second;
    const share = isUpper ? between(value, second, third) : between(value, first, second);
    return mix(colors[isUpper ? 2 : 1]!, colors[isUpper ? 1 : 0]!, share);
  }
  /**
   * Where thresholds are missing, the least and the greatest number take their place.
   */
  private ends(): [number, number] {
    const { min, max } = this.stats.figures;
    return [this.limits[0] ?? min, this.limits[1] ?? max];
  }

  /** Formulas in thresholds are read where the rule begins, so they hold for all its cells. */
  private get limits(): number[] {
    // Assigned only when each threshold is known; if one throws `NOT_YET`, the next call starts
    // over with the first.
    this.knownLimits ??= this.rule.cfvo.map(threshold => this.limitOf(threshold));
    return this.knownLimits;
  }
  private limitOf({ type, val }: Threshold): number {
    const { stats } = this;
    const number = toNumber(val) || 0;
    switch (type) {
      case 'min':
        return stats.figures.min;
      case 'max':
        return stats.figures.max;
      // The automatic ends take in 0: for numbers from 5 to 20 the bar begins at 0, for -3 to 20
      // at -3.
      case 'autoMin':
        return Math.min(0, stats.figures.min);
      case 'autoMax':
        return Math.max(0, stats.figures.max);
      case 'percent':
        // A share of the way from least to greatest, whereas a percentile goes by place among the
        // sorted numbers. From 20 to 70, 10 percent is 25.
        return stats.figures.min + ((stats.figures.max - stats.figures.min) * number) / 100;
      case 'percentile':
        return percentile(stats.sorted, number / 100);
    }
    // A plain number may also be given as a formula or a reference, which shows in its not being a
    // number.
    const isFormula = type === 'formula' || (type === 'num' && Number.isNaN(toNumber(val)));
    return isFormula ? this.limitByFormula(val) : number;
  }
  /**
   * Here `NOT_YET` isn't passed on but tried again at once. Formulas that fail, give no number or
   * take too many attempts count as 0.
   */
  private limitByFormula(text: string): number {
    for (let times = 0; times < MOST_TIMES; times++)
      try {
        return toNumber(this.evaluate(parseFormula(text), this.rule.origin)) || 0;
      } catch (error) {
        if (error !== NOT_YET) break; // a formula that isn't understood
      }
    return 0;
  }
}

/** Null when nothing is left. */
function withoutGaps<T extends object>(record: T) {
  // False and 0 stay, since they are settings too.
  const entries = Object.entries(record).filter(([, value]) => value !== undefined && value !== null);
  return entries.length ? (Object.fromEntries(entries) as { [K in keyof T]?: NonNullable<T[K]> }) : null;
}

/**
 * Text of nothing but spaces counts as empty.
 */
const isEmpty = (value: Scalar) => value === null || (typeof value === 'string' && !value.trim());
/** Where a value lies on the way, from 0 to 1. */
const between = (value: number, low: number, high: number) =>
  high === low ? 1 : Math.min(1, Math.max(0, (value - low) / (high - low)));
