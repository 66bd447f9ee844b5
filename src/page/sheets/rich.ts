import type { DocLoc } from '../../shared/assistant.ts';
import { MIB } from '../../shared/units.ts';
import { yieldNow } from '../../shared/web.ts';
import { currentLocale, t } from '../ui/texts.ts';
import type { FormatCtx, FormatHandle, Place } from '../viewer/contract.ts';
import { CellEdits } from './edits/cell-edits.ts';
import { Locks } from './edits/locks.ts';
import { growByAll, growTables, tableEnds } from './edits/table-rows.ts';
import type { CellEdit } from './edits/typed.ts';
import type { CellPlace } from './formula/calculator.ts';
import { type Place as CellsPlace, placesIn } from './formula/moved.ts';
import { lacksSheet } from './formula/names.ts';
import { Totals } from './formula/totals.ts';
import { CIRCULAR } from './formula/values.ts';
import { openBook } from './reader/book.ts';
import { sourceOf } from './reader/cell-info.ts';
import { XrError } from './reader/limits.ts';
import { cellAt } from './reader/references.ts';
import { saveSheets } from './save/save.ts';
import type { Book, CellSource, Sheet } from './types.ts';
import type { CellEditor } from './view/cell-editor.ts';
import { SheetView, type ViewState } from './view/sheet-view.ts';

/** How often a new view follows one that is still being used. */
const MOST_CATCHING_UP = 5;
const MOST_READ = 5 * MIB;

/** A workbook as spreadsheet programs show it, read from its own parts. It fails when those can't be read. */
export async function buildRich(ctx: FormatCtx, data: Uint8Array): Promise<FormatHandle | undefined> {
  const workbook = new Workbook(ctx, data, await openBook(data, { locale: currentLocale }));
  await workbook.open();
  if (!ctx.stale()) return workbook;
  workbook.destroy();
}

/** What was read of the file at one time: its cells in a view of their own, and what formulas make of edits. */
class Reading implements CellEditor {
  /** Its cells are older than the file, until another reading takes its place. */
  isOld = false;
  readonly sources = new Map<number, CellSource>();
  readonly view: SheetView;
  readonly totals: Totals;
  /** Sheets that are known to have no formulas. */
  private readonly plain = new Set<number>();
  /** The cell that was edited last, until its result is there. */
  private newest?: { sheet: number; key: number };

  constructor(
    readonly book: Book,
    bytes: Uint8Array,
    private readonly edits: CellEdits,
    private readonly locks: Locks,
  ) {
    this.totals = new Totals(
      bytes,
      () => edits.all(),
      () => tableEnds(book),
      () => {
        this.view.info.endFlash(t('fm.xr.preparingEdit'));
        edits.fitResults(sheet => this.totals.inSheet(sheet));
        this.view.renewValues();
        this.tellCircle();
      },
      () => this.plain.size < book.sheets.filter(({ type }) => type === 'sheet').length,
      (sheet, { r, c }) => !!this.sources.get(sheet)?.formula(r, c),
    );
    this.view = new SheetView(book, this, sheet => this.prepare(sheet));
  }
  /** A sheet was read. */
  private async prepare(sheet: Sheet) {
    const { index, cells } = sheet;
    await this.locks.prepare(index);
    this.sources.set(index, sourceOf(this.book, sheet));
    this.edits.forgetStyles();
    growByAll(sheet, this.cellsOf(index));
    this.cellsOf(index).resultLooks.fitWidths(this.changed(index));
    if (!cells.hasFormulas) this.plain.add(index);
    if (cells.isUnsolved) this.totals.update();
  }
  destroy() {
    this.view.destroy();
    this.totals.destroy();
  }

