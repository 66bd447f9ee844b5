import { addTo } from '../../../shared/maps.ts';
import { type Html, html } from '../../ui/html.ts';
import { append, render } from '../../ui/render.ts';
import { cellAt, cellKey, isSame } from '../reader/references.ts';
import { CELL, type Drawing, type Range } from '../types.ts';
import { type Cell, cellHtml, drawCell, reshape } from './cell.ts';
import { fontLook, usualFont } from './content.ts';
import { drawObject, placeObjects } from './objects.ts';
import { isHidden, type Pane, rollsX, rollsY } from './plan.ts';
import type { Shown } from './shown.ts';

/**
 * Cells lie near this many pixels from the origin of their layer at most: far from it browsers place elements less
 * exactly, and in the end not at all.
 */
const CHUNK = 1_000_000;

/** So many rows are drawn at least, however long it takes. */
const FEW_ROWS = 8;

interface Scrolled {
  x: number;
  y: number;
}

/** Cells of one row that were drawn together. */
interface Strip {
  element: HTMLElement;
  /** Which cell each of its elements is, and how it's drawn. */
  keys: number[];
  cells: Cell[];
}

const part = (root: Element, name: string) => root.querySelector<HTMLElement>(`.${name}`)!;

/** The cells, lines and objects of one pane, as far as they are in view. */
export class DrawnPane {
  /** The rows and columns drawn last; null when everything is to be drawn anew. */
  range: Range | null = null;
  pane!: Pane;
  /** The place of the sheet that is the layer's origin. */
  origin = { x: 0, y: 0 };
  /** By how much the layer is moved. */
  shift = { x: 0, y: 0 };
  private readonly layer: HTMLElement;
  private readonly lines: HTMLElement;
  private readonly cells: HTMLElement;
  private readonly objects: HTMLElement;
  readonly marks: HTMLElement;
  /** That of cells which don't say another one. */
  private font = '';
  /** Null for a cell that needs no element, undefined for one whose turn is still to come. */
  private drawn = new Map<number, Strip | null | undefined>();
  private strips = new Set<Strip>();
  /** Drawn cells that have changed since. They stay as they are until their row is drawn anew. */
  private readonly stale = new Set<number>();
  private hasAllRows = true;
  private objectsDrawn = new Map<Drawing, Element>();

  constructor(private readonly el: HTMLElement) {
    this.layer = part(el, 'xr-l');
    this.lines = part(el, 'xr-lines');
    this.cells = part(el, 'xr-cells');
    this.marks = part(el, 'xr-marks');
    this.objects = part(el, 'xr-objs');
  }

  place(pane: Pane) {
    this.pane = pane;
    this.range = null;
    this.el.hidden = isHidden(pane);
    const { x, y, width, height } = pane;
    this.el.style.cssText = `inset-inline-start:${x}px;top:${y}px;width:${width}px;height:${height}px`;
  }

  clear() {
    this.range = null;
    this.late.clear();
    this.stale.clear();
    this.drawn = new Map();
    this.strips.clear();
    this.cells.replaceChildren();
    this.objectsDrawn = new Map();
    this.objects.replaceChildren();
  }

  /** Drawn cells that lack what conditions say of them. */
  private readonly late = new Set<number>();

  /**
   * Goes on finding out what conditions say, for a moment; those cells are drawn anew once all is known. Answers whether
   * there was anything to find out.
   */
  catchUp({ looks }: Shown): boolean {
    if (!this.late.size || !this.range || !this.hasAllRows) return false;
    const { r0, c0, r1, c1 } = withEdges(this.range);
    looks.conditional!.look({ r0, c0, r1, c1 });
    for (let r = r0; r <= r1 && !looks.conditional!.isUnfinished; r++)
      for (let c = c0; c <= c1; c++) looks.condition(r, c);
    if (looks.conditional!.isUnfinished) return true;
    for (const key of this.late) this.stale.add(key);
    this.late.clear();
    this.range = null;
    return true;
  }

  /** A changed text may reach over its neighbours in the row, or no longer do so. */
  forgetRows(r0: number, r1: number) {
    this.range = null;
    for (const key of this.drawn.keys())
      if (key >= cellKey(r0, 0) && key < cellKey(r1 + 1, 0)) this.stale.add(key);
  }
  /** They show values of cells. */
  forgetCharts() {
    for (const [drawing, element] of this.objectsDrawn) {
      if (drawing.kind !== 'chart') continue;
      element.remove();
      this.objectsDrawn.delete(drawing);
    }
  }
  private removeCell(key: number, { element, keys, cells }: Strip) {
    const i = keys.indexOf(key);
    element.children[i]!.remove();
    keys.splice(i, 1);
    cells.splice(i, 1);
  }

