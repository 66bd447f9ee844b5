import { keptAt } from '../../../shared/maps.ts';
import type { EditableCells } from '../../viewer/grid/changes.ts';
import type { CellOrigin, CopiedCell } from '../../viewer/grid/copied-cells.ts';
import type { Place } from '../formula/moved.ts';
import type { Changed } from '../formula/sheet-values.ts';
import { asWritten, shiftFormula } from '../formula/texts.ts';
import type { Scalar } from '../formula/values.ts';
import { builtinFmt, isDateFmt, isTimeFmt } from '../numbers/codes.ts';
import { dateOf, now } from '../numbers/serial.ts';
import { readTyped } from '../numbers/typed.ts';
import { cellAt, cellKey, decodeCell, inRange, refOf } from '../reader/references.ts';
import { partsOfStyle, withFormat } from '../reader/styles.ts';
import type { CellRef, CellSource, Range } from '../types.ts';
import type { Cut } from './cut.ts';
import { formatGivenBy, formatsFor, mayBeAlike, type NumberLook } from './given-format.ts';
import {
  type CellEdit,
  DAY,
  DURATION,
  holdsSame,
  isLegible,
  isMoney,
  parseInput,
  pasted,
  readInto,
  storedEdit,
  type TypedInto,
  typedFault,
} from './typed.ts';

/** Edits by sheet and cell (`cellKey`), in the order in which they were made. */
export type EditsBySheet = Map<number, Edits>;
type Edits = Map<number, CellEdit>;

/** A row of a list has something in one of these columns, counted from any of its own. */
const NEAR = [-1, 1, -2, 2, -3, 3];
/** So many rows of a list may leave a column blank, and it still goes on. */
const MOST_BLANK = 100;

/** So many days lie between those of a list at most; a deadline may be later. */
const QUARTER = 90;
/** What a result may lose when it's shown without decimals: a quarter of a box of a thousand is seen, half a đồng of a million isn't. */
const SMALL = 1e-5;
/** So many cells of a range are asked for their number format. */
const MOST_ASKED = 50;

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
  /** Other edits are pending than before. */
  changed(): void;
  /** A cell is to hold this; nothing when its edit was taken back. */
  edited?(sheet: number, key: number, edit: CellEdit | undefined): void;
}

/**
 * What was typed into the cells of a sheet: on what was read lie the edits that are written already, and on those the
 * pending ones.
 */
export class SheetEdits implements EditableCells<CellEdit> {
  readonly pending: Edits = new Map();
  /** Read again, they are what the file holds. */
  written: Edits = new Map();
  /** What formulas gave when their look was chosen, and the style that they had brought. */
  private readonly fitted = new WeakMap<CellEdit, { v: Scalar; brought: number }>();
  constructor(
    readonly sheet: number,
    private readonly deps: Deps,
    /** Marks the formulas that are copied in this workbook. */
    private readonly book: string,
    private readonly others: (sheet: number) => SheetEdits,
  ) {}

