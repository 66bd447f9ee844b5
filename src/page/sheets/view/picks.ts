import {
  isOperator,
  isRange,
  isWhitespace,
  parseA1Ref,
  stringifyA1Ref,
  tokenize,
  tokenTypes,
} from '@borgar/fx/xlsx';
import { colName } from '../../../shared/office/column-name.ts';
import { hasDecimalCommas } from '../../../shared/office/number-signs.ts';
import type { EditBox } from '../../viewer/grid/edit-box.ts';
import type { Env } from '../numbers/typed.ts';
import { refOf } from '../reader/references.ts';
import type { CellRef } from '../types.ts';
import { arrowGoal, extendTo, type Selection, selectOne } from './selection.ts';
import type { Shown } from './shown.ts';

const isSameCell = (a: CellRef, b: CellRef) => a.r === b.r && a.c === b.c;

/** Cells that are clicked on while a formula is typed: their name becomes part of it. */
export class Picks {
  private last: {
    /** What is being typed: the same name in the next cell wasn't picked. */
    edit: Readonly<CellRef> | null;
    from: number;
    name: string;
    selection: Selection;
    sheetName: string;
  } | null = null;
  constructor(
    private readonly box: EditBox,
    /** The name of the sheet in view, where the formula belongs to another one. */
    private readonly sheetName: () => string,
    private readonly env: Env,
  ) {}

  /** The cells picked last, as long as others would take their place and they are in view. */
  get selection(): Selection | null {
    const { last } = this;
    return last && this.isReplaceable() && last.sheetName === this.sheetName() ? last.selection : null;
  }
  private isReplaceable(): boolean {
    const { last } = this;
    const { cell, text, field } = this.box;
    if (!last || last.edit !== cell) return false;
    return !!text?.startsWith(last.name, last.from) && field.selectionEnd === last.from + last.name.length;
  }

  /** Whether the name of a cell may stand at the caret. */
  isPossible(): boolean {
    const { text, field } = this.box;
    if (this.isReplaceable()) return true;
    // A dash alone is often all that somebody wants to write.
    if (!text || !/^(?:[=+]|-\w)/.test(text)) return false;
    const before = tokenize(text.slice(0, field.selectionStart));
    const behind = tokenize(text.slice(field.selectionEnd)).find(token => !isWhitespace(token));
    // Not where a quotation is still open, nor in a list, whose texts begin with a sign, too.
    const isFormula = !before.some(
      ({ type }) => type === tokenTypes.UNKNOWN || (text[0] !== '=' && type === tokenTypes.REF_NAMED),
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
    const from = this.selection ?? selectOne(shown.sheet, cell);
    const goal = arrowGoal(key, ctrlKey || metaKey, shiftKey ? from.end : from.active, shown);
    if (!goal || isSameCell(goal, shiftKey ? from.end : from.active)) return goal; // the sheet ends there
    if (shiftKey) this.pick(extendTo(shown.sheet, from, goal), 'cells');
    else this.pick(selectOne(shown.sheet, goal), 'cell');
    return goal;
  }

  pick(selection: Selection, kind: 'cell' | 'cells' | 'column' | 'row') {
    const { r0, c0, r1, c1 } = selection.range;
    const place = {
      cell: refOf(r0, c0),
      cells: `${refOf(r0, c0)}:${refOf(r1, c1)}`,
      column: `${colName(c0)}:${colName(c1)}`,
      row: `${r0 + 1}:${r1 + 1}`,
    }[kind];
    const sheetName = this.sheetName();
    const name = sheetName ? stringifyA1Ref({ ...parseA1Ref(place)!, sheetName }) : place;
    const { selectionStart, selectionEnd } = this.box.field;
    const from = this.isReplaceable() ? this.last!.from : selectionStart;
    this.last = { edit: this.box.cell, from, name, selection, sheetName };
    this.box.write(name, from, selectionEnd);
  }

  /** What is picked next stands beside the last cells, not in their place. */
  keepLast() {
    if (!this.isReplaceable()) return;
    const [used] = /[,;](?!\d)/.exec(this.box.text!.replace(/"[^"]*"/g, '')) ?? [];
    this.box.write(used ?? (hasDecimalCommas(this.env) ? ';' : ','));
  }

  /** Changes what of the place at the caret stays the same in a copy of the formula: B2, $B$2, B$2, $B2. */
  fix() {
    const { text, field } = this.box;
    if (!text || !/^[-=+]/.test(text)) return;
    let from = 0;
    for (const token of tokenize(text)) {
      const to = from + token.value.length;
      const found = isRange(token) && from <= field.selectionEnd && to >= field.selectionEnd;
      const place = found && parseA1Ref(token.value);
      if (place && 'range' in place) {
        const { $top, $left } = place.range;
        const [$row, $column] = [$top === $left, !$left];
        const range = { ...place.range, $top: $row, $bottom: $row, $left: $column, $right: $column };
        const name = stringifyA1Ref({ ...place, range });
        if (this.last?.from === from) this.last.name = name; // another one still takes its place
        return this.box.write(name, from, to);
      }
      from = to;
    }
  }
}
