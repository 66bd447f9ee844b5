import { everyFrame } from '../../ui/on.ts';
import { pageZoom } from '../../ui/zoom.ts';
import { cellKey, isSame, spanned } from '../reader/references.ts';
import type { CellRef } from '../types.ts';
import { extendTo, type Selection, selectOne } from './selection.ts';
import type { SheetView } from './sheet-view.ts';
import { wholeCell } from './shown.ts';

interface Point {
  x: number;
  y: number;
}
/** A cell; a head, which has only one of both; or the corner, which has none. */
type Hit = { r?: number; c?: number };

/** So near the edge the cells begin to move under a drag, and so fast at most, in pixels a frame. */
const EDGE = 4;
const FASTEST = 60;

export class Pointer {
  /** `picked` are the cells that are chosen for a formula instead of being selected. */
  private drag: { kind: 'cell' | 'column' | 'row'; last: Point | null; picked: Selection | null } | null =
    null;
  private frame = 0;
  private listening: AbortController | null = null;
  private hovered: Point = { x: 0, y: 0 };
  private readonly hoverSoon = everyFrame(() => this.hover());

  constructor(private readonly view: SheetView) {
    const { vp } = view.frame;
    vp.addEventListener('mousedown', event => this.press(event));
    vp.addEventListener('dblclick', event => {
      if (!view.shown || view.box.cell) return;
      const hit = this.hit(this.pointOf(event));
      if (hit && isCell(hit)) view.box.start();
    });
    vp.addEventListener('mousemove', event => {
      if (this.drag || !view.shown) return;
      this.hovered = this.pointOf(event);
      this.hoverSoon();
    });
    vp.addEventListener('mouseleave', () => {
      this.hovered = { x: -1, y: -1 };
      this.hoverSoon();
    });
    vp.addEventListener(
      'wheel',
      event => {
        if (!(event.ctrlKey || event.metaKey) || !view.shown) return;
        event.preventDefault();
        event.stopPropagation();
        view.setZoom(event.deltaY < 0 ? view.zoom * 1.1 : view.zoom / 1.1);
      },
      { passive: false },
    );
  }

  /** From the corner where the first cell lies. */
  private pointOf(event: MouseEvent): Point {
    const { left, right, top } = this.view.frame.pane.getBoundingClientRect();
    const x = this.view.paper.isBackwards ? right - event.clientX : event.clientX - left;
    return { x: x / pageZoom(), y: (event.clientY - top) / pageZoom() };
  }

  private hit({ x, y }: Point): Hit | null {
    const { shown, frame } = this.view;
    const { panes, scrolled } = this.view.paper;
    if (!shown || x < 0 || y < 0 || x > frame.vp.clientWidth || y > frame.vp.clientHeight) return null;
    const { plan } = shown;
    const { main } = panes;
    const hit: Hit = {};
    if (x >= plan.headWidth)
      hit.c = plan.columnAt(x < main.x ? x - plan.headWidth : plan.x(plan.FC) + x - main.x + scrolled.x);
    if (y >= plan.headHeight)
      hit.r = plan.rowAt(y < main.y ? y - plan.headHeight : plan.y(plan.FR) + y - main.y + scrolled.y);
    return hit;
  }

  private hover() {
    if (this.drag || !this.view.shown) return;
    const hit = this.hit(this.hovered);
    if (!hit || !isCell(hit)) return this.view.popups.hover(null);
    const { r0, c0 } = wholeCell(this.view.shown, hit);
    this.view.popups.hover({ r: r0, c: c0 });
  }

