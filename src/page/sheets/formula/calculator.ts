import { keptAt } from '../../../shared/maps.ts';
import { performance } from '../../../shared/web.ts';
import type { EditsBySheet } from '../edits/cell-edits.ts';
import { makeCtl, type Tick } from '../reader/pace.ts';
import { COLS, cellAt, cellKey, ROWS } from '../reader/references.ts';
import type { Book } from '../types.ts';
import { unwrap } from './arguments.ts';
import { evalAst } from './evaluate.ts';
import { refuse } from './exact.ts';
import { Families, type Family, type Formula } from './families.ts';
import { NOT_YET } from './long-work.ts';
import { RangeValue, SheetValues } from './sheet-values.ts';
import { CellError, isUnknown, type Scalar, typedValue, UNKNOWN } from './values.ts';

/** What cells hold in place of what was read: by sheet, and by `cellKey`. */
export type Results = Map<number, Map<number, Scalar>>;

/** Nobody waits longer for a save. What isn't calculated by then is left to other programs. */
const LONGEST_MS = 8000;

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
  async resultsOf(edits: EditsBySheet, isCurrent = () => true): Promise<Results | null> {
    const tick = makeCtl();
    this.families ??= this.readFamilies();
    const families = await this.families;
    if (!isCurrent()) return null;
    const trustOf = (formula: Formula) => this.trustOf(formula, families, tick);
    return new Calculation(families, tick, trustOf, isCurrent).run(edits);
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
      const again = await resultOf({ family, key }, { valuesOf, families, tick, isTotal, isProven: true });
      trust = isSame(again, stored) ? 'proven' : 'wrong';
    }
    this.trusted.set(id, trust);
    return trust;
  }
}

/** Whether a formula also gave what the file holds. Some have no result there, or one of another day. */
type Trust = 'proven' | 'unproven' | 'wrong';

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
  isTotal(sheet: number, key: number): boolean;
}

async function resultOf(
  { family, key }: Formula,
  { valuesOf, families, tick, isProven, isTotal }: Workbook,
): Promise<Scalar> {
  if (!family.ast) return UNKNOWN;
  const context = {
    sheet: valuesOf(family.sheet),
    cell: cellAt(key),
    origin: family.origin,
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
  private readonly known = new Map<number, ChangedCell>();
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
    for (const [sheet, cells] of edits)
      for (const [key, edit] of cells) {
        const family = edit.t === 'f' ? this.families.typed(edit.v, sheet, key) : null;
        if (family) this.typed.push(family);
        this.add({ sheet, key, family, isTyped: true }, family ? UNKNOWN : typedValue(edit));
      }
    if (await this.findAll(edits.size > 0)) await this.settleAll();
    return this.isCurrent() ? this.results : null;
  }

  private add(cell: Pick<ChangedCell, 'sheet' | 'key' | 'family' | 'isTyped'>, value: Scalar): ChangedCell {
    const changed = { ...cell, waits: 0, isDoubtful: false };
    this.known.set(idOf(cell.sheet, cell.key), changed);
    this.cells.push(changed);
    keptAt(this.results, cell.sheet, () => new Map<number, Scalar>()).set(cell.key, value);
    return changed;
  }

  /** Null where something was typed in the place of the formula. */
  private cellOf({ family, key }: Formula): ChangedCell | null {
    const { sheet } = family;
    const known = this.known.get(idOf(sheet, key));
    if (known) return known.isTyped && known.family !== family ? null : known;
    // One formula may fill several cells. They are left to other programs.
    const cell = cellAt(key);
    const area = this.families.book.loaded(sheet)!.cells.arrays.at(cell.r, cell.c);
    for (let r = area?.r0 ?? 0; area && r <= area.r1; r++)
      for (let c = area.c0; c <= area.c1; c++)
        if (cellKey(r, c) !== key && !this.known.has(idOf(sheet, cellKey(r, c))))
          this.add({ sheet, key: cellKey(r, c), family: null, isTyped: false }, UNKNOWN);
    return this.add({ sheet, key, family, isTyped: false }, UNKNOWN);
  }

  /** False when that takes too long: then any formula may be an old one. */
  private async findAll(hasEdits: boolean): Promise<boolean> {
    const { families, cells } = this;
    for (const formula of families.unsolved) this.cellOf(formula);
    if (hasEdits) await this.doubt('open');
    for (let at = 0; at < cells.length; at++) {
      const { sheet, key } = cells[at]!;
      for (const formula of families.readersOf(sheet, key, this.typed)) {
        const reader = this.cellOf(formula);
        if (reader) reader.waits++;
        if (await this.isOver()) return this.giveUp();
      }
      if (await this.isOver()) return this.giveUp();
    }
    return true;
  }
  private async giveUp(): Promise<false> {
    if (this.isCurrent()) await this.doubt('all');
    return false;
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
    return !this.isCurrent() || performance.now() > this.end;
  }

  private async settleAll() {
    const ready = this.cells.filter(({ waits }) => !waits);
    for (let at = 0; at < ready.length; at++) {
      const cell = ready[at]!;
      const value = await this.settle(cell);
      for (const formula of this.families.readersOf(cell.sheet, cell.key, this.typed)) {
        const reader = this.cellOf(formula);
        if (reader && isUnknown(value)) reader.isDoubtful = true;
        if (reader && !--reader.waits) ready.push(reader);
        if (await this.isOver()) return;
      }
      if (await this.isOver()) return;
    }
  }

  private async settle({ sheet, key, family, isTyped, isDoubtful }: ChangedCell): Promise<Scalar> {
    const results = this.results.get(sheet)!;
    if (!family) return results.get(key)!;
    const formula = { family, key };
    if (isDoubtful || !family.ast || !this.families.book.loaded(sheet)) return UNKNOWN;
    const trust = isTyped ? 'unproven' : await this.trustOf(formula);
    const isProven = trust === 'proven';
    if (trust === 'wrong' || (!isProven && this.families.mayDiffer(family))) return UNKNOWN;
    const value = await resultOf(formula, {
      valuesOf: index => this.valuesOf(index),
      families: this.families,
      tick: this.tick,
      isProven,
      isTotal: (sheet, key) => {
        const cell = this.known.get(idOf(sheet, key));
        return cell?.isTyped ? !!cell.family?.isTotal : this.families.isTotal(sheet, key);
      },
    });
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
}
