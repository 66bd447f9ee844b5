/** The paragraphs that are being edited, with their rows on the page, and the changes that can be made to them. */
import { commonEnds, type EditedText, retyped } from '../../../../shared/office/docx/edited-text.ts';
import { replace } from '../../../ui/render.ts';
import { enter, hasText } from './caret-way.ts';
import { createWrites, editItems, loaded, remaining, renew } from './hand-over.ts';
import { type EditedPara, onlyText, type ParaEntry, rowOf } from './paragraph-row.ts';
import { caretOffset, displayed, readSpan } from './span-text.ts';
import type { createSteps, Step } from './steps.ts';
import { wholeRows } from './table-rows.ts';

/** `changed` hears of each change. */
export function createParagraphs(
  paras: readonly EditedPara[],
  history: ReturnType<typeof createSteps>,
  changed: () => void,
) {
  let entries = paras.map(loaded);
  const byRow = new WeakMap<Element, ParaEntry>();
  const entryAt = (element: Element) => byRow.get(element.closest('.fv-dx-p')!)!;
  const writes = createWrites();
  const isEdited = ({ texts, orig }: ParaEntry) => texts.some(({ text }, i) => text !== orig[i]);
  const isRemovable = ({ src, para }: ParaEntry) => src === null || para.deletable;
  const tell = () => {
    writes.changed();
    changed();
  };

  function bind(entry: ParaEntry, row: HTMLElement) {
    entry.row = row;
    byRow.set(row, entry);
  }

  /** What the user or an input method has written there. */
  const textIn = (span: HTMLElement) =>
    retyped(entryAt(span).texts[Number(span.dataset.part)]!, readSpan(span), caretOffset(span));

  function setText(entry: ParaEntry, part: number, edited: EditedText) {
    const { text: old } = entry.texts[part]!;
    // Thai texts have blanks without width between words; elsewhere they are left over from pasting.
    const text = entry.orig[part]?.includes('\u200b') ? edited.text : edited.text.replaceAll('\u200b', '');
    entry.texts[part] = text === edited.text ? edited : retyped(edited, text);
    entry.row!.classList.toggle('fv-dx-edited', entry.src !== null && isEdited(entry));
    if (text !== old) tell();
  }

  /** Writes a text where it's shown; the caret stands behind what changed, unless its place is given. */
  const write =
    (entry: ParaEntry, part: number, edited: EditedText, caret?: number): Step =>
    () => {
      const { text } = edited;
      const old = entry.texts[part]!;
      const span = entry.row!.querySelector<HTMLElement>(`[data-part="${part}"]`)!;
      const before = caretOffset(span) ?? undefined;
      span.textContent = displayed(text);
      setText(entry, part, edited);
      span.focus();
      const at = caret ?? text.length - commonEnds(old.text, text)[1];
      getSelection()!.collapse(span.firstChild ?? span, span.firstChild ? at : 0);
      return write(entry, part, old, before);
    };

  /**
   * A new entry comes behind another one into the list; a paragraph of the document has never left it. `mark` holds the
   * place on the page of one that was there before. Of many, only the last one takes the caret: each time the browser lays
   * the whole text out.
   */
  const put =
    (entry: ParaEntry, behind: ParaEntry | undefined, takesCaret = true, mark?: Comment): Step =>
    () => {
      if (entry.deleted) entry.deleted = false;
      else {
        entry.ref = behind!.ref; // a save may have numbered the paragraphs anew
        entries.splice(entries.indexOf(behind!) + 1, 0, entry);
      }
      const row = document.createElement('div');
      if (mark) mark.replaceWith(row);
      else behind!.row!.after(row);
      bind(entry, replace(row, rowOf(entry)) as HTMLElement);
      tell();
      if (takesCaret) {
        // The focus alone would scroll further, and bring the buttons of a distant paragraph below the pointer.
        entry.row!.scrollIntoView({ block: 'nearest' });
        enter(entry.row, false);
      }
      return drop(entry, takesCaret);
    };
  const drop =
    (entry: ParaEntry, takesCaret = true): Step =>
    () => {
      if (!isRemovable(entry)) return null; // a new one became the last of its text when it was saved
      const at = entries.indexOf(entry);
      const before = entries.slice(0, at).findLast(({ row }) => row);
      const after = entries.slice(at + 1).find(({ row }) => row && hasText(row));
      // Whoever types on means the same cell.
      const isSameCell = before?.para.cells.at(-1) === entry.para.cells.at(-1);
      const isAfter = !before || (after && !(isSameCell && hasText(before.row!)));
      if (entry.src === null) entries.splice(at, 1);
      else entry.deleted = true;
      const mark = document.createComment('');
      entry.row!.replaceWith(mark);
      entry.row = undefined;
      tell();
      if (takesCaret) enter((isAfter ? after : before)?.row, !isAfter);
      return put(entry, entries[at - 1], takesCaret, mark);
    };

  return {
    entryAt,
    bind,
    write,
    drop,
    before: (entry: ParaEntry) => entries.slice(0, entries.indexOf(entry)).findLast(other => !other.deleted),
    /** Those that have no row yet. */
    waiting: (count: number) =>
      wholeRows(
        entries.filter(entry => !entry.row && !entry.deleted),
        count,
      ),
    textIn,
    read: (span: HTMLElement) => setText(entryAt(span), Number(span.dataset.part), textIn(span)),
    isDirty: () =>
      writes.isBetween() || entries.some(entry => entry.src === null || entry.deleted || isEdited(entry)),
    insertAfter(entry: ParaEntry, ...texts: EditedText[]): Step[] {
      const { para, ref } = entry;
      const added = texts.map(
        (text): ParaEntry => ({
          src: null,
          ref,
          para: { ...para, ...onlyText('') },
          texts: [text],
          orig: [''],
          deleted: false,
        }),
      );
      return added.map((one, i) => put(one, added[i - 1] ?? entry, one === added.at(-1)));
    },
    mayRemove(entry: ParaEntry): boolean {
      const { container } = entry.para;
      const isLast =
        entries.filter(other => !other.deleted && other.para.container === container).length <= 1;
      return !isLast && isRemovable(entry);
    },
    editItems: () => editItems(entries),
    remaining: () => remaining(entries),
    beginWrite: () => writes.begin(),
    /**
     * It was written, as these paragraphs, and edits begin with them from now on. False when somebody has typed
     * meanwhile: then all edits still refer to the document before, and are written once more.
     */
    endWrite(saved: readonly EditedPara[]): boolean {
      if (!writes.end()) return false;
      const shown = entries.filter(entry => !entry.deleted);
      if (shown.length < entries.length) history.clear(); // a paragraph that is gone from the file can't come back
      entries = shown;
      for (const [i, entry] of entries.entries()) {
        // Undoing needs to know how it looked, but not the whole file, whose text the strings are cut from.
        if (isEdited(entry)) Object.assign(entry.para, structuredClone(entry.para));
        const isShown = renew(entry, saved[i]!);
        const { row } = entry;
        row?.classList.remove('fv-dx-edited', 'fv-dx-new');
        if (isShown || !row) continue;
        history.clear();
        const hadFocus = row.contains(document.activeElement);
        bind(entry, replace(row, rowOf(entry)) as HTMLElement);
        if (hadFocus) enter(entry.row, true);
      }
      changed();
      return true;
    },
  };
}
