import { keptAt } from '../../../shared/maps.ts';
import { otherSign } from '../../../shared/office/notation.ts';
import { type Language, signsIn } from '../../../shared/office/number-signs.ts';
import { performance } from '../../../shared/web.ts';
import type { EditsBySheet } from '../edits/cell-edits.ts';
import type { TableEnds } from '../edits/table-rows.ts';
import type { CellEdit } from '../edits/typed.ts';
import { makeCtl, type Tick } from '../reader/pace.ts';
import { COLS, cellAt, cellKey, ROWS } from '../reader/references.ts';
import type { Book, CellRef } from '../types.ts';
import { unwrap } from './arguments.ts';
import { evalAst } from './evaluate.ts';
import { refuse } from './exact.ts';
import { Families, type Family, type Formula } from './families.ts';
import { NOT_YET } from './long-work.ts';
import type { Place } from './moved.ts';
import { RangeValue, SheetValues } from './sheet-values.ts';
import { CellError, CIRCULAR, heldAfter, isUnknown, NO_SUCH_NAME, type Scalar, UNKNOWN } from './values.ts';

/** What cells hold in place of what was read: by sheet, and by `cellKey`. */
export type Results = Map<number, Map<number, Scalar>>;

export type CellPlace = CellRef & { sheet: number };

/** Nobody waits longer for a save. What isn't calculated by then is left to other programs. */
const LONGEST_MS = 8000;
/** Nor would memory hold more cells: a small file may say that one formula fills billions. */
const MOST_CELLS = 1_000_000;

/** A cell that was typed into, or whose formula reads one that has changed. */
interface ChangedCell {
  sheet: number;
  key: number;
  /** None where a value was typed. */
  family: Family | null;
  isTyped: boolean;
  /** How often it reads cells that aren't settled yet. */
  waits: number;
  /** One of them has no result. */
  isDoubtful: boolean;
}

/**
 * What the formulas of a workbook give since cells were edited. A result counts only if the formula also gave what the
 * file held before; elsewhere stands `NO_RESULT_YET`, and other programs calculate it.
 */
export class Calculator {
  private families?: Promise<Families>;
  /** The cells as they were read. */
  private readonly before = new Map<number, SheetValues>();
  private readonly trusted = new Map<number, Trust>();
  constructor(private readonly book: Book) {}

  /** Null when `isCurrent` says that nobody waits for it any more. */
  async resultsOf(
    edits: EditsBySheet,
    isCurrent = () => true,
    ends: TableEnds = new Map(),
  ): Promise<Results | null> {
    const tick = makeCtl();
    this.families ??= this.readFamilies();
    const families = await this.families;
    if (!isCurrent()) return null;
    for (const index of this.book.sheets.keys())
      for (const { name, g, end } of this.book.loaded(index)?.tables ?? []) g.r1 = ends.get(name) ?? end;
    const trustOf = (formula: Formula) => this.trustOf(formula, families, tick);
    return new Calculation(families, tick, trustOf, isCurrent).run(edits);
  }

  /** The cells whose formulas read some of an area, each once. */
  async readersOf({ sheet, area }: Place, edits: EditsBySheet): Promise<CellPlace[]> {
    const tick = makeCtl();
    this.families ??= this.readFamilies();
    const families = await this.families;
    const typed = [...edits].flatMap(([sheet, cells]) => typedIn(families, sheet, cells));
    const found = new Map<number, CellPlace>();
    for (let r = area.r0; r <= area.r1; r++)
      for (let c = area.c0; c <= area.c1; c++) {
        for (const { family, key } of families.readersOf(sheet, cellKey(r, c), typed))
          found.set(idOf(family.sheet, key), { sheet: family.sheet, ...cellAt(key) });
        await tick();
      }
    return [...found.values()];
  }

  private async readFamilies(): Promise<Families> {
    const families = new Families(this.book);
    await families.readAll(makeCtl());
    return families;
  }

