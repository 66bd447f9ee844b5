import { parseA1Ref, parseStructRef, type ReferenceIdentifier } from '@borgar/fx/xlsx';
import { isFunctionName } from '../../../shared/office/function-names.ts';
import { inRange } from '../reader/references.ts';
import type { Book } from '../types.ts';
import type { Family } from './families.ts';
import { ASKS_PLACE } from './fault.ts';
import { LEDGER } from './ledger.ts';
import { areaOf, indexOfSheet, isSameName, namedFormula } from './names.ts';
import { type Ast, type Language, placeOf, type Reference, treeOf } from './parse.ts';

/** Names may stand for other names, and for themselves. */
const MOST_NAMES = 20;
const MAY_LEAD_ANYWHERE = new Set(['INDIRECT', 'OFFSET']);
const ARE_OF_TODAY = new Set(['TODAY', 'NOW']);
const ARE_TOTALS = new Set(['SUBTOTAL', 'AGGREGATE']);
/** So begin, in files, the names that a formula gives its own values, and functions that it hands on to others. */
const STANDS_FOR_NO_CELLS = /^_xl(?:pm|eta)\./i;
const MAKE_DAYS = new Set(['TODAY', 'NOW', 'DATE', 'TEXT']);

/** What the formulas of a workbook speak of. It notes in their family which cells they read. */
export class BookLanguage implements Language {
  readonly functions = LEDGER;
  readonly isOfCells = true;
  constructor(
    private readonly book: Book,
    private readonly family: Family,
    /** Where places without a sheet lie. */
    private readonly sheet = family.sheet,
    /** In how many names the formula stands. */
    private readonly depth = 0,
  ) {}

  called(name: string) {
    const { family } = this;
    if (ASKS_PLACE.test(name)) family.asksPlace = true;
    if (MAY_LEAD_ANYWHERE.has(name)) family.readsAnything = true;
    if (ARE_OF_TODAY.has(name)) family.isOfToday = true;
    if (ARE_TOTALS.has(name)) family.isTotal = true;
    if (MAKE_DAYS.has(name) || this.functions.get(name)?.takes.includes('day')) family.hasDays = true;
  }
  isMisspelt(name: string): boolean {
    return !isFunctionName(name) && !namedFormula(this.book.definedNames, name, this.sheet);
  }
  puzzled() {
    this.family.readsAnything = true;
  }

  refer({ kind, value }: ReferenceIdentifier): Ast[] {
    if (kind === 'table') return this.columns(value);
    const found = parseA1Ref(value);
    // Files call themselves [0]. Cells of other files don't change here.
    if (!found || (found.workbookName && found.workbookName !== '0')) return [];
    const isHere = !found.sheetName && !found.workbookName;
    const sheets = isHere ? [this.sheet] : this.sheetsNamed(found.sheetName ?? '');
    if ('name' in found) return this.named(found.name, sheets);
    const place = placeOf(found.range);
    // Some names mean another place in each cell.
    const isFixed = [place.from, place.to].every(
      corner => !corner || (corner.fixedRow && corner.fixedColumn),
    );
    if (this.depth && !isFixed) this.puzzled();
    return this.depth && !isFixed ? [] : sheets.map(sheet => this.read({ ...place, sheet }));
  }
  private read(place: Reference & { sheet: number }): Ast {
    const { from, to = from, sheet } = place;
    this.family.sources.push({ sheet, from, to });
    return place;
  }

  /** "Tháng 1:Tháng 3" are three sheets. */
  private sheetsNamed(name: string): number[] {
    const { sheets } = this.book;
    const ends = name.split(':').map(end => indexOfSheet(this.book, end));
    if (ends.includes(-1)) return [];
    const [first, last] = [Math.min(...ends), Math.max(...ends)];
    return sheets.slice(first, last + 1).flatMap(({ type }, i) => (type === 'sheet' ? first + i : []));
  }

  private named(name: string, [sheet]: number[]): Ast[] {
    if (STANDS_FOR_NO_CELLS.test(name)) return [];
    const meant = namedFormula(this.book.definedNames, name, sheet);
    if (!meant) return this.columns(`${name}[]`);
    if (this.depth === MOST_NAMES) throw new Error('names');
    const { book, family } = this;
    const tree = treeOf(meant, new BookLanguage(book, family, sheet, this.depth + 1));
    return tree ? [tree] : [];
  }

  /** Of a table, or of that in which the formula stands. */
  private columns(text: string): Ast[] {
    const named = parseStructRef(text) ?? {};
    const { origin } = this.family;
    for (const index of this.book.sheets.keys()) {
      const tables = this.book.loaded(index)?.tables ?? [];
      const table = tables.find(({ name, g }) =>
        named.table ? isSameName(name, named.table) : index === this.sheet && inRange(g, origin.r, origin.c),
      );
      const area = table && areaOf(table, named, origin.r);
      if (!area) continue;
      const corner = (r: number, c: number) => ({
        r,
        c,
        fixedRow: !named.sections?.includes('this row'),
        fixedColumn: true,
      });
      const from = corner(area.r0, area.c0);
      const to = corner(area.r1, area.c1);
      const mayGrow = to.fixedRow && area.r1 === table.g.r1 && !table.totals;
      if (mayGrow) Object.defineProperty(to, 'r', { get: () => table.g.r1 });
      const isCell = !mayGrow && area.r0 === area.r1 && area.c0 === area.c1;
      return [this.read({ kind: 'ref', from, ...(!isCell && { to }), sheet: index })];
    }
    this.puzzled();
    return [];
  }
}
