import { formatOf } from '../../../shared/file-formats.ts';
import { segments } from '../../ui/controls.ts';
import { html } from '../../ui/html.ts';
import { type IconName, icon } from '../../ui/icons.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import type { Caret, FormatCtx, FormatHandle } from '../contract.ts';
import { createGrid, type Grid } from '../grid/grid.ts';
import { findLine } from '../line-place.ts';
import { type Scrolled, scrollBack, scrolled } from '../scroll-back.ts';
import { type CsvTable, createCsvTable } from './csv-table.ts';
import { mdToHtml } from './markdown.ts';
import { fieldFor, type TextField } from './text-field.ts';

type Mode = 'text' | 'table' | 'preview';

/**
 * Text as it stands, and as the table or page that it is, too. What isn't UTF-8 can only be read, and so can
 * what the host doesn't write.
 */
export async function buildText(
  ctx: FormatCtx,
  text: string,
  ext: string,
  { readOnly, isWritten }: { readOnly: boolean; isWritten: boolean },
): Promise<FormatHandle | undefined> {
  const createField = await fieldFor(text);
  if (ctx.stale()) return;
  const also = formatOf(ext)?.also;
  let saved = text;
  let editing = ctx.isEditing() && !readOnly;
  let wasEdited = editing;
  let mode: Mode | null = null;
  let field: TextField | null = null;
  let table: CsvTable | null = null;
  let grid: Grid | null = null;
  /** Whether the text of which the table was made wasn't saved yet. */
  let isTableOfEdits = false;
  /** The table whose text is being written. */
  let written: CsvTable | null = null;

  let view: HTMLElement | null = null;
  /** Where each mode was read last. */
  const places = new Map<Mode, Scrolled>();

  function readAt(): Scrolled {
    const part = mode === 'text' ? field!.firstInView?.() : undefined;
    return part === undefined ? scrolled(view!) : { part, top: 0 };
  }
  function readOn(place: Scrolled | undefined) {
    if (mode === 'text' && field!.scrollTo && place?.part) field!.scrollTo(place.part);
    else scrollBack(view!, place);
  }

  const currentText = () => (mode === 'table' ? table!.text() : (field?.text() ?? text));
  function isDirty(): boolean {
    if (mode === 'table') return isTableOfEdits || table!.isEdited() || !!grid?.isTyping();
    return !!field && !field.holds(saved);
  }
  const tellDirty = () => ctx.setDirty(isDirty());
  const canEditTable = () => editing && !!table?.ok;
  let formulaNotice: HTMLElement | undefined;
  function cellChanged(text: string) {
    tellDirty();
    // Some programs keep the zeros of codes so: ="007".
    if (/^=[^"]/.test(text) && !formulaNotice?.isConnected)
      formulaNotice = ctx.notice('info', t('fm.viewer.plainFormula'));
  }

  const show: Record<Mode, () => HTMLElement> = {
    /** The field is made when it's first seen, because a long text in it costs time. */
    text() {
      const content = currentText();
      if (!field?.holds(content)) {
        field?.destroy?.();
        field = createField(content, ctx.file.name);
        field.element.classList.toggle('fv-nowrap', ext === 'json' || also === 'table');
        field.setReadOnly(!editing);
      }
      ctx.body.replaceChildren(field.element);
      return field.element;
    },
    preview() {
      const preview = document.createElement('div');
      preview.className = 'fv-md selectable';
      preview.tabIndex = 0;
      render(preview, mdToHtml(currentText()));
      ctx.body.replaceChildren(preview);
      return preview;
    },
    table() {
      if (mode !== 'table') {
        const content = currentText();
        table = createCsvTable(content, table?.delim);
        isTableOfEdits = content !== saved;
      }
      grid = createGrid(table!.model(canEditTable, cellChanged));
      grid.el.classList.toggle('fv-editable', canEditTable());
      ctx.body.replaceChildren(grid.el);
      grid.refresh();
      return grid.vp;
    },
  };

  function drawModes(now: Mode) {
    const isForReading = also === 'table' || readOnly || !isWritten;
    const names: Record<Mode, [IconName, string]> = {
      table: ['file-spreadsheet', t('fm.cat.sheet')],
      text: isForReading ? ['file-text', t('fm.cat.text')] : ['pencil', t('fm.action.edit')],
      preview: ['eye', t('fm.edit.mdPreview')],
    };
    const modes: Mode[] = also === 'table' ? ['table', 'text'] : ['text', 'preview'];
    const nameOf = (mode: Mode) => html`${icon(names[mode][0], 16)}${names[mode][1]}`;
    render(ctx.barLeft, segments('mode', modes, now, nameOf));
  }

  /** Whoever chose the mode in the toolbar goes on in the view, and about where they were in the other one. */
  function setMode(next: Mode) {
    const share = view ? view.scrollTop / view.scrollHeight : 0;
    if (mode && view) places.set(mode, readAt());
    grid?.commitEdit();
    grid?.destroy();
    grid = null;
    view = show[next]();
    mode = next;
    if (also) drawModes(next);
    readOn(places.get(next) ?? { top: share * view.scrollHeight });
    if (ctx.barLeft.contains(document.activeElement)) view.focus({ preventScroll: true });
  }

  const tellReadOnly = () => ctx.refuseEditing(t('fm.viewer.readOnlyEncoding'));
  if (readOnly) tellReadOnly();
  on(ctx.barLeft, 'click', { '[data-mode]': ({ dataset }) => setMode(dataset.mode as Mode) });
  const { place } = ctx;
  if (place?.mode && place.scrolled) places.set(place.mode as Mode, place.scrolled);
  const usual = also === 'preview' && editing ? 'text' : (also ?? 'text');
  setMode((place?.mode as Mode | undefined) ?? usual);
  if (place?.share) scrollBack(view!, { top: place.share * view!.scrollHeight });
  let isCaretLost = false;
  if (editing && mode === 'text' && place?.caret) {
    const caret = findCaret(text, place.caret);
    isCaretLost = caret < 0;
    if (!isCaretLost) field!.setCaret(caret);
    readOn(place.scrolled);
  }
  view!.addEventListener('focusin', () => {
    isCaretLost = false; // there is a new one
  });
  function readCaret(): Caret | undefined {
    if (isCaretLost) return place!.caret;
    return editing && mode === 'text' ? caretIn(field!) : undefined;
  }

  return {
    readOnly,
    isDirty,
    get isCaretLost() {
      return isCaretLost;
    },
    place() {
      // Whoever has left editing reads on: the next view is the usual one.
      if (wasEdited && !editing) return { share: view!.scrollTop / view!.scrollHeight };
      return { mode: mode!, scrolled: readAt(), caret: readCaret() };
    },
    settle: () => grid?.settle(),
    setEditing(on) {
      if (readOnly) return void (on && tellReadOnly());
      grid?.commitEdit();
      editing = on;
      wasEdited ||= on;
      field?.setReadOnly(!on);
      grid?.el.classList.toggle('fv-editable', canEditTable());
      grid?.refresh();
      if (!on) return;
      if (mode === 'preview') setMode('text');
      if (mode === 'text') beginInView(field!);
    },
    payload() {
      written = mode === 'table' ? table : null;
      written?.beginWrite();
      return currentText();
    },
    committed(payload) {
      saved = payload as string;
      if (mode !== 'table') return;
      if (written === table) {
        table!.endWrite(saved);
        isTableOfEdits = false;
      } else isTableOfEdits = table!.text() !== saved;
      grid!.refresh();
    },
    destroy() {
      grid?.destroy();
      field?.destroy?.();
    },
  };
}

const linesOf = (text: string) => text.split(/[\r\n]/);
function caretIn(field: TextField): Caret {
  const text = field.text();
  const before = linesOf(text.slice(0, field.caret() ?? 0));
  const at = before.length - 1;
  return { line: { lines: linesOf(text), at }, letter: before[at]!.length };
}
/** In letters from the beginning; -1 where its line is gone. */
function findCaret(text: string, { line, letter }: Caret): number {
  const lines = linesOf(text);
  const at = findLine(lines, line);
  return at < 0 ? at : lines.slice(0, at).reduce((sum, { length }) => sum + length + 1, letter);
}

/** Whoever has read on begins to write there, unless they have put the caret elsewhere. */
function beginInView(field: TextField) {
  const { element } = field;
  const hasCaret = field.caret() !== undefined;
  element.focus({ preventScroll: true });
  if (hasCaret || !element.scrollTop) return;
  const { left, top } = element.getBoundingClientRect();
  field.beginLineAt(left + 30, top + 30);
}
