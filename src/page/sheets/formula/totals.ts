import { currentLocale } from '../../ui/texts.ts';
import type { EditsBySheet } from '../edits/cell-edits.ts';
import type { TableEnds } from '../edits/table-rows.ts';
import type { CellEdit } from '../edits/typed.ts';
import { copyToSend } from '../reader/pace.ts';
import { cellAt } from '../reader/references.ts';
import type { CellRef } from '../types.ts';
import type { CellPlace } from './calculator.ts';
import type { Place } from './moved.ts';
import { type Packed, PackedCells } from './packed.ts';
import type { Changed } from './sheet-values.ts';
import type { TotalsAnswer, TotalsOrder } from './totals-worker.ts';
import { heldAfter, type Scalar, UNKNOWN } from './values.ts';

/** A save doesn't wait longer; other programs calculate then. */
const LONGEST_MS = 30_000;

const NOTHING: Changed = new Map();

/** What the cells of a sheet hold: what was typed since the last results came, and these. */
class SheetTotals implements Changed {
  /** Undefined where an edit was taken back. */
  readonly typed = new Map<number, Scalar | undefined>();
  constructor(private readonly results: Changed = NOTHING) {}

  get size(): number {
    return this.typed.size + this.results.size;
  }
  get(key: number): Scalar | undefined {
    return this.typed.has(key) ? this.typed.get(key) : this.results.get(key);
  }
  *[Symbol.iterator](): Generator<[number, Scalar]> {
    for (const [key, value] of this.typed) if (value !== undefined) yield [key, value];
    for (const entry of this.results) if (!this.typed.has(entry[0])) yield entry;
  }
}

/** In place of results that nobody could find out: no formula keeps its old one. */
const noResults = (isFormula: (key: number) => boolean): Changed => ({
  size: Infinity,
  get: key => (isFormula(key) ? UNKNOWN : undefined),
  [Symbol.iterator]: () => [].values(),
});

const hasFormula = (edits: ReadonlyMap<number, CellEdit>) => [...edits.values()].some(({ t }) => t === 'f');

/** What cells of a workbook hold since some were edited. A worker finds out what hangs on them. */
export class Totals {
  private sheets = new Map<number, SheetTotals>();
  private packed: Map<number, Packed> | null = new Map();
  private worker?: Promise<Worker>;
  private newest = 0;
  private answered = 0;
  private isDestroyed = false;
  private isLost = false;
  private readonly waiting = new Set<() => void>();
  /** Who has asked for readers. */
  private readonly asking: ((readers: CellPlace[]) => void)[] = [];
  constructor(
    private readonly bytes: Uint8Array,
    private readonly edits: () => EditsBySheet,
    private readonly ends: () => TableEnds,
    private readonly changed: () => void,
    /** Whether some cells hold formulas, as far as anybody knows. */
    private readonly hasFormulas: () => boolean,
    private readonly isFormula: (sheet: number, cell: CellRef) => boolean,
  ) {}

  /** Somebody is about to edit cells, and reading the workbook takes a while. Answers whether that begins now. */
  prepare(): boolean {
    const isNew = !this.worker && this.hasFormulas();
    if (isNew) this.update();
    return isNew;
  }

  inSheet(sheet: number): Changed {
    return this.isLost ? this.totalsOf(sheet) : (this.sheets.get(sheet) ?? NOTHING);
  }
  private totalsOf(sheet: number): SheetTotals {
    const known = this.sheets.get(sheet);
    if (known) return known;
    const totals = new SheetTotals(
      this.isLost ? noResults(key => this.isFormula(sheet, cellAt(key))) : NOTHING,
    );
    if (this.isLost)
      for (const [key, edit] of this.edits().get(sheet) ?? []) totals.typed.set(key, heldAfter(edit));
    this.sheets.set(sheet, totals);
    return totals;
  }

  /** To be called after each edit, or with none when one was taken back. What hangs on the cell follows soon. */
  edited(sheet: number, key: number, edit: CellEdit | undefined) {
    this.totalsOf(sheet).typed.set(key, edit && heldAfter(edit));
    this.update();
  }
  /** For edits that were made before. */
  takeOver() {
    for (const [sheet, edits] of this.edits()) for (const [key, edit] of edits) this.edited(sheet, key, edit);
  }

  /** Many edits that are made at once are calculated once. */
  update() {
    const id = ++this.newest;
    void Promise.resolve().then(async () => {
      if (id !== this.newest) return;
      const edits = this.edits();
      if (!this.hasFormulas() && ![...edits.values()].some(hasFormula)) return this.settle(id, new Map());
      this.worker ??= this.start();
      const worker = await this.worker;
      if (id === this.newest) worker.postMessage({ id, edits, ends: this.ends() } satisfies TotalsOrder);
    });
  }
  private async start(): Promise<Worker> {
    const bytes = await copyToSend(this.bytes);
    const worker = new Worker('totals-worker.js', { type: 'module' });
    if (this.isDestroyed) worker.terminate();
    worker.onmessage = ({ data }: MessageEvent<TotalsAnswer>) => this.take(data);
    worker.onerror = event => {
      console.warn('[XlsxRender] totals', event.message);
      worker.terminate();
      this.worker = undefined; // the next edit tries again
      for (const done of this.asking.splice(0)) done([]);
      this.take({ id: this.newest, results: null });
    };
    worker.postMessage({ bytes, locale: currentLocale } satisfies TotalsOrder, [bytes.buffer]);
    return worker;
  }

  /** The cells whose formulas read some of these. */
  async readersOf(place: Place): Promise<CellPlace[]> {
    const worker = await this.worker;
    if (!worker) return []; // there are no formulas
    worker.postMessage({ place, edits: this.edits() } satisfies TotalsOrder);
    return new Promise(done => this.asking.push(done));
  }

  private take(answer: TotalsAnswer) {
    if ('readers' in answer) return this.asking.shift()?.(answer.readers);
    const { id, results } = answer;
    if (id !== this.newest) return;
    if (results)
      this.sheets = new Map(
        [...results].map(([sheet, cells]) => [sheet, new SheetTotals(new PackedCells(cells))]),
      );
    this.settle(id, results);
  }
  private settle(id: number, results: Map<number, Packed> | null) {
    this.answered = id;
    this.packed = results;
    this.isLost = !results && this.edits().size > 0;
    if (this.isLost) this.sheets.clear();
    if ((results || this.isLost) && !this.isDestroyed) this.changed();
    for (const done of this.waiting) done();
    this.waiting.clear();
  }
  /** Settles when all that was typed so far has its results; null when there are none to be had. */
  async all(): Promise<Map<number, Packed> | null> {
    const limit = setTimeout(() => this.take({ id: this.newest, results: null }), LONGEST_MS);
    while (this.answered !== this.newest) await new Promise<void>(done => this.waiting.add(done));
    clearTimeout(limit);
    return this.packed;
  }

  destroy() {
    this.isDestroyed = true;
    void this.worker?.then(worker => worker.terminate());
  }
}
