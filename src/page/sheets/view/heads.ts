import { colName } from '../../../shared/office/column-name.ts';
import { type Html, html } from '../../ui/html.ts';
import { render } from '../../ui/render.ts';
import type { Range } from '../types.ts';
import type { DrawnPane } from './drawn-pane.ts';
import type { PaneKind, Plan } from './plan.ts';

const part = (root: HTMLElement, name: string) => root.querySelector<HTMLElement>(`[data-head="${name}"]`)!;

/** The letters of columns and the numbers of rows; the selected ones stand out. */
export class Heads {
  private readonly strips: Record<'columns' | 'frozenColumns' | 'rows' | 'frozenRows', HTMLElement>;
  private known = '';
  constructor(root: HTMLElement) {
    this.strips = {
      columns: part(root, 'columns'),
      frozenColumns: part(root, 'frozen-columns'),
      rows: part(root, 'rows'),
      frozenRows: part(root, 'frozen-rows'),
    };
  }

  place(plan: Plan, panes: Record<PaneKind, { x: number; y: number; width: number; height: number }>) {
    const { headWidth, headHeight } = plan;
    const { main, corner } = panes;
    const strips = this.strips;
    const put = (strip: HTMLElement, x: number, y: number, width: number, height: number) => {
      strip.style.cssText = `inset-inline-start:${x}px;top:${y}px;width:${width}px;height:${height}px;font-size:${plan.headFont}px`;
      strip.hidden = width <= 0 || height <= 0;
    };
    put(strips.columns, main.x, 0, main.width, headHeight);
    put(strips.frozenColumns, headWidth, 0, corner.width, headHeight);
    put(strips.rows, 0, main.y, headWidth, main.height);
    put(strips.frozenRows, 0, headHeight, headWidth, corner.height);
    this.known = '';
  }

  draw(plan: Plan, panes: Record<PaneKind, DrawnPane>, selected: Range, isBackwards: boolean) {
    if (!plan.headHeight) return;
    const { main, top, left, corner } = panes;
    const columns = main.range ? main : top;
    const rows = main.range ? main : left;
    const frozenColumns = corner.range ? corner : left;
    const frozenRows = corner.range ? corner : top;
    const { strips } = this;
    // The strips move with the layers beside them. They begin with what is drawn, so that a page further only numbers differ.
    const move = (strip: HTMLElement, x: number, y: number) => {
      (strip.firstElementChild as HTMLElement).style.transform =
        `translate(${isBackwards ? -x : x}px,${y}px)`;
    };
    const startX = ({ range }: DrawnPane) => plan.x(range?.c0 ?? 0);
    const startY = ({ range }: DrawnPane) => plan.y(range?.r0 ?? 0);
    const key = JSON.stringify([
      selected,
      ...[columns, rows, frozenColumns, frozenRows].map(({ range }) => range),
    ]);
    move(strips.columns, columns.shift.x + startX(columns) - columns.origin.x, 0);
    move(strips.rows, 0, rows.shift.y + startY(rows) - rows.origin.y);
    if (key === this.known) return;
    this.known = key;

    const head = (text: string | number, place: string, isSelected: boolean, isWhole: boolean): Html =>
      html`<div class="xr-h ${isSelected && 'xr-hs'} ${isSelected && isWhole && 'xr-ha'}" style="${place}">${text}</div>`;
    const columnHeads = (pane: DrawnPane) => {
      const { range } = pane;
      const list: Html[] = [];
      const isWhole = selected.r0 === 0 && selected.r1 >= plan.R - 1;
      for (let c = range?.c0 ?? 0; c <= (range?.c1 ?? -1); c++)
        if (plan.width(c)) {
          const place = `inset-inline-start:${plan.x(c) - startX(pane)}px;width:${plan.width(c)}px`;
          list.push(head(colName(c), place, c >= selected.c0 && c <= selected.c1, isWhole));
        }
      return html`${list}`;
    };
    const rowHeads = (pane: DrawnPane) => {
      const { range } = pane;
      const list: Html[] = [];
      const isWhole = selected.c0 === 0 && selected.c1 >= plan.C - 1;
      for (let r = range?.r0 ?? 0; r <= (range?.r1 ?? -1); r++)
        if (plan.height(r)) {
          const place = `top:${plan.y(r) - startY(pane)}px;height:${plan.height(r)}px`;
          list.push(head(r + 1, place, r >= selected.r0 && r <= selected.r1, isWhole));
        }
      return html`${list}`;
    };
    const fill = (strip: HTMLElement, content: Html) => render(strip.firstElementChild!, content);
    fill(strips.columns, columnHeads(columns));
    fill(strips.frozenColumns, columnHeads(frozenColumns));
    fill(strips.rows, rowHeads(rows));
    fill(strips.frozenRows, rowHeads(frozenRows));
  }
}
