import { keptAt } from '../../../shared/maps.ts';
import { eachInSteps } from '../../../shared/rests.ts';
import type { EditableCells } from '../../viewer/grid/changes.ts';
import type { CellOrigin, CopiedCell } from '../../viewer/grid/copied-cells.ts';
import type { Place } from '../formula/moved.ts';
import type { Changed } from '../formula/sheet-values.ts';
import { asWritten, shiftFormula } from '../formula/texts.ts';
import { withoutBlanks } from '../numbers/amounts.ts';
import { hasCents } from '../numbers/format-ids.ts';
import { cellAt, cellKey, decodeCell, inRange, refOf } from '../reader/references.ts';
import { partsOfStyle } from '../reader/styles.ts';
import type { CellRef, CellSource, Range, Reach } from '../types.ts';
import { hasOtherMoneyAbove, readerOf } from './context.ts';
import type { Cut } from './cut.ts';
import { entered } from './entered.ts';
import { listAbove } from './list-above.ts';
import { pasted } from './pasted.ts';
import { showingResult, styleForResult } from './result-format.ts';
import type { Read, StyledCell } from './text-format.ts';
import { type CellEdit, holdsSame, storedEdit } from './typed.ts';
import { isAgainstOrder, typedFault } from './typed-fault.ts';
import { grow, widthsOf, withWidth } from './widths.ts';

/** Edits by sheet and cell (`cellKey`), in the order in which they were made. */
export type EditsBySheet = Map<number, Edits>;
type Edits = Map<number, CellEdit>;
/** By sheet and cell, too: the styles that cells get. */
export type StylesBySheet = Map<number, Map<number, number>>;
/** By sheet and column, in characters. */
export type WidthsBySheet = ReadonlyMap<number, Reach['widths']>;

interface Deps {
  /** Whether the workbook counts its days from 1904. */
  date1904(): boolean;
  /** The language of the window. */
  locale: string;
  /** The cells of a sheet as they were read; null where there are none to edit. */
  source(sheet: number): CellSource | null;
  /** Cells that other parts of the workbook rely on; null when none may be edited. */
  locked(sheet: number): readonly Range[] | null;
  /** What a formula of a sheet reads. Only asked where sources know what fits. */
  placesIn?(formula: string, sheet: number): Place[];
  /** What cells of a sheet hold in place of what was read. */
  results?(sheet: number): Changed;
  /** Other edits are pending than before. */
  changed(): void;
  /** A cell is to hold this; nothing when its edit was taken back. */
  edited?(sheet: number, key: number, edit: CellEdit | undefined): void;
}

/** So many totals of totals are asked for their look. */
const MOST_DEEP = 200;
let depth = 0;

/**
 * What was typed into the cells of a sheet: on what was read lie the edits that are written already, and on those the
 * pending ones.
 */
export class SheetEdits implements EditableCells<CellEdit> {
  readonly pending: Edits = new Map();
  /** Read again, they are what the file holds. */
  written: Edits = new Map();
  /** Free cells above a total that got a text, such as "?" or "12,5tr": it may become an amount yet. */
  readonly unsettled = new Set<number>();
  /** By column, the widths that the results of formulas need. */
  private resultWidths: Reach['widths'] = new Map();
  /** The styles that formulas of the file need for their newest results. */
  private readonly fitted = new Map<number, number | undefined>();
  constructor(
    readonly sheet: number,
    private readonly deps: Deps,
    /** Marks the formulas that are copied in this workbook. */
    private readonly book: string,
    private readonly others: (sheet: number) => SheetEdits,
    private readonly hasCents: () => boolean,
  ) {}

  get env() {
    return { date1904: this.deps.date1904(), locale: this.deps.locale };
  }
  get source() {
    return this.deps.source(this.sheet);
  }

  canEdit(r: number, c: number): boolean {
    const { source } = this;
    const isFree = !!source && !source.isLocked?.(r, c) && !source.arrayRange(r, c);
    const locked = this.deps.locked(this.sheet);
    return isFree && !!locked && !locked.some(range => inRange(range, r, c));
  }

