import { keptAt } from '../../../../shared/maps.ts';
import { performance } from '../../../../shared/web.ts';
import { Counts } from '../../formula/counts.ts';
import { NOT_YET } from '../../formula/long-work.ts';
import { type Changed, SheetValues } from '../../formula/sheet-values.ts';
import type { ConditionalLook, Range, Sheet } from '../../types.ts';
import { cellKey, inRange, touches } from '../references.ts';
import { RuleOnSheet } from './rule-on-sheet.ts';
import { Statistics } from './statistics.ts';

const MOST_KEPT = 200_000;
/** So long may all the cells of one redraw take, and a little more for what is done in one go. */
const REDRAW_MS = 8;

interface Near {
  on: RuleOnSheet;
  ranges: Range[];
}

/** What the conditional formats of a sheet make of its cells. */
export class ConditionalFormats {
  /** Most only colour their cells. */
  readonly hasBorders: boolean;
  private readonly hasFormats: boolean;
  /** Time ran out: some cells look as if no rule held. Draw again in the next frame, and they follow. */
  isUnfinished = false;
  private readonly rules: Near[];
  private readonly values: SheetValues;
  private readonly known = new Map<number, ConditionalLook | null>();
  /** What cells looked like before values changed; they keep it until their new look is found. */
  private readonly last: ReadonlyMap<number, ConditionalLook | null>;
  private area: Range = { r0: 0, c0: 0, r1: -1, c1: -1 };
  /** The rules of the area, for each of its columns. */
  private near: Near[][] = [];
  /** Milliseconds of this redraw; drawing itself doesn't count. */
  private spent = 0;
  private isInHurry = false;

  constructor(sheet: Sheet, changed?: Changed, before?: ConditionalFormats | null) {
    this.last = (before?.known.size ? before.known : before?.last) ?? new Map();
    this.values = new SheetValues(sheet, changed);
    this.hasBorders = sheet.cf.some(({ dxf }) => dxf?.border);
    this.hasFormats = sheet.cf.some(({ dxf }) => dxf?.numFmt);
    const counts = new Counts();
    // Rules over the same cells have the same list of ranges.
    const statistics = new Map<Range[], Statistics>();
    this.rules = sheet.cf.map(rule => {
      const { ranges } = rule;
      const stats = keptAt(statistics, ranges, () => new Statistics(ranges, this.values));
      return { on: new RuleOnSheet(rule, this.values, counts, stats), ranges };
    });
  }

  /**
   * To be called at the beginning of a redraw: of many rules, few lie where the user looks. In a hurry, rules that have
   * yet to look through a long list aren't asked.
   */
  look(area: Range, { isInHurry = false } = {}) {
    this.area = area;
    const near = reaching(this.rules, area);
    this.near = Array.from({ length: area.c1 - area.c0 + 1 }, (_, i) =>
      reaching(near, { ...area, c0: area.c0 + i, c1: area.c0 + i }),
    );
    this.spent = 0;
    this.isInHurry = isInHurry;
    this.isUnfinished = false;
  }

  at(r: number, c: number): ConditionalLook | null {
    const rules = inRange(this.area, r, c) ? this.near[c - this.area.c0]! : this.rules;
    if (!rules.length) return null;
    const key = cellKey(r, c);
    const known = this.known.get(key);
    if (known !== undefined) return known;
    const start = performance.now();
    const end = start + REDRAW_MS - this.spent;
    let look: ConditionalLook | null | undefined;
    if (end > start)
      do look = this.evalCF(rules, r, c);
      while (look === undefined && !this.isInHurry && performance.now() < end);
    this.spent += performance.now() - start;
    if (look === undefined) {
      this.isUnfinished = true;
      return this.last.get(key) ?? null;
    }
    if (this.known.size >= MOST_KEPT) this.known.clear();
    this.known.set(key, look);
    return look;
  }

  /** The number format that a cell gets, however long that takes: what is copied is never drawn again. */
  formatAt(r: number, c: number): string | undefined {
    if (!this.hasFormats) return;
    this.isInHurry = false;
    let look = this.known.get(cellKey(r, c));
    while (look === undefined) look = this.evalCF(this.rules, r, c);
    return look?.numFmt;
  }

  /** Undefined while there is more to find out; asking again goes on with that. */
  private evalCF(rules: Near[], r: number, c: number): ConditionalLook | null | undefined {
    try {
      return this.lookOf(rules, r, c);
    } catch (error) {
      if (error !== NOT_YET) throw error;
      return undefined;
    }
  }
  /** The first rule that says something about a font, a fill and so on decides it. */
  private lookOf(rules: Near[], r: number, c: number): ConditionalLook | null {
    const value = this.values.getV(r, c);
    let look = null as ConditionalLook | null;
    for (const { on, ranges } of rules) {
      if (on.isUseless || !ranges.some(range => inRange(range, r, c))) continue;
      if (this.isInHurry && on.isSlow) throw NOT_YET;
      if (!on.isPrepared) on.prepare();
      const { type, stop } = on.rule;
      if (type === 'colorScale' || type === 'dataBar' || type === 'iconSet') {
        const measured = typeof value === 'number' ? on.measure(value) : null;
        look = measured && look ? { ...measured, ...look } : (measured ?? look);
        continue;
      }
      if (!on.matches({ r, c }, value)) continue;
      if (on.look) {
        const font = on.look.font && look?.font ? { ...on.look.font, ...look.font } : on.look.font;
        look = look ? { ...on.look, ...look, ...(font && { font }) } : on.look;
      }
      if (stop) break;
    }
    return look;
  }
}

const reaching = (rules: Near[], area: Range): Near[] =>
  rules
    .map(({ on, ranges }) => ({ on, ranges: ranges.filter(range => touches(range, area)) }))
    .filter(({ ranges }) => ranges.length);
