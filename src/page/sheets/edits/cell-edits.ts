import { keptAt } from '../../../shared/maps.ts';
import type { CopiedCell } from '../../viewer/grid/copied-cells.ts';
import { cellAt, cellKey, inRange } from '../reader/references.ts';
import type { CellRef, CellSource, Range } from '../types.ts';
import {
  type CellEdit,
  holdsSame,
  parseInput,
  pasted,
  storedEdit,
  type TypedInto,
  typedFault,
} from './typed.ts';

/** Edits by sheet and cell (`cellKey`), in the order in which they were made. */
export type EditsBySheet = Map<number, Map<number, CellEdit>>;

interface Deps {
  /** Whether the workbook counts its days from 1904. */
  date1904(): boolean;
  /** The language of the window. */
  locale: string;
  /** The cells of a sheet as they were read; null where there are none to edit. */
  source(sheet: number): CellSource | null;
  /** Cells that other parts of the workbook rely on; null when none may be edited. */
  locked(sheet: number): readonly Range[] | null;
  /** Other edits are pending than before. */
  changed(): void;
  /** A cell is to hold this; nothing when its edit was taken back. */
  edited?(sheet: number, key: number, edit: CellEdit | undefined): void;
}

/** What was typed into cells: on what was read lie the edits that are written already, and on those the pending ones. */
export class CellEdits {
  private readonly pending: EditsBySheet = new Map();
  private written: EditsBySheet = new Map();
  /** What the newest save has taken of the pending ones. */
  private writing: EditsBySheet = new Map();
  constructor(private readonly deps: Deps) {}

  private get env() {
    return { date1904: this.deps.date1904(), locale: this.deps.locale };
  }

  isDirty(): boolean {
    return this.pending.size > 0;
  }

  /** The cells of one sheet, as a grid edits them. */
  cellsOf(sheet: number) {
    return {
      canEdit: (r: number, c: number) => this.canEdit(sheet, r, c),
      editValue: (r: number, c: number) => this.editValue(sheet, r, c),
      commit: (r: number, c: number, raw: string) => this.commit(sheet, r, c, raw),
      paste: (r: number, c: number, copied: CopiedCell) => this.paste(sheet, r, c, copied),
      held: (r: number, c: number) => this.held(sheet, r, c),
      hold: (r: number, c: number, edit: CellEdit) => this.hold(sheet, r, c, edit),
    };
  }
  canEdit(sheet: number, r: number, c: number): boolean {
    const source = this.deps.source(sheet);
    const isFree = !!source && !source.isLocked?.(r, c) && !source.arrayRange(r, c);
    const locked = this.deps.locked(sheet);
    return isFree && !!locked && !locked.some(range => inRange(range, r, c));
  }

  /** The typed text of a cell that isn't written yet. */
  pendingText(sheet: number, r: number, c: number): string | undefined {
    return this.pending.get(sheet)?.get(cellKey(r, c))?.raw;
  }
  /** The typed text of a cell that differs from what was read. */
  override(sheet: number, r: number, c: number): string | undefined {
    return this.at(sheet, cellKey(r, c))?.raw;
  }
  /** What a cell is to hold in place of what was read. */
  private at(sheet: number, key: number): CellEdit | undefined {
    return this.pending.get(sheet)?.get(key) ?? this.written.get(sheet)?.get(key);
  }
  /** The same for all cells. */
  all(): EditsBySheet {
    const all: EditsBySheet = new Map();
    for (const layer of [this.written, this.pending])
      for (const [sheet, edits] of layer) for (const [key, edit] of edits) put(all, sheet, key, edit);
    return all;
  }
  /** The last row and column with an edit. */
  reach(sheet: number): CellRef {
    const last = { r: 0, c: 0 };
    for (const layer of [this.written, this.pending])
      for (const key of layer.get(sheet)?.keys() ?? []) {
        const { r, c } = cellAt(key);
        last.r = Math.max(last.r, r);
        last.c = Math.max(last.c, c);
      }
    return last;
  }
  /** What a cell holds in the file. */
  private base(sheet: number, r: number, c: number): CellEdit {
    const source = this.deps.source(sheet);
    return (
      this.written.get(sheet)?.get(cellKey(r, c)) ??
      (source ? storedEdit(source, r, c, this.env) : { t: 'clear', raw: '' })
    );
  }
  held(sheet: number, r: number, c: number): CellEdit {
    return this.pending.get(sheet)?.get(cellKey(r, c)) ?? this.base(sheet, r, c);
  }
  editValue(sheet: number, r: number, c: number): string {
    return this.held(sheet, r, c).raw;
  }

  /** Why a typed text can't stay as it is in a cell. */
  faultOf(sheet: number, r: number, c: number, raw: string) {
    return typedFault(raw, this.typedInto(sheet, r, c), this.env);
  }
  private typedInto(sheet: number, r: number, c: number): TypedInto {
    const source = this.deps.source(sheet);
    if (!source) return { t: 'z', format: 'General' };
    return { t: source.value(r, c).t, format: source.format(r, c), table: source.tableAt?.(r, c) };
  }
  /** Typing the old text again takes an edit back. */
  commit(sheet: number, r: number, c: number, raw: string) {
    const base = this.base(sheet, r, c);
    this.hold(sheet, r, c, raw === base.raw ? base : parseInput(raw, this.typedInto(sheet, r, c), this.env));
  }
  /** Copied cells bring their numbers with them, whatever their texts look like here. */
  paste(sheet: number, r: number, c: number, copied: CopiedCell) {
    this.hold(sheet, r, c, pasted(copied, this.typedInto(sheet, r, c).format, this.env));
  }
  hold(sheet: number, r: number, c: number, edit: CellEdit) {
    if (!this.canEdit(sheet, r, c)) return;
    const key = cellKey(r, c);
    if (holdsSame(edit, this.base(sheet, r, c))) remove(this.pending, sheet, key);
    else {
      const font = edit.t === 's' && this.deps.source(sheet)?.typedFont?.(r, c);
      put(this.pending, sheet, key, font ? { ...edit, font } : edit);
    }
    this.deps.edited?.(sheet, key, this.at(sheet, key));
    this.deps.changed();
  }

  /** All that is to be written now. */
  beginWrite(): EditsBySheet {
    this.writing = new Map([...this.pending].map(([sheet, edits]) => [sheet, new Map(edits)]));
    return this.writing;
  }
  endWrite() {
    for (const [sheet, edits] of this.writing)
      for (const [key, edit] of edits) {
        const { r, c } = cellAt(key);
        const now = this.held(sheet, r, c);
        put(this.written, sheet, key, edit);
        if (holdsSame(now, edit)) remove(this.pending, sheet, key);
        else this.hold(sheet, r, c, now); // also what was taken back meanwhile is an edit of the new file
      }
    this.writing = new Map();
    this.deps.changed();
  }

  /** What was written is read again, so that `source` knows it from now on. */
  forgetWritten() {
    this.written = new Map();
  }
}

function put(layer: EditsBySheet, sheet: number, key: number, edit: CellEdit) {
  keptAt(layer, sheet, () => new Map<number, CellEdit>()).set(key, edit);
}
function remove(layer: EditsBySheet, sheet: number, key: number) {
  const edits = layer.get(sheet);
  edits?.delete(key);
  if (edits?.size === 0) layer.delete(sheet);
}
