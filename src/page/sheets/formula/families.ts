/** The formulas of a workbook by what they read. */
import { firstFrom } from '../../../shared/sorted.ts';
import { colName } from '../../viewer/grid/column-name.ts';
import type { Tick } from '../reader/pace.ts';
import { COLS, cellKey, ROWS } from '../reader/references.ts';
import { type Book, type CellRef, NO_RESULT_YET, type Range, type Sheet } from '../types.ts';
import { LEDGER } from './ledger.ts';
import { type Ast, type Corner, parseFormula, reference } from './parse.ts';
import { formulaText, shiftFormula } from './shift.ts';

/** Formulas are compared as they would read here, so that all of a filled column are the same one. */
export const MIDDLE: CellRef = { r: ROWS / 2, c: COLS / 2 };

interface Source {
  sheet: number;
  from: Corner;
  to: Corner;
}
/** Formulas of one sheet that read alike from where they stand. */
export interface Family {
  sheet: number;
  sources: Source[];
  /** Written for `MIDDLE`; null where it isn't understood. */
  ast: Ast | null;
  /** Any cell may be among what it reads. */
  readsAnything: boolean;
  /** It has another result each day, so the one in the file says nothing about it. */
  isOfToday: boolean;
  isTotal: boolean;
  /** By `cellKey`, ascending. */
  cells: number[];
}
export interface Formula {
  family: Family;
  key: number;
}

