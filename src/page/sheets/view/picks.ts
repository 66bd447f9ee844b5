import { colName } from '../../viewer/grid/column-name.ts';
import type { EditBox } from '../../viewer/grid/edit-box.ts';
import { refOf } from '../reader/references.ts';
import type { Range } from '../types.ts';

const QUOTED = /"[^"]*"|'[^']*'/g;
/** What the name of a cell may follow, and what may follow it. */
const BEFORE = /[-+*/^&=<>(,;:]\s*$/;
const BEHIND = /^\s*(?:$|[-+*/^&=<>),;:%])/;

/** Cells that are clicked on while a formula is typed: their name becomes part of it. */
export class Picks {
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

  isPossible(): boolean {
    const { text, field } = this.box;
    if (this.range) return true;
    const before = text?.slice(0, field.selectionStart).replace(QUOTED, '') ?? '';
    // A text in a list begins with a plus, too.
    const isFormula = /^(?:=|\+[^\p{Ll}\s]*$)/u.test(before) && !/["']/.test(before);
    return isFormula && BEFORE.test(before) && BEHIND.test(text!.slice(field.selectionEnd));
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
