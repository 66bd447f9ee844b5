import { type Axis, createAxis } from './axis.ts';
import type { CellRef } from './cells.ts';
import type { GridModel } from './grid.ts';
import { Track } from './track.ts';

const ROW_H = 24;
const COL_W = 120;
/** Of the line with the columns' letters. */
export const HDR_H = 24;

/** Where the cells of a grid stand in its window, and which of them are in view. */
export class Places {
  rows: Axis = createAxis(0, ROW_H);
  columns: Axis = createAxis(0, COL_W);
  /** Of the rows' numbers. */
  headWidth = 0;
  private known = '';
  /**
   * How far the rows have moved more than the scroll bar. It's kept, because asking the window between two changes would
   * lay it out each time.
   */
  private lead = 0;

  constructor(
    private readonly model: GridModel,
    private readonly vp: HTMLElement,
    /** As large as the whole table, so that the window can be scrolled. */
    private readonly sizer: HTMLElement,
  ) {}

  private layOut() {
    const { model, sizer } = this;
    const [rowCount, colCount] = [model.rowCount(), model.colCount()];
    const now = `${rowCount} ${colCount}`;
    if (now === this.known) return;
    this.known = now;
    this.rows = createAxis(rowCount, ROW_H, r => model.rowH?.(r));
    this.columns = createAxis(colCount, COL_W, c => model.colW?.(c));
    this.headWidth = Math.max(44, 8 * String(rowCount).length + 20);
    sizer.style.width = `${this.headWidth + this.columns.total}px`;
    sizer.style.height = `${this.track.length}px`;
  }

  private get track(): Track {
    return new Track(HDR_H + this.rows.total, this.vp.clientHeight);
  }
  private get top(): number {
    return this.track.toSheet(this.vp.scrollTop);
  }
  private readLead() {
    this.lead = this.top - this.vp.scrollTop;
  }

  /** The rows and columns to draw: a few more than are in view. */
  shown(): [rows: number[], columns: number[]] {
    this.layOut();
    this.readLead();
    const { rows, columns, top, vp } = this;
    const [left, width, height] = [vp.scrollLeft, vp.clientWidth || 600, vp.clientHeight || 400];
    return [
      seen(rows, rows.at(top) - 2, rows.at(top + height) + 2),
      seen(columns, columns.at(left) - 1, columns.at(left + width) + 1),
    ];
  }

  /** Of a cell, or of several that are merged. */
  boxOf(r: number, c: number, rowSpan = 1, colSpan = 1) {
    const { rows, columns } = this;
    const [top, left] = [rows.start(r), columns.start(c)];
    return {
      top: HDR_H + top - this.lead,
      left: this.headWidth + left,
      width: columns.start(c + colSpan) - left,
      height: rows.start(r + rowSpan) - top,
    };
  }

  scrollTo({ r, c }: CellRef) {
    this.layOut();
    const { vp, track } = this;
    const toView = (axis: Axis, index: number, from: number, room: number) =>
      axis.start(index) < from ? axis.start(index) : Math.max(from, axis.start(index + 1) - room);
    const top = toView(this.rows, r, this.top, vp.clientHeight - HDR_H);
    const left = toView(this.columns, c, vp.scrollLeft, vp.clientWidth - this.headWidth);
    if (top !== this.top) vp.scrollTop = track.toBar(top);
    if (left !== vp.scrollLeft) vp.scrollLeft = left;
    this.readLead();
  }

  /** So many rows does a key that turns pages go on. */
  get page(): number {
    return Math.max(1, Math.floor((this.vp.clientHeight - HDR_H) / ROW_H) - 1);
  }
}

/** Those from one to another, without the hidden ones. */
function seen(axis: Axis, from: number, to: number): number[] {
  const list: number[] = [];
  for (let i = Math.max(0, from); i <= Math.min(axis.count - 1, to); i++) if (axis.size(i) > 0) list.push(i);
  return list;
}