const COLUMN = String.raw`\$?[a-z]{1,3}`;
const CELL = String.raw`${COLUMN}\$?\d{1,7}`;
const ROW = String.raw`\$?\d{1,7}`;
const NAME = String.raw`[\p{L}_\\][\p{L}\p{N}_.]*`;
/** Texts; places, which may lie in another sheet; columns of tables; and names of the workbook. */
const PARTS = new RegExp(
  [
    '"[^"]*"',
    String.raw`(?:('(?:[^']|'')+'|${NAME})!)?(?<![\p{L}\p{N}_.$])(?:(${CELL})(?::(${CELL}))?|(${COLUMN}):(${COLUMN})|(${ROW}):(${ROW}))(?![\p{L}\p{N}_(!.[])`,
    String.raw`(${NAME})?(\[(?:[^[\]]|\[[^\]]*\])*\])`,
    String.raw`(${NAME})(?![\p{L}\p{N}_.(!])`,
  ].join('|'),
  'giu',
);
const COLUMN_OF_TABLE =
  /^\[(?:\[(#This Row|#Totals|#Data)\],\s*|(@))?\[?((?:'.|[^[\]'#@:,])(?:'.|[^[\]'])*)\]?\]$/;
/** What a formula reads can't be told from its text: these functions, cells of several sheets, and what lies too far. */
const FAR = ' #FAR!';
const READS_ANYTHING = /\b(?:INDIRECT|OFFSET)\s*\(|:\s*(?:'[^']*'|[\p{L}_][\p{L}\p{N}_.]*)!|#FAR!/iu;
const IS_OF_TODAY = /\b(?:TODAY|NOW)\s*\(/i;
const HAS_DAYS = /\b(?:DAY|MONTH|YEAR|WEEKDAY|TODAY|NOW|E?DATE|EOMONTH|DATEDIF|(?:NET)?WORKDAYS?|TEXT)\s*\(/i;
const MOST_NAMES = 100;

const IS_TOTAL = /\b(?:SUBTOTAL|AGGREGATE)\s*\(/i;

export class Families {
  private readonly all: Family[] = [];
  private readonly bySheet = new Map<number, Family[]>();
  /** Those that may read any cell. */
  private readonly open: Family[] = [];
  /** Formulas of which the file has no result. */
  private readonly unsolved: Family[] = [];
  private readonly sheetNumbers: ReadonlyMap<string, number>;
  /** The cells of each sheet that hold totals, which other totals leave out. */
  private readonly totals = new Map<number, Set<number>>();
  constructor(
    private readonly book: Book,
    readonly sheets: ReadonlyMap<number, Sheet>,
  ) {
    this.sheetNumbers = new Map(book.sheets.map(({ name }, index) => [name.toLowerCase(), index]));
  }

  async readAll(tick: Tick) {
    for (const sheet of this.sheets.values()) {
      const { cells } = sheet;
      const known = new Map<string | number, Family>();
      const unsolved = new Map<Family, Family>();
      const totals = new Set<number>();
      this.totals.set(sheet.index, totals);
      for (let r = 0; r <= sheet.maxR; r++) {
        const end = cells.end(r);
        for (let at = cells.from(r, 0); at < end; at++) {
          if (!cells.hasFormula(at)) continue;
          const c = cells.column(at);
          const formula = cells.formula(at)!;
          const isFollower = formula.type === 'shared' && !formula.f;
          const mark = isFollower ? formula.si : inMiddle(formula.f, r, c);
          let family = known.get(mark);
          if (!family) {
            const text = isFollower ? inMiddle(formulaText(cells, r, c, formula), r, c) : String(mark);
            family = known.get(text) ?? this.add(text, sheet.index, formula.type);
            known.set(mark, family).set(text, family);
          }
          family.cells.push(cellKey(r, c));
          if (family.isTotal) totals.add(cellKey(r, c));
          if (cells.value(at) === NO_RESULT_YET) {
            const own = unsolved.get(family) ?? { ...family, cells: [] };
            unsolved.set(family, own);
            own.cells.push(cellKey(r, c));
          }
          await tick();
        }
        if (r % 64 === 0) await tick();
      }
      this.unsolved.push(...unsolved.values());
    }
  }

  /** What a formula that was just typed reads. */
  typed(formula: string, sheet: number, key: number): Family {
    const family = this.familyOf(inMiddle(formula, Math.floor(key / COLS), key % COLS), sheet);
    family.cells.push(key);
    // Nothing tells whether the result is right: not all cells are known, or days have other numbers.
    const isCut = family.sources.some(({ sheet }) => this.sheets.get(sheet)?.truncated);
    if (isCut || (this.book.env.date1904 && HAS_DAYS.test(formula))) family.ast = null;
    return family;
  }

  private add(text: string, sheet: number, type: string): Family {
    const family = this.familyOf(text, sheet);
    if (type && type !== 'shared') family.ast = null;
    this.all.push(family);
    if (family.readsAnything) this.open.push(family);
    for (const index of new Set(family.sources.map(({ sheet }) => sheet))) {
      const list = this.bySheet.get(index) ?? [];
      this.bySheet.set(index, list);
      list.push(family);
    }
    return family;
  }

  private familyOf(formula: string, sheet: number): Family {
    const text = this.withoutNames(formula, sheet);
    const sources: Source[] = [];
    for (const found of text.matchAll(PARTS)) {
      const [, name, , , , , , , table, columns] = found;
      const place = placeOf(found);
      if (place) {
        const index = name === undefined ? sheet : this.sheetNamed(name);
        if (index !== undefined) sources.push({ sheet: index, ...place });
      } else if (columns) sources.push(...this.tableCells(table, sheet));
    }
    let ast: Ast | null = null;
    try {
      ast = parseFormula(text, { hasSheets: true, functions: LEDGER });
    } catch {
      // Its result is left to other programs.
    }
    const bare = text.replace(/"[^"]*"/g, '""');
    return {
      sheet,
      sources,
      ast,
      readsAnything: READS_ANYTHING.test(bare),
      isOfToday: IS_OF_TODAY.test(bare),
      isTotal: IS_TOTAL.test(bare),
      cells: [],
    };
  }

  isTotal(sheet: number, key: number): boolean {
    return this.totals.get(sheet)?.has(key) ?? false;
  }

  sheetNamed(name: string): number | undefined {
    return this.sheetNumbers.get(name.replace(/^'|'$/g, '').replaceAll("''", "'").toLowerCase());
  }

  /** With what the workbook's names stand for in their place. */
  private withoutNames(formula: string, sheet: number): string {
    const { definedNames } = this.book;
    let left = MOST_NAMES;
    const replaced = (text: string): string =>
      text.replace(PARTS, (found, ...groups: (string | undefined)[]) => {
        if (groups[8]) return this.columnOf(groups[7], groups[8], sheet) ?? found;
        const name = groups[9]?.toLowerCase();
        if (!name) return found;
        const known = definedNames.filter(known => known.name.toLowerCase() === name);
        const meant = known.find(({ local }) => local === sheet) ?? known.find(({ local }) => local < 0);
        if (!meant) return found;
        // Some names mean another place in each cell.
        return left-- > 0 && shiftFormula(meant.ref, 1, 1) === meant.ref ? `(${replaced(meant.ref)})` : FAR;
      });
    return replaced(formula);
  }

  /** The cells of one column: all, that of the totals, or that in the formula's own row. */
  private columnOf(name: string | undefined, text: string, sheet: number): string | null {
    const [, part, own, column] = COLUMN_OF_TABLE.exec(text) ?? [];
    if (!column) return null;
    for (const { index, name: title, tables } of this.sheets.values())
      for (const { name: known, g, header, totals, columns } of tables) {
        if (name ? known.toLowerCase() !== name.toLowerCase() : index !== sheet) continue;
        const c = columns.indexOf(column.replace(/'(.)/g, '$1'));
        if (c < 0) continue;
        const place = `'${title.replaceAll("'", "''")}'!$${colName(g.c0 + c)}`;
        if (own || part === '#This Row') return `${place}${MIDDLE.r + 1}`;
        if (part === '#Totals') return totals ? `${place}$${g.r1 + 1}` : null;
        return `${place}$${g.r0 + header + 1}:$${colName(g.c0 + c)}$${g.r1 - totals + 1}`;
      }
    return null;
  }

  /** Of a table, or of all in the formula's own sheet. */
  private tableCells(name: string | undefined, sheet: number): Source[] {
    return [...this.sheets.values()].flatMap(({ index, tables }) =>
      tables
        .filter(table => (name ? table.name.toLowerCase() === name.toLowerCase() : index === sheet))
        .map(({ g }) => ({ sheet: index, ...cornersOf(g) })),
    );
  }

  /** Each formula that reads a cell, once for each time that it does. */
  *readersOf(sheet: number, key: number, typed: readonly Family[]): Generator<Formula> {
    const [r, c] = [Math.floor(key / COLS), key % COLS];
    for (const family of [...(this.bySheet.get(sheet) ?? []), ...typed])
      for (const { sheet: index, from, to } of family.sources) {
        if (index !== sheet) continue;
        const [r0, r1] = readersAlong([from.r, from.fixedRow], [to.r, to.fixedRow], r, MIDDLE.r);
        const [c0, c1] = readersAlong([from.c, from.fixedColumn], [to.c, to.fixedColumn], c, MIDDLE.c);
        if (r0 > r1 || c0 > c1) continue;
        const { cells } = family;
        const end = cellKey(Math.min(ROWS, r1 + 1), 0);
        for (let at = firstFrom(cells, cellKey(Math.max(0, r0), 0)); cells[at]! < end; at++) {
          const column = cells[at]! % COLS;
          if (column >= c0 && column <= c1) yield { family, key: cells[at]! };
        }
      }
  }
  /** Those that may read any cell, those without a result, or all. */
  *each(kind: 'open' | 'unsolved' | 'all'): Generator<Formula> {
    for (const family of this[kind]) for (const key of family.cells) yield { family, key };
  }
}

function inMiddle(formula: string, r: number, c: number): string {
  const moved = shiftFormula(formula, MIDDLE.r - r, MIDDLE.c - c);
  return moved.split('#REF!').length > formula.split('#REF!').length ? `${moved}${FAR}` : moved;
}

function placeOf([, , from, to, first, last, top, bottom]: RegExpMatchArray) {
  if (top) {
    const row = (text: string, c: number): Corner => ({
      r: Number(text.replace('$', '')) - 1,
      c,
      fixedRow: text.startsWith('$'),
      fixedColumn: true,
    });
    return { from: row(top, 0), to: row(bottom!, COLS - 1) };
  }
  const place = first ? reference(first, last, true) : from ? reference(from, to) : null;
  return place && { from: place.from, to: place.to ?? place.from };
}

function cornersOf({ r0, c0, r1, c1 }: Range) {
  const fixed = { fixedRow: true, fixedColumn: true };
  return { from: { r: r0, c: c0, ...fixed }, to: { r: r1, c: c1, ...fixed } };
}

type End = [at: number, isFixed: boolean];
/** Of a formula written for `middle`: from where to where, along rows or columns, it reads a place. */
function readersAlong([a, isFixedA]: End, [b, isFixedB]: End, place: number, middle: number): Span {
  if (isFixedA && isFixedB) return place >= Math.min(a, b) && place <= Math.max(a, b) ? ALL : NONE;
  if (!isFixedA && !isFixedB) return [place + middle - Math.max(a, b), place + middle - Math.min(a, b)];
  const fixed = isFixedA ? a : b;
  const edge = place + middle - (isFixedA ? b : a);
  if (fixed === place) return ALL;
  return fixed < place ? [edge, Infinity] : [-Infinity, edge];
}
type Span = [from: number, to: number];
const ALL: Span = [-Infinity, Infinity];
const NONE: Span = [0, -1];
