import { isLeft } from '../../ui/layers.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import type { CellRef } from './cells.ts';
import type { EditableCells } from './changes.ts';
import { type CopiedCell, copiedCells } from './copied-cells.ts';
import type { Step } from './next-cell.ts';

interface Host {
  /** Null while nothing may be edited. */
  cells(): EditableCells | null;
  /** Changes cells so that it can be taken back. */
  change(places: CellRef[], change: (place: CellRef) => void): void;
  active(): CellRef;
  /** All cells that are chosen besides the active one. */
  others(): CellRef[];
  /** Brings a cell into view. */
  show(cell: CellRef): void;
  /** Lays the field on the cell that is being edited, or else on the active one. */
  place(): void;
  /** What is being typed. */
  typing(text: string): void;
  paste(cells: CopiedCell[][]): void;
  /** Shows the cells again that an edit belongs to, before it ends. */
  comeBack?(): void;
  /** An edit of this row has ended. */
  ended(r: number): void;
  /** Says why something isn't done. */
  flash?(text: string): void;
  refusal?: string;
}

/** How a bar of one line shows that a text has several. */
export const LINE_END_SHOWN = ' ↵ ';

const ARROWS = new Map<string, Step>([
  ['ArrowUp', { dr: -1, dc: 0 }],
  ['ArrowDown', { dr: 1, dc: 0 }],
  ['ArrowLeft', { dr: 0, dc: -1 }],
  ['ArrowRight', { dr: 0, dc: 1 }],
]);

/** `known` is the text that the cells have already; null where typing began the edit. `isNew` as long as arrows end it. */
type Edit = CellRef & { known: string | null; isNew: boolean; isSaved?: true };
interface Draft {
  edit: Edit;
  text: string;
  from: number;
  to: number;
}

/**
 * The field that the cells of a grid are edited in. It lies on the active cell all the time and has the focus, unseen
 * until something is typed: so input methods find a place to write.
 */
export class EditBox {
  private edit: Edit | null = null;
  constructor(
    readonly field: HTMLTextAreaElement,
    private readonly host: Host,
  ) {
    field.addEventListener('input', () => {
      this.beginTyping();
      if (this.edit) host.typing(field.value);
    });
    field.addEventListener('beforeinput', event => {
      if (this.edit) this.reveal(this.edit);
      // Between edits the browser would bring back, or take away, what was typed into another cell.
      else if (event.inputType.startsWith('history')) event.preventDefault();
    });
    field.addEventListener('compositionstart', () => this.beginTyping());
    field.addEventListener('mousedown', () => this.correct());
    field.addEventListener('blur', () => isLeft(field) && this.commit());
    field.addEventListener('paste', event => this.onPaste(event));
    // Of the menu key: between edits, the browser would offer to load the page anew.
    field.addEventListener('contextmenu', event => this.edit || event.preventDefault());
  }

  /** The cell that is being edited. */
  get cell(): Readonly<CellRef> | null {
    return this.edit;
  }
  /** Whether something is typed anew, so that arrows lead to other cells. */
  get isNew(): boolean {
    return !!this.edit?.isNew;
  }
  /** What is being typed; null between edits. */
  get text(): string | null {
    return this.edit ? this.field.value : null;
  }
  /** Whether it holds something that the cells don't know yet. */
  isTyping(): boolean {
    return !!this.edit && this.field.value !== this.edit.known;
  }

  /** Opens on the active cell: with what the cell holds, or with another text. */
  start(text?: string): boolean {
    const cells = this.host.cells();
    if (!cells) return false;
    const { r, c } = this.host.active();
    if (!cells.canEdit(r, c)) {
      this.host.flash?.(this.host.refusal!);
      return false;
    }
    const value = text ?? cells.editValue(r, c);
    const edit = { r, c, known: text === undefined ? value : null, isNew: text !== undefined };
    this.resume({ edit, text: value, from: value.length, to: value.length });
    return true;
  }
  /** A bar only shows what the active cell holds. Who goes there to type goes on in the cell, at the same letter. */
  writesFor(value: HTMLElement, start = () => this.start()) {
    const bar = value.parentElement!;
    this.guard(bar.querySelector('b')!);
    const isMeant = ({ target }: Event) => target === bar || target === value;
    bar.addEventListener('mousedown', event => {
      if (event.button || !isMeant(event) || !this.host.cells()) return;
      const place = document.caretPositionFromPoint(event.clientX, event.clientY);
      const isIn = !!place && value.contains(place.offsetNode);
      const before = value.textContent.slice(0, isIn ? place.offset : undefined);
      if (!this.edit && !start()) return;
      event.preventDefault();
      this.correct();
      const at = before.replaceAll(LINE_END_SHOWN, '\n').length;
      this.field.setSelectionRange(at, at);
    });
    // Where nothing may be typed, the cell says so.
    bar.addEventListener('click', event => {
      if (isMeant(event) && getSelection()!.isCollapsed) this.field.focus({ preventScroll: true });
    });
  }

