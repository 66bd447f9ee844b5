/** The formulas of a workbook by what they read. */
import { translateFormulaToR1C1 } from '@borgar/fx/xlsx';
import { addTo, keptAt } from '../../../shared/maps.ts';
import { firstFrom } from '../../../shared/sorted.ts';
import type { Tick } from '../reader/pace.ts';
import { COLS, cellAt, cellKey, ROWS, refOf } from '../reader/references.ts';
import { type Book, type CellRef, NO_RESULT_YET, type Range, type Sheet } from '../types.ts';
import { BookLanguage } from './book-language.ts';
import { type Ast, type Corner, treeOf } from './parse.ts';

interface Source {
  sheet: number;
  from: Corner;
  to: Corner;
}
/** Formulas of one sheet that read alike from where they stand. */
export interface Family {
  sheet: number;
  /** The first of their cells, for which all that follows is said. */
  origin: CellRef;
  /** Null where the formula isn't understood. */
  ast: Ast | null;
  sources: Source[];
  /** It may ask only where a cell is, even where it names itself. */
  asksPlace: boolean;
  /** Any cell may be among what it reads. */
  readsAnything: boolean;
  /** It has another result each day, so the one in the file says nothing about it. */
  isOfToday: boolean;
  /** It makes days of numbers, or numbers of days. */
  hasDays: boolean;
  /** It looks for a point or a comma in texts, which may be those of numbers in the language of its file. */
  seeksSigns: boolean;
  /** Ranges are calculated value by value, for one cell. */
  isEach: boolean;
  /** Totals leave it out. */
  isTotal: boolean;
  /** By `cellKey`, ascending. */
  cells: number[];
}
export interface Formula {
  family: Family;
  key: number;
}

