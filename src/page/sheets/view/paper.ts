import { Track } from '../../viewer/grid/track.ts';
import type { CellRef, Range } from '../types.ts';
import { DrawnPane } from './drawn-pane.ts';
import { cssFont, pointsToPx } from './fonts.ts';
import type { Frame } from './frame.ts';
import { Heads } from './heads.ts';
import { drawMarks } from './marks.ts';
import { type Box, PANES, type Pane, type PaneKind, panesOf, type Size } from './plan.ts';
import type { Selection } from './selection.ts';
import { type Shown, wholeCell } from './shown.ts';

/**
 * New rows are drawn for so many milliseconds of a frame; the rest follows in the next ones. The browser needs about as
 * long again to lay them out and paint them.
 */
const MOMENT = 5;

/** The part of a worksheet that is in view: how far it's scrolled, and what of it is drawn. */
export class Paper {
  /** Null while a chart or a message stands in the place of cells. */
  shown: Shown | null = null;
  panes!: Record<PaneKind, Pane>;
  private readonly drawn: Record<PaneKind, DrawnPane>;
  private readonly heads: Heads;
  private tracks = { x: new Track(0, 0), y: new Track(0, 0) };
  private room: Size = { width: 0, height: 0 };
  constructor(private readonly frame: Frame) {
    const panes = PANES.map((kind, i) => [kind, new DrawnPane(frame.panes[i]!)]);
    this.drawn = Object.fromEntries(panes) as Record<PaneKind, DrawnPane>;
    this.heads = new Heads(frame.el);
  }

  /** The room for cells and heads as it is now. */
  measure(): Size {
    const { clientWidth: width, clientHeight: height } = this.frame.vp;
    return { width, height };
  }
  hasNewRoom(): boolean {
    const { width, height } = this.measure();
    return width !== this.room.width || height !== this.room.height;
  }

  /** To be called for each new plan. */
  layOut() {
    const { plan, sheet } = this.shown!;
    const { frame } = this;
    this.room = this.measure();
    const { room } = this;
    const dir = sheet.view.rightToLeft ? 'rtl' : 'ltr';
    if (frame.vp.dir !== dir) frame.vp.dir = dir; // the browser looks at every cell then
    const [width, height] = [plan.headWidth + plan.x(plan.C), plan.headHeight + plan.y(plan.R)];
    this.tracks = { x: new Track(width, room.width), y: new Track(height, room.height) };
    const size = (element: HTMLElement, width: number, height: number) =>
      Object.assign(element.style, { width: `${width}px`, height: `${height}px` });
    size(frame.sizer, this.tracks.x.length, this.tracks.y.length);
    size(frame.pane, room.width, room.height);
    size(frame.corner, plan.headWidth, plan.headHeight);
    frame.corner.hidden = !plan.headHeight;
    this.panes = panesOf(plan, room);
    for (const kind of PANES) this.drawn[kind].place(this.panes[kind]);
    this.heads.place(plan, this.panes);
    const [down, across] = frame.freezes;
    const { main } = this.panes;
    down!.hidden = !plan.FC;
    across!.hidden = !plan.FR;
    down!.style.cssText = `inset-inline-start:${main.x - 1}px;top:0;width:1px;height:${room.height}px`;
    across!.style.cssText = `inset-inline-start:0;top:${main.y - 1}px;width:${room.width}px;height:1px`;
    frame.zoomLabel.textContent = `${Math.round(plan.zoom * 100)}%`;
    frame.vp.ariaRowCount = String(plan.R);
    frame.vp.ariaColCount = String(plan.C);
  }

  /**
   * How far the cells are scrolled, in pixels of the sheet and in those of the scroll bars. Asking the window itself
   * would lay it out first.
   */
  scrolled = { x: 0, y: 0 };
  bars = { left: 0, top: 0 };
  /** Answers whether anything has moved. */
  readScroll(): boolean {
    const { scrollLeft, scrollTop } = this.frame.vp;
    const [left, top] = [Math.abs(scrollLeft), scrollTop];
    const old = this.bars;
    this.bars = { left, top };
    this.scrolled = {
      x: Math.round(this.tracks.x.toSheet(left)),
      y: Math.round(this.tracks.y.toSheet(top)),
    };
    return left !== old.left || top !== old.top;
  }
  /** In pixels of the scroll bars. */
  scrollTo({ left, top }: { left: number; top: number }) {
    const { vp } = this.frame;
    vp.scrollLeft = this.isBackwards ? -left : left;
    vp.scrollTop = top;
    this.readScroll();
  }
  get isBackwards(): boolean {
    return !!this.shown?.sheet.view.rightToLeft;
  }
  /** Moves the cells, as far as the sheet reaches. */
  scrollBy(x: number, y: number) {
    const { vp } = this.frame;
    vp.scrollLeft += this.tracks.x.toBar(this.isBackwards ? -x : x);
    vp.scrollTop += this.tracks.y.toBar(y);
    this.readScroll();
  }

