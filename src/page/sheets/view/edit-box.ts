import { type CopiedCell, copiedCells } from '../../viewer/grid/copied-cells.ts';
import type { CellRef } from '../types.ts';
import type { CellEditor } from './cell-editor.ts';
import { cssFont, pointsToPx } from './fonts.ts';
import type { Box } from './plan.ts';
import type { Shown } from './shown.ts';

interface Deps {
  shown(): Shown | null;
  active(): CellRef;
  /** Null while nothing may be edited. */
  editor(): CellEditor | null;
  /** A cell's place in the window, and the room for all cells. */
  boxOf(cell: CellRef): Box & { room: Box };
  show(cell: CellRef): void;
  /** What is being typed. */
  typing(text: string): void;
  paste(cells: CopiedCell[][]): void;
  /** An edit of this row has ended. */
  changed(r: number): void;
  flash(text: string): void;
  refusal: string;
}

/** `known` is the text that the editor has already; null where typing began the edit. */
type Edit = CellRef & { known: string | null; isNew: boolean };
interface Draft {
  edit: Edit;
  text: string;
  from: number;
  to: number;
}

/**
 * The field that cells are edited in. It lies on the active cell all the time and has the focus, unseen until something
 * is typed: so input methods find a place to write.
 */
export class EditBox {
  private edit: Edit | null = null;
  constructor(
    private readonly field: HTMLTextAreaElement,
    private readonly deps: Deps,
  ) {
    field.addEventListener('input', () => {
      this.beginTyping();
      if (this.edit) deps.typing(field.value);
    });
    field.addEventListener('beforeinput', event => {
      if (this.edit) this.reveal(this.edit);
      // Between edits the browser would bring back, or take away, what was typed into another cell.
      else if (event.inputType.startsWith('history')) event.preventDefault();
    });
    field.addEventListener('compositionstart', () => this.beginTyping());
    // Whoever looks something up in another window goes on here.
    field.addEventListener('blur', () => document.activeElement === field || this.commit());
    field.addEventListener('paste', event => this.onPaste(event));
  }

  get isOpen(): boolean {
    return !!this.edit;
  }
  /** What is being typed; null between edits. */
  get text(): string | null {
    return this.edit ? this.field.value : null;
  }
  /** Whether it holds something that the editor doesn't know yet. */
  isTyping(): boolean {
    return !!this.edit && this.field.value !== this.edit.known;
  }

  /** Opens on the active cell: with what the cell holds, or with another text. */
  start(text?: string): boolean {
    const editor = this.deps.editor();
    if (!editor || !this.deps.shown()) return false;
    const cell = this.deps.active();
    if (!editor.canEdit(cell.r, cell.c)) {
      this.deps.flash(this.deps.refusal);
      return false;
    }
    const value = text ?? editor.editValue(cell.r, cell.c);
    this.edit = { ...cell, known: text === undefined ? value : null, isNew: text !== undefined };
    this.field.readOnly = false;
    this.field.value = value;
    this.open(cell);
    this.field.setSelectionRange(value.length, value.length);
    this.deps.typing(this.field.value);
    return true;
  }

  /** What is typed on a cell replaces its value. */
  private beginTyping() {
    if (this.edit || !this.deps.editor()) return;
    const cell = this.deps.active();
    this.edit = { ...cell, known: null, isNew: true };
    this.open(cell);
  }

  private open(cell: CellRef) {
    const { looks, plan } = this.deps.shown()!;
    const { font } = looks.style(cell.r, cell.c);
    this.field.style.font = cssFont(font, pointsToPx(font.sz) * plan.zoom);
    this.reveal(cell);
    this.field.focus({ preventScroll: true });
  }
  private reveal(cell: CellRef) {
    this.deps.show(cell);
    this.place();
  }

  /** Copied cells go into cells. While one of them is being typed into, a single one becomes part of its text. */
  private onPaste(event: ClipboardEvent) {
    const cells = copiedCells(event.clipboardData);
    if (!cells || !this.deps.editor()) return;
    if (!this.edit) {
      event.preventDefault();
      this.deps.paste(cells);
    } else if (cells.length === 1 && cells[0]!.length === 1) {
      event.preventDefault();
      this.insert(cells[0]![0]!.text);
    }
  }
  private insert(text: string) {
    const { selectionStart, selectionEnd } = this.field;
    this.field.setRangeText(text, selectionStart, selectionEnd, 'end');
    this.field.dispatchEvent(new InputEvent('input', { bubbles: true }));
  }