  cellsOf(sheet: number) {
    return this.edits.cellsOf(sheet);
  }
  edited(sheet: number, key: number, edit: CellEdit | undefined) {
    growTables(this.book.loaded(sheet)!, cellAt(key).r, this.cellsOf(sheet));
    this.totals.edited(sheet, key, edit);
    this.newest = { sheet, key };
  }
  /** Whoever has just closed a circle of formulas is in the next cell by now. */
  private tellCircle() {
    const { newest } = this;
    this.newest = undefined;
    if (newest && this.changed(newest.sheet).get(newest.key) === CIRCULAR)
      this.view.info.flash(t('fm.xr.circular'));
  }
  get cut() {
    return this.edits.cut;
  }
  beginCut(place: CellsPlace | undefined) {
    this.edits.cut = place && { ...place, readers: this.readersOf(place) };
  }
  private async readersOf(place: CellsPlace): Promise<CellPlace[]> {
    const readers = await this.totals.readersOf(place);
    await this.prepareAll(readers);
    return readers;
  }
  /** Only cells of sheets that were read can be changed. */
  async prepareAll(places: Iterable<{ sheet: number }>) {
    for (const { sheet } of places)
      if (!this.sources.has(sheet)) await this.prepare(await this.book.loadSheet(sheet));
  }
  /** Totals on sheets that nobody has opened need their cents, too. A large one would take long. */
  async prepareChanged(sheets: Iterable<number>) {
    const small = [...sheets].filter(sheet => this.book.sizeOf(sheet) <= MOST_READ);
    await this.prepareAll(small.map(sheet => ({ sheet }))).catch(error =>
      console.warn('[XlsxRender] formats', error),
    );
  }
  /** Goes on with edits that were made before. */
  takeOver() {
    for (const sheet of this.sources.keys()) growByAll(this.book.loaded(sheet)!, this.cellsOf(sheet));
    this.totals.takeOver();
  }
  typed(sheet: number, r: number, c: number) {
    const cells = this.cellsOf(sheet);
    const typed = this.isOld ? cells.override(r, c) : cells.pendingText(r, c);
    return typed && cells.editValue(r, c);
  }
  changed(sheet: number) {
    return this.totals.inSheet(sheet);
  }
}

/** An open workbook. Each save is read again, and its view takes the place of the last one. */
class Workbook implements FormatHandle {
  readonly readOnly = false;
  readonly warnKey = 'fm.edit.xlsxWarn';
  private readonly host = document.createElement('div');
  private readonly locks = new Locks(
    () => this.bytes,
    () => namesOf(this.current.book),
  );
  private readonly edits = new CellEdits({
    date1904: () => this.current.book.env.date1904,
    isIterated: () => this.current.book.env.isIterated,
    locale: currentLocale,
    source: sheet => this.current.sources.get(sheet) ?? null,
    locked: sheet => this.locks.of(sheet),
    placesIn: (formula, sheet) => placesIn(formula, sheet, this.current.book),
    lacksSheet: formula => lacksSheet(formula, this.current.book),
    results: sheet => this.current.changed(sheet),
    changed: () => this.ctx.setDirty(this.edits.isDirty()),
    corrected: () => {
      this.ctx.forgetFailure();
      this.current.view.info.flash('');
    },
    edited: (sheet, key, edit) => this.current.edited(sheet, key, edit),
  });
  private current: Reading;

  constructor(
    private readonly ctx: FormatCtx,
    private bytes: Uint8Array,
    book: Book,
  ) {
    this.host.className = 'xr-host';
    this.current = this.read(book);
  }
  private read(book: Book): Reading {
    return new Reading(book, this.bytes, this.edits, this.locks);
  }

  async open() {
    const { book, view } = this.current;
    const place = stateAt(book, this.ctx.place?.sheet);
    const first = firstSheet(book);
    if (!this.ctx.stale()) this.ctx.body.replaceChildren(this.host);
    this.host.append(view.el);
    try {
      await view.tabs.select(place?.sheet ?? first, place);
      await yieldNow(); // laying it out takes as long again
    } catch (error) {
      this.destroy();
      throw error;
    }
    if (this.ctx.isEditing() && !this.ctx.stale()) this.allowEdits(true);
  }