  /** Scrolls by so many pixels of the sheet from its beginning. */
  scrollToPlace({ x, y }: { x: number; y: number }) {
    this.scrollTo({ left: this.tracks.x.toBar(x), top: this.tracks.y.toBar(y) });
  }

  /** Frozen cells are always in view. A cell larger than the room shows its beginning. Either side may stay as it is. */
  show({ r = -1, c = -1 }: Partial<CellRef>) {
    const { plan } = this.shown!;
    const { main } = this.panes;
    const needed = (start: number, end: number, from: number, room: number) =>
      start < from ? start - from : end > from + room ? Math.min(start, end - room) - from : 0;
    const { x, y } = this.scrolled;
    const [left, top] = [plan.x(plan.FC), plan.y(plan.FR)];
    const dx = c < plan.FC ? 0 : needed(plan.x(c) - left, plan.x(c + 1) - left, x, main.width);
    const dy = r < plan.FR ? 0 : needed(plan.y(r) - top, plan.y(r + 1) - top, y, main.height);
    if (dx || dy) this.scrollBy(dx, dy);
  }

  /** Where a cell, with all that is merged with it, lies in the window; and the room that its pane has. */
  boxOf(cell: CellRef): Box & { room: Box } {
    const { plan } = this.shown!;
    const area = wholeCell(this.shown!, cell);
    const box = plan.box(area);
    const { x, y } = this.scrolled;
    const isFrozen = { x: area.c0 < plan.FC, y: area.r0 < plan.FR };
    const { main, corner } = this.panes;
    const room = {
      x: isFrozen.x ? corner.x : main.x,
      y: isFrozen.y ? corner.y : main.y,
      width: this.room.width - (isFrozen.x ? corner.x : main.x),
      height: this.room.height - (isFrozen.y ? corner.y : main.y),
    };
    return {
      ...box,
      x: room.x + box.x - (isFrozen.x ? 0 : plan.x(plan.FC) + x),
      y: room.y + box.y - (isFrozen.y ? 0 : plan.y(plan.FR) + y),
      room,
    };
  }

  /**
   * Lays the field for edits on a cell. Unseen, it must stay in view, or the window would scroll to it with the first
   * letter; an open one moves with its cell, under the heads and frozen cells.
   */
  placeField(cell: CellRef, isOpen: boolean) {
    const { box: field } = this.frame;
    const { looks, plan, sheet } = this.shown!;
    const { x, y, width, height, room } = this.boxOf(cell);
    const within = (value: number, from: number, length: number) =>
      Math.max(from, Math.min(value, from + length - 2));
    const [left, top] = isOpen ? [x, y] : [within(x, room.x, room.width), within(y, room.y, room.height)];
    const [above, before] = [room.y - top, room.x - left].map(hidden => Math.max(0, hidden));
    const sides = sheet.view.rightToLeft ? `${before}px 0 0` : `0 0 ${before}px`;
    Object.assign(field.style, {
      insetInlineStart: `${left - 1}px`,
      top: `${top - 1}px`,
      minWidth: `${width + 2}px`,
      maxWidth: `${Math.max(width + 2, room.x + room.width - x)}px`,
      minHeight: `${height + 2}px`,
      clipPath: above || before ? `inset(${above}px ${sides})` : '',
    });
    field.classList.toggle('xr-editing', isOpen);
    if (!isOpen) return;
    const { font } = looks.style(cell.r, cell.c);
    field.style.font = cssFont(font, pointsToPx(font.sz) * plan.zoom);
  }

  /** Answers false when another frame is needed for all that is in view. */
  draw(selected: Range): boolean {
    const shown = this.shown!;
    const until = performance.now() + MOMENT;
    let isDone = true;
    for (const kind of PANES) if (!this.drawn[kind].draw(shown, this.scrolled, until)) isDone = false;
    this.heads.draw(shown.plan, this.drawn, selected, this.isBackwards);
    return isDone;
  }
  drawMarks(selection: Selection, copied: Range | null) {
    for (const kind of PANES) drawMarks(this.drawn[kind], this.shown!, selection, copied);
  }
  /** Goes on with conditional formats that needed more time. Answers whether there were any. */
  catchUp(): boolean {
    return PANES.some(kind => this.drawn[kind].catchUp(this.shown!));
  }
  clear() {
    for (const kind of PANES) this.drawn[kind].clear();
  }
  forgetCharts() {
    for (const kind of PANES) this.drawn[kind].forgetCharts();
  }
  /** Their cells have changed. */
  forgetRows(r0: number, r1: number) {
    for (const kind of PANES) this.drawn[kind].forgetRows(r0, r1);
  }
}
