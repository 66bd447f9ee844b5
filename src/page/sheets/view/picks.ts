import { isOperator, isWhitespace, tokenize, tokenTypes } from '@borgar/fx/xlsx';
import { colName } from '../../../shared/office/column-name.ts';
import type { EditBox } from '../../viewer/grid/edit-box.ts';
import { refOf } from '../reader/references.ts';
import type { CellRef, Range } from '../types.ts';
import { arrowGoal, extendTo, type Selection, selectOne } from './selection.ts';
import type { Shown } from './shown.ts';

const isSameCell = (a: CellRef, b: CellRef) => a.r === b.r && a.c === b.c;

/** Cells that are clicked on while a formula is typed: their name becomes part of it. */
export class Picks {
  /** What the arrows have chosen. */
  private stepped: Selection | null = null;
  private last: { from: number; name: string; range: Range } | null = null;
  constructor(private readonly box: EditBox) {}

  /** The cells picked last, as long as others would take their place. */
  get range(): Range | null {
    if (!this.last) return null;
    const { from, name, range } = this.last;
    const isThere =
      this.box.text?.startsWith(name, from) && this.box.field.selectionEnd === from + name.length;
    return isThere ? range : null;
  }

  /** Whether the name of a cell may stand at the caret. */
  isPossible(): boolean {
    const { text, field } = this.box;
    if (this.range) return true;
    if (!text || !/^[=+]/.test(text)) return false;
    const before = tokenize(text.slice(0, field.selectionStart));
    const behind = tokenize(text.slice(field.selectionEnd)).find(token => !isWhitespace(token));
    // Not where a quotation is still open, nor in a list, whose texts begin with a plus, too.
    const isFormula = !before.some(
      ({ type }) => type === tokenTypes.UNKNOWN || (text[0] === '+' && type === tokenTypes.REF_NAMED),
    );
    const last = before.findLast(token => !isWhitespace(token));
    const isAwaited = !!last && /^[-+*/^&=<>(,;:]/.test(last.value);
    return isFormula && isAwaited && (!behind || (isOperator(behind) && !/[({]/.test(behind.value)));
  }

  /** Chooses by the arrows. Answers where that has led; null for other keys, and where they move the caret. */
  step(
    { key, shiftKey, altKey, ctrlKey, metaKey }: KeyboardEvent,
    shown: Shown,
    cell: CellRef,
  ): CellRef | null {
    if (altKey || !this.box.isNew || !this.isPossible()) return null;
    const isSame = this.range && this.stepped?.range === this.range;
    const from = isSame
      ? this.stepped!
      : selectOne(shown.sheet, this.range ? { r: this.range.r0, c: this.range.c0 } : cell);
    const goal = arrowGoal(key, ctrlKey || metaKey, shiftKey ? from.end : from.active, shown);
    if (!goal || isSameCell(goal, shiftKey ? from.end : from.active)) return goal; // the sheet ends there
    this.stepped = shiftKey ? extendTo(shown.sheet, from, goal) : selectOne(shown.sheet, goal);
    const { range } = this.stepped;
    this.pick(range, shiftKey ? 'cells' : 'cell');
    return goal;
  }

  pick(range: Range, kind: 'cell' | 'cells' | 'column' | 'row') {
    const { r0, c0, r1, c1 } = range;
    const name = {
      cell: refOf(r0, c0),
      cells: `${refOf(r0, c0)}:${refOf(r1, c1)}`,
      column: `${colName(c0)}:${colName(c1)}`,
      row: `${r0 + 1}:${r1 + 1}`,
    }[kind];
    const { selectionStart, selectionEnd } = this.box.field;
    const from = this.range ? this.last!.from : selectionStart;
    this.last = { from, name, range };
    this.box.write(name, from, selectionEnd);
  }
}
