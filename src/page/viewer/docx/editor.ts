import './editor.css';
import { commonEnds, type EditItem } from '../../../shared/office/docx/splice.ts';
import { html } from '../../ui/html.ts';
import { iconButton } from '../../ui/icons.ts';
import { everyFrame, on } from '../../ui/on.ts';
import { render, replace } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { type EditedPara, type ParaEntry, rowOf } from './paragraph-row.ts';
import { addRows } from './rows.ts';
import { caretOffset, displayed, placeCaret, readSpan } from './span-text.ts';
import { createSteps, type Step } from './steps.ts';

const textsOf = (para: EditedPara) => para.parts.flatMap(part => (part.type === 'text' ? [part.text] : []));

export type ParaEditor = ReturnType<typeof createParaEditor>;

/**
 * Edits the text of a document paragraph by paragraph. Everything else in it stands there as a chip. It begins where
 * somebody has read: `from` is that part of the document, from 0 to 1.
 */
export function createParaEditor(paras: readonly EditedPara[], changed: (dirty: boolean) => void, from = 0) {
  const el = document.createElement('div');
  el.className = 'fv-dx';
  const page = document.createElement('div');
  page.className = 'fv-dx-page';
  page.setAttribute('role', 'list');
  el.append(page);
  const tools = document.createElement('span');
  tools.className = 'fv-dx-tools';

  const loaded = (para: EditedPara): ParaEntry => {
    const texts = textsOf(para);
    return { src: para.idx, ref: para.idx, para, texts, orig: [...texts], deleted: false };
  };
  let entries = paras.map(loaded);
  const byRow = new WeakMap<Element, ParaEntry>();
  const entryAt = (element: Element) => byRow.get(element.closest('.fv-dx-p')!)!;
  let destroyed = false;

  const isEdited = ({ texts, orig }: ParaEntry) => texts.some((text, i) => text !== orig[i]);
  /** How many there were, and how many when the last write began. */
  let changes = 0;
  let written = 0;
  /** Somebody has typed during a write: the file holds neither what stands here nor what the edits began with. */
  let isBetween = false;
  const isDirty = () =>
    isBetween || entries.some(entry => entry.src === null || entry.deleted || isEdited(entry));
  const report = everyFrame(() => {
    if (!destroyed) changed(isDirty());
  });

  function bind(entry: ParaEntry, row: HTMLElement) {
    entry.row = row;
    byRow.set(row, entry);
  }
  const spansOf = (entry: ParaEntry) => entry.row?.querySelectorAll<HTMLElement>('[contenteditable]');
  function focus(entry: ParaEntry | undefined, atEnd: boolean) {
    const spans = entry && spansOf(entry);
    const span = spans?.[atEnd ? spans.length - 1 : 0];
    if (span) placeCaret(span, atEnd);
  }

  function setText(entry: ParaEntry, part: number, text: string) {
    const old = entry.texts[part];
    // Thai texts have blanks without width between words; elsewhere they are left over from pasting.
    entry.texts[part] = entry.orig[part]?.includes('\u200b') ? text : text.replaceAll('\u200b', '');
    if (entry.texts[part] !== old) changes++;
    entry.row!.classList.toggle('fv-dx-edited', entry.src !== null && isEdited(entry));
    report();
  }
  const readInto = (span: HTMLElement) => setText(entryAt(span), Number(span.dataset.part), readSpan(span));

  /** Writes a text where it's shown; the caret stands behind what changed, unless its place is given. */
  const write =
    (entry: ParaEntry, part: number, text: string, caret?: number): Step =>
    () => {
      const old = entry.texts[part]!;
      const span = entry.row!.querySelector<HTMLElement>(`[data-part="${part}"]`)!;
      const before = caretOffset(span) ?? undefined;
      span.textContent = displayed(text);
      setText(entry, part, text);
      span.focus();
      const at = caret ?? text.length - commonEnds(old, text)[1];
      getSelection()!.collapse(span.firstChild ?? span, span.firstChild ? at : 0);
      return write(entry, part, old, before);
    };

  /** A new entry comes to its place in the list; a paragraph of the document has never left it. */
  const put =
    (entry: ParaEntry, at: number): Step =>
    () => {
      if (entry.deleted) entry.deleted = false;
      else entries.splice(at, 0, entry);
      const row = document.createElement('div');
      const before = entries.slice(0, at).findLast(other => other.row);
      if (before) before.row!.after(row);
      else entries.find(other => other.row)!.row!.before(row);
      bind(entry, replace(row, rowOf(entry)) as HTMLElement);
      changes++;
      report();
      focus(entry, false);
      return drop(entry);
    };
  const drop =
    (entry: ParaEntry): Step =>
    () => {
      const at = entries.indexOf(entry);
      const near =
        entries.slice(0, at).findLast(other => other.row) ?? entries.slice(at + 1).find(other => other.row);
      if (entry.src === null) entries.splice(at, 1);
      else entry.deleted = true;
      entry.row!.remove();
      entry.row = undefined;
      changes++;
      report();
      focus(near, true);
      return put(entry, at);
    };

  function insertAfter(entry: ParaEntry, text: string): Step {
    const { para, ref } = entry;
    const added: ParaEntry = {
      src: null,
      ref,
      para: {
        ...para,
        idx: -1,
        parts: [{ type: 'text', text: '', link: false, seg: NO_SEGMENT }],
        locked: null,
        deletable: true,
        canInsertAfter: true,
        canSplit: true,
      },
      texts: [text],
      orig: [''],
      deleted: false,
    };
    return put(added, entries.indexOf(entry) + 1);
  }

  function mayRemove(entry: ParaEntry): boolean {
    const { container } = entry.para;
    const isLast = entries.filter(other => !other.deleted && other.para.container === container).length <= 1;
    return !isLast && (entry.src === null || entry.para.deletable);
  }

  function split(span: HTMLElement) {
    const entry = entryAt(span);
    if (!entry.para.canSplit || !entry.para.canInsertAfter) return;
    const text = readSpan(span);
    const at = caretOffset(span) ?? text.length;
    const rest = text.slice(caretOffset(span, 'end') ?? at); // what is selected gives way, as to any key
    history.make(write(entry, 0, text.slice(0, at)), insertAfter(entry, rest));
  }

  /** Takes an Enter back: the text of a new paragraph goes on where the one before it ends. */
  function join(span: HTMLElement): boolean {
    const entry = entryAt(span);
    const before = entries[entries.indexOf(entry) - 1];
    const isAtStart = getSelection()!.isCollapsed && caretOffset(span) === 0;
    if (entry.src !== null || !isAtStart || !before?.row || !before.para.canSplit) return false;
    const text = before.texts[0]!;
    history.make(drop(entry), write(before, 0, text + readSpan(span), text.length));
    return true;
  }

  /** The browser knows one history for all paragraphs, and nothing of new and deleted ones. */
  const history = createSteps();
  on(page, 'input', {
    '.fv-dx-t': span => {
      const [entry, part] = [entryAt(span), Number(span.dataset.part)];
      const before = entry.texts[part]!;
      readInto(span);
      if (entry.texts[part] !== before) history.typed(span, write(entry, part, before));
    },
  });
  on(page, 'beforeinput', {
    '.fv-dx-t': (_, event) => {
      if (!event.inputType.startsWith('history')) return;
      event.preventDefault();
      if (event.inputType === 'historyUndo') history.undo();
      else history.redo();
    },
  });
  on(page, 'paste', {
    '.fv-dx-t': (span, event) => {
      const text = event.clipboardData?.getData('text/plain').replace(/\r\n?/g, '\n') ?? '';
      // Word ends each paragraph that is copied, also a single one. Before other text that may be meant.
      const isMeant = text.trimEnd().includes('\n') && caretOffset(span) !== readSpan(span).length;
      if (!text.endsWith('\n') || isMeant) return;
      event.preventDefault();
      document.execCommand('insertText', false, text.slice(0, -1));
    },
  });
  /** The browser's caret never leaves an editable element: where a key has no further place for it, the next one gets it. */
  function moveOn(span: HTMLElement, key: string) {
    const isForward =
      key === 'ArrowDown' ||
      key === (getComputedStyle(span).direction === 'rtl' ? 'ArrowLeft' : 'ArrowRight');
    const place = () => {
      const selection = getSelection()!;
      return /Left|Right/.test(key)
        ? [selection.focusNode, selection.focusOffset]
        : [selection.getRangeAt(0).getClientRects()[0]?.top];
    };
    const before = place();
    setTimeout(() => {
      if (!span.isConnected || place().some((value, i) => value !== before[i])) return;
      const at = entries.indexOf(entryAt(span));
      const own = [...spansOf(entries[at]!)!];
      const near = own[own.indexOf(span) + (isForward ? 1 : -1)];
      if (near) return placeCaret(near, !isForward);
      const others = isForward ? entries.slice(at + 1) : entries.slice(0, at).reverse();
      const next = others.find(entry => spansOf(entry)?.length);
      focus(next, !isForward);
    });
  }
  on(page, 'keydown', {
    '.fv-dx-t': (span, event) => {
      if (event.isComposing || event.altKey) return;
      if (event.ctrlKey || event.metaKey) {
        const key = event.key.toLowerCase();
        if (key !== 'z' && key !== 'y') return;
        event.preventDefault();
        return key === 'y' || event.shiftKey ? history.redo() : history.undo();
      }
      if (event.key.startsWith('Arrow') && !event.shiftKey) moveOn(span, event.key);
      if (event.key === 'Enter' && !event.shiftKey) {
        event.preventDefault();
        split(span);
      }
      if (event.key !== 'Backspace') return;
      const entry = entryAt(span);
      if (readSpan(span)) {
        if (join(span)) event.preventDefault();
      } else if (entry.para.parts.length === 1 && mayRemove(entry)) {
        event.preventDefault();
        history.make(drop(entry));
      }
    },
  });
  on(page, 'click', {
    '[data-add]': button => history.make(insertAfter(entryAt(button), '')),
    '[data-delete]': button => {
      const entry = entryAt(button);
      if (mayRemove(entry)) history.make(drop(entry));
    },
    '.fv-dx-t, .fv-dx-a': () => {},
    '.fv-dx-c': box => focus(entryAt(box), true),
  });
  /** One set of buttons serves the paragraph that is pointed at or written in. */
  const showTools = (row: HTMLElement) => {
    if (tools.parentElement === row) return;
    const { para, src } = entryAt(row);
    render(
      tools,
      html`${para.canInsertAfter && iconButton('plus', t('fm.edit.addPara'), html`data-add`, SMALL)}
        ${(src === null || para.deletable) && iconButton('trash-2', t('fm.edit.delPara'), html`data-delete`, SMALL)}`,
    );
    row.append(tools);
  };
  on(page, 'mouseover', { '.fv-dx-p': showTools });
  on(page, 'focusin', { '.fv-dx-p': showTools });
  const first = from > 0 && entries[Math.floor(from * entries.length)];
  void addRows(
    page,
    count => (destroyed ? [] : entries.filter(entry => !entry.row && !entry.deleted).slice(0, count)),
    rowOf,
    (entry, row) => {
      bind(entry, row);
      // The first rows are there before the page is.
      if (entry === first) queueMicrotask(() => !el.scrollTop && !isDirty() && focus(entry, false));
    },
  );

  return {
    el,
    isDirty,
    /** Every paragraph of the document in its order, each new one behind the one it follows. */
    editItems: (): EditItem[] =>
      entries.map(({ src, ref, texts, deleted }) => {
        if (src === null) return { src, ref, text: texts[0]! };
        return deleted ? { src, deleted } : { src, texts: [...texts] };
      }),
    /** What is left, for files that are written anew. */
    structItems: () =>
      entries
        .filter(entry => !entry.deleted)
        .map(({ para, texts }) => ({
          text: texts.join(''),
          container: String(para.container),
          style: para.style,
        })),
    /** What stands here is about to be written. An input method may not have told the last characters yet. */
    beginWrite() {
      const span = document.activeElement;
      if (span instanceof HTMLElement && span.matches('.fv-dx-t') && page.contains(span)) readInto(span);
      written = changes;
    },
    /**
     * It was written, as these paragraphs, and edits begin with them from now on. False when somebody has typed
     * meanwhile: then all edits still refer to the document before, and are written once more.
     */
    endWrite(saved: readonly EditedPara[]): boolean {
      isBetween = changes !== written;
      if (isBetween) return false;
      const shown = entries.filter(entry => !entry.deleted);
      if (shown.length < entries.length) history.clear(); // a paragraph that is gone from the file can't come back
      entries = saved.map((para, i) => {
        const entry = shown[i]!;
        const { row, para: old, texts } = entry;
        Object.assign(entry, loaded(para));
        if (!row) return entry;
        const isSame =
          old.parts.length === para.parts.length &&
          old.parts.every((part, at) => part.type === para.parts[at]!.type) &&
          entry.texts.every((text, at) => text === texts[at]);
        if (isSame) {
          bind(entry, row);
          row.classList.remove('fv-dx-edited', 'fv-dx-new');
          return entry;
        }
        history.clear();
        const hadFocus = row.contains(document.activeElement);
        bind(entry, replace(row, rowOf(entry)) as HTMLElement);
        if (hadFocus) focus(entry, true);
        return entry;
      });
      tools.remove();
      report();
      return true;
    },
    destroy() {
      destroyed = true;
      el.remove();
    },
  };
}

const SMALL = { look: 'small', size: 16 as const };
/** New paragraphs have no place in the source. */
const NO_SEGMENT = { start: 0, end: 0, text: '', runs: [], markers: [] };