  private async trustOf({ family, key }: Formula, families: Families, tick: Tick): Promise<Trust> {
    const id = idOf(family.sheet, key);
    const known = this.trusted.get(id);
    if (known !== undefined) return known;
    const valuesOf = (index: number) =>
      keptAt(this.before, index, () => new SheetValues(this.book.loaded(index)!));
    const { r, c } = cellAt(key);
    const stored = valuesOf(family.sheet).getV(r, c);
    let trust: Trust = 'unproven';
    if (!family.isOfToday && !isUnknown(stored)) {
      const isTotal = (sheet: number, key: number) => families.isTotal(sheet, key);
      const workbook = { valuesOf, families, tick, isTotal, isProven: true };
      const isGiven = async (language?: Language) =>
        isSame(await resultOf({ family, key }, { ...workbook, language }), stored);
      if (await isGiven()) trust = 'proven';
      else trust = (await isGiven(otherLanguage(languageOf(family, this.book.env)))) ? 'foreign' : 'wrong';
    }
    this.trusted.set(id, trust);
    return trust;
  }
}

const typedIn = (families: Families, sheet: number, cells: ReadonlyMap<number, CellEdit>): Family[] =>
  families.typed(
    [...cells].flatMap(([key, edit]) => (edit.t === 'f' ? [[key, edit.v] as const] : [])),
    sheet,
  );

/**
 * Whether a formula also gave what the file holds, maybe in a program whose texts have the signs of another language. Some have no
 * result there, or one of another day.
 */
type Trust = 'proven' | 'foreign' | 'unproven' | 'wrong';
/** What stands in a file goes on finding the signs that it looks for. */
const languageOf = ({ seeksSigns }: Family, env: Language): Language => (seeksSigns ? {} : env);
const otherLanguage = (own: Language): Language => ({ decimal: otherSign(signsIn(own)[1]) });

const CELLS = ROWS * COLS;
const idOf = (sheet: number, key: number) => sheet * CELLS + key;

const isSame = (a: Scalar, b: Scalar) => {
  if (typeof a === 'number' && typeof b === 'number')
    return Math.abs(a - b) <= 1e-9 * Math.max(1, Math.abs(b));
  if (a instanceof CellError) return b instanceof CellError && a.text === b.text;
  return (a ?? '') === (b ?? '');
};

interface Workbook {
  valuesOf(sheet: number): SheetValues;
  families: Families;
  tick: Tick;
  isProven: boolean;
  /** That of the window unless it's another one. */
  language?: Language | undefined;
  /** The same unless the formula is of another one. */
  codeLanguage?: Language | undefined;
  isTotal(sheet: number, key: number): boolean;
}

async function resultOf({ family, key }: Formula, workbook: Workbook): Promise<Scalar> {
  const { valuesOf, families, tick, isProven, isTotal } = workbook;
  const { language = languageOf(family, families.book.env), codeLanguage = language } = workbook;
  if (!family.ast) return UNKNOWN;
  const context = {
    sheet: valuesOf(family.sheet),
    cell: cellAt(key),
    origin: family.origin,
    language,
    codeLanguage,
    isExact: true,
    isProven,
    isEach: family.isEach,
    isTotal: ({ sheet }: SheetValues, r: number, c: number) => isTotal(sheet.index, cellKey(r, c)),
    sheetAt: (index: number) => (families.book.loaded(index) ? valuesOf(index) : refuse()),
  };
  for (;;)
    try {
      const value = evalAst(family.ast, context);
      const first = family.isEach ? unwrap(value) : value;
      return first instanceof RangeValue ? UNKNOWN : (first ?? 0); // an empty cell counts as 0
    } catch (error) {
      if (error !== NOT_YET) return UNKNOWN;
      await tick();
    }
}

/** Finds all cells that hang on the edited ones, and then their results, each once those that it reads are known. */
class Calculation {
  private readonly results: Results = new Map();
  private readonly values = new Map<number, SheetValues>();
  private readonly settled = new Map<number, SheetValues>();
  /** Those that read a cell which was settled since ways were last looked for. */
  private nearer?: Set<ChangedCell>;
  private readonly all = new Map<number, ChangedCell>();
  private readonly cells: ChangedCell[] = [];
  private readonly typed: Family[] = [];
  private readonly end = performance.now() + LONGEST_MS;
  private steps = 0;
  constructor(
    private readonly families: Families,
    private readonly tick: Tick,
    private readonly trustOf: (formula: Formula) => Promise<Trust>,
    private readonly isCurrent: () => boolean,
  ) {}

