import './sheet.css';
import { yieldNow } from '../../../shared/web.ts';
import { fmtCount } from '../../ui/format.ts';
import { html } from '../../ui/html.ts';
import { everyFrame, on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { chartPicture } from '../../viewer/chart-picture.ts';
import { Changes } from '../../viewer/grid/changes.ts';
import { EditBox } from '../../viewer/grid/edit-box.ts';
import type { SheetEdits } from '../edits/sheet-edits.ts';
import { COLS, inRange, ROWS } from '../reader/references.ts';
import type { Book, CellRef, Range, Sheet } from '../types.ts';
import type { CellEditor } from './cell-editor.ts';
import { ChartValues } from './chart-values.ts';
import { figuresOf } from './figures.ts';
import { createFrame } from './frame.ts';
import { InfoBar } from './info-bar.ts';
import { Keys } from './keys.ts';
import { Looks } from './looks.ts';
import { ManyCells } from './many-cells.ts';
import { Paper } from './paper.ts';
import { Picks } from './picks.ts';
import { type Plan, planOf } from './plan.ts';
import { Pointer } from './pointer.ts';
import { Popups } from './popups.ts';
import { heightsOf } from './row-heights.ts';
import { expandMerges, extendTo, type Selection, selectOne } from './selection.ts';
import { oneCell, type Shown, seenFrom } from './shown.ts';
import { Tabs } from './tabs.ts';

/** What a view looks like, so that another one can go on from there. */
export interface ViewState {
  sheet: number;
  /** In percent. */
  zoom: number;
  left: number;
  top: number;
  active: CellRef;
  range: Range;
}

const A1: CellRef = { r: 0, c: 0 };
const ZOOMS = [25, 33, 50, 67, 75, 80, 90, 100, 110, 125, 150, 175, 200, 250, 300, 400];
/** Rows and columns. */
const NEAR_END = 5;
const MOST_STORED_ROWS = 100_000;

/** A workbook as spreadsheet programs show it. Only what is in view has elements. */
export class SheetView {
  readonly frame = createFrame();
  readonly el = this.frame.el;
  readonly paper = new Paper(this.frame);
  selection: Selection = { active: A1, anchor: A1, end: A1, range: oneCell(A1) };
  copied: Range | null = null;
  readonly box: EditBox;
  readonly picks: Picks;
  readonly tabs: Tabs;
  readonly popups: Popups;
  readonly manyCells = new ManyCells(this);
  /** Also those of the views before this one. */
  changes = new Changes<SheetEdits>();
  private readonly charts: ChartValues;
  readonly info: InfoBar;
  private readonly pointer: Pointer;
  private readonly resized = new ResizeObserver(everyFrame(() => this.fitRoom()));
  private readonly drawRest = everyFrame(() => void this.goOn());
  private isGoingOn = false;
  private isEditing = false;
  isDestroyed = false;
  private newestFigures = 0;

  constructor(
    readonly book: Book,
    readonly cells: CellEditor,
    /** A sheet was read and is about to be shown. */
    onSheet: (sheet: Sheet) => Promise<void>,
  ) {
    this.charts = new ChartValues(book, sheet => cells.changed(sheet));
    this.info = new InfoBar(this.frame, () => this.drawBar());
    this.popups = new Popups(this);
    this.box = new EditBox(this.frame.box, {
      cells: () => this.editor,
      change: (places, change) => this.manyCells.fill(places, change),
      active: () => this.selection.active,
      others: () => this.manyCells.others(),
      show: cell => this.tabs.isAway || this.paper.show(cell),
      place: () => this.placeBox(),
      typing: text => {
        this.info.showValue(text);
        this.drawMarks();
      },
      paste: cells => this.manyCells.paste(cells),
      comeBack: () => this.tabs.comeBack(),
      ended: r => this.cellsChanged(r, r),
      flash: text => this.info.flash(text),
      refusal: t('fm.xr.readOnlyCell'),
    });
    this.box.writesFor(this.frame.value);
    const sheetAway = () => (this.tabs.isAway ? book.sheets[this.shown!.sheet.index]!.name : '');
    this.picks = new Picks(this.box, sheetAway, book.env);
    this.pointer = new Pointer(this);
    new Keys(this);
    this.tabs = new Tabs(this, onSheet);
    const { vp, tabs, zoom } = this.frame;
    // The cells keep the keyboard, and an open formula goes on.
    for (const part of [tabs, zoom]) part.addEventListener('mousedown', event => event.preventDefault());
    vp.addEventListener(
      'scroll',
      () => {
        if (this.paper.readScroll()) this.draw();
      },
      { passive: true },
    );
    vp.addEventListener('focus', () => this.focus());
    this.resized.observe(vp);
    on(zoom, 'click', {
      '[data-zoom]': ({ dataset }) =>
        dataset.zoom === '0' ? this.setZoom(100) : this.stepZoom(Number(dataset.zoom)),
    });
  }

  /** The worksheet in view; null while a chart or a message stands in its place. */
  get shown(): Shown | null {
    return this.paper.shown;
  }

  /** Null while nothing can be edited. While another sheet is being read, that is so for both. */
  get editor(): SheetEdits | null {
    const isReady = this.isEditing && this.shown?.sheet.index === this.tabs.current;
    return isReady ? this.cells.cellsOf(this.tabs.current) : null;
  }

  // --- A sheet

  /** Charts may show cells of other sheets. */
  async readForCharts(sheet: Sheet) {
    const isNew = await this.charts.read(sheet);
    if (!isNew || this.isDestroyed || this.tabs.current !== sheet.index) return;
    if (sheet.type !== 'sheet') return this.mountChart(sheet);
    this.paper.forgetCharts();
    this.draw();
  }

  showMessage(text: string, isBusy = false) {
    const { message } = this.frame;
    message.hidden = !text;
    message.classList.remove('xr-paper');
    render(message, html`${isBusy && html`<span class="spinner"></span>`}${text}`);
  }

  mount(sheet: Sheet, plan: Plan, kept: ViewState | undefined) {
    this.copied = null;
    this.showMessage('');
    this.clear();
    const { book, cells, charts } = this;
    const typed = (r: number, c: number) => cells.typed(sheet.index, r, c);
    const changed = () => cells.changed(sheet.index);
    const edits = cells.cellsOf(sheet.index);
    const last = () => {
      const { r, c } = edits.reach();
      return { r: Math.max(r, sheet.maxR), c: Math.max(c, sheet.maxC) };
    };
    const looks = new Looks(book, sheet, edits, changed());
    this.paper.shown = { book, sheet, looks, plan, typed, changed, last, charts, edits };
    this.selection = kept ? { ...selectOne(sheet, kept.active), range: kept.range } : this.firstSelection();
    this.paper.layOut();
    if (kept) this.paper.scrollTo(kept);
    else this.paper.scrollToPlace(this.firstPlace());
    this.draw();
    this.drawBar();
    if (sheet.truncated) this.info.flash(t('fm.xr.truncated', { n: fmtCount(sheet.cells.count) }));
  }

  mountChart(sheet: Sheet) {
    this.clear();
    this.paper.shown = null;
    this.info.clear();
    const chart = sheet.drawings.find(drawing => drawing.kind === 'chart');
    if (!chart) return this.showMessage(t('fm.xr.chartsheet'));
    const { main, message } = this.frame;
    const [width, height] = [Math.max(200, main.clientWidth - 40), Math.max(150, main.clientHeight - 40)];
    message.hidden = false;
    message.classList.add('xr-paper');
    const current = this.charts.putInto(chart);
    render(message, chartPicture(current, width, height, this.book.env.theme, 1));
  }

  private firstSelection(): Selection {
    const { sheet, plan } = this.shown!;
    const { view } = sheet;
    const active = seenFrom(this.shown!, view.active ?? { r: plan.FR, c: plan.FC });
    const { sqref } = view;
    const isUsable = sqref && inRange(sqref, active.r, active.c) && sqref.r1 - sqref.r0 < MOST_STORED_ROWS;
    return { ...selectOne(sheet, active), range: expandMerges(sheet, isUsable ? sqref : oneCell(active)) };
  }
  private firstPlace() {
    const { sheet, plan } = this.shown!;
    const { view } = sheet;
    const top = view.fr || view.fc ? view.paneTop : view.top;
    const past = (index: number, frozen: number, edge: (index: number) => number) =>
      index > frozen ? edge(index) - edge(frozen) : 0;
    return {
      x: past(top?.c ?? 0, plan.FC, c => plan.x(c)),
      y: past(top?.r ?? 0, plan.FR, r => plan.y(r)),
    };
  }

  // --- Layout and drawing

  /** There is room for all that was edited, and for another cell. */
  planAt(sheet: Sheet, zoom: number, { r, c } = A1): Plan {
    const [room, isEditing] = [this.paper.measure(), this.isEditing];
    const edited = this.cells.cellsOf(sheet.index).reach();
    const reached = { ...edited, r: Math.max(r, edited.r), c: Math.max(c, edited.c) };
    return planOf(this.book, sheet, heightsOf.get(sheet)!, { zoom, room, isEditing, reached });
  }

  private fitRoom() {
    // Out of sight there is none, and whoever comes back reads on.
    if (this.isDestroyed || !this.paper.measure().width) return;
    this.paper.readScroll(); // nothing tells of it while there is no room
    if (this.paper.hasNewRoom()) this.resize();
    this.draw();
  }

  draw() {
    if (!this.shown || this.isDestroyed) return;
    const isDone = this.paper.draw(this.selection.range);
    this.drawMarks();
    this.placeBox();
    if (!isDone) this.drawRest();
  }
  /** A formula that picks cells of another sheet is only seen in the bar. */
  placeBox() {
    const { cell } = this.box;
    const open = this.tabs.isAway ? null : cell;
    const { r, c } = open ?? this.selection.active;
    this.paper.placeField({ r, c }, !!open);
    if (!cell) this.frame.box.readOnly = !this.editor?.canEdit(r, c);
  }
  /** Behind the frame, which has enough to do with what was just drawn. */
  private async goOn() {
    if (this.isGoingOn) return;
    this.isGoingOn = true;
    do await yieldNow();
    while (this.shown && !this.isDestroyed && this.paper.catchUp());
    this.isGoingOn = false;
    this.draw();
  }
  drawMarks() {
    this.paper.drawMarks(this.selection, this.picks.selection?.range ?? this.copied);
  }

  private clear() {
    this.paper.clear();
    this.popups.close();
  }
  /** Draws edited cells anew. Who has come near the end of the sheet with them can go on. */
  cellsChanged(r0: number, r1: number) {
    if (!this.shown) return;
    const { plan, sheet } = this.shown;
    const { r, c, widths } = this.cells.cellsOf(sheet.index).reach();
    const isWider = String([...widths]) !== String([...plan.geometry.widths]);
    if (isWider) this.clear();
    if (isWider || Math.min(ROWS, r + NEAR_END) > plan.R || Math.min(COLS, c + NEAR_END) > plan.C)
      this.resize();
    this.paper.forgetRows(r0, r1);
    this.draw();
    this.drawBar();
  }

  /** Formulas have other results: conditional formats and charts follow them. */
  renewValues() {
    const { shown } = this;
    if (!shown) return;
    if (shown.looks.conditional)
      shown.looks = new Looks(this.book, shown.sheet, shown.edits, shown.changed(), shown.looks);
    this.paper.forgetCharts();
    this.cellsChanged(0, shown.plan.R - 1);
  }

  /** Lays the same cells out anew, at the same place. */
  private resize() {
    const { shown } = this;
    if (!shown) return;
    const place = this.paper.scrolled;
    shown.plan = this.planAt(shown.sheet, shown.plan.zoom, this.selection.active);
    this.paper.layOut();
    this.paper.scrollToPlace(place);
  }

  /** Draws everything anew, at the same place. */
  invalidate() {
    if (!this.shown) return;
    this.box.commit();
    this.clear();
    this.resize();
    this.draw();
    this.drawBar();
  }

  drawBar(isDragging = false) {
    if (!this.shown || this.isDestroyed) return;
    this.info.draw(this.shown, this.selection, isDragging, this.box.text);
    if (!isDragging) void this.drawFigures();
  }
  private async drawFigures() {
    const own = ++this.newestFigures;
    const isCurrent = () => own === this.newestFigures && !this.isDestroyed;
    const figures = await figuresOf(this.shown!, this.selection.range, isCurrent);
    if (figures && isCurrent() && this.shown)
      render(this.frame.figures, html`${figures.map(figure => html`<span>${figure}</span>`)}`);
  }

  // --- Selection

  select(cell: CellRef, { extend = false, show = true } = {}) {
    if (!this.shown) return;
    const { sheet, plan } = this.shown;
    const to = seenFrom(this.shown, { r: Math.max(0, cell.r), c: Math.max(0, cell.c) });
    const selection = extend ? extendTo(sheet, this.selection, to) : selectOne(sheet, to);
    const { r0, c0, r1, c1 } = selection.range;
    // Whole columns and rows end far away, where nobody looks.
    const end = {
      ...((r0 > 0 || r1 < plan.R - 1) && { r: to.r }),
      ...((c0 > 0 || c1 < plan.C - 1) && { c: to.c }),
    };
    this.setSelection(selection, { show: show ? (extend ? end : selection.active) : null });
  }
  setSelection(selection: Selection, { show = null as Partial<CellRef> | null, isDragging = false } = {}) {
    this.selection = selection;
    this.popups.leave(selection.active);
    if (show) this.paper.show(show);
    this.draw();
    this.drawBar(isDragging);
  }
  /** Whole rows; the active cell stays. */
  selectRows({ r0, r1 }: Pick<Range, 'r0' | 'r1'>) {
    const range = { r0, c0: 0, r1, c1: this.shown!.plan.C - 1 };
    this.selection = { ...this.selection, range };
    this.draw();
    this.drawBar();
  }

  // --- Zoom

  setZoom(percent: number) {
    const zoom = Math.max(25, Math.min(400, Math.round(percent))) / 100;
    if (!this.shown || zoom === this.shown.plan.zoom) return;
    this.box.commit();
    const { shown } = this;
    const { x, y } = this.paper.scrolled;
    const grown = zoom / shown.plan.zoom;
    this.clear();
    shown.plan = this.planAt(shown.sheet, zoom, this.selection.active);
    this.paper.layOut();
    this.paper.scrollToPlace({ x: x * grown, y: y * grown });
    this.draw();
  }
  /** Up or down to the next usual size. */
  stepZoom(step: number) {
    const now = this.zoom;
    this.setZoom(
      step > 0 ? (ZOOMS.find(zoom => zoom > now) ?? 400) : (ZOOMS.findLast(zoom => zoom < now) ?? 25),
    );
  }
  get zoom(): number {
    return Math.round((this.shown?.plan.zoom ?? 1) * 100);
  }

  // --- Editing

  setEditing(isOn: boolean) {
    this.box.commit();
    if (isOn === this.isEditing) return;
    this.isEditing = isOn;
    this.resize();
    this.draw();
  }

  // --- For its owner

  state(): ViewState {
    const { active, range } = this.selection;
    return {
      sheet: this.tabs.current,
      zoom: this.zoom,
      ...this.paper.bars,
      active: { ...active },
      range: { ...range },
    };
  }
  focus() {
    this.frame.box.focus({ preventScroll: true });
  }
  destroy() {
    this.isDestroyed = true;
    this.resized.disconnect();
    this.pointer.stop();
    this.info.stop();
    this.el.remove();
  }
}
