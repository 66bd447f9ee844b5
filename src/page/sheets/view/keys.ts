import { fmtCount } from '../../ui/format.ts';
import { t } from '../../ui/texts.ts';
import { setCopy } from '../../viewer/grid/copied-cells.ts';
import { FilledRow, nextInBlock, type Step } from '../../viewer/grid/next-cell.ts';
import { cellCount, inRange, isSame } from '../reader/references.ts';
import type { CellRef, Range } from '../types.ts';
import { COPIED_AT_ONCE, copiedCount, copiedRange, copyOf, longCopyOf, MOST_COPIED } from './copying.ts';
import { nextVisible } from './plan.ts';
import { arrowGoal, placeOf } from './selection.ts';
import type { SheetView } from './sheet-view.ts';
import { isFirst, isSeen, wholeCell } from './shown.ts';

/** What the keyboard does in the cells. Its events come from the edit box, which always has the focus. */
export class Keys {
  private isCopyPending = false;
  private readonly filledRow = new FilledRow();
  constructor(private readonly view: SheetView) {
    const { box } = view.frame;
    box.addEventListener('keydown', event => {
      if (event.isComposing || !view.shown) return; // the keys are the input method's
      if (view.box.takes(event)) this.onEditKey(event);
      else this.onKey(event);
    });
    box.addEventListener('copy', event => this.copy(event));
    box.addEventListener('cut', event => {
      if (view.editor) this.copy(event, true);
    });
  }

  private onEditKey(event: KeyboardEvent) {
    const { view } = this;
    const { key, altKey, ctrlKey } = event;
    if (key === 'F4' && !altKey && !ctrlKey) return view.picks.fix();
    const picked = view.picks.step(event, view.shown!, view.selection.active);
    if (picked) {
      event.preventDefault();
      return view.paper.show(picked);
    }
    const step = view.box.onKey(event);
    if (!step) return;
    const goal = arrowGoal(event.key, false, placeOf(view.selection, view.shown!), view.shown!);
    if (goal) view.select(goal);
    else this.goOn(event.key, step);
  }
  /** Goes where Tab or Enter leads. */
  private goOn(key: string, step: Step) {
    const { view } = this;
    const shown = view.shown!;
    const { active, range } = view.selection;
    if (isSame(range, wholeCell(shown, active)) || !inRange(range, active.r, active.c)) {
      const from = placeOf(view.selection, shown);
      const next = nextVisible(shown.plan, shown.sheet, from, step.dr, step.dc);
      return view.select(this.filledRow.next(key, from, next));
    }
    const isThere = (cell: CellRef) => isSeen(shown, cell) && isFirst(shown, cell);
    const next = nextInBlock(range, active, step, isThere);
    view.setSelection({ active: next, anchor: next, end: next, range }, { show: next });
  }

  private onKey(event: KeyboardEvent) {
    const { key, shiftKey, altKey } = event;
    if (altKey) return;
    const isFar = event.ctrlKey || event.metaKey;
    const { view } = this;
    const goal = this.goalOf(key, isFar, shiftKey);
    const step = shiftKey ? -1 : 1;
    if (key === 'Tab') this.goOn(key, { dr: 0, dc: step });
    else if (key === 'Enter') this.goOn(key, { dr: step, dc: 0 });
    else if (goal) view.select(goal, { extend: shiftKey });
    else if (key === ' ' && shiftKey && !isFar) view.selectRows(view.selection.range);
    else if (!(isFar ? this.onCommand(key, shiftKey) : this.onEditingKey(key, shiftKey))) return;
    event.preventDefault();
  }