  /** As many rows as there is time for. Answers false when some, or their conditional formats, need another frame. */
  draw(shown: Shown, scrolled: Scrolled, until: number): boolean {
    if (this.el.hidden) return true;
    const { plan, sheet } = shown;
    const { kind, span, width, height } = this.pane;
    // What is seen, in pixels of the sheet.
    const x = plan.x(span.c0) + (rollsX(kind) ? scrolled.x : 0);
    const y = plan.y(span.r0) + (rollsY(kind) ? scrolled.y : 0);
    const origin = { x: x - (x % CHUNK), y: y - (y % CHUNK) };
    if (origin.x !== this.origin.x || origin.y !== this.origin.y) {
      this.origin = origin;
      this.clear();
    }
    this.shift = { x: origin.x - x, y: origin.y - y };
    const across = sheet.view.rightToLeft ? -this.shift.x : this.shift.x;
    this.layer.style.transform = `translate(${across}px,${this.shift.y}px)`;
    const range = {
      r0: Math.max(span.r0, plan.rowAt(y)),
      c0: Math.max(span.c0, plan.columnAt(x)),
      r1: Math.min(span.r1, plan.rowAt(lastSeen(y + height))),
      c1: Math.min(span.c1, plan.columnAt(lastSeen(x + width))),
    };
    const old = this.range;
    const isOld = !!old && isSame(old, range);
    if (isOld && this.hasAllRows) return !this.late.size;
    this.range = range;
    const { conditional } = shown.looks;
    conditional?.look(withEdges(range), { isInHurry: true });
    this.drawCells(shown, range, until);
    if (!isOld) {
      this.drawLines(shown, range);
      this.drawObjects(shown, { x, y, width, height });
    }
    return this.hasAllRows && !this.late.size;
  }

  private drawCells(shown: Shown, range: Range, until: number) {
    const wanted: typeof this.drawn = new Map();
    /** The cells to be drawn, by row. */
    const fresh = new Map<number, number[]>();
    const kept = new Set<Strip>();
    for (const key of cellsFor(shown, range)) {
      if (wanted.has(key)) continue;
      const known = this.drawn.get(key);
      wanted.set(key, known);
      if (known) kept.add(known);
      if (known !== undefined && !this.stale.has(key)) continue;
      addTo(fresh, cellAt(key).r, key);
    }
    this.drawn = wanted;
    const spare: Strip[] = [];
    for (const strip of this.strips)
      if (!kept.has(strip)) {
        spare.push(strip);
        this.strips.delete(strip);
      } else for (const key of strip.keys.filter(key => !wanted.has(key))) this.removeCell(key, strip);

    const font = usualFont(shown);
    if (font !== this.font) this.cells.style.cssText = fontLook(font);
    this.font = font;
    let count = 0;
    for (const [r, keys] of fresh) {
      if (count++ >= FEW_ROWS && performance.now() > until) break;
      this.drawRow(shown, r, keys, spare);
      fresh.delete(r);
    }
    this.hasAllRows = !fresh.size;
    for (const strip of spare)
      if (this.hasAllRows) strip.element.remove();
      else this.strips.add(strip); // out of view, where it waits for its next row
  }

  private drawRow(shown: Shown, r: number, keys: number[], spare: Strip[]) {
    const ground = { x: this.origin.x, font: this.font };
    const drawn: Pick<Strip, 'keys' | 'cells'> = { keys: [], cells: [] };
    for (const key of keys) {
      const old = this.drawn.get(key);
      if (old) this.removeCell(key, old);
      this.drawn.set(key, null);
      this.stale.delete(key);
      const cell = drawCell(shown, r, cellAt(key).c, ground);
      if (shown.looks.conditional?.isUnfinished) this.late.add(key);
      if (!cell) continue;
      drawn.keys.push(key);
      drawn.cells.push(cell);
    }
    if (!drawn.keys.length) return;
    const strip = { ...drawn, element: this.drawStrip(drawn.cells, spare.pop()) };
    const { style } = strip.element;
    style.top = `${shown.plan.y(r) - this.origin.y}px`;
    style.zIndex = `${r}`; // a line above a cell lies on the one before
    this.strips.add(strip);
    for (const key of drawn.keys) this.drawn.set(key, strip);
  }