  /** Null when another one has begun meanwhile. */
  async run(edits: EditsBySheet): Promise<Results | null> {
    for (const [sheet, cells] of edits) {
      const typed = typedIn(this.families, sheet, cells);
      this.typed.push(...typed);
      const familyOf = new Map(typed.flatMap(family => family.cells.map(key => [key, family] as const)));
      for (const [key, edit] of cells)
        this.add({ sheet, key, family: familyOf.get(key) ?? null, isTyped: true }, heldAfter(edit));
    }
    if (await this.findAll(edits.size > 0)) await this.settleAll();
    return this.isCurrent() ? this.results : null;
  }

  private add(cell: Pick<ChangedCell, 'sheet' | 'key' | 'family' | 'isTyped'>, value: Scalar): ChangedCell {
    if (this.cells.length === MOST_CELLS) throw new Error('too many cells');
    const changed = { ...cell, waits: 0, isDoubtful: false };
    this.all.set(idOf(cell.sheet, cell.key), changed);
    this.cells.push(changed);
    keptAt(this.results, cell.sheet, () => new Map<number, Scalar>()).set(cell.key, value);
    return changed;
  }

  /** Null for a formula that isn't calculated again, also where something was typed in its place. */
  private known({ family, key }: Formula): ChangedCell | null {
    const cell = this.all.get(idOf(family.sheet, key));
    return !cell || (cell.isTyped && cell.family !== family) ? null : cell;
  }
  private cellOf(formula: Formula): ChangedCell | null {
    const { family, key } = formula;
    const { sheet } = family;
    if (this.all.has(idOf(sheet, key))) return this.known(formula);
    // One formula may fill several cells. They are left to other programs.
    const cell = cellAt(key);
    const area = this.families.book.loaded(sheet)!.cells.arrays.at(cell.r, cell.c);
    for (let r = area?.r0 ?? 0; area && r <= area.r1; r++)
      for (let c = area.c0; c <= area.c1; c++)
        if (cellKey(r, c) !== key && !this.all.has(idOf(sheet, cellKey(r, c))))
          this.add({ sheet, key: cellKey(r, c), family: null, isTyped: false }, UNKNOWN);
    return this.add({ sheet, key, family, isTyped: false }, UNKNOWN);
  }

  /** False when that takes too long. */
  private async findAll(hasEdits: boolean): Promise<boolean> {
    if (hasEdits) await this.doubt('open');
    if (!(await this.findReaders(0, formula => this.cellOf(formula)))) {
      if (this.isCurrent()) await this.doubt('all'); // any formula may be an old one
      return false;
    }
    const count = this.cells.length;
    for (const formula of this.families.unsolved) this.cellOf(formula);
    // What the file holds of others was found by a program that knew what these give.
    return this.findReaders(count, formula => this.known(formula));
  }
  private async findReaders(from: number, cellOf: (formula: Formula) => ChangedCell | null) {
    const { families, cells, typed } = this;
    for (let at = from; at < cells.length; at++) {
      const { sheet, key } = cells[at]!;
      for (const formula of families.readersOf(sheet, key, typed)) {
        const reader = cellOf(formula);
        if (reader) reader.waits++;
        if (await this.isOver()) return false;
      }
      if (await this.isOver()) return false;
    }
    return true;
  }
  private async doubt(kind: 'open' | 'all') {
    for (const formula of this.families.each(kind)) {
      const cell = this.cellOf(formula);
      if (cell) cell.isDoubtful = true;
      if (++this.steps % 64 === 0) await this.tick();
    }
  }
  private async isOver(): Promise<boolean> {
    if (++this.steps % 64) return false;
    await this.tick();
    return this.isLate();
  }
  private isLate(): boolean {
    return !this.isCurrent() || performance.now() > this.end;
  }

