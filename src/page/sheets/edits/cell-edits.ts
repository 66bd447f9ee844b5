import { COLS, cellKey } from '../reader/references.ts';
import type { BookEnv, CellSource, Range } from '../types.ts';
import { baseEditValue, type CellEdit, parseInput } from './typed.ts';

/** Edits by sheet and cell (`cellKey`), in the order in which they were made. */
export type EditsBySheet = Map<number, Map<number, CellEdit>>;

interface Deps {
  env: Pick<BookEnv, 'date1904'>;
  /** The cells of a sheet as they were read; null where there are none to edit. */
  source(sheet: number): CellSource | null;
  /** Cells that other parts of the workbook rely on; empty until that is known. */
  locked(sheet: number): readonly Range[];
  changed(): void;
}

/**
 * What was typed into cells, in layers: on what was read lie the edits that are written already, those of the save at
 * work, and those since. So an edit that is taken back while the file is being written is still an edit.
 */
export class CellEdits {
  private pending: EditsBySheet = new Map();
  private writing: EditsBySheet = new Map();
  private written: EditsBySheet = new Map();
  constructor(private readonly deps: Deps) {}

  isDirty(): boolean {
    return this.pending.size > 0 || this.writing.size > 0;
  }

  canEdit(sheet: number, r: number, c: number): boolean {
    const source = this.deps.source(sheet);
    const isLocked = ({ r0, c0, r1, c1 }: Range) => r >= r0 && r <= r1 && c >= c0 && c <= c1;
    return !!source && !source.arrayRange(r, c) && !this.deps.locked(sheet).some(isLocked);
  }

  /** The typed text of a cell that isn't what was read any more. */
  override(sheet: number, r: number, c: number): string | undefined {
    return this.newest(sheet, cellKey(r, c))?.raw;
  }
  /** Whether the cell holds something that isn't written yet. */
  isPending(sheet: number, r: number, c: number): boolean {
    const key = cellKey(r, c);
    return !!(this.pending.get(sheet)?.has(key) || this.writing.get(sheet)?.has(key));
  }
  private newest(sheet: number, key: number): CellEdit | undefined {
    return this.pending.get(sheet)?.get(key) ?? this.below(sheet, key);
  }
  private below(sheet: number, key: number): CellEdit | undefined {
    return this.writing.get(sheet)?.get(key) ?? this.written.get(sheet)?.get(key);
  }
  private baseText(sheet: number, r: number, c: number): string {
    const edit = this.below(sheet, cellKey(r, c));
    const source = this.deps.source(sheet);
    return edit ? edit.raw : source ? baseEditValue(source, r, c, this.deps.env) : '';
  }

  editValue(sheet: number, r: number, c: number): string {
    return this.pending.get(sheet)?.get(cellKey(r, c))?.raw ?? this.baseText(sheet, r, c);
  }

  /** Typing the old text again takes an edit back. */
  commit(sheet: number, r: number, c: number, raw: string) {
    const source = this.deps.source(sheet);
    if (!source || !this.canEdit(sheet, r, c)) return;
    const key = cellKey(r, c);
    if (raw === this.baseText(sheet, r, c)) remove(this.pending, sheet, key);
    else {
      const cell = { t: source.value(r, c).t, format: source.format(r, c) };
      put(this.pending, sheet, key, parseInput(raw, cell, this.deps.env));
    }
    this.deps.changed();
  }

  /** All that is to be written now. What an earlier save could not write is among it, unless it was taken back. */
  beginWrite(): EditsBySheet {
    const failed = this.writing;
    this.writing = new Map();
    for (const [sheet, edits] of failed)
      for (const [key, edit] of edits) {
        const newest = this.pending.get(sheet)?.get(key) ?? edit;
        if (newest.raw === this.baseText(sheet, Math.floor(key / COLS), key % COLS))
          remove(this.pending, sheet, key);
        else put(this.pending, sheet, key, newest);
      }
    this.writing = this.pending;
    this.pending = new Map();
    return this.writing;
  }
  endWrite() {
    for (const [sheet, edits] of this.writing)
      for (const [key, edit] of edits) put(this.written, sheet, key, edit);
    this.writing = new Map();
    this.deps.changed();
  }

  /** What was written is read again, so that `source` knows it from now on. */
  forgetWritten() {
    this.written = new Map();
  }
}

function put(layer: EditsBySheet, sheet: number, key: number, edit: CellEdit) {
  const edits = layer.get(sheet) ?? new Map<number, CellEdit>();
  layer.set(sheet, edits);
  edits.set(key, edit);
}
function remove(layer: EditsBySheet, sheet: number, key: number) {
  const edits = layer.get(sheet);
  edits?.delete(key);
  if (edits?.size === 0) layer.delete(sheet);
}