  /** Rows that go out of view become those that come: new elements leave much behind, and clearing it up holds up frames. */
  private drawStrip(cells: Cell[], old?: Strip): HTMLElement {
    if (!old) {
      append(this.cells, html`<div class="xr-row">${cells.map(cellHtml)}</div>`);
      return this.cells.lastElementChild as HTMLElement;
    }
    const { element } = old;
    while (element.childElementCount > cells.length) element.lastElementChild!.remove();
    let i = 0;
    for (let next = element.firstElementChild; next; next = next.nextElementSibling, i++)
      reshape(next as HTMLElement, old.cells[i]!, cells[i]!);
    if (i < cells.length) append(element, html`${cells.slice(i).map(cellHtml)}`);
    return element;
  }

  /**
   * Each column has a line at its end and each row one below it. They lie in a box that moves, so that a page further
   * they are mostly the same.
   */
  private drawLines({ sheet, plan }: Shown, range: Range) {
    const { r0, c0, r1, c1 } = range;
    const list: Html[] = [];
    const area = plan.box(range);
    const line = (left: number, top: number, width: number, height: number) =>
      list.push(
        html`<i style="inset-inline-start:${left}px;top:${top}px;width:${width}px;height:${height}px"></i>`,
      );
    if (sheet.view.grid) {
      for (let c = c0; c <= c1; c++) if (plan.width(c)) line(plan.x(c + 1) - area.x - 1, 0, 1, area.height);
      for (let r = r0; r <= r1; r++) if (plan.height(r)) line(0, plan.y(r + 1) - area.y - 1, area.width, 1);
    }
    this.lines.style.cssText = `inset-inline-start:${area.x - this.origin.x}px;top:${area.y - this.origin.y}px`;
    render(this.lines, html`${list}`);
  }

  /** An object belongs to the pane of the cell that it's anchored to, and ends with it. */
  private drawObjects(shown: Shown, window: { x: number; y: number; width: number; height: number }) {
    const { span } = this.pane;
    for (const object of placeObjects(shown)) {
      const { box, cell, drawing } = object;
      const isSeen =
        cell.r >= span.r0 &&
        cell.r <= span.r1 &&
        cell.c >= span.c0 &&
        cell.c <= span.c1 &&
        box.x < window.x + window.width &&
        box.x + box.width > window.x &&
        box.y < window.y + window.height &&
        box.y + box.height > window.y;
      const known = this.objectsDrawn.get(drawing);
      if (isSeen === !!known) continue;
      if (known) {
        known.remove();
        this.objectsDrawn.delete(drawing);
      } else {
        append(this.objects, drawObject(shown, object, this.origin));
        this.objectsDrawn.set(drawing, this.objects.lastElementChild!);
      }
    }
  }
}

/** What begins where the room ends isn't seen. Rows and columns begin at the pixel nearest to their place. */
const lastSeen = (end: number) => Math.ceil(end) - 0.5;

/** The lines of a cell are also those of its neighbours. */
const withEdges = ({ r0, c0, r1, c1 }: Range): Range => ({
  r0: Math.max(0, r0 - 1),
  c0: Math.max(0, c0 - 1),
  r1: r1 + 1,
  c1: c1 + 1,
});

/** How far a text may come from, over cells that only have a look. */
const MOST_PASSED = 100;

/**
 * The cells in a range: of merged ones the first, and those beside it whose text may reach into it, even from other
 * panes.
 */
function cellsFor({ sheet, plan }: Shown, { r0, c0, r1, c1 }: Range): number[] {
  const keys: number[] = [];
  const { cells, merges } = sheet;
  const hasMerges = merges.all.length > 0;
  for (let r = r0; r <= r1; r++) {
    if (!plan.height(r)) continue;
    for (let c = c0; c <= c1; c++) {
      if (!plan.width(c)) continue;
      const merge = hasMerges ? merges.at(r, c) : undefined;
      keys.push(merge ? cellKey(merge.r0, merge.c0) : cellKey(r, c));
    }
    const first = cells.from(r, 0);
    const end = cells.end(r);
    for (const step of [-1, 1]) {
      let at = step < 0 ? cells.from(r, c0) - 1 : cells.from(r, c1 + 1);
      for (let left = MOST_PASSED; left > 0 && at >= first && at < end; left--, at += step) {
        const type = cells.type(at);
        if (type === CELL.empty) continue;
        if (type === CELL.text) keys.push(cellKey(r, cells.column(at)));
        break;
      }
    }
  }
  return keys;
}
