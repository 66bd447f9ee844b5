import { firstNames } from '../../ui/format.ts';
import { t } from '../../ui/texts.ts';
import type { CopiedCell } from '../../viewer/grid/copied-cells.ts';
import { emptied, type Follower, followersOf } from '../edits/cut.ts';
import { calculatedCells } from '../edits/table-rows.ts';
import { reachTo, type TotalBelow, totalsBelow } from '../edits/totals-below.ts';
import { holdsNothing } from '../edits/typed.ts';
import type { CellPlace } from '../formula/calculator.ts';
import { afterMove, type Place, shifted } from '../formula/moved.ts';
import { cellCount, isSame, refOf } from '../reader/references.ts';
import type { CellRef, Range } from '../types.ts';
import { copiedRange, isLeftOut } from './copying.ts';
import { tellPasted, tellTyped } from './readings.ts';
import { extendTo, selectOne } from './selection.ts';
import type { SheetView } from './sheet-view.ts';
import { isFirst, wholeCell } from './shown.ts';

/** Whole price lists are pasted. */
const MOST_CHANGED = 200_000;

/**
 * All edits, mostly of several cells at once. As with copying, those in rows that a filter hides are none of them, but other
 * hidden ones are.
 */
export class ManyCells {
  constructor(private readonly view: SheetView) {}

  /** Takes back the last change, or makes it again. */
  takeBack(isAgain: boolean) {
    const { view } = this;
    const { editor, shown } = view;
    const cells = editor && view.changes.takeBack(isAgain);
    if (!cells) return;
    const own = cells.find(({ owner }) => owner === editor);
    // Nobody takes back what isn't seen.
    if (!own) return void view.tabs.goTo(cells[0]!.owner.sheet, cells[0]);
    view.select(own);
    view.cellsChanged(0, shown!.plan.R - 1);
  }

  /** Changes cells so that it can be taken back, together with formulas elsewhere. */
  private change<P extends CellRef>(places: P[], change: (place: P) => void, followers: Follower[] = []) {
    const { cells, changes, editor, shown } = this.view;
    if (!editor) return;
    const calculated = calculatedCells(shown!.sheet, places);
    const totals = totalsBelow(places, editor);
    const all: (P | (typeof calculated)[0] | Follower | TotalBelow)[] = [
      ...places,
      ...calculated,
      ...followers,
      ...totals,
    ];
    const make = (place: (typeof all)[0]) => {
      if ('owner' in place) place.owner.hold(place.r, place.c, place.edit);
      else if ('typed' in place) reachTo(place, editor);
      else if (!('table' in place)) change(place);
      else if (place.r <= place.table.g.r1) editor.fillFrom({ ...place, r: place.r - 1 }, place);
    };
    if (cells.cut) this.view.copied = null;
    cells.beginCut(undefined);
    changes.make(editor, all, make);
  }

  clear() {
    const { editor, shown, selection } = this.view;
    if (!editor) return;
    const range = copiedRange(shown!, selection.range);
    const cells = this.cellsIn(range).filter(({ r, c }) => !holdsNothing(editor.held(r, c)));
    this.changeFree(cells, ({ r, c }) => editor.commit(r, c, ''));
    this.view.cellsChanged(range.r0, range.r1);
  }
  /** None where they are too many. */
  private cellsIn(range: Range): CellRef[] {
    const { info, shown } = this.view;
    const cells: CellRef[] = [];
    if (cellCount(range) > MOST_CHANGED) info.flash(t('fm.xr.copyTooBig'));
    else
      for (let r = range.r0; r <= range.r1; r++)
        for (let c = range.c0; c <= range.c1 && !isLeftOut(shown!, r); c++) cells.push({ r, c });
    return cells;
  }
  private changeFree(cells: CellRef[], change: (cell: CellRef) => void) {
    const free = cells.filter(({ r, c }) => this.view.editor!.canEdit(r, c));
    this.view.copied = null; // only pasting leaves its border, since one may paste again
    this.change(free, change);
    if (free.length < cells.length) this.view.info.flash(t('fm.xr.readOnlyCell'));
  }

  /** All that are chosen besides the active one. */
  others(): CellRef[] {
    const { selection, shown } = this.view;
    const { active, range } = selection;
    const isOther = (cell: CellRef) => cell.r !== active.r || cell.c !== active.c;
    return this.cellsIn(range).filter(cell => isOther(cell) && isFirst(shown!, cell));
  }
  /** What is typed into the first of these cells goes into all. A formula reads other cells in each, as a copied one does. */
  fill(cells: CellRef[], commit: (cell: CellRef) => void) {
    const { editor, selection } = this.view;
    const first = cells[0]!;
    if (!editor) return;
    this.view.info.flash(''); // what was said of the last number isn't true of this one
    this.changeFree(cells, cell => {
      if (cell === first || !editor.fillFrom(first, cell)) commit(cell);
    });
    if (cells.length > 1) this.view.cellsChanged(selection.range.r0, selection.range.r1);
    tellTyped(this.view, first);
  }

