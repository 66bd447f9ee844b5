/*
 * Answers questions about single cells from the long lists. `find` turns a row and column into a
 * place in the lists, −1 when no cell is there, and the other methods take such a place. Values
 * stay numbers until somebody asks: then a text comes from the shared texts or from those of the
 * sheet, and a formula is parsed from its stored element.
 */
import { int, parseTree } from '../../../shared/office/xml-tree.ts';
import { firstFrom } from '../../../shared/sorted.ts';
import {
  type BookEnv,
  CELL,
  type Cells,
  type CellType,
  type Formula,
  NO_RESULT_YET,
  type Range,
} from '../types.ts';
import type { CellLists } from './cell-lists.ts';
import { CellTexts } from './cell-texts.ts';
import { DisjointRanges } from './range-index.ts';

export class CellTable implements Cells {
  readonly arrays = new DisjointRanges<Range>();
  private readonly texts: CellTexts;

  constructor(
    private readonly lists: CellLists,
    private readonly shared: CellTexts,
    env: BookEnv,
  ) {
    this.texts = new CellTexts(lists.texts, env);
    for (const range of lists.arrays) this.arrays.add(range);
  }

  get count(): number {
    return this.lists.count;
  }

  find(r: number, c: number): number {
    // Of several cells in one place the last one counts.
    const at = this.from(r, c + 1) - 1;
    // `from` gives the first place at or after a column, so the place before column `c + 1` is the
    // last one of `c`, if there is any. This needs the columns of a row in order, which `finish`
    // sees to.
    return at >= this.start(r) && this.lists.columns[at] === c ? at : -1;
  }
  from(r: number, c: number): number {
    return firstFrom(this.lists.columns, c, this.start(r), this.end(r));
  }
  private start(r: number): number {
    // Rows after the last one have no entry; start and end are then both `count`, so the row is
    // empty.
    return this.lists.starts[r] ?? this.count;
  }
  end(r: number): number {
    return this.lists.starts[r + 1] ?? this.count;
  }

  column(at: number): number {
    return this.lists.columns[at]!;
  }
  type(at: number): CellType {
    return this.lists.types[at] as CellType;
  }
  style(at: number): number {
    return this.lists.styles[at]!;
  }
  value(at: number): number | string | boolean | null {
    const type = this.lists.types[at];
    const value = this.lists.values[at]!;
    if (type === CELL.number) return value;
    if (type === CELL.boolean) return value === 1;
    return type === CELL.empty ? null : this.text(at).text;
  }
  runs(at: number) {
    return this.lists.types[at] === CELL.text ? this.text(at).runs : null;
  }
  private text(at: number) {
    const index = this.lists.values[at]!;
    if (Number.isNaN(index)) return { text: NO_RESULT_YET, runs: null };
    // Undoes what the scanner did: −1 is text 0 of this sheet, −2 is text 1.
    return index < 0 ? this.texts.read(-1 - index) : this.shared.read(index);
  }

  get hasFormulas(): boolean {
    return this.lists.formulas !== null;
  }
  get isUnsolved(): boolean {
    return this.lists.isUnsolved;
  }
  hasFormula(at: number): boolean {
    // 0 means no formula, as the list holds each index plus 1.
    return !!this.lists.formulas?.[at];
  }
  formula(at: number): Formula | null {
    const index = this.lists.formulas?.[at];
    return index ? this.readFormula(index - 1) : null;
  }
  sharedMaster(group: number) {
    const master = this.lists.masters.get(group);
    return master && { r: master.r, c: master.c, f: this.readFormula(master.text).f };
  }
  private readFormula(index: number): Formula {
    const { a, t } = parseTree(this.texts.raw(index)).k[0]!;
    return { f: t, type: a.get('t') ?? '', ref: a.get('ref') ?? '', si: int(a.get('si'), -1) };
  }
}
