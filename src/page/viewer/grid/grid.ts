import { shorten } from '../../../shared/cut.ts';
import { colName } from '../../../shared/office/column-name.ts';
import { type Html, html } from '../../ui/html.ts';
import { everyFrame, on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import type { CellRef, Range } from './cells.ts';
import { Changes, type EditableCells } from './changes.ts';
import { type CopiedCell, copiedCell, copiedTable } from './copied-cells.ts';
import { EditBox } from './edit-box.ts';
import { FilledRow } from './filled-row.ts';
import { HDR_H, Places } from './places.ts';

/** What a grid shows and changes. Rows and columns count from 0. */
export interface GridModel<Held = unknown> extends EditableCells<Held> {
  rowCount(): number;
  colCount(): number;
  text(r: number, c: number): string;
  /** Classes of a cell: `fv-edited` until it's saved, `fv-ro` where it can't be edited, `fv-num` for a number. */
  cls(r: number, c: number): string;
  /** What is copied, unless it's the text that an edit begins with. */
  copied?(r: number, c: number): CopiedCell;
  /** In pixels; 0 hides. */
  colW?(c: number): number | undefined;
  rowH?(r: number): number | undefined;
  mergeAt?(r: number, c: number): Range | undefined;
}

const TOOLTIP_FROM = 14;
/** More never fits into a cell, nor into a tooltip. */
const MAX_TEXT = 2000;
const MAX_BAR = 5000;

const clamp = (value: number, count: number) => Math.max(0, Math.min(count - 1, value));

export type Grid = ReturnType<typeof createGrid>;

/** A table that draws only what is in view, with one selected cell and a box to edit it in. */
export function createGrid(model: GridModel) {
  const el = document.createElement('div');
  el.className = 'fv-grid';
  render(
    el,
    html`
      <div class="bar fv-fbar"><b class="fv-fref"></b><span class="fv-fval"></span></div>
      <div class="fv-gv" role="grid" tabindex="-1">
        <div class="fv-gs">
          <div class="fv-gcols"></div>
          <div class="fv-grows"></div>
          <div class="fv-gl"></div>
          <textarea class="fv-gedit" rows="1" spellcheck="false" autocomplete="off"></textarea>
        </div>
      </div>`,
  );
  const part = <E extends HTMLElement = HTMLElement>(name: string) => el.querySelector<E>(`.${name}`)!;
  const [reference, value] = [part('fv-fref'), part('fv-fval')];
  const [vp, cells] = [part('fv-gv'), part('fv-gl')];
  const [columnHeads, rowHeads] = [part('fv-gcols'), part('fv-grows')];
  const field = part<HTMLTextAreaElement>('fv-gedit');

  const places = new Places(model, vp, part('fv-gs'));
  const selected: CellRef = { r: 0, c: 0 };
  const changes = new Changes();
  /** Stays until it's pasted. */
  let cut: (CellRef & { text: string; value: string }) | null = null;
  field.addEventListener('paste', moveCut, true); // before the box takes it for a copy
  const box = new EditBox(field, {
    cells: () => model,
    change: (cells, change) => changes.make(model, cells, change),
    active: () => selected,
    show: () => places.scrollTo(selected),
    place: () => placeBox(),
    typing: () => fillBar(),
    paste(copied) {
      const { r, c } = selected;
      const cells = copied.flatMap((row, i) => row.map(({ text }, k) => ({ r: r + i, c: c + k, text })));
      change(cells.filter(({ r, c }) => model.canEdit(r, c)));
    },
    ended: () => update(),
  });
  box.writesFor(value, () => startEdit());
  const filledRow = new FilledRow();
  let destroyed = false;

  const drawSoon = everyFrame(() => draw());
  const styleOf = ({ top, left, width, height }: ReturnType<Places['boxOf']>) =>
    `top:${top}px;left:${left}px;width:${width}px;height:${height}px`;

  function draw() {
    if (destroyed) return;
    const [shownRows, shownColumns] = places.shown();
    const { columns, headWidth } = places;
    drawRows(shownRows, shownColumns);

    render(
      columnHeads,
      html`<div class="fv-gh fv-corner" style="width:${headWidth}px"></div>${shownColumns.map(
        c => html`<div class="fv-gh ${c === selected.c && 'fv-hsel'}"
          style="left:${headWidth + columns.start(c)}px;width:${columns.size(c)}px">${colName(c)}</div>`,
      )}`,
    );
    render(
      rowHeads,
      html`${shownRows.map(r => {
        const { top, height } = places.boxOf(r, 0);
        return html`<div class="fv-gh ${r === selected.r && 'fv-hsel'}"
          style="top:${top - HDR_H}px;width:${headWidth}px;height:${height}px">${r + 1}</div>`;
      })}`,
    );
    placeBox();
  }

  /** Each row has an element as long as it's in view, so that only rows that changed are drawn anew. */
  let rowElements = new Map<number, HTMLElement>();
  function drawRows(shownRows: number[], shownColumns: number[]) {
    const before = rowElements;
    const drawn = new Set<string>();
    rowElements = new Map(shownRows.map(r => [r, before.get(r) ?? newRow()]));
    for (const [r, row] of rowElements) render(row, html`${drawCells(r, shownColumns, drawn)}`);
    for (const [r, row] of before) if (!rowElements.has(r)) row.remove();
  }
  function newRow(): HTMLElement {
    const row = document.createElement('div');
    row.role = 'row';
    cells.append(row);
    return row;
  }

  /** A merged area is drawn once, with the first of its rows that is in view. */
  function drawCells(r: number, shownColumns: number[], drawn: Set<string>): Html[] {
    return shownColumns.map(c => {
      const merge = model.mergeAt?.(r, c);
      if (!merge) return cellAt(r, c);
      const { r0, c0, r1, c1 } = merge;
      const key = `${r0},${c0}`;
      if (drawn.has(key)) return html``;
      drawn.add(key);
      return cellAt(r0, c0, r1 - r0 + 1, c1 - c0 + 1);
    });
  }
  function cellAt(r: number, c: number, rowSpan?: number, colSpan?: number): Html {
    const place = places.boxOf(r, c, rowSpan, colSpan);
    if (!place.width || !place.height) return html``;
    const text = shorten(model.text(r, c), MAX_TEXT);
    const isSelected = r === selected.r && c === selected.c;
    const isCut = r === cut?.r && c === cut.c;
    const classes = `fv-gc ${model.cls(r, c)}${isSelected ? ' fv-sel' : ''}${isCut ? ' fv-cut' : ''}${rowSpan ? ' fv-merged' : ''}`;
    const title = text.length > TOOLTIP_FROM && html` title="${text}"`;
    return html`<div class="${classes}" role="gridcell" data-r="${r}" data-c="${c}" style="${styleOf(place)}"${title}>${text}</div>`;
  }

  function fillBar() {
    const isEmpty = !model.rowCount() || !model.colCount();
    const text = box.text ?? (isEmpty ? '' : model.editValue(selected.r, selected.c));
    reference.textContent = isEmpty ? '' : `${colName(selected.c)}${selected.r + 1}`;
    value.textContent = shorten(text, MAX_BAR);
    value.title = text.length > 200 ? text.slice(0, MAX_TEXT) : '';
    field.ariaLabel = `${reference.textContent} ${value.textContent.slice(0, 200)}`;
  }
  function refresh() {
    fillBar();
    draw();
  }
  /** One key may change several things; the cells are drawn once. The box is ready for the next key at once. */
  function update() {
    fillBar();
    placeBox();
    drawSoon();
  }

  /** The unseen box must stay in view, or typing would scroll to it. */
  function placeBox() {
    const { r, c } = box.cell ?? selected;
    const { top, left, width, height } = places.boxOf(r, c);
    Object.assign(field.style, { top: `${top}px`, left: `${left}px`, minHeight: `${height}px` });
    field.style.minWidth = `${Math.max(40, width)}px`;
    field.classList.toggle('fv-editing', !!box.cell);
    field.readOnly = !box.cell && !canEdit();
  }
  const canEdit = () => model.rowCount() > 0 && model.canEdit(selected.r, selected.c);

  function select(r: number, c: number, ensure = true) {
    const [rowCount, colCount] = [model.rowCount(), model.colCount()];
    if (!rowCount || !colCount) return;
    selected.r = clamp(r, rowCount);
    selected.c = clamp(c, colCount);
    if (ensure) places.scrollTo(selected);
    update();
  }

  /** Opens the box on the selected cell, with all that it holds selected. */
  function startEdit(): boolean {
    const isOpen = canEdit() && box.start();
    if (isOpen) field.select();
    return isOpen;
  }
  function change(cells: (CellRef & { text: string })[]) {
    changes.make(model, cells, ({ r, c, text }) => model.commit(r, c, text));
    update();
  }

  function onEditKey(event: KeyboardEvent) {
    const step = box.onKey(event);
    if (!step) return;
    const { r, c } = selected;
    const next = filledRow.next(event.key, { r, c }, { r: r + step.dr, c: c + step.dc });
    select(next.r, next.c);
  }

  function onMoveKey(event: KeyboardEvent) {
    const { r, c } = selected;
    const far = event.ctrlKey || event.metaKey;
    const [lastRow, lastColumn] = [model.rowCount() - 1, model.colCount() - 1];
    const goals: Record<string, [r: number, c: number]> = {
      ArrowUp: [far ? 0 : r - 1, c],
      ArrowDown: [far ? lastRow : r + 1, c],
      ArrowLeft: [r, far ? 0 : c - 1],
      ArrowRight: [r, far ? lastColumn : c + 1],
      PageUp: [r - places.page, c],
      PageDown: [r + places.page, c],
      Home: [far ? 0 : r, 0],
      End: [far ? lastRow : r, lastColumn],
      Tab: [r, c + (event.shiftKey ? -1 : 1)],
    };
    const goal = goals[event.key];
    if (event.key === 'Tab') filledRow.next('Tab', { r, c }, { r, c: goal![1] });
    if (goal) select(...goal);
    else if (event.key === 'Enter' || event.key === 'F2') {
      if (!startEdit()) return;
    } else if ((event.key === 'Delete' || event.key === 'Backspace') && !far) {
      if (canEdit() && model.editValue(r, c)) change([{ r, c, text: '' }]);
    } else if (far && /^[yz]$/i.test(event.key)) {
      const isAgain = event.shiftKey || event.key.toLowerCase() === 'y';
      const [first] = (canEdit() && changes.takeBack(model, isAgain)) || [];
      if (first) select(first.r, first.c);
    } else if (event.key === 'Escape' && cut) {
      cut = null;
      update();
    } else if (far || event.key !== ' ' || !event.shiftKey) return; // it chooses rows elsewhere, and would empty the cell
    event.preventDefault();
  }

  field.addEventListener('keydown', event => {
    if (event.isComposing) return; // the keys are the input method's
    if (box.takes(event)) onEditKey(event);
    else if (!event.altKey) onMoveKey(event);
  });
  const copy = (event: ClipboardEvent) => {
    if (box.cell || !model.rowCount()) return;
    event.preventDefault();
    const { r, c } = selected;
    const cell = model.copied?.(r, c);
    const value = model.editValue(r, c);
    const text = cell?.text ?? value;
    event.clipboardData?.setData('text/plain', text);
    if (cell) event.clipboardData?.setData('text/html', copiedTable(`<tr>${copiedCell(cell)}</tr>`));
    cut = event.type === 'cut' && value && canEdit() ? { r, c, text, value } : null;
    update();
  };
  /** Unless something else was copied since, or the cell has changed. */
  function moveCut(event: ClipboardEvent) {
    const from = cut;
    if (box.cell || !from || !canEdit()) return;
    cut = null;
    update();
    const isThere = model.editValue(from.r, from.c) === from.value;
    if (!isThere || event.clipboardData?.getData('text/plain').replaceAll('\r\n', '\n') !== from.text) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (from.r !== selected.r || from.c !== selected.c)
      change([
        { ...selected, text: from.text },
        { ...from, text: '' },
      ]);
  }
  field.addEventListener('copy', copy);
  field.addEventListener('cut', copy);

  vp.addEventListener('focus', () => field.focus({ preventScroll: true }));
  vp.addEventListener('mousedown', event => {
    if (event.target === field || event.target === vp) return;
    event.preventDefault(); // or a text would be selected
    const cell = (event.target as Element).closest<HTMLElement>('.fv-gc');
    if (cell) {
      box.commit();
      select(Number(cell.dataset.r), Number(cell.dataset.c), false);
    }
    vp.focus({ preventScroll: true });
  });
  on(vp, 'dblclick', { '.fv-gc': () => startEdit() });
  vp.addEventListener('scroll', drawSoon);
  const resized = new ResizeObserver(drawSoon);
  resized.observe(vp);
  fillBar();

  return {
    el,
    vp,
    get selected(): Readonly<CellRef> {
      return { ...selected };
    },
    isTyping: () => box.isTyping(),
    settle: () => box.settle(),
    commitEdit: () => box.commit(),
    refresh,
    select,
    destroy() {
      destroyed = true;
      resized.disconnect();
      el.remove();
    },
  };
}