  /** The typed text of a cell that isn't written yet. */
  pendingText(r: number, c: number): string | undefined {
    return this.pending.get(cellKey(r, c))?.raw;
  }
  /** The typed text of a cell that differs from what was read. */
  override(r: number, c: number): string | undefined {
    return this.at(r, c)?.raw;
  }
  /** What a cell is to hold in place of what was read. */
  at(r: number, c: number): CellEdit | undefined {
    const key = cellKey(r, c);
    return this.pending.get(key) ?? this.written.get(key);
  }
  /** The last row and column with an edit, and what columns have grown to. */
  reach(): Reach {
    const reached = { r: 0, c: 0, widths: new Map(this.resultWidths) };
    for (const layer of [this.written, this.pending])
      for (const [key, { width }] of layer) {
        const { r, c } = cellAt(key);
        reached.r = Math.max(reached.r, r);
        reached.c = Math.max(reached.c, c);
        grow(reached.widths, c, width);
      }
    return reached;
  }
  /** What a cell holds in the file. */
  private base(r: number, c: number): CellEdit {
    const { source } = this;
    return (
      this.written.get(cellKey(r, c)) ??
      (source ? storedEdit(source, r, c, this.env) : { t: 'clear', raw: '' })
    );
  }
  held(r: number, c: number): CellEdit {
    return this.pending.get(cellKey(r, c)) ?? this.base(r, c);
  }
  heldAsSeen(r: number, c: number): CellEdit {
    return { ...this.held(r, c), style: this.at(r, c)?.style ?? this.source?.style?.(r, c) };
  }
  editValue(r: number, c: number): string {
    return this.held(r, c).raw;
  }

  /** Why a typed text can't stay as it is in a cell. */
  faultOf(r: number, c: number, raw: string) {
    const table = this.source?.tableAt?.(r, c);
    const fault = typedFault(raw, { format: this.format(r, c), table, cell: { r, c } }, this.env);
    const cell = this.styled(r, c);
    const format = (cell && !cell.style && listAbove(this, cell)?.format) || this.format(r, c);
    return fault ?? (isAgainstOrder(raw.trim(), format, this.env) ? 'dayFirst' : null);
  }
  /** The number format of a cell. */
  format(r: number, c: number): string {
    return this.source?.format(r, c, this.newStyle(r, c)) ?? 'General';
  }
  /** The style that an edit has brought into a cell, or the new result of its formula. */
  newStyle(r: number, c: number): number | undefined {
    const edit = this.at(r, c);
    return edit ? edit.style : this.resultStyle(r, c);
  }
  private resultStyle(r: number, c: number): number | undefined {
    const { source, env } = this;
    const key = cellKey(r, c);
    const v = this.deps.results?.(this.sheet).get(key);
    if (typeof v !== 'number' || Number.isInteger(v) || !source?.fits || !this.hasCents()) return;
    if (this.fitted.has(key) || depth > MOST_DEEP) return this.fitted.get(key);
    const cell = { r, c, source, env, style: source.style!(r, c) };
    this.fitted.set(key, undefined); // it may read itself
    depth++;
    const style = styleForResult(source.formula(r, c), v, cell, this);
    depth--;
    this.fitted.set(key, style);
    return style;
  }
  /** Whether an amount that was typed shows its cents. */
  showsCents(): boolean {
    return [this.written, this.pending].some(edits =>
      [...edits.keys()].some(key => {
        const { r, c } = cellAt(key);
        return hasCents(this.format(r, c));
      }),
    );
  }
  forgetStyles() {
    this.fitted.clear();
  }
  /** The styles that formulas of the file need since they have other results. */
  async resultStyles(isWanted: () => boolean): Promise<Map<number, number>> {
    const styles = new Map<number, number>();
    await eachInSteps(this.deps.results?.(this.sheet) ?? [], ([key]) => {
      if (!isWanted()) return;
      const { r, c } = cellAt(key);
      const style = this.at(r, c) ? undefined : this.resultStyle(r, c);
      if (style !== undefined) styles.set(key, style);
    });
    return styles;
  }
  styleAt(r: number, c: number): number {
    return this.newStyle(r, c) ?? this.source?.style?.(r, c) ?? 0;
  }

  styled(r: number, c: number): StyledCell | null {
    const { source, env } = this;
    const isBelowOther = () => hasOtherMoneyAbove(this, { r, c });
    return source && { r, c, source, env, style: this.styleAt(r, c), isBelowOther };
  }

