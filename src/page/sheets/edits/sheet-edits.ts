import type { EditableCells } from '../../viewer/grid/changes.ts';
import type { CellOrigin, CopiedCell } from '../../viewer/grid/copied-cells.ts';
import type { Changed } from '../formula/sheet-values.ts';
import { asTyped } from '../formula/signs.ts';
import { shiftFormula } from '../formula/texts.ts';
import { inPlainSigns } from '../numbers/amounts.ts';
import { isDateFmt } from '../numbers/codes.ts';
import { MONEY_FMTS } from '../numbers/format-ids.ts';
import { dayOrder } from '../numbers/moments.ts';
import { typedText } from '../numbers/typed.ts';
import { cellAt, cellKey, decodeCell, inRange, refOf } from '../reader/references.ts';
import { partsOfStyle } from '../reader/styles.ts';
import type { CellRef, Range, Reach } from '../types.ts';
import type { CellEdits, Deps, Edits } from './cell-edits.ts';
import { hasOtherMoneyAbove, isTimeThere, readerOf } from './context.ts';
import { entered } from './entered.ts';
import { listAbove } from './list-above.ts';
import { asCopied, pasted } from './pasted.ts';
import { showingResult } from './result-format.ts';
import { ResultLooks } from './result-looks.ts';
import type { Read, StyledCell } from './text-format.ts';
import { type CellEdit, holdsSame, storedEdit, type TypedFault, textAsTyped } from './typed.ts';
import { isAgainstOrder, typedFault } from './typed-fault.ts';
import { grow, withWidth } from './widths.ts';

/**
 * What was typed into the cells of a sheet: on what was read lie the edits that are written already, and on those the
 * pending ones.
 */
export class SheetEdits implements EditableCells<CellEdit> {
  readonly pending: Edits = new Map();
  /** Read again, they are what the file holds. */
  written: Edits = new Map();
  /**
   * Free cells above a total into which something was typed: a text such as "?" or "12,5tr" may become an amount yet, and an
   * amount may come to stand right below the list.
   */
  readonly unsettled = new Set<number>();
  readonly resultLooks: ResultLooks;
  constructor(
    readonly sheet: number,
    private readonly deps: Deps,
    private readonly workbook: Pick<CellEdits, 'id' | 'cellsOf'>,
  ) {
    this.resultLooks = new ResultLooks(this, () => deps.results?.(sheet));
  }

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
    const reached = { r: 0, c: 0, widths: new Map(this.resultLooks.widths) };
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
  /** Numbers have the signs of the window, however they were typed: who completes 24.5 goes on behind its decimal sign. */
  editValue(r: number, c: number): string {
    const edit = this.held(r, c);
    return edit.t === 'n' ? typedText(edit.v, this.format(r, c), this.env) : edit.raw;
  }

  /** What is wrong with a text that is typed into a cell. */
  private faultOf(r: number, c: number, raw: string): TypedFault | null {
    const format = this.format(r, c);
    const table = this.source?.tableAt?.(r, c);
    const own = this.deps.isIterated?.() ? undefined : { r, c };
    const fault = typedFault(raw, { format, table, cell: own }, this.env);
    if (fault) return fault;
    if (/^[=+]/.test(raw) && this.deps.lacksSheet?.(raw)) return 'noSheet';
    const cell = this.styled(r, c);
    const list = cell && listAbove(this, cell);
    return isAgainstOrder(raw.trim(), list?.format ?? format, this.env) ? 'dayFirst' : null;
  }
  /** The number format of a cell. */
  format(r: number, c: number): string {
    return this.source?.format(r, c, this.newStyle(r, c)) ?? 'General';
  }
  /** The style that an edit has brought into a cell, or the new result of its formula. */
  newStyle(r: number, c: number): number | undefined {
    const edit = this.at(r, c);
    return edit ? edit.style : this.resultLooks.styleAt(r, c);
  }
  styleAt(r: number, c: number): number {
    return this.newStyle(r, c) ?? this.source?.style?.(r, c) ?? 0;
  }

  styled(r: number, c: number): StyledCell | null {
    const { source, env } = this;
    const isBelowOther = () => hasOtherMoneyAbove(this, { r, c });
    const isTime = (text: string, time: number) => isTimeThere(this, { r, c }, text, time);
    return source && { r, c, source, env, style: this.styleAt(r, c), isBelowOther, isTime };
  }