  /** Copied cells, as often as the chosen ones have room for them: one may fill a whole column. */
  private repeated(cells: CopiedCell[][]): CopiedCell[][] {
    const { selection, shown } = this.view;
    const { r0, c0, r1, c1 } = selection.range;
    const isOne = cellCount(selection.range) === cellCount(wholeCell(shown!, selection.active));
    const isEven = cells.every(({ length }) => length === cells[0]!.length);
    if (isOne || !isEven || cellCount(selection.range) > MOST_CHANGED) return cells;
    let rows = 0;
    for (let r = r0; r <= r1; r++) if (!isLeftOut(shown!, r)) rows++;
    const times = (room: number, length: number) => (room % length ? 1 : Math.max(1, room / length));
    const across = times(c1 - c0 + 1, cells[0]!.length);
    const wide = cells.map(row => Array.from({ length: across }, () => row).flat());
    return Array.from({ length: times(rows, cells.length) }, () => wide).flat();
  }

  paste(copied: CopiedCell[][]) {
    const { view } = this;
    const { cells, selection } = view;
    const { current } = view.tabs;
    const origin = copied[0]?.[0]?.origin;
    const { cut } = cells;
    if (!cut || !origin?.isCut || !view.editor?.knows(origin)) return this.put(copied);
    void cut.readers.then(readers => {
      if (view.tabs.current !== current) return;
      view.selection = selection;
      this.put(copied, { ...cut, readers });
    });
  }
  /** From the first of the chosen cells on. What was cut takes along the formulas that read it. */
  private put(copied: CopiedCell[][], cut?: Place & { readers: CellPlace[] }) {
    const { view } = this;
    const { editor, shown, selection } = view;
    const { current } = view.tabs;
    if (!editor) return;
    const cells = cut ? copied : this.repeated(copied);
    const isFilling = copied.flat().length === 1;
    const columns = Math.max(...cells.map(row => row.length));
    if (cells.length * columns > MOST_CHANGED) return view.info.flash(t('fm.xr.copyTooBig'));
    const { sheet, plan } = shown!;
    const { r0, c0 } = selection.range;
    const rowFrom = (r: number) => {
      while (isLeftOut(shown!, r)) r++;
      return r;
    };
    const first = { r: rowFrom(r0), c: c0 };
    const larger = view.planAt(sheet, plan.zoom, { r: plan.R + cells.length, c: plan.C + columns });
    const places: (CellRef & { cell: CopiedCell })[] = [];
    let [last, isRefused] = [first, false];
    for (let r = first.r, i = 0; i < cells.length; r = rowFrom(r + 1), i++)
      for (let c = first.c, k = 0; k < cells[i]!.length; c++, k++) {
        if (r >= larger.R || c >= larger.C) return view.info.flash(t('fm.xr.copyTooBig'));
        last = { r, c: Math.max(c, last.c) };
        const isBeneath = !isFirst(shown!, { r, c });
        // Totals would count what nobody sees. Only a value that fills all chosen cells is there already.
        if (isBeneath && cells[i]![k]!.text && !isFilling) return view.info.flash(t('fm.xr.pasteMerged'));
        if (isBeneath) continue;
        if (editor.canEdit(r, c)) places.push({ r, c, cell: cells[i]![k]! });
        else isRefused = true;
      }
    const all = { r0: first.r, c0: first.c, r1: last.r, c1: last.c };
    const move = cut && { ...cut, to: { ...first, sheet: current } };
    // Cells that a filter hides would part them.
    if (move && !isSame(shifted(move.area, move).area, all)) return view.info.flash(t('fm.xr.pasteFiltered'));
    const { book } = view;
    const { followers, left } = move
      ? followersOf(move, cut.readers, view.cells, book)
      : { followers: [], left: [] };
    const gone = move ? emptied(move, view.cells) : [];
    isRefused ||= gone.some(({ r, c, owner }) => owner.editValue(r, c) && !owner.canEdit(r, c));
    // Formulas would follow what hasn't left.
    if (move && isRefused) return view.info.flash(t('fm.xr.readOnlyCell'));
    const moved = move && ((formula: string) => afterMove(formula, move, book, cut.sheet, current));
    const change = ({ r, c, cell }: (typeof places)[0]) => editor.paste(r, c, cell, moved);
    this.change(places, change, [...followers, ...gone]);
    view.selection = extendTo(sheet, selectOne(sheet, first), last);
    view.cellsChanged(move ? 0 : first.r, move ? plan.R - 1 : last.r);
    if (isRefused) view.info.flash(t('fm.xr.readOnlyCell'));
    else if (left.length) view.info.flash(t('fm.xr.leftBehind', { x: this.namesOf(left) }));
    else if (places.some(({ cell: { origin } }) => origin?.formula && !editor.knows(origin)))
      view.info.flash(t('fm.xr.pastedResults'));
    else if (places.some(({ cell: { origin } }) => origin?.isCut && !editor.knows(origin)))
      view.info.flash(t('fm.xr.stayed'));
    else if (places.some(({ r, c, cell }) => cell.format !== '@' && /^'[-+=]/.test(editor.editValue(r, c))))
      view.info.flash(t('fm.xr.pastedFormulas'));
    else places.some(({ cell, ...place }) => cell.number === undefined && tellPasted(view, place, cell.text));
  }
  private namesOf(places: CellPlace[]): string {
    const { book, tabs } = this.view;
    const named = places.map(({ sheet, r, c }) => ({
      name: (sheet === tabs.current ? '' : `${book.sheets[sheet]!.name}!`) + refOf(r, c),
    }));
    return firstNames(named, ', ');
  }
}
