import { shorten } from '../../../shared/cut.ts';
import { colName } from '../../../shared/office/column-name.ts';
import { type Html, html } from '../../ui/html.ts';
import { everyFrame, on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { type CellRef, inRange, type Range, spanned } from './cells.ts';
import { Changes, type EditableCells } from './changes.ts';
import { COPIED_ROW, type CopiedCell, copiedTable, setCopy } from './copied-cells.ts';
import { EditBox } from './edit-box.ts';
import { FilledRow, nextInBlock, type Step } from './next-cell.ts';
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

/** The browser looks through a table that is copied, and the page stands still meanwhile. */
const MOST_IN_TABLE = 100_000;

/** What a cell held when it was cut. It may be shown with fewer digits, or be a formula. */
type CutCell = CellRef & { text: string };

const rowsIn = ({ r0, c0, r1, c1 }: Range): CellRef[][] =>
  Array.from({ length: r1 - r0 + 1 }, (_, i) =>
    Array.from({ length: c1 - c0 + 1 }, (_, k) => ({ r: r0 + i, c: c0 + k })),
  );

const clamp = (value: number, count: number) => Math.max(0, Math.min(count - 1, value));

export type Grid = ReturnType<typeof createGrid>;

/** A table that draws only what is in view, with a selected cell, a box to edit it in, and others that are chosen with it. */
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
  /** The corner opposite to it of all that are chosen. */
  let end: CellRef = selected;
  /** Those that are being filled, one after the other. */
  let block: Range | null = null;
  const chosen = () => block ?? spanned(selected, end);
  const changes = new Changes();
  /** Stays until it's pasted. */
  let cut: (Range & { cells: CutCell[]; text: string }) | null = null;
  field.addEventListener('paste', moveCut, true); // before the box takes it for a copy
  const box = new EditBox(field, {
    cells: () => model,
    change: (cells, change) => changes.make(model, cells, change),
    active: () => selected,
    others: () =>
      rowsIn(chosen())
        .flat()
        .filter(({ r, c }) => (r !== selected.r || c !== selected.c) && model.canEdit(r, c)),
    show: () => places.scrollTo(selected),
    place: () => placeBox(),
    typing: () => fillBar(),
    paste(copied) {
      const { r0, c0 } = chosen();
      const cells = copied.flatMap((row, i) =>
        row.map((one, k) => {
          const cell = { r: r0 + i, c: c0 + k };
          return { ...cell, text: model.copiedText?.(cell, one) ?? one.text };
        }),
      );
      change(cells.filter(({ r, c }) => model.canEdit(r, c)));
    },
    ended: () => update(),
  });
  box.writesFor(value, () => correct());
  const filledRow = new FilledRow();
  let destroyed = false;

  const drawSoon = everyFrame(() => draw());
  const styleOf = ({ top, left, width, height }: ReturnType<Places['boxOf']>) =>
    `top:${top}px;left:${left}px;width:${width}px;height:${height}px`;

  function draw() {
    if (destroyed) return;
    const [shownRows, shownColumns] = places.shown();
    const { columns, headWidth } = places;
    const { r0, c0, r1, c1 } = chosen();
    drawRows(shownRows, shownColumns);

    render(
      columnHeads,
      html`<div class="fv-gh fv-corner" style="width:${headWidth}px"></div>${shownColumns.map(
        c => html`<div class="fv-gh ${c >= c0 && c <= c1 && 'fv-hsel'}" data-c="${c}"
          style="left:${headWidth + columns.start(c)}px;width:${columns.size(c)}px">${colName(c)}</div>`,
      )}`,
    );
    render(
      rowHeads,
      html`${shownRows.map(r => {
        const { top, height } = places.boxOf(r, 0);
        return html`<div class="fv-gh ${r >= r0 && r <= r1 && 'fv-hsel'}" data-r="${r}"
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
    const isCut = !!cut && inRange(cut, r, c);
    const isChosen = !isSelected && inRange(chosen(), r, c);
    const classes = `fv-gc ${model.cls(r, c)}${isSelected ? ' fv-sel' : ''}${isChosen ? ' fv-chosen' : ''}${isCut ? ' fv-cut' : ''}${rowSpan ? ' fv-merged' : ''}`;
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
  /** Goes on behind what the cell holds. */
  const correct = () => canEdit() && box.start();

  function select(r: number, c: number, ensure = true) {
    const [rowCount, colCount] = [model.rowCount(), model.colCount()];
    if (!rowCount || !colCount) return;
    selected.r = clamp(r, rowCount);
    selected.c = clamp(c, colCount);
    end = { ...selected };
    block = null;
    if (ensure) places.scrollTo(selected);
    update();
  }
  /** Goes where the key leads that ends a cell. */
  function goOn(key: string, step: Step) {
    const { r, c } = selected;
    const range = chosen();
    const isInBlock = (range.r0 < range.r1 || range.c0 < range.c1) && /^(?:Tab|Enter)$/.test(key);
    const next = isInBlock
      ? nextInBlock(range, selected, step)
      : filledRow.next(key, { r, c }, { r: r + step.dr, c: c + step.dc });
    select(next.r, next.c);
    if (isInBlock) block = range;
  }
  /** Chooses all from the selected cell to this one. */
  function extend(r: number, c: number, ensure = true) {
    const next = { r: clamp(r, model.rowCount()), c: clamp(c, model.colCount()) };
    if (next.r === end.r && next.c === end.c) return;
    end = next;
    block = null;
    if (ensure) places.scrollTo(end);
    update();
  }
  /** What the pointer is on: a cell, or the head of a row or a column, which stands for all of it. */
  function point({ r, c }: DOMStringMap, isExtending: boolean) {
    const first = { r: Number(r ?? 0), c: Number(c ?? 0) };
    if (isExtending) Object.assign(selected, !r && { r: 0 }, !c && { c: 0 });
    else select(first.r, first.c, false);
    extend(Number(r ?? model.rowCount()), Number(c ?? model.colCount()), false);
  }
  /** Behind the content there is room to go on, which nobody means who chooses whole rows. */
  function withoutRoom({ r0, c0, r1, c1 }: Range): Range {
    const isBlank = (range: Range) => rowsIn(range).every(row => row.every(({ r, c }) => !model.text(r, c)));
    let [row, column] = [r1, c1];
    if (c1 === model.colCount() - 1)
      while (column > c0 && isBlank({ r0, c0: column, r1, c1: column })) column--;
    if (r1 === model.rowCount() - 1) while (row > r0 && isBlank({ r0: row, c0, r1: row, c1 })) row--;
    return { r0, c0, r1: row, c1: column };
  }
  /** Until the button is let go, wherever that is. Who began with a row or a column chooses only such. */
  function followPointer(start: DOMStringMap) {
    const listening = new AbortController();
    const { signal } = listening;
    const move = ({ buttons, target }: MouseEvent) => {
      if (!(buttons & 1)) return listening.abort();
      const { r, c } = (target as HTMLElement).dataset ?? {};
      const isHit = vp.contains(target as Node) && (r || !start.r) && (c || !start.c);
      if (isHit) point({ ...(start.r && { r }), ...(start.c && { c }) }, true);
    };
    addEventListener('mousemove', move, { signal });
    addEventListener('mouseup', () => listening.abort(), { signal });
  }

  function change(cells: (CellRef & { text: string })[]) {
    changes.make(model, cells, ({ r, c, text }) => model.commit(r, c, text));
    update();
  }

  function onEditKey(event: KeyboardEvent) {
    const step = box.onKey(event);
    if (step) goOn(event.key, step);
  }

  function onMoveKey(event: KeyboardEvent) {
    const isExtending = event.shiftKey;
    const { r, c } = isExtending ? end : selected;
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
    };
    const goal = goals[event.key];
    if (event.key === 'Tab') goOn('Tab', { dr: 0, dc: event.shiftKey ? -1 : 1 });
    else if (goal) (isExtending ? extend : select)(...goal);
    else if (event.key === 'Enter' || event.key === 'F2') {
      if (!correct()) return;
      if (event.key === 'Enter') field.select(); // for whoever goes down a list with it, and types a new value
    } else if ((event.key === 'Delete' || event.key === 'Backspace') && !far) {
      change(
        rowsIn(chosen())
          .flat()
          .filter(isFilled)
          .map(cell => ({ ...cell, text: '' })),
      );
    } else if (far && /^[yz]$/i.test(event.key)) {
      const isAgain = event.shiftKey || event.key.toLowerCase() === 'y';
      const [first] = (canEdit() && changes.takeBack(isAgain)) || [];
      if (first) select(first.r, first.c);
    } else if (event.key === 'Escape' && cut) {
      cut = null;
      update();
    } else if (far && event.key.toLowerCase() === 'a') point({}, false);
    else if (!far && event.key === ' ' && event.shiftKey) {
      selected.c = 0;
      extend(end.r, lastColumn, false);
    } else return;
    event.preventDefault();
  }

  field.addEventListener('keydown', event => {
    if (event.isComposing) return; // the keys are the input method's
    if (box.takes(event)) onEditKey(event);
    else if (!event.altKey) onMoveKey(event);
  });
  const heldAt = ({ r, c }: CellRef) => model.editValue(r, c);
  const isFilled = (cell: CellRef) => model.canEdit(cell.r, cell.c) && !!heldAt(cell);
  const copiedAt = ({ r, c }: CellRef): CopiedCell => model.copied?.(r, c) ?? { text: model.editValue(r, c) };
  const copy = (event: ClipboardEvent) => {
    if (box.cell || !model.rowCount()) return;
    event.preventDefault();
    const range = withoutRoom(chosen());
    const rows = rowsIn(range).map(row => row.map(cell => ({ ...cell, ...copiedAt(cell) })));
    const cells = rows.flat();
    const text = cells.length > 1 ? rows.map(COPIED_ROW['text/plain']).join('') : cells[0]!.text;
    // A table tells the numbers, which only some know.
    const hasTable = !!model.copied && cells.length <= MOST_IN_TABLE;
    setCopy(event.clipboardData!, {
      'text/plain': text,
      ...(hasTable && { 'text/html': copiedTable(rows.map(COPIED_ROW['text/html']).join('')) }),
    });
    const isCut = event.type === 'cut' && cells.some(isFilled);
    cut = isCut ? { ...range, text, cells: cells.map(cell => ({ ...cell, text: heldAt(cell) })) } : null;
    update();
  };
  /** Unless something else was copied since, or the cell has changed. */
  function moveCut(event: ClipboardEvent) {
    const from = cut;
    if (box.cell || !from || !canEdit()) return;
    const { r0, c0 } = chosen();
    const moved = from.cells.map(({ r, c, text }) => ({ r: r + r0 - from.r0, c: c + c0 - from.c0, text }));
    const isThere = from.cells.every(cell => heldAt(cell) === cell.text);
    const plain = (text = '') => text.replaceAll('\r\n', '\n');
    const isSame = plain(event.clipboardData?.getData('text/plain')) === plain(from.text);
    const isMove = isThere && isSame;
    if (isMove) {
      event.preventDefault();
      event.stopImmediatePropagation();
      const all = [...moved, ...from.cells.filter(({ text }) => text)];
      // It may still go elsewhere.
      if (!all.every(({ r, c }) => model.canEdit(r, c))) return appToast(t('fm.xr.readOnlyCell'));
    }
    cut = null;
    update();
    if (!isMove) return;
    const to = { r0, c0, r1: r0 + from.r1 - from.r0, c1: c0 + from.c1 - from.c0 };
    const left = from.cells.filter(({ r, c }) => !inRange(to, r, c)).map(cell => ({ ...cell, text: '' }));
    if (left.length) change([...moved, ...left]);
  }
  field.addEventListener('copy', copy);
  field.addEventListener('cut', copy);

  vp.addEventListener('focus', () => field.focus({ preventScroll: true }));
  vp.addEventListener('mousedown', event => {
    if (event.target === field || event.target === vp) return;
    event.preventDefault(); // or a text would be selected
    const hit = (event.target as Element).closest<HTMLElement>('.fv-gc, .fv-gh');
    // A menu is for all that are chosen.
    if (hit && !(event.button && hit.matches('.fv-sel, .fv-chosen'))) {
      box.commit();
      point(hit.dataset, event.shiftKey);
      followPointer(hit.dataset);
    }
    vp.focus({ preventScroll: true });
  });
  on(vp, 'dblclick', { '.fv-gc': () => correct() });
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
