import { type Html, html } from '../../ui/html.ts';
import { everyFrame, on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { type Axis, createAxis } from './axis.ts';
import { colName } from './column-name.ts';
import { type CopiedCell, copiedCell, copiedCells, copiedTable } from './copied-cells.ts';
import { RowEntry } from './row-entry.ts';

/** What a grid shows and changes. Rows and columns count from 0. */
export interface GridModel {
  rowCount(): number;
  colCount(): number;
  text(r: number, c: number): string;
  /** Classes of a cell: `fv-edited` until it's saved, `fv-ro` where it can't be edited, `fv-num` for a number. */
  cls(r: number, c: number): string;
  /** What the edit box and the formula bar show, and what copying takes unless `copied` says more. */
  editValue(r: number, c: number): string;
  copied?(r: number, c: number): CopiedCell;
  canEdit(r: number, c: number): boolean;
  /** The model decides what the text means, and tells its owner. */
  commit(r: number, c: number, text: string): void;
  /** In pixels; 0 hides. */
  colW?(c: number): number | undefined;
  rowH?(r: number): number | undefined;
  mergeAt?(r: number, c: number): Merge | null;
  /** Changes when sizes do while the numbers of rows and columns stay. */
  layoutVersion?(): number;
}
/** From the start cell to the end cell, both in it. */
export interface Merge {
  s: Cell;
  e: Cell;
}
interface Cell {
  r: number;
  c: number;
}

const ROW_H = 24;
const HDR_H = 24;
const COL_W = 120;
/** Chromium ends an element at 33,554,428 pixels. In a higher table the scroll bar moves faster than the rows. */
const MAX_HEIGHT = 30_000_000;
const TOOLTIP_FROM = 14;
/** More never fits into a cell, nor into a tooltip. */
const MAX_TEXT = 2000;
const MAX_BAR = 5000;

const cut = (text: string, most: number) => (text.length > most ? `${text.slice(0, most)}…` : text);
const clamp = (value: number, count: number) => Math.max(0, Math.min(count - 1, value));

export type Grid = ReturnType<typeof createGrid>;

/**
 * A table that draws only what is in view, with one selected cell and a box to edit it in. The box lies on the selected
 * cell all the time and has the focus, unseen until something is typed: so input methods find a place to write.
 */
export function createGrid(model: GridModel) {
  const el = document.createElement('div');
  el.className = 'fv-grid';
  render(
    el,
    html`
      <div class="fv-fbar"><b class="fv-fref"></b><span class="fv-fval"></span></div>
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
  const [vp, sizer, cells] = [part('fv-gv'), part('fv-gs'), part('fv-gl')];
  const [columnHeads, rowHeads] = [part('fv-gcols'), part('fv-grows')];
  const box = part<HTMLTextAreaElement>('fv-gedit');

  const selected: Cell = { r: 0, c: 0 };
  /** `known` is the text that the model has already; null where typing began the edit. */
  let edit: (Cell & { known: string | null; isNew: boolean }) | null = null;
  const entry = new RowEntry();
  let destroyed = false;

  const drawSoon = everyFrame(() => draw());
  let known = '';
  let rows: Axis = createAxis(0, ROW_H);
  let columns: Axis = createAxis(0, COL_W);
  let headWidth = 0;
  function layOut() {
    const [rowCount, colCount] = [model.rowCount(), model.colCount()];
    const now = `${rowCount} ${colCount} ${model.layoutVersion?.()}`;
    if (now === known) return;
    known = now;
    rows = createAxis(rowCount, ROW_H, model.rowH && (r => model.rowH!(r)));
    columns = createAxis(colCount, COL_W, model.colW && (c => model.colW!(c)));
    headWidth = Math.max(44, 8 * String(rowCount).length + 20);
  }

  /** How many pixels of the table one pixel of the scroll bar moves. */
  const pace = () => {
    const height = HDR_H + rows.total;
    return height > MAX_HEIGHT ? (height - vp.clientHeight) / (MAX_HEIGHT - vp.clientHeight) : 1;
  };
  const scrolledTo = () => vp.scrollTop * pace();
  /**
   * How far the rows have moved more than the scroll bar. It's kept, because asking the window between two changes would
   * lay it out each time.
   */
  let lead = 0;
  const readLead = () => {
    lead = scrolledTo() - vp.scrollTop;
  };

  /** A place in the table as the style of what lies there. */
  function placed(r: number, c: number, rowSpan = 1, colSpan = 1) {
    const top = rows.start(r) - lead;
    const left = columns.start(c);
    const [width, height] = [columns.start(c + colSpan) - left, rows.start(r + rowSpan) - rows.start(r)];
    return { top: HDR_H + top, left: headWidth + left, width, height };
  }
  const styleOf = ({ top, left, width, height }: ReturnType<typeof placed>) =>
    `top:${top}px;left:${left}px;width:${width}px;height:${height}px`;

  function draw() {
    if (destroyed) return;
    layOut();
    sizer.style.width = `${headWidth + columns.total}px`;
    sizer.style.height = `${Math.min(MAX_HEIGHT, HDR_H + rows.total)}px`;
    readLead();
    const [top, left] = [scrolledTo(), vp.scrollLeft];
    const [width, height] = [vp.clientWidth || 600, vp.clientHeight || 400];
    const shownRows = inView(rows, rows.at(top) - 2, rows.at(top + height) + 2);
    const shownColumns = inView(columns, columns.at(left) - 1, columns.at(left + width) + 1);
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
        const { top, height } = placed(r, 0);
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
      const { s, e } = merge;
      const key = `${s.r},${s.c}`;
      if (drawn.has(key)) return html``;
      drawn.add(key);
      return cellAt(s.r, s.c, e.r - s.r + 1, e.c - s.c + 1);
    });
  }
  function cellAt(r: number, c: number, rowSpan?: number, colSpan?: number): Html {
    const place = placed(r, c, rowSpan, colSpan);
    if (!place.width || !place.height) return html``;
    const text = cut(model.text(r, c), MAX_TEXT);
    const isSelected = r === selected.r && c === selected.c;
    const classes = `fv-gc ${model.cls(r, c)}${isSelected ? ' fv-sel' : ''}${rowSpan ? ' fv-merged' : ''}`;
    const title = text.length > TOOLTIP_FROM && html` title="${text}"`;
    return html`<div class="${classes}" role="gridcell" data-r="${r}" data-c="${c}" style="${styleOf(place)}"${title}>${text}</div>`;
  }

  function fillBar() {
    const isEmpty = !model.rowCount() || !model.colCount();
    const text = edit ? box.value : isEmpty ? '' : model.editValue(selected.r, selected.c);
    reference.textContent = isEmpty ? '' : `${colName(selected.c)}${selected.r + 1}`;
    value.textContent = cut(text, MAX_BAR);
    value.title = text.length > 200 ? text.slice(0, MAX_TEXT) : '';
    box.ariaLabel = `${reference.textContent} ${value.textContent.slice(0, 200)}`;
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
    const { r, c } = edit ?? selected;
    const { top, left, width, height } = placed(r, c);
    Object.assign(box.style, { top: `${top}px`, left: `${left}px`, minHeight: `${height}px` });
    box.style.minWidth = `${Math.max(40, width)}px`;
    box.classList.toggle('fv-editing', !!edit);
    box.readOnly = !edit && !canEdit();
  }
  const canEdit = () => model.rowCount() > 0 && model.canEdit(selected.r, selected.c);

  function select(r: number, c: number, ensure = true) {
    const [rowCount, colCount] = [model.rowCount(), model.colCount()];
    if (!rowCount || !colCount) return;
    selected.r = clamp(r, rowCount);
    selected.c = clamp(c, colCount);
    if (ensure) showSelected();
    update();
  }

  function showSelected() {
    layOut();
    sizer.style.height = `${Math.min(MAX_HEIGHT, HDR_H + rows.total)}px`;
    const toView = (axis: Axis, index: number, from: number, room: number) =>
      axis.start(index) < from ? axis.start(index) : Math.max(from, axis.start(index + 1) - room);
    const top = toView(rows, selected.r, scrolledTo(), vp.clientHeight - HDR_H);
    const left = toView(columns, selected.c, vp.scrollLeft, vp.clientWidth - headWidth);
    if (top !== scrolledTo()) vp.scrollTop = top / pace();
    if (left !== vp.scrollLeft) vp.scrollLeft = left;
    readLead();
  }

  /** Opens the box on the selected cell: with the cell's value, or with what was typed. */
  function startEdit(initial?: string): boolean {
    if (!canEdit()) return false;
    showSelected();
    box.value = initial ?? model.editValue(selected.r, selected.c);
    edit = { ...selected, known: initial === undefined ? box.value : null, isNew: initial !== undefined };
    update();
    box.focus({ preventScroll: true });
    if (initial === undefined) box.select();
    return true;
  }
  /** What the last Delete or paste has changed. */
  let lastChange: (Cell & { before: string; after: string })[] = [];
  function change(texts: (Cell & { text: string })[]) {
    const open = texts.filter(({ r, c }) => model.canEdit(r, c));
    const before = open.map(({ r, c }) => model.editValue(r, c));
    for (const { r, c, text } of open) model.commit(r, c, text);
    lastChange = open.map(({ r, c }, i) => ({ r, c, before: before[i]!, after: model.editValue(r, c) }));
    update();
  }
  /** What was typed over since stays. */
  function takeBack() {
    for (const { r, c, before, after } of lastChange)
      if (model.editValue(r, c) === after) model.commit(r, c, before);
    lastChange = [];
    update();
  }

  function endEdit() {
    edit = null;
    box.value = '';
  }
  function commitEdit() {
    if (!edit) return;
    const { r, c, known } = edit;
    const typed = box.value;
    endEdit();
    // The box knows only one kind of line end, so a value that was merely looked at is left alone.
    if (typed !== known) model.commit(r, c, typed);
    update();
  }
  function cancelEdit() {
    endEdit();
    update();
    vp.focus({ preventScroll: true });
  }

  function onEditKey(event: KeyboardEvent) {
    if (event.key === 'Escape') {
      event.stopPropagation();
      return cancelEdit();
    }
    // Who types a list goes on with the arrows; in a value that is being changed they move the caret.
    const isUp = event.key === 'ArrowUp';
    const isArrow = (isUp || event.key === 'ArrowDown') && !!edit?.isNew && !event.altKey && !event.shiftKey;
    if (event.key !== 'Enter' && event.key !== 'Tab' && !isArrow) return;
    event.preventDefault();
    commitEdit();
    const step = event.shiftKey || isUp ? -1 : 1;
    const { r, c } = selected;
    const next = entry.next(
      event.key,
      { r, c },
      event.key === 'Tab' ? { r, c: c + step } : { r: r + step, c },
    );
    select(next.r, next.c);
  }

  function onMoveKey(event: KeyboardEvent) {
    const { r, c } = selected;
    const far = event.ctrlKey || event.metaKey;
    const [lastRow, lastColumn] = [model.rowCount() - 1, model.colCount() - 1];
    const page = Math.max(1, Math.floor((vp.clientHeight - HDR_H) / ROW_H) - 1);
    const goals: Record<string, [r: number, c: number]> = {
      ArrowUp: [far ? 0 : r - 1, c],
      ArrowDown: [far ? lastRow : r + 1, c],
      ArrowLeft: [r, far ? 0 : c - 1],
      ArrowRight: [r, far ? lastColumn : c + 1],
      PageUp: [r - page, c],
      PageDown: [r + page, c],
      Home: [far ? 0 : r, 0],
      End: [far ? lastRow : r, lastColumn],
      Tab: [r, c + (event.shiftKey ? -1 : 1)],
    };
    const goal = goals[event.key];
    if (event.key === 'Tab') entry.next('Tab', { r, c }, { r, c: goal![1] });
    if (goal) select(...goal);
    else if (event.key === 'Enter' || event.key === 'F2') {
      if (!startEdit()) return;
    } else if ((event.key === 'Delete' || event.key === 'Backspace') && !far) {
      if (canEdit() && model.editValue(r, c)) change([{ r, c, text: '' }]);
    } else if (far && event.key.toLowerCase() === 'z') takeBack();
    else if (!far || event.key.toLowerCase() !== 'y') return; // it would bring back what was typed elsewhere in the window
    event.preventDefault();
  }

  box.addEventListener('keydown', event => {
    if (event.isComposing) return; // the keys are the input method's
    if (edit) onEditKey(event);
    else if (!event.altKey) onMoveKey(event);
  });
  // What is typed on a cell replaces its value.
  const beginTyping = () => {
    if (edit) return;
    edit = { ...selected, known: null, isNew: true };
    showSelected();
    update();
  };
  box.addEventListener('input', () => {
    beginTyping();
    fillBar();
  });
  box.addEventListener('compositionstart', beginTyping);
  // Whoever looks something up in another window goes on here.
  box.addEventListener('blur', () => document.activeElement === box || commitEdit());
  // Copied cells go into cells. While one of them is being typed into, a single one becomes part of its text.
  box.addEventListener('paste', event => {
    const copied = copiedCells(event.clipboardData);
    if (!copied || box.readOnly) return;
    const [first] = copied[0]!;
    if (edit && (copied.length > 1 || copied[0]!.length > 1)) return;
    event.preventDefault();
    if (edit) {
      box.setRangeText(first!.text, box.selectionStart, box.selectionEnd, 'end');
      return fillBar();
    }
    const { r, c } = selected;
    change(copied.flatMap((row, i) => row.map(({ text }, k) => ({ r: r + i, c: c + k, text }))));
  });
  box.addEventListener('copy', event => {
    if (edit || !model.rowCount()) return;
    event.preventDefault();
    const { r, c } = selected;
    const cell = model.copied?.(r, c);
    event.clipboardData?.setData('text/plain', cell?.text ?? model.editValue(r, c));
    if (cell) event.clipboardData?.setData('text/html', copiedTable(`<tr>${copiedCell(cell)}</tr>`));
  });

  vp.addEventListener('focus', () => box.focus({ preventScroll: true }));
  vp.addEventListener('mousedown', event => {
    if (event.target === box || event.target === vp) return;
    event.preventDefault(); // or a text would be selected
    const cell = (event.target as Element).closest<HTMLElement>('.fv-gc');
    if (cell) {
      commitEdit();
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
    get selected(): Readonly<Cell> {
      return { ...selected };
    },
    get edit(): Readonly<Cell> | null {
      return edit;
    },
    /** Whether the open box holds something that the model doesn't know yet. */
    isTyping: () => !!edit && box.value !== edit.known,
    /** Hands over what is typed so far, while typing goes on. */
    settle() {
      if (!edit || box.value === edit.known) return;
      edit.known = box.value;
      model.commit(edit.r, edit.c, box.value);
    },
    refresh,
    select,
    startEdit,
    commitEdit,
    cancelEdit,
    destroy() {
      destroyed = true;
      resized.disconnect();
      el.remove();
    },
  };
}

/** The rows or columns from one to another, without the hidden ones. */
function inView(axis: Axis, from: number, to: number): number[] {
  const list: number[] = [];
  for (let i = Math.max(0, from); i <= Math.min(axis.count - 1, to); i++) if (axis.size(i) > 0) list.push(i);
  return list;
}
