import './basic.css';
import { USUAL_DAYS } from '../../../shared/office/notation.ts';
import { asWrittenHere } from '../../../shared/office/number-signs.ts';
import { html } from '../../ui/html.ts';
import { everyFrame, on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { currentLocale, t } from '../../ui/texts.ts';
import type { FormatCtx, FormatHandle } from '../../viewer/contract.ts';
import { createGrid, type Grid, type GridModel } from '../../viewer/grid/grid.ts';
import { noteLine } from '../../viewer/note-line.ts';
import { CellEdits } from '../edits/cell-edits.ts';
import { Locks } from '../edits/locks.ts';
import type { CellEdit } from '../edits/typed.ts';
import { asWritten } from '../formula/texts.ts';
import { formatNumber } from '../numbers/format.ts';
import { copiedDay } from '../numbers/moments.ts';
import { DisjointRanges } from '../reader/range-index.ts';
import { decodeRange } from '../reader/references.ts';
import { saveSheets } from '../save/save.ts';
import { sheetTabs } from '../tabs.ts';
import type { CellRef, CellSource, Range } from '../types.ts';
import { type LibraryBook, MOST_COLUMNS, MOST_ROWS, readWithLibrary } from './library.ts';

/** Beyond the content, to go on with while cells are edited. */
const EXTRA_ROWS = 30;
const EXTRA_COLUMNS = 5;
const MOST_MERGES = 20_000;

/** The plain cells of a workbook, as the spreadsheet library reads them. Old formats are only shown. */
export async function buildBasic(
  ctx: FormatCtx,
  data: Uint8Array,
  legacy: 'xls' | 'ods' | undefined,
): Promise<FormatHandle | undefined> {
  let bytes = data;
  let isEditing = !legacy && ctx.isEditing();
  let current = 0;
  let grid: Grid | undefined;
  const drawSoon = everyFrame(() => grid?.refresh());
  const book = await readWithLibrary({ bytes, ext: legacy ?? 'xlsx' }, sheet => {
    if (sheet === current) drawSoon();
  });
  if (ctx.stale()) {
    book.close();
    return;
  }

  const names = book.sheets.map(({ name }) => name);
  const sources = book.sheets.map((_, index) => sourceOf(book, index));
  const locks = new Locks(
    () => bytes,
    () => names,
  );
  const edits = new CellEdits({
    date1904: () => book.date1904,
    locale: currentLocale,
    source: sheet => (book.sheets[sheet]?.isCells ? sources[sheet]! : null),
    locked: sheet => locks.of(sheet),
    changed: () => ctx.setDirty(edits.isDirty()),
  });
  const canEdit = (r: number, c: number) =>
    isEditing && r < MOST_ROWS && c < MOST_COLUMNS && edits.cellsOf(current).canEdit(r, c);

  function modelOf(index: number): GridModel<CellEdit> {
    const sheet = book.sheets[index]!;
    const cells = edits.cellsOf(index);
    const merges = new DisjointRanges<Range>();
    for (const merge of sheet.merges.slice(0, MOST_MERGES))
      if (merge.r1 > merge.r0 || merge.c1 > merge.c0) merges.add(merge);
    const hidden = new Set(sheet.hiddenRows);
    const room = (last: number, extra: number, most: number) =>
      Math.max(1, Math.min(most, last + 1 + (isEditing ? extra : 0)));
    return {
      rowCount: () => room(Math.max(sheet.maxR, cells.reach().r), EXTRA_ROWS, MOST_ROWS),
      colCount: () => room(Math.max(sheet.maxC, cells.reach().c), EXTRA_COLUMNS, MOST_COLUMNS),
      text: (r, c) => cells.override(r, c) ?? shownText(book, index, r, c, legacy === 'ods'),
      cls(r, c) {
        if (cells.pendingText(r, c) !== undefined) return 'fv-edited';
        const isNumber = book.cell(index, r, c)?.t === 'n';
        return `${isNumber ? 'fv-num' : ''}${isEditing && !canEdit(r, c) ? ' fv-ro' : ''}`;
      },
      editValue: (r, c) => cells.editValue(r, c),
      commit: (...typed) => cells.commit(...typed),
      copiedText: (...copied) => cells.copiedText(...copied),
      held: (r, c) => cells.held(r, c),
      hold: (r, c, held) => cells.hold(r, c, held),
      copied(r, c) {
        const typed = cells.override(r, c);
        const { v, format = 'General' } = book.cell(index, r, c) ?? {};
        const text = typed ?? shownText(book, index, r, c, legacy === 'ods');
        if (typed !== undefined || typeof v !== 'number') return { text };
        return { text: copiedDay(v, format, envOf(book)) ?? text, number: v, format };
      },
      canEdit,
      colW: c => sheet.widths[c],
      rowH: r => (hidden.has(r) ? 0 : undefined),
      mergeAt: (r, c) => merges.at(r, c),
    };
  }

  const view = document.createElement('div');
  view.className = 'xb-root';
  const note = legacy ? t('fm.viewer.sheetLegacyNote', { ext: legacy }) : t('fm.viewer.partialNote');
  render(
    view,
    html`
      ${noteLine(note)}
      <div class="xb-cells"></div>
      <div class="sheet-tabs" role="tablist" aria-label="${t('fm.xr.sheets')}"></div>`,
  );
  const tabs = view.querySelector<HTMLElement>('.sheet-tabs')!;
  tabs.hidden = book.sheets.length < 2;
  on(tabs, 'click', { '[data-sheet]': tab => showSheet(Number(tab.dataset.sheet)) });

  const placeNow = (): Place | undefined =>
    grid && {
      name: names[current]!,
      cell: grid.selected,
      left: grid.vp.scrollLeft,
      top: grid.vp.scrollTop,
    };
  /** Where each sheet was left. */
  const places = new Map<number, Place>();
  function showSheet(index: number) {
    grid?.commitEdit();
    const left = placeNow();
    if (left) places.set(current, left);
    grid?.destroy();
    current = index;
    render(
      tabs,
      sheetTabs(
        book.sheets.map((sheet, index) => ({ ...sheet, index })),
        index,
      ),
    );
    grid = createGrid(modelOf(index));
    grid.el.classList.toggle('fv-editable', isEditing);
    view.querySelector('.xb-cells')!.replaceChildren(grid.el);
    grid.refresh();
    const place = places.get(index);
    if (place) {
      grid.select(place.cell.r, place.cell.c);
      grid.vp.scrollTo({ left: place.left, top: place.top, behavior: 'instant' });
    }
    void prepare();
  }
  async function prepare() {
    if (!isEditing) return;
    await locks.prepare(current);
    if (locks.refusal) ctx.refuseEditing(ctx.errText(locks.refusal));
    drawSoon();
  }

  ctx.body.replaceChildren(view);
  const last = ctx.place?.sheet as Place | undefined;
  const lastSheet = names.indexOf(last?.name ?? '');
  if (lastSheet >= 0) places.set(lastSheet, last!);
  const firstSeen = book.sheets.findIndex(({ isHidden }) => !isHidden);
  showSheet(lastSheet >= 0 ? lastSheet : Math.max(0, firstSeen));
  const place = () => ({ sheet: placeNow() });
  const destroy = () => {
    grid?.destroy();
    book.close();
  };
  if (legacy) return { readOnly: true, isWhole: book.isMisread, place, destroy };
  return {
    readOnly: false,
    warnKey: 'fm.edit.xlsxWarn',
    setEditing(on) {
      grid?.commitEdit();
      isEditing = on;
      showSheet(current);
    },
    place,
    settle: () => grid?.settle(),
    isDirty: () => edits.isDirty() || !!grid?.isTyping(),
    payload: () => saveSheets({ bytes, edits: edits.beginWrite(), results: null, names }),
    committed(payload) {
      bytes = payload as Uint8Array;
      edits.endWrite();
      grid?.refresh();
    },
    destroy,
  };
}

/** Where a sheet is read. */
interface Place {
  name: string;
  cell: CellRef;
  left: number;
  top: number;
}

const envOf = ({ date1904 }: LibraryBook) => ({ date1904, locale: currentLocale });

/** Some files bring their texts with them; the library's own are rounded wrongly. */
function shownText(book: LibraryBook, sheet: number, r: number, c: number, hasTexts: boolean): string {
  const { format = '', v, w } = book.cell(sheet, r, c) ?? {};
  if (typeof v !== 'number') return w ?? String(v ?? '');
  const env = envOf(book);
  const own = USUAL_DAYS.get(format) ?? (hasTexts ? '' : format);
  return own ? formatNumber(v, own, env) : asWrittenHere(w ?? String(v), v, env);
}

function sourceOf(book: LibraryBook, sheet: number): CellSource {
  return {
    value(r, c) {
      const cell = book.cell(sheet, r, c);
      return cell ? { t: cell.t, v: cell.v } : { t: 'z', v: null };
    },
    formula: (r, c) => asWritten(book.cell(sheet, r, c)?.f ?? ''),
    format(r, c) {
      const format = book.cell(sheet, r, c)?.format ?? 'General';
      return USUAL_DAYS.get(format) ?? format;
    },
    arrayRange(r, c) {
      const area = book.cell(sheet, r, c)?.array;
      return area ? decodeRange(area) : null;
    },
  };
}
