import { shorten } from '../../../shared/cut.ts';
import { html } from '../../ui/html.ts';
import { render } from '../../ui/render.ts';
import { cellKey } from '../reader/references.ts';
import type { CellRef } from '../types.ts';
import { listOf } from './places.ts';
import type { SheetView } from './sheet-view.ts';
import { validationAt } from './shown.ts';

const MOST_LETTERS = 4000;

/** What opens over the cells: the comment of one, or the values that it may hold. */
export class Popups {
  private open: 'list' | number | null = null;
  constructor(private readonly view: SheetView) {}

  /** Answers whether something was open. */
  close(): boolean {
    const wasOpen = this.open !== null;
    this.open = null;
    if (wasOpen) render(this.view.frame.over, html``);
    return wasOpen;
  }
  /** Another cell is active: only its own comment stays. */
  leave({ r, c }: CellRef) {
    if (this.open !== cellKey(r, c)) this.close();
  }

  /** The comment of a cell; null when the pointer is over none. */
  hover(cell: CellRef | null) {
    if (this.open === 'list') return;
    const comment = cell && this.view.shown!.sheet.comments.get(cellKey(cell.r, cell.c));
    if (!comment) return this.close();
    const key = cellKey(cell.r, cell.c);
    if (this.open === key) return;
    this.open = key;
    const { x, y, width } = this.view.paper.boxOf(cell);
    const { author, text } = comment;
    const left = Math.max(0, Math.min(this.view.frame.vp.clientWidth - 200, x + width + 8));
    render(
      this.view.frame.over,
      html`<div class="xr-pop" style="inset-inline-start:${left}px;top:${Math.max(0, y - 4)}px">${
        author && html`<b>${author}</b>`
      }${shorten(text, MOST_LETTERS)}</div>`,
    );
    this.keepInView((height, room) => room - height);
  }

  /** The list only tells; nothing is chosen from it. */
  toggleList() {
    if (this.open === 'list') return this.close();
    const { shown, selection } = this.view;
    const validation = validationAt(shown!, selection.active);
    if (!validation) return;
    this.open = 'list';
    const { x, y, width, height } = this.view.paper.boxOf(selection.active);
    const found = listOf(shown!.book, validation, shown!.sheet);
    const items = found?.length ? found : [validation.f1 || '—'];
    render(
      this.view.frame.over,
      html`<div class="xr-list" role="listbox" style="inset-inline-start:${x}px;top:${y + height}px;min-width:${width}px">${items.map(
        item => html`<div role="option">${item}</div>`,
      )}</div>`,
    );
    this.keepInView(height => y - height);
  }

  /** What reaches below the window would be cut off there, and goes to another height. */
  private keepInView(other: (height: number, room: number) => number) {
    const { over, vp } = this.view.frame;
    const popup = over.firstElementChild as HTMLElement;
    const { offsetTop, offsetHeight } = popup;
    if (offsetTop + offsetHeight > vp.clientHeight)
      popup.style.top = `${Math.max(0, other(offsetHeight, vp.clientHeight))}px`;
  }
}
