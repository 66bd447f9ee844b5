import { firstWhere } from '../../../shared/sorted.ts';
import type { Book, CellRef, Geometry, Range, Reach, Sheet } from '../types.ts';
import { type RowHeights, sheetGeom } from './geometry.ts';
import { digitWidth } from './row-heights.ts';

export interface Size {
  width: number;
  height: number;
}
export interface Box extends Size {
  x: number;
  y: number;
}

/** Where everything of a worksheet lies at one zoom, in pixels of the window. */
export class Plan {
  /** Numbers of rows and columns; those that are frozen. */
  readonly R: number;
  readonly C: number;
  readonly FR: number;
  readonly FC: number;
  /** The heads of columns and rows; nothing when the sheet hides them. */
  readonly headHeight: number;
  readonly headWidth: number;
  /** Smaller letters than 8 px aren't legible, whatever the zoom. */
  readonly headFont: number;
  constructor(
    readonly geometry: Geometry,
    { view }: Sheet,
    /** 1 for 100 %. */
    readonly zoom: number,
  ) {
    this.R = geometry.R;
    this.C = geometry.C;
    this.FR = Math.min(view.fr, this.R - 1);
    this.FC = Math.min(view.fc, this.C - 1);
    this.headFont = Math.max(8, Math.round(11 * zoom));
    const scale = Math.max(zoom, this.headFont / 11);
    this.headHeight = view.headers ? Math.round(20 * scale) : 0;
    this.headWidth = view.headers ? Math.round(Math.max(26, 7 * String(this.R).length + 11) * scale) : 0;
  }

  /** The left edge of a column, and the top edge of a row. */
  x(c: number): number {
    return Math.round(this.geometry.colX[Math.min(c, this.C)]! * this.zoom);
  }
  y(r: number): number {
    return Math.round(this.geometry.rowY[Math.min(r, this.R)]! * this.zoom);
  }
  width(c: number): number {
    return this.x(c + 1) - this.x(c);
  }
  height(r: number): number {
    return this.y(r + 1) - this.y(r);
  }
  /** The last one that begins at or before this place. */
  columnAt(x: number): number {
    return lastUpTo(this.geometry.colX, x / this.zoom, this.C);
  }
  rowAt(y: number): number {
    return lastUpTo(this.geometry.rowY, y / this.zoom, this.R);
  }
  /** The neighbours that are seen beside a row or column; −1 before the first one, R or C behind the last. */
  rowAbove(r: number): number {
    return before(this.geometry.rowY, r);
  }
  rowBelow(r: number): number {
    return behind(this.geometry.rowY, r, this.R);
  }
  columnBefore(c: number): number {
    return before(this.geometry.colX, c);
  }
  columnBehind(c: number): number {
    return behind(this.geometry.colX, c, this.C);
  }
  box({ r0, c0, r1, c1 }: Range): Box {
    const [x, y] = [this.x(c0), this.y(r0)];
    return { x, y, width: this.x(c1 + 1) - x, height: this.y(r1 + 1) - y };
  }
}

const lastUpTo = (edges: Float64Array, place: number, count: number): number =>
  Math.max(0, firstWhere(count, index => edges[index]! > place) - 1);

/** Hidden ones begin where the next one does. Few are, so it's mostly the next one. */
function before(edges: Float64Array, index: number): number {
  if (!(edges[index]! > 0)) return -1;
  return edges[index - 1]! < edges[index]! ? index - 1 : lastUpTo(edges, edges[index]! - 0.001, index);
}
function behind(edges: Float64Array, index: number, count: number): number {
  if (index + 1 >= count) return count;
  return edges[index + 1]! < edges[index + 2]! ? index + 1 : lastUpTo(edges, edges[index + 1]!, count);
}

/** Rows and columns behind the content. While cells are edited, there is more room to go on. */
const extraOf = (isEditing: boolean) => (isEditing ? { extraR: 60, extraC: 12 } : { extraR: 40, extraC: 8 });