  private goalOf(key: string, isFar: boolean, shiftKey: boolean): CellRef | null {
    const { view } = this;
    const { plan } = view.shown!;
    const { active, end } = view.selection;
    const from = shiftKey ? end : isFar ? active : placeOf(view.selection, view.shown!);
    const { FR, FC, zoom, geometry } = plan;
    switch (key) {
      case 'Home':
        if (isFar) view.paper.scrollBy(-view.paper.scrolled.x, -view.paper.scrolled.y);
        return isFar ? { r: FR, c: FC } : { r: from.r, c: view.paper.scrolled.x ? FC : 0 };
      case 'End':
        return isFar ? view.shown!.last() : null;
      case 'PageUp':
      case 'PageDown': {
        if (isFar) return null;
        const row = Math.max(4, (geometry.defRowPx || 20) * zoom);
        const page = Math.max(1, Math.floor(view.paper.panes.main.height / row) - 1);
        // Never onto a row that a filter hides.
        const r = key === 'PageUp' ? plan.rowAbove(from.r - page + 1) : plan.rowBelow(from.r + page - 1);
        return { r, c: from.c };
      }
    }
    return arrowGoal(key, isFar, from, view.shown!);
  }

  /** Keys with Ctrl. Answers whether the browser must not do anything of its own. */
  private onCommand(key: string, shiftKey: boolean): boolean {
    const { view } = this;
    if (key === 'PageUp' || key === 'PageDown') view.tabs.step(key === 'PageUp' ? -1 : 1);
    else if (key.toLowerCase() === 'a') view.selectRows({ r0: 0, r1: view.shown!.plan.R - 1 });
    else if (key === '=' || key === '+') view.stepZoom(1);
    else if (key === '-') view.stepZoom(-1);
    else if (key === '0') view.setZoom(100);
    else if (/^[yz]$/i.test(key)) view.manyCells.takeBack(shiftKey || key.toLowerCase() === 'y');
    else {
      if (key === 'Escape') this.escape();
      if (key.toLowerCase() === 'c') this.expectCopy();
      return false;
    }
    return true;
  }

  private onEditingKey(key: string, shiftKey: boolean): boolean {
    const { view } = this;
    if (key === 'Escape') return this.escape();
    if (key === 'F2' && shiftKey) this.showComment();
    else if (key === 'F2') view.box.start();
    else if (key === 'Backspace') view.box.start('');
    else if (key === 'Delete') view.manyCells.clear();
    // A letter goes into the box by itself, unless the cell can't be edited.
    else if (key.length !== 1 || !view.frame.box.readOnly) return false;
    else view.box.start(key);
    return true;
  }

  private showComment() {
    const { popups, selection } = this.view;
    popups.close(); // it may lie where the cell was before
    this.view.setSelection(selection, { show: selection.active });
    popups.hover(selection.active);
  }

  /** False when there was nothing to end; the key is then for whatever holds the sheet. */
  private escape(): boolean {
    const { view } = this;
    const wasOpen = view.popups.close();
    if (!view.copied) return wasOpen;
    view.copied = null;
    view.cells.beginCut(undefined);
    view.drawMarks();
    return true;
  }

  /** The range that copying takes now; null when it's too large. */
  private takeCopy(): Range | null {
    const { info, selection, shown } = this.view;
    const range = copiedRange(shown!, selection.range);
    if (cellCount(range) > MOST_COPIED) {
      info.flash(t('fm.xr.copyTooBig'));
      return null;
    }
    this.view.copied = range;
    this.view.drawMarks();
    info.flash(t('fm.xr.copied', { n: fmtCount(copiedCount(shown!, range)) }));
    return range;
  }
  /** Where no copy event follows the keys, the text takes another way to the clipboard. */
  private expectCopy() {
    this.isCopyPending = true;
    setTimeout(() => {
      if (this.isCopyPending) this.copy();
    });
  }
  private copy(event?: ClipboardEvent, isCut = false) {
    const { view } = this;
    if (view.box.cell || !view.shown) return; // the text of the box is copied
    this.isCopyPending = false;
    event?.preventDefault();
    const range = this.takeCopy();
    if (!range) return;
    const { shown } = view;
    if (event?.clipboardData && cellCount(range) <= COPIED_AT_ONCE) {
      setCopy(event.clipboardData, copyOf(shown, range, isCut));
      view.cells.beginCut(isCut ? { sheet: view.tabs.current, area: range } : undefined);
      return;
    }
    if (isCut) return view.info.flash(t('fm.xr.copyTooBig'));
    // The cells are marked already; a window in the background may be refused.
    navigator.clipboard?.write([new ClipboardItem(longCopyOf(shown, range))]).catch(() => {});
  }
}