  private press(event: MouseEvent) {
    const { view } = this;
    const target = event.target as HTMLElement;
    if (event.button !== 0 || !view.shown || target === view.frame.box || target.closest('.xr-list')) return;
    if (target.closest('[data-list]')) {
      event.preventDefault();
      return view.popups.toggleList();
    }
    const hit = this.hit(this.pointOf(event));
    if (!hit) return; // a scroll bar
    event.preventDefault(); // or a text would be selected
    const isCorner = hit.r === undefined && hit.c === undefined;
    const isPick = !isCorner && view.picks.isPossible();
    const { shown } = view;
    if (!isPick) view.box.commit();
    view.focus();
    if (view.shown !== shown) return; // it has ended on a sheet of its own
    const { sheet, plan } = shown;
    const far = !isPick && (event.ctrlKey || event.metaKey);
    const link = isCell(hit) && far && sheet.links.get(cellKey(hit.r, hit.c))?.location;
    if (link) return void view.tabs.followLink(link);
    if (isCorner) {
      const first = { r: 0, c: 0 };
      const end = { r: plan.R - 1, c: plan.C - 1 };
      return view.setSelection({ active: first, anchor: first, end, range: spanned(first, end) });
    }
    this.stop(); // a button that was let go outside the window isn't always heard of
    const start = { r: hit.r ?? 0, c: hit.c ?? 0 };
    if (isPick && (event.ctrlKey || event.metaKey)) view.picks.keepLast();
    this.drag = {
      kind: isCell(hit) ? 'cell' : hit.r === undefined ? 'column' : 'row',
      last: null,
      picked: isPick ? (event.shiftKey && view.picks.selection) || selectOne(sheet, start) : null,
    };
    if (isCell(hit) && !isPick) view.select(hit, { extend: event.shiftKey, show: false });
    else {
      const { r = plan.FR ? 0 : plan.rowAt(view.paper.scrolled.y), c = 0 } = hit;
      if (!isPick && !event.shiftKey) view.selection = { ...view.selection, active: { r, c }, anchor: start };
      this.selectTo(hit);
    }
    this.listening = new AbortController();
    const { signal } = this.listening;
    addEventListener('mousemove', event => this.move(event), { signal });
    addEventListener('mouseup', () => this.end(), { signal });
  }

  /** Whole columns or rows, or cells, from the anchor on. */
  private selectTo({ r, c }: Hit) {
    const { view } = this;
    const { plan, sheet } = view.shown!;
    const drag = this.drag!;
    const { kind } = drag;
    const selection = drag.picked ?? view.selection;
    const { anchor } = selection;
    const [from, end] =
      kind === 'column'
        ? [
            { r: 0, c: anchor.c },
            { r: plan.R - 1, c: c! },
          ]
        : [
            { r: anchor.r, c: 0 },
            { r: r!, c: plan.C - 1 },
          ];
    const next =
      kind === 'cell'
        ? extendTo(sheet, selection, { r: r!, c: c! })
        : { ...selection, end, range: spanned(from, end) };
    if (drag.last && isSame(next.range, selection.range)) return;
    if (!drag.picked) return view.setSelection(next, { isDragging: true });
    drag.picked = next;
    const isOne = isSame(next.range, wholeCell(view.shown!, anchor));
    view.picks.pick(next, kind === 'cell' && !isOne ? 'cells' : kind);
  }

  private move(event: MouseEvent) {
    if (!this.drag) return;
    const point = this.pointOf(event);
    this.drag.last = point;
    this.dragTo(point);
    if (!this.frame) this.frame = requestAnimationFrame(() => this.autoScroll());
  }
  private dragTo(point: Point) {
    const { plan } = this.view.shown!;
    const { clientWidth, clientHeight } = this.view.frame.vp;
    const hit = this.hit({
      x: Math.max(plan.headWidth + 1, Math.min(clientWidth - 1, point.x)),
      y: Math.max(plan.headHeight + 1, Math.min(clientHeight - 1, point.y)),
    });
    if (hit && isCell(hit)) this.selectTo(hit);
  }

  /** Goes on while the pointer rests outside, the faster the further it is away. */
  private autoScroll() {
    this.frame = 0;
    const { drag, view } = this;
    if (!drag?.last || !view.shown) return;
    const { main } = view.paper.panes;
    const { clientWidth, clientHeight } = view.frame.vp;
    const speed = (place: number, from: number, to: number, mayGoBack: boolean) => {
      if (place > to - EDGE) return Math.min(FASTEST, (place - to + EDGE) / 2 + 4);
      return mayGoBack && place < from ? -Math.min(FASTEST, (from - place) / 2 + 4) : 0;
    };
    const x = speed(drag.last.x, main.x, clientWidth, drag.kind !== 'row');
    const y = speed(drag.last.y, main.y, clientHeight, drag.kind !== 'column');
    if (!x && !y) return;
    view.paper.scrollBy(x, y);
    view.draw();
    this.dragTo(drag.last);
    this.frame = requestAnimationFrame(() => this.autoScroll());
  }

  private end() {
    this.stop();
    this.view.drawBar();
  }
  stop() {
    this.drag = null;
    cancelAnimationFrame(this.frame);
    this.frame = 0;
    this.listening?.abort();
  }
}

const isCell = (hit: Hit): hit is CellRef => hit.r !== undefined && hit.c !== undefined;