  /** The cells that a formula of this sheet reads. */
  placesIn(formula: string): { cells: SheetEdits; area: Range }[] {
    return this.deps.placesIn!(formula, this.sheet).map(({ sheet, area }) => ({
      cells: this.others(sheet),
      area,
    }));
  }
  /** Formulas have other results. */
  fitResults(results: Changed) {
    if (!this.source?.fits) return;
    for (const [key, edit] of this.pending) {
      const [v, { r, c }] = [results.get(key), cellAt(key)];
      if (edit.t === 'f' && v !== undefined)
        this.pending.set(key, showingResult(edit, v, this.styled(r, c)!, this));
    }
    this.fitWidths(results);
  }
  fitWidths(results: Changed) {
    this.resultWidths = widthsOf(results, ({ r, c }, v) =>
      this.source?.widthFor?.(r, c, v, this.styleAt(r, c)),
    );
  }

  /**
   * Typing the old text again takes an edit back. `before` is what the text was completed from, if it was. One that fills several
   * cells means the same in all.
   */
  commit(r: number, c: number, typed: string, before = '', typedAt: CellRef = { r, c }) {
    const base = this.base(r, c);
    // Who has begun a formula and looks elsewhere for its cells hasn't replaced anything yet.
    if (typed === '=' && this.held(r, c).t !== 'clear') return;
    if (typed === base.raw) return this.hold(r, c, base);
    const text = this.joined(r, c, typed);
    this.enter(r, c, text, readerOf(text, before, this, typedAt));
  }
  private joined(r: number, c: number, text: string, own?: string): string {
    return [own, this.format(r, c)].includes('@') ? text : withoutBlanks(text);
  }
  private enter(r: number, c: number, text: string, read: Read) {
    this.fitted.set(cellKey(r, c), undefined); // what replaces a total has nothing to do with its cents
    // A share stays one after a slip like 1250: where the file has a number format, what a text brought goes with it.
    const { base, numFmtId } = partsOfStyle(this.styleAt(r, c));
    const isBrought = numFmtId !== undefined && base === this.source?.style?.(r, c);
    if (isBrought && this.source!.format(r, c) !== 'General') this.pending.delete(cellKey(r, c));
    this.hold(r, c, entered(this, { r, c }, text, read));
  }
  /** Whether a copied cell comes from this workbook. */
  knows({ book }: CellOrigin): boolean {
    return book === this.book;
  }
  /** What this workbook knows of a cell, for whoever copies it; nothing of a plain one. */
  originOf(r: number, c: number, isCut = false): CellOrigin | undefined {
    const edit = this.at(r, c);
    const isStored = !edit && !!this.source?.formula(r, c) && !this.source.arrayRange(r, c);
    const held = isStored ? this.base(r, c) : edit;
    const formula = held?.t === 'f' ? held.v : undefined;
    const style = this.styleAt(r, c);
    return formula || style || isCut
      ? { book: this.book, from: refOf(r, c), style, formula, isCut }
      : undefined;
  }
  /**
   * A formula of this workbook goes on calculating, with the cells that lie as far away, and the cell looks as before. Others
   * bring their numbers with them, whatever their texts look like here.
   */
  paste(r: number, c: number, copied: CopiedCell, moved?: (formula: string) => string) {
    const origin = copied.origin && this.knows(copied.origin) ? copied.origin : undefined;
    const { formula, from = '' } = origin ?? {};
    const v = formula && (moved?.(formula) ?? shiftFormula(formula, decodeCell(from), { r, c }));
    const text = this.joined(r, c, copied.text, copied.format);
    const read = (format: string): CellEdit =>
      v ? { t: 'f', v, raw: `=${asWritten(v)}` } : pasted({ ...copied, text }, format, this.env);
    const style = origin?.style ?? 0;
    if (moved || (style && !this.styleAt(r, c)))
      this.hold(r, c, { ...read(this.source!.format(r, c, style)), style });
    else this.enter(r, c, text, read);
  }
  /** Goes on with the formula of another cell; false when that has none. */
  fillFrom(from: CellRef, { r, c }: CellRef): boolean {
    const origin = this.originOf(from.r, from.c);
    if (!origin?.formula) return false;
    this.paste(r, c, { text: '', origin: { ...origin, style: 0 } });
    return true;
  }
  hold(r: number, c: number, edit: CellEdit) {
    if (!this.canEdit(r, c)) return;
    const key = cellKey(r, c);
    const base = this.base(r, c);
    const style = base.style ?? this.source?.style?.(r, c);
    if (holdsSame(edit, base) && (edit.style ?? style) === style) this.pending.delete(key);
    else {
      const font = edit.t === 's' && this.source!.typedFont?.(r, c, edit.style);
      const held = font ? { ...edit, font } : edit;
      this.pending.set(key, withWidth(held, { r, c }, this.source!, edit.style ?? style ?? 0));
    }
    this.deps.edited?.(this.sheet, key, this.at(r, c));
    this.deps.changed();
  }