  private async settleAll() {
    const ready = this.cells.filter(({ waits }) => !waits);
    for (let at = 0; at < ready.length || (await this.findWays(ready)); at++) {
      const cell = ready[at]!;
      const value = await this.settle(cell);
      for (const formula of this.families.readersOf(cell.sheet, cell.key, this.typed)) {
        const reader = this.known(formula);
        if (reader && isUnknown(value)) reader.isDoubtful = true;
        if (reader && !--reader.waits) ready.push(reader);
        else if (reader) this.nearer?.add(reader);
        if (await this.isOver()) return;
      }
      if (await this.isOver()) return;
    }
    if (this.isLate()) return;
    if (this.families.book.env.isIterated) return;
    for (const { sheet, key, waits } of this.cells)
      if (waits > 0) this.results.get(sheet)!.set(key, CIRCULAR);
  }

  /**
   * Where nothing else is ready: a formula with IF may read only settled cells, though it names others. Two amounts may each be
   * calculated of whichever was typed.
   */
  private async findWays(ready: ChangedCell[]): Promise<boolean> {
    const count = ready.length;
    const tried = this.nearer ?? this.cells;
    this.nearer = new Set();
    for (const cell of tried) {
      if (cell.waits <= 0) continue;
      if (!isUnknown(await this.settle(cell, index => this.settledOf(index)))) {
        cell.waits = 0;
        ready.push(cell);
      }
      if (await this.isOver()) return false;
    }
    return ready.length > count || this.passPlaces(ready);
  }
  /** Whatever only asks where cells are, or chooses one of them, closes no circle. */
  private passPlaces(ready: ChangedCell[]): boolean {
    const asking = this.cells.filter(({ waits, family }) => waits > 0 && family?.asksPlace);
    for (const cell of asking) Object.assign(cell, { waits: 0, isDoubtful: true });
    ready.push(...asking);
    return asking.length > 0;
  }

  private async settle(
    { sheet, key, family, isTyped, isDoubtful }: ChangedCell,
    valuesOf = (index: number) => this.valuesOf(index),
  ): Promise<Scalar> {
    const results = this.results.get(sheet)!;
    if (!family) return results.get(key)!;
    const formula = { family, key };
    const { book } = this.families;
    if (isDoubtful || !family.ast || !book.loaded(sheet) || book.env.isRounded) return UNKNOWN;
    const trust = isTyped ? 'unproven' : await this.trustOf(formula);
    const isProven = trust === 'proven' || trust === 'foreign';
    if (trust === 'wrong' || (!isProven && this.families.mayDiffer(family))) return UNKNOWN;
    const foreign = trust === 'foreign' ? otherLanguage(languageOf(family, book.env)) : undefined;
    const workbook: Workbook = {
      language: family.seeksSigns ? foreign : undefined,
      codeLanguage: foreign,
      valuesOf,
      families: this.families,
      tick: this.tick,
      isProven,
      isTotal: (sheet, key) => {
        const cell = this.all.get(idOf(sheet, key));
        return cell?.isTyped ? !!cell.family?.isTotal : this.families.isTotal(sheet, key);
      },
    };
    let value = await resultOf(formula, workbook);
    // It may read texts that are no numbers here.
    if (foreign && isUnknown(value)) value = await resultOf(formula, { ...workbook, language: foreign });
    // Some offices have functions of their own, which only the program knows that wrote the file.
    if (value === NO_SUCH_NAME && !isTyped && !isProven) return UNKNOWN;
    results.set(key, value);
    this.valuesOf(sheet).renew(cellAt(key));
    return value;
  }
  private valuesOf(index: number): SheetValues {
    const { families, results } = this;
    return keptAt(
      this.values,
      index,
      () => new SheetValues(families.book.loaded(index)!, results.get(index)),
    );
  }
  /** Reading any other cell is refused. */
  private settledOf(index: number): SheetValues {
    return keptAt(this.settled, index, () => {
      const results = this.results.get(index) ?? new Map<number, Scalar>();
      const get = (key: number) => (isUnknown(results.get(key)) ? refuse() : results.get(key));
      const settled = { size: results.size, get, [Symbol.iterator]: () => results.entries() };
      return new SheetValues(this.families.book.loaded(index)!, settled);
    });
  }
}