  setEditing(on: boolean) {
    this.allowEdits(on);
    if (on) this.current.view.focus();
  }
  private allowEdits(on: boolean) {
    const { totals, view } = this.current;
    view.setEditing(on);
    if (!on) return;
    if (this.locks.refusal) this.ctx.refuseEditing(this.ctx.errText(this.locks.refusal));
    if (totals.prepare()) view.info.flash(t('fm.xr.preparingEdit'));
  }
  place(): Place {
    return { sheet: placeOf(this.current.book, this.current.view.tabs.state()) };
  }
  goTo({ n }: DocLoc) {
    const { book, view } = this.current;
    if (book.sheets[n - 1]?.state === 'visible') void view.tabs.select(n - 1);
  }
  private goToCell(ref: string) {
    const { view } = this.current;
    view.box.commit();
    view.focus();
    void view.tabs.followLink(ref);
  }
  settle() {
    this.current.view.box.settle();
  }
  isDirty() {
    return this.edits.isDirty() || this.current.view.box.isTyping();
  }

  async payload() {
    const { book, view, totals } = this.current;
    view.info.flash(t('fm.edit.saving'));
    try {
      const results = await totals.all();
      const order = {
        ...{ bytes: this.bytes, results, names: namesOf(book) },
        ...{ edits: this.edits.beginWrite(), ends: tableEnds(book) },
      };
      // Whatever is typed from here on waits for the next save.
      await this.current.prepareChanged(results?.keys() ?? []);
      const styles = await this.edits.resultStyles();
      return await saveSheets({ ...order, styles, widths: this.edits.widths() }, ref => this.goToCell(ref));
    } finally {
      view.info.flash('');
    }
  }
  async committed(payload: string | Uint8Array) {
    this.bytes = payload as Uint8Array;
    this.edits.endWrite();
    this.current.isOld = true;
    try {
      const next = this.read(await openBook(this.bytes, { locale: currentLocale }));
      await this.follow(next);
      if (this.ctx.stale()) next.destroy();
      else this.replace(next);
    } catch (error) {
      console.warn('[XlsxRender] reload', error);
      if (!this.ctx.stale()) this.current.view.invalidate();
    }
  }
  /** Shows what the view in use shows, over it and unseen until it's complete. */
  private async follow(next: Reading) {
    const { view } = this.current;
    next.view.setEditing(this.ctx.isEditing());
    next.view.el.classList.add('xr-next');
    this.host.append(next.view.el);
    try {
      for (let times = 0; times < MOST_CATCHING_UP; times++) {
        const state = view.tabs.state();
        await next.prepareAll(view.changes.owners()); // else nothing could be taken back there
        await next.view.tabs.select(state.sheet, state);
        await yieldNow();
        if (JSON.stringify(view.tabs.state()) === JSON.stringify(state)) break;
      }
    } catch (error) {
      next.destroy();
      throw error;
    }
  }
  /** What is being typed goes on in the new view. */
  private replace(next: Reading) {
    const last = this.current;
    const hasFocus = last.view.el.contains(document.activeElement);
    const draft = last.view.box.takeDraft();
    this.current = next;
    this.edits.forgetWritten();
    next.view.el.classList.remove('xr-next');
    next.view.setEditing(this.ctx.isEditing());
    next.view.changes = last.view.changes;
    next.view.tabs.places = last.view.tabs.places;
    if (hasFocus) next.view.focus();
    if (this.edits.isDirty()) next.takeOver();
    else if (this.ctx.isEditing()) next.totals.prepare();
    if (draft) next.view.box.resume(draft);
    last.destroy();
  }

  destroy() {
    this.current.destroy();
  }
}

type SheetPlace = ViewState & { name: string };
const placeOf = ({ sheets }: Book, state: ViewState): SheetPlace => ({
  ...state,
  name: sheets[state.sheet]!.name,
});

/** Others may have added sheets before the one that was in view. */
function stateAt({ sheets }: Book, place: unknown): ViewState | undefined {
  const last = place as SheetPlace | undefined;
  const sheet = sheets.findIndex(({ name, state }) => name === last?.name && state === 'visible');
  return last && sheet >= 0 ? { ...last, sheet } : undefined;
}

const namesOf = ({ sheets }: Book) => sheets.map(({ name }) => name);

function firstSheet({ sheets, activeTab }: Book): number {
  const isVisible = (index: number) => sheets[index]?.state === 'visible';
  const first = isVisible(activeTab) ? activeTab : sheets.findIndex((_, index) => isVisible(index));
  if (first < 0) throw new XrError('noVisibleSheet');
  return first;
}