  /**
   * It must stay in view, or the window would scroll to it with the first letter. An open one moves with its cell, under
   * the heads and frozen cells.
   */
  place() {
    const { field, edit, deps } = this;
    const cell = edit ?? deps.active();
    const { x, y, width, height, room } = deps.boxOf(cell);
    const within = (value: number, from: number, length: number) =>
      Math.max(from, Math.min(value, from + length - 2));
    const [left, top] = edit ? [x, y] : [within(x, room.x, room.width), within(y, room.y, room.height)];
    const [above, before] = [room.y - top, room.x - left].map(hidden => Math.max(0, hidden));
    const sides = deps.shown()?.sheet.view.rightToLeft ? `${before}px 0 0` : `0 0 ${before}px`;
    Object.assign(field.style, {
      insetInlineStart: `${left - 1}px`,
      top: `${top - 1}px`,
      minWidth: `${width + 2}px`,
      maxWidth: `${Math.max(width + 2, room.x + room.width - x)}px`,
      minHeight: `${height + 2}px`,
      clipPath: above || before ? `inset(${above}px ${sides})` : '',
    });
    field.classList.toggle('xr-editing', !!edit);
    if (!edit) field.readOnly = !deps.editor()?.canEdit(cell.r, cell.c);
  }

  /** What is being typed, for another box that goes on with it. */
  takeDraft(): Draft | null {
    const { edit, field } = this;
    if (!edit) return null;
    const draft = { edit, text: field.value, from: field.selectionStart, to: field.selectionEnd };
    this.close();
    return draft;
  }
  resume({ edit, text, from, to }: Draft) {
    this.edit = edit;
    this.field.readOnly = false;
    this.field.value = text;
    this.open(edit);
    this.field.setSelectionRange(from, to);
    this.deps.typing(text);
  }

  /** Hands over what is typed so far, while typing goes on. */
  settle() {
    if (!this.edit || !this.isTyping()) return;
    const { r, c } = this.edit;
    this.deps.editor()?.commit(r, c, this.field.value);
    this.edit.known = this.field.value;
  }
  /** Ends the edit. A value that was merely looked at is no edit. */
  commit() {
    if (!this.edit) return;
    const { r, c } = this.edit;
    const isChanged = this.isTyping();
    const text = this.field.value;
    this.close();
    const editor = isChanged ? this.deps.editor() : null;
    if (editor) {
      editor.commit(r, c, text);
      // That other parts rely on the cell may have become known while it was typed.
      const fault = editor.canEdit(r, c) ? editor.faultOf(r, c, text) : this.deps.refusal;
      if (fault) this.deps.flash(fault);
    }
    this.deps.changed(r);
  }
  cancel() {
    const { r } = this.edit!;
    this.close();
    this.deps.changed(r);
  }
  private close() {
    this.edit = null;
    this.field.value = '';
  }

  /** Keys of an open edit. Answers the step to the next cell when one follows. */
  onKey(event: KeyboardEvent): { dr: number; dc: number } | null {
    const { key, shiftKey } = event;
    if (key === 'Escape') {
      event.preventDefault();
      event.stopPropagation();
      this.cancel();
    }
    // Who types a list goes on with the arrows; in a value that is being changed they move the caret.
    const isDown = key === 'ArrowDown';
    const isArrow = (isDown || key === 'ArrowUp') && !!this.edit?.isNew && !event.altKey && !shiftKey;
    if (key !== 'Enter' && key !== 'Tab' && !isArrow) return null;
    event.preventDefault();
    // Spreadsheet programs begin a new line so. Whoever is used to it would go on in the cell below.
    if (key === 'Enter' && event.altKey) {
      this.insert('\n');
      return null;
    }
    const { edit } = this;
    const fault = edit && this.isTyping() && this.deps.editor()?.faultOf(edit.r, edit.c, this.field.value);
    if (fault) {
      this.deps.flash(fault);
      return null;
    }
    this.commit();
    const step = shiftKey || (isArrow && !isDown) ? -1 : 1;
    return key !== 'Tab' ? { dr: step, dc: 0 } : { dr: 0, dc: step };
  }
}