  /** Whoever types on the cell's name wants to go to another cell, and would else write that one's name into this one. */
  private guard(name: HTMLElement) {
    let isTold = false;
    name.tabIndex = -1;
    name.addEventListener('focusin', event => {
      event.stopPropagation(); // nobody comes back to it later
      isTold = false;
    });
    name.addEventListener('keydown', event => {
      const { key, ctrlKey, metaKey } = event;
      const isTyped = key.length === 1 && !ctrlKey && !metaKey;
      if (/^(?:Arrow|Escape|Tab)/.test(key)) this.field.focus({ preventScroll: true });
      else if (isTyped && !isTold) appToast(t('fm.xr.nameOnly'));
      else if (!isTyped && key !== 'Enter') return;
      isTold = isTyped; // and told again behind an Enter
      event.preventDefault();
      event.stopPropagation();
    });
  }

  /** What is typed on a cell replaces its value. */
  private beginTyping() {
    if (this.edit || !this.host.cells()) return;
    this.edit = { ...this.host.active(), known: null, isNew: true };
    this.reveal(this.edit);
  }
  private reveal(cell: CellRef) {
    this.host.show(cell);
    this.host.place();
  }

  /** What is copied goes into cells. While one of them is being typed into, a single one becomes part of its text. */
  private onPaste(event: ClipboardEvent) {
    const cells = copiedCells(event.clipboardData);
    if (!this.host.cells() || !cells) return;
    const [one, ...others] = cells.flat();
    if (!this.edit) {
      event.preventDefault();
      if (!one?.isTyped) this.host.paste(cells);
      else if (this.start(one.text)) this.commit();
    } else if (one && !others.length) {
      const text = this.host.cells()!.copiedText?.(this.edit, one) ?? one.text;
      if (text === event.clipboardData!.getData('text/plain')) return;
      event.preventDefault();
      this.write(text);
    }
  }
  /** Puts a text in the place of another one, as if it were typed. */
  write(text: string, from = this.field.selectionStart, to = this.field.selectionEnd) {
    this.field.setRangeText(text, from, to, 'end');
    this.field.dispatchEvent(new InputEvent('input', { bubbles: true }));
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
    const { field } = this;
    this.edit = edit;
    field.readOnly = false;
    field.value = text;
    this.reveal(edit);
    field.focus({ preventScroll: true });
    field.setSelectionRange(from, to);
    this.host.typing(text);
  }

  /** Hands over what is typed so far, for a save. The typing of a text goes on; a number or a formula is whole by then. */
  settle() {
    if (!this.edit || !this.isTyping()) return;
    if (/^=|^[-+(]?\d/.test(this.field.value)) return this.commit();
    this.host.comeBack?.();
    this.hand(this.edit, this.field.value);
    this.edit.known = this.field.value;
    this.edit.isSaved = true;
  }
  private hand(edit: Edit, text: string, others: CellRef[] = []) {
    const commit = ({ r, c }: CellRef) =>
      this.host.cells()!.commit(r, c, text, edit.known ?? undefined, edit);
    this.host.change([edit, ...others], commit);
  }

  /** Ends the edit. A value that was merely looked at is no edit. */
  commit(others: CellRef[] = []) {
    this.host.comeBack?.();
    const { edit, field, host } = this;
    if (!edit) return;
    const text = this.isTyping() || others.length ? field.value : null;
    this.close();
    if (text !== null) this.hand(edit, text, others);
    host.ended(edit.r);
  }
  private close() {
    this.edit = null;
    this.field.value = '';
  }

  /**
   * Whether a key is meant for an open edit. One that was saved halfway ends before it's taken back: only the cells know
   * what was there before.
   */
  takes({ key, ctrlKey, metaKey, shiftKey }: KeyboardEvent): boolean {
    const isUndo = key.toLowerCase() === 'z' && (ctrlKey || metaKey) && !shiftKey;
    if (isUndo && this.edit?.isSaved) this.commit();
    return !!this.edit;
  }
  /** Somebody goes back into what is being typed. */
  private correct() {
    if (this.edit) this.edit.isNew = false;
  }
  /**
   * Who types a list goes on with the arrows. In a value that is being changed they move the caret, and so do left and
   * right in a formula.
   */
  private arrowStep({ key, altKey, shiftKey }: KeyboardEvent): Step | null {
    const step = ARROWS.get(key);
    const { value } = this.field;
    if (!step || !this.edit?.isNew || altKey || shiftKey || value === '=') return null;
    return step.dc && value.startsWith('=') ? null : step;
  }
  /** Keys of an open edit. Answers the step to the next cell when one follows. */
  onKey(event: KeyboardEvent): Step | null {
    const { key, shiftKey } = event;
    if (key === 'Escape') {
      event.preventDefault();
      event.stopPropagation();
      this.host.comeBack?.();
      const { r } = this.edit!;
      this.close();
      this.host.ended(r);
    }
    if (key === 'F2') this.correct();
    const arrow = this.arrowStep(event);
    if (key !== 'Enter' && key !== 'Tab' && !arrow) return null;
    event.preventDefault();
    // Spreadsheet programs begin a new line so. Whoever is used to it would go on in the cell below.
    if (key === 'Enter' && event.altKey) {
      this.write('\n');
      return null;
    }
    const isForAll = key === 'Enter' && (event.ctrlKey || event.metaKey);
    this.commit(isForAll ? this.host.others() : []);
    if (isForAll) return null;
    const step = shiftKey ? -1 : 1;
    return arrow ?? (key === 'Tab' ? { dr: 0, dc: step } : { dr: step, dc: 0 });
  }
}