  /** What was written is read again, so that `source` knows it from now on. */
  forgetWritten() {
    this.written = new Map();
    this.forgetStyles();
  }
  /** These are in the file now; what was taken back meanwhile is an edit of it. */
  wrote(edits: Edits) {
    for (const [key, edit] of edits) {
      const { r, c } = cellAt(key);
      const now = this.heldAsSeen(r, c);
      this.written.set(key, edit);
      if (holdsSame(now, edit)) this.pending.delete(key);
      else this.hold(r, c, now);
    }
  }
}

/** The edits of a workbook. */
export class CellEdits {
  private readonly sheets = new Map<number, SheetEdits>();
  cut?: Cut;
  /** What the newest save has taken of the pending ones. */
  private writing: EditsBySheet = new Map();
  private readonly book = crypto.randomUUID().slice(0, 8);
  /** Whether somebody has typed cents. Without any, each format of the file stays as it was chosen. */
  hasCents = false;
  private newestResults = 0;
  constructor(private readonly deps: Deps) {}

  readonly cellsOf = (sheet: number): SheetEdits =>
    keptAt(
      this.sheets,
      sheet,
      () => new SheetEdits(sheet, this.deps, this.book, this.cellsOf, () => this.hasCents),
    );
  private collect(editsOf: (cells: SheetEdits) => Edits): EditsBySheet {
    const found = [...this.sheets].map(([sheet, cells]): [number, Edits] => [sheet, editsOf(cells)]);
    return new Map(found.filter(([, { size }]) => size));
  }

  fitResults(resultsOf: (sheet: number) => Changed) {
    this.hasCents = [...this.sheets.values()].some(cells => cells.showsCents());
    this.forgetStyles();
    for (const [sheet, cells] of this.sheets) cells.fitResults(resultsOf(sheet));
    // Reading 100,000 formulas takes a second, for which a save would wait.
    const own = ++this.newestResults;
    void this.resultStyles(() => own === this.newestResults);
  }

  isDirty(): boolean {
    return [...this.sheets.values()].some(({ pending }) => pending.size > 0);
  }
  /** All that differs from what was read. */
  all(): EditsBySheet {
    return this.collect(({ written, pending }) => new Map([...written, ...pending]));
  }

  /** By sheet, the columns that have grown. */
  widths(): WidthsBySheet {
    return new Map([...this.sheets].map(([sheet, cells]) => [sheet, cells.reach().widths]));
  }

  /** All that is to be written now. */
  beginWrite(): EditsBySheet {
    this.writing = this.collect(({ pending }) => new Map(pending));
    return this.writing;
  }
  endWrite() {
    for (const [sheet, edits] of this.writing) this.cellsOf(sheet).wrote(edits);
    this.writing = new Map();
    this.deps.changed();
  }

  /** To be called when what formulas read may look otherwise. */
  forgetStyles() {
    for (const cells of this.sheets.values()) cells.forgetStyles();
  }
  async resultStyles(isWanted = () => true): Promise<StylesBySheet> {
    const found: StylesBySheet = new Map();
    if (!this.hasCents) return found;
    for (const [sheet, cells] of this.sheets) found.set(sheet, await cells.resultStyles(isWanted));
    return found;
  }

  forgetWritten() {
    for (const cells of this.sheets.values()) cells.forgetWritten();
  }
}
