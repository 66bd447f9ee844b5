import { yieldNow } from '../../shared/web.ts';
import { currentLocale, t } from '../ui/texts.ts';
import type { FormatCtx, FormatHandle } from '../viewer/contract.ts';
import { CellEdits } from './edits/cell-edits.ts';
import { Locks } from './edits/locks.ts';
import { formulaFault } from './formula/fault.ts';
import { asStored } from './formula/function-names.ts';
import { Totals } from './formula/totals.ts';
import { openBook } from './reader/book.ts';
import { sourceOf } from './reader/cell-info.ts';
import { XrError } from './reader/limits.ts';
import { COLS, cellKey } from './reader/references.ts';
import { saveSheets } from './save/save.ts';
import type { Book, CellSource } from './types.ts';
import type { CellEditor } from './view/cell-editor.ts';
import { SheetView, type ViewState } from './view/sheet-view.ts';

/** How often a new view follows one that is still being used. */
const MOST_CATCHING_UP = 5;

/** A workbook as spreadsheet programs show it, read from its own parts. It fails when those can't be read. */
export async function buildRich(ctx: FormatCtx, data: Uint8Array): Promise<FormatHandle | undefined> {
  let bytes = data;
  let isEditing = ctx.isEditing();
  let isDestroyed = false;
  const host = document.createElement('div');
  host.className = 'xr-host';

  let current = { sources: new Map<number, CellSource>() } as Mounted;
  const locks = new Locks({
    bytes: () => bytes,
    names: () => namesOf(current.book),
    refused: error => isDestroyed || ctx.notice('error', ctx.errText(error)),
  });
  const edits = new CellEdits({
    date1904: () => current.book.env.date1904,
    locale: currentLocale,
    source: sheet => current.sources.get(sheet) ?? null,
    locked: sheet => locks.of(sheet),
    changed: () => ctx.setDirty(edits.isDirty()),
  });

  interface Mounted {
    book: Book;
    view: SheetView;
    sources: Map<number, CellSource>;
    totals: Totals;
    /** Its cells are older than the file, until another view takes its place. */
    isOld: boolean;
  }

  const editorOf = (mounted: Mounted): CellEditor => ({
    canEdit: (r, c) => !locks.isRefused && edits.canEdit(mounted.view.current, r, c),
    editValue: (r, c) => edits.editValue(mounted.view.current, r, c),
    commit(r, c, text) {
      const { current: sheet } = mounted.view;
      edits.commit(sheet, r, c, text);
      mounted.totals.edited(sheet, cellKey(r, c), edits.at(sheet, r, c));
    },
    paste(r, c, cell) {
      const { current: sheet } = mounted.view;
      edits.paste(sheet, r, c, cell);
      mounted.totals.edited(sheet, cellKey(r, c), edits.at(sheet, r, c));
    },
    typed: (r, c) =>
      mounted.isOld
        ? edits.override(mounted.view.current, r, c)
        : edits.pendingText(mounted.view.current, r, c),
    changed: (sheet = mounted.view.current) => mounted.totals.inSheet(sheet),
    reach: sheet => edits.reach(sheet),
    faultOf(r, c, text) {
      if (text[0] !== '=' || text.length < 2) return null;
      const table = mounted.sources.get(mounted.view.current)?.tableAt?.(r, c);
      const fault = formulaFault(asStored(text.slice(1), table));
      return fault && t(`fm.xr.fault.${fault}`);
    },
  });

  /** Reads the workbook and shows it, over the view that is there until it's complete. */
  async function mount(): Promise<Mounted> {
    const book = await openBook(bytes, { locale: currentLocale });
    const first = firstSheet(book);
    const mounted = { book, sources: new Map(), isOld: false } as unknown as Mounted;
    /** Sheets that are known to have no formulas. */
    const plain = new Set<number>();
    mounted.totals = new Totals(
      bytes,
      () => edits.all(),
      () => isDestroyed || mounted.view.renewValues(),
      () => plain.size < book.sheets.filter(({ type }) => type === 'sheet').length,
      (sheet, key) => !!mounted.sources.get(sheet)?.formula(Math.floor(key / COLS), key % COLS),
    );
    const view = new SheetView(book, {
      editor: editorOf(mounted),
      onSheet(sheet) {
        mounted.sources.set(sheet.index, sourceOf(book, sheet));
        if (!sheet.cells.hasFormulas) plain.add(sheet.index);
        if (sheet.cells.isUnsolved) mounted.totals.update();
        if (isEditing && current === mounted) void prepare(sheet.index);
      },
    });
    mounted.view = view;
    view.setEditing(isEditing);
    const old = current.view as SheetView | undefined;
    if (old) view.el.classList.add('xr-next');
    if (!host.isConnected && !ctx.stale()) ctx.body.replaceChildren(host);
    host.append(view.el);
    try {
      let state: ViewState | undefined;
      for (let times = 0; times < MOST_CATCHING_UP; times++) {
        state = old ? old.state() : stateAt(book, ctx.place?.sheet);
        await view.selectSheet(state?.sheet ?? first, state);
        await yieldNow(); // laying it out takes as long again
        if (!old || JSON.stringify(old.state()) === JSON.stringify(state)) break;
      }
    } catch (error) {
      view.destroy();
      mounted.totals.destroy();
      throw error;
    }
    return mounted;
  }

  /** What is being typed goes on in the new view. */
  function swap(next: Mounted) {
    const last = current;
    const old = last.view as SheetView | undefined;
    const hasFocus = !!old?.el.contains(document.activeElement);
    const draft = old?.box.takeDraft();
    current = next;
    edits.forgetWritten();
    next.view.el.classList.remove('xr-next');
    next.view.setEditing(isEditing);
    if (old) next.view.manyCells.lastChange = old.manyCells.lastChange;
    if (hasFocus) next.view.focus();
    if (edits.isDirty()) next.totals.takeOver();
    else if (isEditing) next.totals.prepare();
    if (draft) next.view.box.resume(draft);
    old?.destroy();
    last.totals?.destroy();
  }

  async function prepare(sheet: number) {
    await locks.prepare(sheet);
    if (isDestroyed) return;
    const dropped = edits.dropLocked(sheet);
    for (const { r, c } of dropped) current.totals.edited(sheet, cellKey(r, c), undefined);
    if (!dropped.length) return current.view.draw();
    current.view.renewValues();
    current.view.flash(t('fm.xr.readOnlyCell'));
  }

  swap(await mount());
  if (ctx.stale()) {
    current.view.destroy();
    current.totals.destroy();
    return;
  }
  if (isEditing) void prepare(current.view.current);

  return {
    readOnly: false,
    binary: true,
    setEditing(on) {
      isEditing = on;
      const { view } = current;
      view.setEditing(on);
      if (!on) return;
      current.totals.prepare();
      view.focus();
      view.flash(t('fm.xr.preparingEdit'));
      void prepare(view.current).then(() => isDestroyed || view.endFlash(t('fm.xr.preparingEdit')));
    },
    place: () => ({ sheet: placeOf(current.book, current.view.state()) }),
    goTo({ n }) {
      if (current.book.sheets[n - 1]?.state === 'visible') void current.view.selectSheet(n - 1);
    },
    settle: () => current.view.box.settle(),
    isDirty: () => edits.isDirty() || current.view.box.isTyping(),
    async payload() {
      const { book, view } = current;
      view.flash(t('fm.edit.saving'));
      try {
        const results = await current.totals.all();
        return await saveSheets({ bytes, edits: edits.beginWrite(), results, names: namesOf(book) });
      } finally {
        view.flash('');
      }
    },
    async committed(payload) {
      bytes = payload as Uint8Array;
      edits.endWrite();
      current.isOld = true;
      try {
        const next = await mount();
        if (!isDestroyed) return swap(next);
        next.view.destroy();
        next.totals.destroy();
      } catch (error) {
        console.warn('[XlsxRender] reload', error);
        if (!isDestroyed) current.view.invalidate();
      }
    },
    destroy() {
      isDestroyed = true;
      current.view.destroy();
      current.totals.destroy();
    },
  };
}

type SheetPlace = ViewState & { name: string };
const placeOf = ({ sheets }: Book, state: ViewState): SheetPlace => ({
  ...state,
  name: sheets[state.sheet]!.name,
});

/** Others may have added sheets before the one that was in view. */
function stateAt({ sheets }: Book, place: unknown): ViewState | undefined {
  const last = place as SheetPlace | undefined;
  const sheet = sheets.findIndex(({ name, state }) => name === last?.name && state === 'visible');
  return last && sheet >= 0 ? { ...last, sheet } : undefined;
}

const namesOf = ({ sheets }: Book) => sheets.map(({ name }) => name);

function firstSheet({ sheets, activeTab }: Book): number {
  const isVisible = (index: number) => sheets[index]?.state === 'visible';
  const first = isVisible(activeTab) ? activeTab : sheets.findIndex((_, index) => isVisible(index));
  if (first < 0) throw new XrError('noVisibleSheet');
  return first;
}