/** A sheet has no end: it always fills the window. */
export function planOf(
  book: Book,
  sheet: Sheet,
  autoRowPt: RowHeights,
  { zoom, room, isEditing, reached }: { zoom: number; room: Size; isEditing: boolean; reached: Reach },
): Plan {
  const mdw = digitWidth(book);
  const { extraR, extraC } = extraOf(isEditing);
  const geometry = sheetGeom(sheet, book, { mdw, extraR, extraC, autoRowPt, reached });
  const columns = (room.width || 800) / zoom / Math.max(8, geometry.defColPx);
  const rows = (room.height || 600) / zoom / Math.max(4, geometry.defRowPx || 20);
  if (geometry.C >= columns + 2 && geometry.R >= rows + 2) return new Plan(geometry, sheet, zoom);
  const larger = {
    extraR: Math.max(extraR, Math.ceil(rows) + 2),
    extraC: Math.max(extraC, Math.ceil(columns) + 2),
  };
  return new Plan(sheetGeom(sheet, book, { mdw, ...larger, autoRowPt, reached }), sheet, zoom);
}

/** One of the up to four areas that scroll by themselves where rows or columns are frozen. */
export interface Pane extends Box {
  kind: PaneKind;
  /** The rows and columns that belong to it. */
  span: Range;
}
/** In the corner, at the top, at the left, and the main one. */
export type PaneKind = 'corner' | 'top' | 'left' | 'main';
export const PANES: PaneKind[] = ['main', 'top', 'left', 'corner'];
export const rollsX = (kind: PaneKind): boolean => kind === 'main' || kind === 'top';
export const rollsY = (kind: PaneKind): boolean => kind === 'main' || kind === 'left';

/** Frozen rows and columns take at most the room there is. A pane without room or cells has no size. */
export function panesOf(plan: Plan, room: Size): Record<PaneKind, Pane> {
  const { FR, FC, R, C, headWidth, headHeight } = plan;
  const wide = Math.max(0, room.width - headWidth);
  const high = Math.max(0, room.height - headHeight);
  const frozenWidth = Math.min(plan.x(FC), wide);
  const frozenHeight = Math.min(plan.y(FR), high);
  const pane = (kind: PaneKind): Pane => {
    const [isRight, isBelow] = [rollsX(kind), rollsY(kind)];
    return {
      kind,
      span: {
        r0: isBelow ? FR : 0,
        r1: isBelow ? R - 1 : FR - 1,
        c0: isRight ? FC : 0,
        c1: isRight ? C - 1 : FC - 1,
      },
      x: headWidth + (isRight ? frozenWidth : 0),
      y: headHeight + (isBelow ? frozenHeight : 0),
      width: isRight ? wide - frozenWidth : frozenWidth,
      height: isBelow ? high - frozenHeight : frozenHeight,
    };
  };
  return { main: pane('main'), top: pane('top'), left: pane('left'), corner: pane('corner') };
}

export const isHidden = ({ width, height, span }: Pane): boolean =>
  width <= 0 || height <= 0 || span.r1 < span.r0 || span.c1 < span.c0;

/** The next row or column to a side that isn't hidden. From merged cells the step leads out of them. */
export function nextVisible(
  plan: Plan,
  { merges }: Sheet,
  { r, c }: CellRef,
  dr: number,
  dc: number,
): CellRef {
  const to = { r: r + dr, c: c + dc };
  const merge = merges.at(r, c);
  if (merge) {
    if (dr) to.r = dr > 0 ? merge.r1 + 1 : merge.r0 - 1;
    if (dc) to.c = dc > 0 ? merge.c1 + 1 : merge.c0 - 1;
  }
  if (dr) while (to.r >= 0 && to.r < plan.R && !plan.height(to.r)) to.r += dr;
  if (dc) while (to.c >= 0 && to.c < plan.C && !plan.width(to.c)) to.c += dc;
  return { r: to.r < 0 || to.r >= plan.R ? r : to.r, c: to.c < 0 || to.c >= plan.C ? c : to.c };
}
