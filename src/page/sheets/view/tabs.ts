import { yieldNow } from '../../../shared/web.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { makeCtl } from '../reader/pace.ts';
import { sheetTabs } from '../tabs.ts';
import type { CellRef, Sheet } from '../types.ts';
import { linkTarget } from './places.ts';
import { heightsOf, rowHeights } from './row-heights.ts';
import type { SheetView, ViewState } from './sheet-view.ts';

/** Which sheet is in view. An open formula goes on with the cells of others, and ends on its own. */
export class Tabs {
  /** The selected one. */
  current = -1;
  /** The sheet that an open formula belongs to, once it has gone on to the cells of others. */
  private home: number | null = null;
  /** Where each sheet was left, also in the views before this one. */
  places = new Map<number, ViewState>();
  /** The number of the newest choice. */
  private newest = 0;

  constructor(
    private readonly view: SheetView,
    /** A sheet was read and is about to be shown. */
    private readonly onSheet: (sheet: Sheet) => Promise<void>,
  ) {
    this.draw();
    on(view.frame.tabs, 'click', {
      '[data-sheet]': tab => {
        const index = Number(tab.dataset.sheet);
        if (!this.mayPickIn(index)) view.box.commit();
        // A sheet in view stays as it is; one that couldn't be read is tried again.
        if (index !== this.current || !view.shown) void this.select(index);
        view.focus(); // the next keys are meant for the cells
      },
    });
  }

  private draw() {
    const { view } = this;
    const { tabs } = view.frame;
    const visible = view.book.sheets
      .map(({ name, state }, index) => ({ name, state, index }))
      .filter(({ state }) => state === 'visible');
    render(tabs, sheetTabs(visible, this.current));
    const chosen = tabs.querySelector<HTMLElement>('[aria-selected="true"]');
    if (!chosen) return;
    // Not by `scrollIntoView`: in a small window that would move the whole document, too.
    const left = chosen.offsetLeft - tabs.offsetLeft;
    const right = left + chosen.offsetWidth;
    tabs.scrollLeft = Math.min(left, Math.max(tabs.scrollLeft, right - tabs.clientWidth));
  }

  /** Whether the cells of a sheet may be picked for the formula that is being typed. */
  private mayPickIn(index: number): boolean {
    const { view } = this;
    return view.book.sheets[index]!.type === 'sheet' && view.picks.isPossible();
  }
  /** Whether the sheet in view isn't that of the open formula. */
  get isAway(): boolean {
    return this.home !== null && this.home !== this.view.shown?.sheet.index;
  }
  /** Shows the sheet of the open formula again. That doesn't wait for anything: the next keys are meant for it. */
  comeBack() {
    const { home, isAway, view } = this;
    this.home = null;
    if (home === null || (!isAway && home === this.current)) return;
    this.turnTo(home);
    const [sheet, state] = [view.book.loaded(home)!, this.places.get(home)!];
    view.mount(sheet, view.planAt(sheet, state.zoom / 100, state.active), state);
  }

  /** Answers whether the sheet is still the one to show. */
  private turnTo(index: number): () => boolean {
    const { view } = this;
    view.popups.close();
    const own = ++this.newest;
    if (view.shown?.sheet.index === this.current) this.places.set(this.current, view.state());
    this.current = index;
    this.draw();
    return () => own === this.newest && !view.isDestroyed;
  }
  /** Settles when the sheet is shown, or another one was chosen. Only the first sheet may fail. */
  async select(index: number, kept?: ViewState): Promise<void> {
    const { view } = this;
    if (view.isDestroyed || !view.book.sheets[index]) return;
    if (this.mayPickIn(index)) this.home ??= this.current;
    else view.box.commit();
    const isFirst = this.current < 0;
    const isCurrent = this.turnTo(index);
    if (view.shown) view.placeBox();
    if (!view.book.loaded(index)) view.showMessage(t('fm.xr.loadingSheet'), true);
    try {
      const sheet = await view.book.loadSheet(index);
      if (sheet.type === 'sheet' && !heightsOf.has(sheet))
        heightsOf.set(sheet, await rowHeights(sheet, view.book, makeCtl()));
      await this.onSheet(sheet);
      if (!isCurrent()) return;
      void view.readForCharts(sheet);
      const state = kept ?? this.places.get(index);
      if (sheet.type !== 'sheet') return view.mountChart(sheet);
      const plan = view.planAt(sheet, (state?.zoom ?? Math.max(25, sheet.view.zoom)) / 100, state?.active);
      await yieldNow(); // drawing takes as long again
      if (!isCurrent()) return;
      view.mount(sheet, plan, state);
    } catch (error) {
      if (!isCurrent()) return;
      if (isFirst) throw error;
      const text = t('fm.xr.sheetError', { msg: (error as Error).message });
      if (this.home !== null) {
        this.comeBack();
        return view.info.flash(text);
      }
      view.paper.shown = null;
      view.showMessage(text);
    }
  }

  step(step: number) {
    const visible = this.view.book.sheets.flatMap(({ state }, i) => (state === 'visible' ? i : []));
    const next = visible[visible.indexOf(this.current) + step];
    if (next !== undefined) void this.select(next);
  }

  async followLink(location: string) {
    const { view } = this;
    const target = linkTarget(view.book, this.current, location);
    if (!target || view.book.sheets[target.index]?.state !== 'visible') return;
    const { index, range } = target;
    await this.goTo(index, range && { r: range.r0, c: range.c0 });
  }
  async goTo(sheet: number, cell?: CellRef | null) {
    if (sheet !== this.current) await this.select(sheet);
    if (cell && this.current === sheet) this.view.select(cell);
  }

  /** What the next view goes on with. An open formula does so where it belongs. */
  state(): ViewState {
    return (this.home !== null && this.places.get(this.home)) || this.view.state();
  }
}
