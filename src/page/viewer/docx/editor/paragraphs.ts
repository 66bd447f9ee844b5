/** The paragraphs that are being edited, with their rows on the page, and the changes that can be made to them. */
import { commonEnds, type EditedText, retyped } from '../../../../shared/office/docx/edited-text.ts';
import { replace } from '../../../ui/render.ts';
import { enter, hasText } from './caret-way.ts';
import { editItems, loaded, plain, remaining } from './hand-over.ts';
import { type EditedPara, onlyText, type ParaEntry, rowOf } from './paragraph-row.ts';
import { caretOffset, displayed, readSpan } from './span-text.ts';
import type { Step } from './steps.ts';
import { wholeRows } from './table-rows.ts';

/** `changed` hears of each change. */
export function createParagraphs(paras: readonly EditedPara[], changed: () => void) {
  const entries = paras.map(loaded);
  const byRow = new WeakMap<Element, ParaEntry>();
  const entryAt = (element: Element) => byRow.get(element.closest('.fv-dx-p')!)!;
  const present = () => entries.filter(({ deleted }) => !deleted);
  const isEdited = ({ texts, saved }: ParaEntry) => texts.some(({ text }, i) => text !== saved?.[i]);
  /** Thai texts have blanks without width between words; elsewhere they are left over from pasting. */
  const isSpaced = paras.some(({ parts }) => parts.some(({ text }) => text.includes('\u200b')));
  /** What a save has begun to write, since users type on meanwhile. */
  let written: [ParaEntry, string[] | null][] = [];

  function bind(entry: ParaEntry, row: HTMLElement) {
    entry.row = row;
    byRow.set(row, entry);
    mark(entry);
  }
  function mark(entry: ParaEntry) {
    entry.row?.classList.toggle('fv-dx-new', !entry.saved);
    entry.row?.classList.toggle('fv-dx-edited', !!entry.saved && isEdited(entry));
  }

  /** What the user or an input method has written there. */
  const textIn = (span: HTMLElement) =>
    retyped(entryAt(span).texts[Number(span.dataset.part)]!, readSpan(span), caretOffset(span));

  function setText(entry: ParaEntry, part: number, edited: EditedText) {
    const { text: old } = entry.texts[part]!;
    const text = isSpaced ? edited.text : edited.text.replaceAll('\u200b', '');
    entry.texts[part] = text === edited.text ? edited : retyped(edited, text);
    mark(entry);
    if (text !== old) changed();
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
   * `place` holds that of its row on the page. Of many, only the last one takes the caret: each time the browser lays the
   * whole text out.
   */
  const put =
    (entry: ParaEntry, place: Comment, takesCaret = true): Step =>
    () => {
      entry.deleted = false;
      const row = document.createElement('div');
      place.replaceWith(row);
      bind(entry, replace(row, rowOf(entry)) as HTMLElement);
      changed();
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
      const at = entries.indexOf(entry);
      const before = entries.slice(0, at).findLast(({ row }) => row);
      const after = entries.slice(at + 1).find(({ row }) => row && hasText(row));
      // Whoever types on means the same cell.
      const isSameCell = before?.para.cells.at(-1) === entry.para.cells.at(-1);
      const isAfter = !before || (after && !(isSameCell && hasText(before.row!)));
      entry.deleted = true;
      const place = document.createComment('');
      entry.row!.replaceWith(place);
      entry.row = undefined;
      changed();
      if (takesCaret) enter((isAfter ? after : before)?.row, !isAfter);
      return put(entry, place, takesCaret);
    };

  const isBeside = (entry: ParaEntry, other: ParaEntry | undefined) =>
    !!other && other !== entry && !other.deleted && other.para.container === entry.para.container;
  const mayRemove = (entry: ParaEntry): boolean =>
    (entry.src === null || entry.para.deletable) && entries.some(other => isBeside(entry, other));

  return {
    entryAt,
    bind,
    write,
    drop,
    mayRemove,
    /** The steps that take it away; none where it can't go. */
    removal(entry: ParaEntry): Step[] {
      if (mayRemove(entry)) return [drop(entry)];
      if (!entry.para.canSplit) return [];
      // The document's last one has to stay. It takes the text of a new one behind it.
      const next = entries.slice(entries.indexOf(entry) + 1).find(({ deleted }) => !deleted);
      return next?.src === null && isBeside(entry, next)
        ? [drop(next), write(entry, 0, next.texts[0]!, 0)]
        : [];
    },
    before: (entry: ParaEntry) => entries.slice(0, entries.indexOf(entry)).findLast(other => !other.deleted),
    /** Each as one text. */
    lines: () => present().map(({ texts }) => plain(texts).join('\n')),
    numberOf: (element: Element) => present().indexOf(entryAt(element)),
    /** Those that have no row yet. */
    waiting: (count: number) =>
      wholeRows(
        entries.filter(entry => !entry.row && !entry.deleted),
        count,
      ),
    textIn,
    read: (span: HTMLElement) => setText(entryAt(span), Number(span.dataset.part), textIn(span)),
    isDirty: () => entries.some(entry => (entry.deleted ? entry.saved : isEdited(entry))),
    insertAfter(entry: ParaEntry, ...texts: EditedText[]): Step[] {
      const { para, ref } = entry;
      const added = texts.map(
        (text): ParaEntry => ({
          src: null,
          ref,
          para: { ...para, ...onlyText('') },
          texts: [text],
          saved: null,
          deleted: true,
        }),
      );
      const places = added.map(() => document.createComment(''));
      entries.splice(entries.indexOf(entry) + 1, 0, ...added);
      entry.row!.after(...places);
      return added.map((one, i) => put(one, places[i]!, one === added.at(-1)));
    },
    editItems: () => editItems(entries),
    remaining: () => remaining(entries),
    beginWrite() {
      written = entries.map(entry => [entry, entry.deleted ? null : plain(entry.texts)]);
    },
    /** The file holds it now. Edits still refer to the document that they began with, so each can be undone. */
    endWrite() {
      for (const [entry, texts] of written) {
        entry.saved = texts;
        mark(entry);
      }
      written = [];
      changed();
    },
  };
}