const SEEKS_SIGNS = /\b(?:FIND|SEARCH|SUBSTITUTE)\(.*"[.,]"/s;

export class Families {
  private readonly all: Family[] = [];
  private readonly bySheet = new Map<number, Family[]>();
  /** Those that may read any cell. */
  private readonly open: Family[] = [];
  /** Formulas of which the file has no result. */
  readonly unsolved: Formula[] = [];
  /** The cells of each sheet that hold totals. */
  private readonly totals = new Map<number, Set<number>>();
  constructor(readonly book: Book) {}

  async readAll(tick: Tick) {
    const { book } = this;
    const sheets: Sheet[] = [];
    for (const [index, { type }] of book.sheets.entries()) {
      // One that can't be read has no totals that anybody sees.
      const sheet = type === 'sheet' && (await book.loadSheet(index).catch(() => null));
      if (sheet) sheets.push(sheet);
    }
    for (const sheet of sheets) {
      const { cells } = sheet;
      const known = new Map<string | number, Family>();
      const totals = new Set<number>();
      this.totals.set(sheet.index, totals);
      for (let r = 0; r <= sheet.maxR; r++) {
        const end = cells.end(r);
        for (let at = cells.from(r, 0); at < end; at++) {
          if (!cells.hasFormula(at)) continue;
          const c = cells.column(at);
          const formula = cells.formula(at)!;
          const { si } = formula;
          const type = isAlone(cells.arrays.at(r, c)) ? 'each' : formula.type;
          const isFollower = type === 'shared' && !formula.f;
          let family = isFollower ? known.get(si) : undefined;
          if (!family) {
            const { f, ...origin } = (isFollower && cells.sharedMaster(si)) || { f: formula.f, r, c };
            const text = type + translateFormulaToR1C1(f, refOf(origin.r, origin.c));
            family = known.get(text) ?? this.add(f, sheet.index, origin, type);
            known.set(text, family);
            if (isFollower) known.set(si, family);
          }
          family.cells.push(cellKey(r, c));
          if (family.isTotal) totals.add(cellKey(r, c));
          if (cells.value(at) === NO_RESULT_YET) this.unsolved.push({ family, key: cellKey(r, c) });
          await tick();
        }
        if (r % 64 === 0) await tick();
      }
    }
  }

  /** What formulas read that were just typed, each at its cell's `cellKey`. One may have been copied to thousands of cells. */
  typed(formulas: readonly (readonly [key: number, formula: string])[], sheet: number): Family[] {
    const known = new Map<string, Family>();
    for (const [key, formula] of [...formulas].sort(([a], [b]) => a - b)) {
      const cell = cellAt(key);
      const text = translateFormulaToR1C1(formula, refOf(cell.r, cell.c));
      keptAt(known, text, () => this.familyOf(formula, sheet, cell)).cells.push(key);
    }
    return [...known.values()];
  }
  /** Whether other programs may find something else: not all cells are known here, or days have other numbers. */
  mayDiffer({ sources, hasDays }: Family): boolean {
    const isCut = sources.some(({ sheet }) => this.book.loaded(sheet)?.truncated);
    return isCut || (this.book.env.date1904 && hasDays);
  }

  private add(formula: string, sheet: number, origin: CellRef, type: string): Family {
    const family = this.familyOf(formula, sheet, origin);
    family.isEach = type === 'each';
    family.seeksSigns = SEEKS_SIGNS.test(formula);
    if (/^(?:array|dataTable)$/.test(type)) family.ast = null; // it fills several cells
    if (type === 'dataTable') family.readsAnything = true; // it tries other values in cells that others read
    this.all.push(family);
    if (family.readsAnything) this.open.push(family);
    for (const index of new Set(family.sources.map(({ sheet }) => sheet))) addTo(this.bySheet, index, family);
    return family;
  }

  private familyOf(formula: string, sheet: number, origin: CellRef): Family {
    const flags = { asksPlace: false, readsAnything: false, isOfToday: false, hasDays: false };
    const kinds = { seeksSigns: false, isEach: false, isTotal: false };
    const family: Family = { sheet, origin, ast: null, sources: [], ...flags, ...kinds, cells: [] };
    family.ast = treeOf(formula, new BookLanguage(this.book, family));
    return family;
  }

  isTotal(sheet: number, key: number): boolean {
    return this.totals.get(sheet)?.has(key) ?? false;
  }

  /** Each formula that reads a cell, once for each time that it does. */
  *readersOf(sheet: number, key: number, typed: readonly Family[]): Generator<Formula> {
    const { r, c } = cellAt(key);
    for (const family of (this.bySheet.get(sheet) ?? []).concat(typed))
      for (const { sheet: index, from, to } of family.sources) {
        if (index !== sheet) continue;
        const [r0, r1] = readersAlong([from.r, from.fixedRow], [to.r, to.fixedRow], r, family.origin.r);
        const [c0, c1] = readersAlong([from.c, from.fixedColumn], [to.c, to.fixedColumn], c, family.origin.c);
        if (r0 > r1 || c0 > c1) continue;
        const { cells } = family;
        const end = cellKey(Math.min(ROWS, r1 + 1), 0);
        for (let at = firstFrom(cells, cellKey(Math.max(0, r0), 0)); cells[at]! < end; at++) {
          const column = cells[at]! % COLS;
          if (column >= c0 && column <= c1) yield { family, key: cells[at]! };
        }
      }
  }
  /** Those that may read any cell, or all. */
  *each(kind: 'open' | 'all'): Generator<Formula> {
    for (const family of this[kind]) for (const key of family.cells) yield { family, key };
  }
}

const isAlone = (area: Range | undefined) => !!area && area.r0 === area.r1 && area.c0 === area.c1;

type End = [at: number, isFixed: boolean];
/** Of a formula that stands at `origin`: from where to where, along rows or columns, it reads a place. */
function readersAlong([a, isFixedA]: End, [b, isFixedB]: End, place: number, origin: number): Span {
  if (isFixedA && isFixedB) return place >= Math.min(a, b) && place <= Math.max(a, b) ? ALL : NONE;
  if (!isFixedA && !isFixedB) return [place + origin - Math.max(a, b), place + origin - Math.min(a, b)];
  const fixed = isFixedA ? a : b;
  const edge = place + origin - (isFixedA ? b : a);
  if (fixed === place) return ALL;
  return fixed < place ? [edge, Infinity] : [-Infinity, edge];
}
type Span = [from: number, to: number];
const ALL: Span = [-Infinity, Infinity];
const NONE: Span = [0, -1];