  private get env() {
    return { date1904: this.deps.date1904(), locale: this.deps.locale };
  }
  private get source() {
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
  /** The last row and column with an edit. */
  reach(): CellRef {
    const last = { r: 0, c: 0 };
    for (const layer of [this.written, this.pending])
      for (const key of layer.keys()) {
        const { r, c } = cellAt(key);
        last.r = Math.max(last.r, r);
        last.c = Math.max(last.c, c);
      }
    return last;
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
    return { ...this.held(r, c), style: this.newStyle(r, c) ?? this.source?.style?.(r, c) };
  }
  editValue(r: number, c: number): string {
    return this.held(r, c).raw;
  }

  /** Why a typed text can't stay as it is in a cell. */
  faultOf(r: number, c: number, raw: string) {
    return typedFault(raw, { ...this.typedInto(r, c), cell: { r, c } }, this.env);
  }
  private typedInto(r: number, c: number): TypedInto {
    const { source } = this;
    if (!source) return { t: 'z', format: 'General' };
    const format = source.format(r, c, this.newStyle(r, c));
    return { t: source.value(r, c).t, format, table: source.tableAt?.(r, c) };
  }
  /** The style that an edit has brought into a cell. */
  newStyle(r: number, c: number): number | undefined {
    return this.at(r, c)?.style;
  }
  styleAt(r: number, c: number): number {
    return this.newStyle(r, c) ?? this.source?.style?.(r, c) ?? 0;
  }

  /**
   * Puts in what `read` makes of a text for a number format. A cell without a style goes on with the list above it: there
   * a day counts as a day, a share as a share, and all look alike.
   */
  private enter(r: number, c: number, text: string, read: (format: string) => CellEdit) {
    const { source } = this;
    const alone = read(this.typedInto(r, c).format);
    if (!source || alone.t === 'clear') return this.hold(r, c, alone);
    const own = this.styleAt(r, c);
    const isPlain = source.format(r, c, own) === 'General';
    const given = isPlain && source.fits && alone.t === 'f' ? formatGivenBy(alone.v, this.looksIn) : 0;
    const readIn = (style: number) => readInto(read, text, source, { r, c }, style, this.env);
    const up = own ? -1 : this.styledAbove(r, c);
    if (up >= 0) {
      const style = this.styleBelow(up, c);
      let inList = { style, ...readIn(style) };
      const format = source.format(r, c, inList.style);
      if (inList.t === 'f') {
        if (!this.givesSame(inList.v, { r, c }, up, given)) inList.style = withFormat(style, given);
      } else if (source.fits && !isLegible(inList, format, this.env)) {
        const exact = withFormat(style, format.includes('%') ? 10 : 0);
        inList = { style: exact, ...readIn(exact) };
      }
      if (this.goesOn(up, c, inList, alone, text)) return this.hold(r, c, inList);
    }
    this.hold(r, c, { style: given ? withFormat(own, given) : this.newStyle(r, c), ...readIn(own) });
  }
  /** The nearest row that says how the column looks. New ones may have left it blank; −1 where there is none. */
  private styledAbove(r: number, c: number): number {
    const isBlank = (r: number, c: number) => c < 0 || this.held(r, c).t === 'clear';
    const isRow = (r: number) => NEAR.some(step => !isBlank(r, c + step));
    for (let up = r - 1; up >= Math.max(0, r - MOST_BLANK); up--) {
      if (this.styleAt(up, c)) return up;
      if (!isBlank(up, c) || !isRow(up)) break;
    }
    return -1;
  }
  /** Below a total stand numbers like it, but not in bold. */
  private styleBelow(up: number, c: number): number {
    const style = this.styleAt(up, c);
    const isList = !this.source!.isHead?.(style) || (up > 0 && this.styleAt(up - 1, c) === style);
    return isList ? style : withFormat(0, this.source!.formatId?.(up, c, style) ?? 0);
  }
  private goesOn(up: number, c: number, inList: CellEdit, alone: CellEdit, text: string): boolean {
    const style = this.styleAt(up, c);
    const format = this.source!.format(up, c, style);
    const isAlike = up > 0 && this.styleAt(up - 1, c) === style;
    const kind = ({ t }: CellEdit) => (t === 'f' ? 'n' : t);
    const above = this.held(up, c);
    if (above.t !== 'clear' && kind(inList) !== kind(above)) return false;
    if (isDateFmt(format)) return inList.t === 'f' || alone.t !== 'n'; // a plain number is no day
    // Below a single share mostly stands its amount.
    const isShare = isAlike && !(alone.t === 'n' && Math.abs(alone.v) >= 1000);
    if (format.includes('%') && !text.includes('%')) return isShare;
    // And below $1,300 may stand the rate, or what that is in this country's money.
    if (isMoney(format) && /^[-+(\d.,)]+$/.test(text.trim())) return isAlike;
    if (inList.t !== 's' && format !== 'General') return true;
    return isAlike && !this.source!.isHead?.(style);
  }
  /** Whether a formula goes on with the one above it, or may give what the format there shows. */
  private givesSame(formula: string, { r, c }: CellRef, up: number, given: number): boolean {
    const above = this.held(up, c);
    if (above.t === 'f' && shiftFormula(above.v, { r: up, c }, { r, c }) === formula) return true;
    const { format } = this.typedInto(up, c);
    if (isDateFmt(format))
      return given === DURATION ? /\[h/i.test(format) : given === DAY && !isTimeFmt(format);
    return !given && (format === 'General' || mayBeAlike(formula));
  }
  /** How the cells look that a formula reads. */
  private readonly looksIn = (formula: string): NumberLook[] =>
    this.deps.placesIn!(formula, this.sheet).flatMap(({ sheet, area }) => this.others(sheet).looksOf(area));
  /** Amounts without room for their groups count as if they had them. */
  private lookOf(r: number, c: number): NumberLook | [] {
    const { format } = this.typedInto(r, c);
    if (format === '@') return [];
    if (format !== 'General') return { format, id: this.source!.formatId!(r, c, this.newStyle(r, c)) };
    const edit = this.at(r, c);
    const v = edit?.t === 'n' ? edit.v : edit ? this.fitted.get(edit)?.v : this.source!.value(r, c).v;
    if (typeof v !== 'number') return [];
    return this.source!.fits!(r, c, v, withFormat(0, 3))
      ? { format, id: 0 }
      : { format: builtinFmt(3), id: 3 };
  }
  /** Those of the first cells that hold numbers, or have a format for them. */
  private looksOf({ r0, c0, r1, c1 }: Range): NumberLook[] {
    const width = c1 - c0 + 1;
    const count = this.source ? Math.min(MOST_ASKED, (r1 - r0 + 1) * width) : 0;
    return Array.from({ length: count }, (_, i) =>
      this.lookOf(r0 + Math.floor(i / width), c0 + (i % width)),
    ).flat();
  }

  /**
   * Formulas have other results. As with typed amounts, the format that one has brought gets decimals, or goes again, where it
   * would show another number or none.
   */
  fitResults(results: Changed) {
    const { source } = this;
    if (!source?.fits) return;
    for (const [key, edit] of this.pending) {
      const { v: last, brought = edit.style ?? 0 } = this.fitted.get(edit) ?? {};
      const { numFmtId } = partsOfStyle(brought);
      const v = results.get(key);
      if (edit.t !== 'f' || !numFmtId || v === undefined || v === last) continue;
      const { r, c } = cellAt(key);
      const looks = formatsFor(edit.v, v, numFmtId, source.format(r, c, brought)).map(id =>
        withFormat(brought, id),
      );
      const shows = (look: number) =>
        typeof v !== 'number' ||
        (source.fits!(r, c, v, look) &&
          isLegible({ t: 'n', v, raw: '' }, source.format(r, c, look), this.env, SMALL));
      const style = looks.find(shows) ?? looks.at(-1)!;
      const fitting = style === edit.style ? edit : { ...edit, style };
      this.fitted.set(fitting, { v, brought });
      this.pending.set(key, fitting);
    }
  }

  /** Typing the old text again takes an edit back. */
  commit(r: number, c: number, typed: string, before = '') {
    const base = this.base(r, c);
    const held = this.held(r, c);
    const into = this.typedInto(r, c);
    // Who changes a 0 to an amount often types behind it. Elsewhere codes and phone numbers begin so.
    const isZero = !!before && held.t === 'n' && !held.v && into.format !== '@';
    const isAmount = isZero || /[#0][.,][#0]/.test(into.format);
    const raw = isAmount ? typed.replace(/^0+(?=\d[\d.,]*%?$)/, '') : typed;
    // Who has begun a formula and looks elsewhere for its cells hasn't replaced anything yet.
    if (raw === '=' && held.t !== 'clear') return;
    if (raw === base.raw) return this.hold(r, c, base);
    // 12.345 is shown with a point there, so 12.355 is no more than it looks like, either.
    const isExact = into.format === 'General' && held.t === 'n' && /\.\d{3}$/.test(String(held.v));
    // Who completes 24.5 goes on behind the point that stands there.
    const [start = '', decimal] =
      (held.t === 'n' && !Number.isInteger(held.v) && /^.*([.,])/.exec(before)) || [];
    const goesOn = decimal && raw.startsWith(start) && { decimal, hasThousandths: true };
    const env = {
      ...this.env,
      ...{ isBelowAmount: this.isAmount(r - 1, c), year: this.yearBelow(r - 1, c, raw) },
      ...goesOn,
    };
    this.enter(r, c, raw, format =>
      parseInput(raw, { ...into, format: isExact && format === 'General' ? '0.000' : format }, env),
    );
  }
  /** In January, days of December are still typed: they belong to the year of the list as long as this one's haven't come. */
  private yearBelow(r: number, c: number, text: string): number | undefined {
    const above = r < 0 ? null : this.held(r, c);
    const format = above?.t === 'n' && this.typedInto(r, c).format;
    const year = new Date().getFullYear() - 1;
    const { date1904 } = this.env;
    if (!format || !isDateFmt(format) || dateOf(above.v, date1904).getUTCFullYear() !== year) return;
    const [next, last] = [undefined, year].map(year => readTyped(text, format, { ...this.env, year }));
    if (next == null || last == null || next < now(date1904)) return;
    return Math.abs(last - above.v) < QUARTER ? year : undefined;
  }
  /** The year at the head of a column is none. */
  private isAmount(r: number, c: number): boolean {
    const isHead = r < 0 || this.source?.isHead?.(this.styleAt(r, c));
    if (isHead || isDateFmt(this.typedInto(r, c).format)) return false;
    const held = this.held(r, c);
    return held.t === 'n' && Number.isInteger(held.v) && Math.abs(held.v) >= 1000;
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
    const read = (format: string): CellEdit =>
      v ? { t: 'f', v, raw: `=${asWritten(v)}` } : pasted(copied, format, this.env);
    const style = origin?.style ?? 0;
    if (moved || (style && !this.styleAt(r, c)))
      this.hold(r, c, { ...read(this.source!.format(r, c, style)), style });
    else this.enter(r, c, copied.text, read);
  }
  /** Goes on with the formula of the cell above. */
  fillDown(r: number, c: number) {
    const origin = this.originOf(r - 1, c);
    if (origin?.formula) this.paste(r, c, { text: '', origin });
  }
  hold(r: number, c: number, edit: CellEdit) {
    if (!this.canEdit(r, c)) return;
    const key = cellKey(r, c);
    const base = this.base(r, c);
    const style = base.style ?? this.source?.style?.(r, c);
    if (holdsSame(edit, base) && (edit.style ?? style) === style) this.pending.delete(key);
    else {
      const font = edit.t === 's' && this.source?.typedFont?.(r, c, edit.style);
      this.pending.set(key, font ? { ...edit, font } : edit);
    }
    this.deps.edited?.(this.sheet, key, this.at(r, c));
    this.deps.changed();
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
  constructor(private readonly deps: Deps) {}

  readonly cellsOf = (sheet: number): SheetEdits =>
    keptAt(this.sheets, sheet, () => new SheetEdits(sheet, this.deps, this.book, this.cellsOf));
  private collect(editsOf: (cells: SheetEdits) => Edits): EditsBySheet {
    const found = [...this.sheets].map(([sheet, cells]): [number, Edits] => [sheet, editsOf(cells)]);
    return new Map(found.filter(([, { size }]) => size));
  }

  fitResults(resultsOf: (sheet: number) => Changed) {
    for (const [sheet, cells] of this.sheets) cells.fitResults(resultsOf(sheet));
  }

  isDirty(): boolean {
    return [...this.sheets.values()].some(({ pending }) => pending.size > 0);
  }
  /** All that differs from what was read. */
  all(): EditsBySheet {
    return this.collect(({ written, pending }) => new Map([...written, ...pending]));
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

  /** What was written is read again, so that `source` knows it from now on. */
  forgetWritten() {
    for (const cells of this.sheets.values()) cells.written = new Map();
  }
}