  /** The cells that a formula of this sheet reads. */
  placesIn(formula: string): { cells: SheetEdits; area: Range }[] {
    return this.deps.placesIn!(formula, this.sheet).map(({ sheet, area }) => ({
      cells: this.workbook.cellsOf(sheet),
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
  }

  /**
   * Typing the old text again takes an edit back. `before` is what the text was completed from, if it was. One that fills several
   * cells means in all what it does in the first, `typedAt`.
   */
  commit(r: number, c: number, typed: string, before = '', typedAt: CellRef = { r, c }) {
    const base = this.base(r, c);
    // Who has begun a formula and looks elsewhere for its cells hasn't replaced anything yet.
    if (typed === '=' && this.held(r, c).t !== 'clear') return;
    if (typed && typed === base.raw) return this.hold(r, c, base);
    // Typed anew, =MAX(A1*2,5) would have two values.
    const pending = this.pending.get(cellKey(r, c));
    if (pending?.t === 'f' && typed === pending.raw) return;
    const fault = typed && this.faultOf(r, c, typed);
    if (fault) return this.hold(r, c, { t: 's', v: typed, raw: typed, fault });
    const text = this.format(r, c) === '@' ? typed : inPlainSigns(typed);
    const read = readerOf(text, before, this, typedAt);
    this.enter(r, c, text, format => textAsTyped(read(format), text, typed));
  }
  /** Days are copied day first, and some cells read them month first. */
  copiedText({ r, c }: CellRef, { text, number, format = '' }: CopiedCell): string {
    const own = this.format(r, c);
    const isOther = number !== undefined && isDateFmt(format) && dayOrder(own) === false;
    return isOther ? typedText(number, own, this.env) : text;
  }
  private enter(r: number, c: number, text: string, read: Read, copied?: CopiedCell) {
    this.resultLooks.resetStyle(r, c);
    // Where the file has a number format, one that a text brought goes with it: after a slip like 1250, a share is one again. But
    // whoever corrects $219 means dollars.
    const { base, numFmtId = MONEY_FMTS } = partsOfStyle(this.styleAt(r, c));
    const isBrought = numFmtId < MONEY_FMTS && base === this.source?.style?.(r, c);
    if (isBrought && this.source!.format(r, c) !== 'General') this.pending.delete(cellKey(r, c));
    const edit = entered(this, { r, c }, text, read);
    this.hold(r, c, copied ? asCopied(edit, copied, this.styled(r, c)!) : edit);
  }
  /** Whether a copied cell comes from this workbook. */
  knows({ book }: CellOrigin): boolean {
    return book === this.workbook.id;
  }
  /** What this workbook knows of a cell, for whoever copies it; nothing of a plain text. */
  originOf(r: number, c: number, isCut = false, isNumber = false): CellOrigin | undefined {
    const edit = this.at(r, c);
    const isStored = !edit && !!this.source?.formula(r, c) && !this.source.arrayRange(r, c);
    const held = isStored ? this.base(r, c) : edit;
    const isFaulty = held?.t === 's' && held.fault && /^=/.test(held.raw);
    const formula = held?.t === 'f' ? held.v : isFaulty ? held.raw : undefined;
    const style = this.styleAt(r, c);
    return formula || style || isCut || isNumber
      ? { book: this.workbook.id, from: refOf(r, c), style, formula, isCut }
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
    if (v?.startsWith('=')) return this.commit(r, c, v); // a faulty one, as it was typed
    const isText = copied.format === '@' || this.format(r, c) === '@';
    const text = isText ? copied.text : inPlainSigns(copied.text);
    const read = (format: string): CellEdit =>
      v
        ? { t: 'f', v, raw: asTyped(v, this.env) }
        : textAsTyped(pasted({ ...copied, text }, format, this.env), text, copied.text);
    const style = origin?.style ?? 0;
    // What a condition gives a cell of this workbook isn't its own.
    const own = origin && copied.format ? { ...copied, format: this.source!.format(r, c, style) } : copied;
    if (moved || (style && !this.styleAt(r, c)))
      this.hold(r, c, { ...read(this.source!.format(r, c, style)), style });
    else this.enter(r, c, text, read, v ? undefined : own);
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
    const before = this.pending.get(key);
    if (before?.t === 's' && before.fault) this.deps.corrected?.();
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
    this.resultLooks.forgetStyles();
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
