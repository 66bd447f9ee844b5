import { t } from '../../ui/texts.ts';
import type { CopiedCell } from '../../viewer/grid/copied-cells.ts';
import type { CellRef } from '../types.ts';
import type { CellEditor } from './cell-editor.ts';
import { cellsIn } from './copying.ts';
import { extendTo, selectOne } from './selection.ts';
import type { SheetView } from './sheet-view.ts';
import { isSeen, wholeCell } from './shown.ts';

const MOST_CHANGED = 10_000;

/** What cells held before and after they were changed at once, as one would type it. */
interface Change {
  sheet: number;
  cells: (CellRef & { before: string; after: string })[];
}

/** Edits of several cells at once. What a filter hides isn't lost with what is seen around it. */
export class ManyCells {
  lastChange: Change | null = null;
  constructor(private readonly view: SheetView) {}

  private change(editor: CellEditor, cells: CellRef[], change: (cell: CellRef, index: number) => void) {
    const textOf = ({ r, c }: CellRef) => editor.editValue(r, c);
    const before = cells.map(textOf);
    cells.forEach(change);
    const changed = cells.map((cell, i) => ({ ...cell, before: before[i]!, after: textOf(cell) }));
    if (cells.length) this.lastChange = { sheet: this.view.current, cells: changed };
  }
  /** Only the last change can be taken back. What was typed over since stays. */
  takeBack() {
    const { lastChange, view } = this;
    const { editor, shown } = view;
    if (!editor || lastChange?.sheet !== view.current) return;
    this.lastChange = null;
    for (const { r, c, before, after } of lastChange.cells)
      if (editor.editValue(r, c) === after) editor.commit(r, c, before);
    view.select(lastChange.cells[0]!);
    view.cellsChanged(0, shown!.plan.R - 1);
  }

  clear() {
    const { editor, shown, selection } = this.view;
    if (!editor) return;
    const { range } = selection;
    if (cellsIn(range) > MOST_CHANGED) return this.view.flash(t('fm.xr.copyTooBig'));
    const cells: CellRef[] = [];
    for (let r = range.r0; r <= range.r1; r++)
      for (let c = range.c0; c <= range.c1; c++)
        if (isSeen(shown!, { r, c }) && editor.canEdit(r, c) && editor.editValue(r, c)) cells.push({ r, c });
    this.change(editor, cells, ({ r, c }) => editor.commit(r, c, ''));
    this.view.cellsChanged(range.r0, range.r1);
  }

  /** Copied cells, as often as the chosen ones have room for them: one may fill a whole column. */
  private repeated(cells: CopiedCell[][]): CopiedCell[][] {
    const { selection, shown } = this.view;
    const { r0, c0, r1, c1 } = selection.range;
    const isOne = cellsIn(selection.range) === cellsIn(wholeCell(shown!, selection.active));
    if (isOne || cellsIn(selection.range) > MOST_CHANGED) return cells;
    const { plan } = shown!;
    let [rows, columns] = [0, 0];
    for (let r = r0; r <= r1; r++) if (plan.height(r)) rows++;
    for (let c = c0; c <= c1; c++) if (plan.width(c)) columns++;
    const times = (room: number, length: number) => (room % length ? 1 : Math.max(1, room / length));
    const across = times(columns, cells[0]!.length);
    const wide = cells.map(row => Array.from({ length: across }, () => row).flat());
    return Array.from({ length: times(rows, cells.length) }, () => wide).flat();
  }

  /** From the first of the chosen cells on. */
  paste(copied: CopiedCell[][]) {
    const { view } = this;
    const { editor, shown, selection } = view;
    if (!editor) return;
    const cells = this.repeated(copied);
    const columns = Math.max(...cells.map(row => row.length));
    if (cells.length * columns > MOST_CHANGED) return view.flash(t('fm.xr.copyTooBig'));
    const { sheet, plan } = shown!;
    const { r0, c0 } = selection.range;
    const first = { r: plan.rowBelow(r0 - 1), c: plan.columnBehind(c0 - 1) };
    const larger = view.planAt(sheet, plan.zoom, { r: plan.R + cells.length, c: plan.C + columns });
    const places: (CellRef & { cell: CopiedCell })[] = [];
    let [last, isRefused] = [first, false];
    for (let r = first.r, i = 0; i < cells.length; r = larger.rowBelow(r), i++)
      for (let c = first.c, k = 0; k < cells[i]!.length; c = larger.columnBehind(c), k++) {
        // Behind the last cell of the sheet, or of those that are seen.
        if (r >= larger.R || c >= larger.C) return view.flash(t('fm.xr.copyTooBig'));
        last = { r, c: Math.max(c, last.c) };
        if (editor.canEdit(r, c)) places.push({ r, c, cell: cells[i]![k]! });
        else isRefused = true;
      }
    this.change(editor, places, ({ r, c }, i) => editor.paste(r, c, places[i]!.cell));
    view.selection = extendTo(sheet, selectOne(sheet, first), last);
    view.cellsChanged(first.r, last.r);
    if (isRefused) view.flash(t('fm.xr.readOnlyCell'));
  }
}
