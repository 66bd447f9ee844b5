import { shorten } from '../../../shared/cut.ts';
import { html } from '../../ui/html.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { cellKey } from '../reader/references.ts';
import type { CellRef } from '../types.ts';
import { listOf } from './places.ts';
import type { SheetView } from './sheet-view.ts';
import { validationAt } from './shown.ts';

const MOST_LETTERS = 4000;

/** What opens over the cells: the comment of one, the values that it may hold, or why it can't hold what was typed. */
export class Popups {
  private open: 'list' | 'fault' | number | null = null;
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
    if (typeof this.open === 'string') return;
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

  /** Says below a cell why it can't hold what was typed; empty ends that. */
  blame(cell: CellRef, fault: string) {
    if (!fault) return void (this.open === 'fault' && this.close());
    this.open = 'fault';
    const { x, y, height } = this.view.paper.boxOf(cell);
    const left = Math.max(0, Math.min(this.view.frame.vp.clientWidth - 270, x));
    render(
      this.view.frame.over,
      html`<div class="xr-pop" role="alert" style="inset-inline-start:${left}px;top:${y + height + 4}px"><b>${fault}</b>${t('fm.xr.correct')}</div>`,
    );
    this.keepInView(height => y - height - 4);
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
