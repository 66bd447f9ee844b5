import './editor.css';
import type { Para } from '../../../shared/office/docx/analysis.ts';
import type { AtomKind } from '../../../shared/office/docx/paragraph.ts';
import type { EditItem } from '../../../shared/office/docx/splice.ts';
import { type Html, html } from '../../ui/html.ts';
import { type IconName, icon, iconButton } from '../../ui/icons.ts';
import { everyFrame, on } from '../../ui/on.ts';
import { render, replace } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { addRows } from './rows.ts';

const ATOM_ICON: Record<AtomKind, IconName> = {
  image: 'image',
  field: 'braces',
  link: 'link',
  note: 'superscript',
  comment: 'message-square',
  math: 'sigma',
  symbol: 'sigma',
  control: 'text-cursor-input',
  other: 'braces',
};
const LONGEST_CHIP = 60;

/** What the editor needs of a paragraph, whatever file it is from. */
type EditedPara = Pick<
  Para,
  'idx' | 'parts' | 'locked' | 'deletable' | 'canInsertAfter' | 'canSplit' | 'container' | 'inTable' | 'style'
>;

interface ParaEntry {
  /** The paragraph's number in the document; null for a new one. */
  src: number | null;
  /** The paragraph that a new one follows and looks like. */
  ref: number;
  para: EditedPara;
  texts: string[];
  orig: string[];
  deleted: boolean;
  row?: HTMLElement;
}

const textsOf = (para: EditedPara) => para.parts.flatMap(part => (part.type === 'text' ? [part.text] : []));
const isHeading = (style: string) => /heading|title|^u?\d$/i.test(style);

/**
 * The text of an editable element, as it was typed. The editing engine keeps a last line break, so that an empty line can
 * hold the caret; that one isn't part of it.
 */
function readSpan(span: Node): string {
  let text = '';
  const walk = (parent: Node) => {
    for (const node of parent.childNodes) {
      if (node.nodeType === Node.TEXT_NODE) text += node.nodeValue;
      else if (node.nodeName === 'BR') {
        text += '\n';
      } else {
        if (/^(DIV|P)$/.test(node.nodeName) && text && !text.endsWith('\n')) text += '\n';
        walk(node);
      }
    }
  };
  walk(span);
  return text.replace(/\r\n?/g, '\n').replace(/\n$/, '');
}

/** A text that ends in a line feed needs another one, or its last line couldn't be seen. `readSpan` takes it off. */
const displayed = (text: string) => (text.endsWith('\n') ? `${text}\n` : text);

/** Where the caret stands in the text of the element. */
function caretOffset(span: Element): number | null {
  const selection = getSelection();
  if (!selection?.rangeCount) return null;
  const range = selection.getRangeAt(0);
  if (!span.contains(range.startContainer)) return null;
  const before = document.createRange();
  before.setStart(span, 0);
  before.setEnd(range.startContainer, range.startOffset);
  const copy = span.cloneNode() as Element;
  copy.append(before.cloneContents(), '\u200b'); // so that no line break counts as the last one
  return readSpan(copy).length - 1;
}

function placeCaret(span: HTMLElement, atEnd: boolean) {
  span.focus();
  const selection = getSelection()!;
  selection.selectAllChildren(span);
  if (atEnd) selection.collapseToEnd();
  else selection.collapseToStart();
}

export type ParaEditor = ReturnType<typeof createParaEditor>;

/** Edits the text of a document paragraph by paragraph. Everything else in it stands there as a chip. */
export function createParaEditor(paras: readonly EditedPara[], changed: (dirty: boolean) => void) {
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
  const isDirty = () => entries.some(entry => entry.src === null || entry.deleted || isEdited(entry));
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
    // Thai texts have blanks without width between words; elsewhere they are left over from pasting.
    entry.texts[part] = entry.orig[part]?.includes('\u200b') ? text : text.replaceAll('\u200b', '');
    entry.row!.classList.toggle('fv-dx-edited', entry.src !== null && isEdited(entry));
    report();
  }
  const readInto = (span: HTMLElement) => setText(entryAt(span), Number(span.dataset.part), readSpan(span));

  function insertAfter(entry: ParaEntry, text: string) {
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
    entries.splice(entries.indexOf(entry) + 1, 0, added);
    const row = document.createElement('div');
    entry.row!.after(row);
    bind(added, replace(row, rowOf(added)) as HTMLElement);
    report();
    focus(added, false);
  }

  function remove(entry: ParaEntry): boolean {
    const { container } = entry.para;
    const isLast = entries.filter(other => !other.deleted && other.para.container === container).length <= 1;
    if (isLast || !(entry.src === null || entry.para.deletable)) return false;
    const at = entries.indexOf(entry);
    const before = entries.slice(0, at).findLast(other => !other.deleted && other.row);
    if (entry.src === null) entries.splice(at, 1);
    else entry.deleted = true;
    entry.row!.remove();
    entry.row = undefined;
    report();
    focus(before, true);
    return true;
  }

  function split(span: HTMLElement) {
    const entry = entryAt(span);
    if (!entry.para.canSplit || !entry.para.canInsertAfter) return;
    const text = readSpan(span);
    const at = caretOffset(span) ?? text.length;
    span.textContent = displayed(text.slice(0, at));
    setText(entry, 0, text.slice(0, at));
    insertAfter(entry, text.slice(at));
  }

  /** Takes an Enter back: the text of a new paragraph goes on where the one before it ends. */
  function join(span: HTMLElement): boolean {
    const entry = entryAt(span);
    const before = entries[entries.indexOf(entry) - 1];
    const isAtStart = getSelection()!.isCollapsed && caretOffset(span) === 0;
    if (entry.src !== null || !isAtStart || !before?.row || !before.para.canSplit) return false;
    const [text, added] = [before.texts[0]!, readSpan(span)];
    const [into] = spansOf(before)!;
    remove(entry);
    into!.textContent = displayed(text + added);
    setText(before, 0, text + added);
    getSelection()!.collapse(into!.firstChild, text.length);
    return true;
  }

  on(page, 'input', { '.fv-dx-t': readInto });
  on(page, 'keydown', {
    '.fv-dx-t': (span, event) => {
      if (event.ctrlKey || event.metaKey || event.altKey || event.isComposing) return;
      if (event.key === 'Enter' && !event.shiftKey) {
        event.preventDefault();
        split(span);
      }
      if (event.key !== 'Backspace') return;
      const entry = entryAt(span);
      const isDone = readSpan(span) ? join(span) : entry.para.parts.length === 1 && remove(entry);
      if (isDone) event.preventDefault();
    },
  });
  on(page, 'click', {
    '[data-add]': button => insertAfter(entryAt(button), ''),
    '[data-delete]': button => remove(entryAt(button)),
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
  void addRows(
    page,
    count => (destroyed ? [] : entries.filter(entry => !entry.row && !entry.deleted).slice(0, count)),
    rowOf,
    bind,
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
    /** An input method may not have told the last characters yet. */
    flush() {
      const span = document.activeElement;
      if (span instanceof HTMLElement && span.matches('.fv-dx-t') && page.contains(span)) readInto(span);
    },
    /** The document was saved: what stands here is now what it holds, as these paragraphs. */
    rebase(saved: readonly EditedPara[]) {
      const shown = entries.filter(entry => !entry.deleted);
      entries = saved.map((para, i) => {
        const { row, para: old, texts } = shown[i]!;
        const entry = loaded(para);
        if (!row) return entry;
        const isSame =
          old.parts.length === para.parts.length &&
          old.parts.every((part, at) => part.type === para.parts[at]!.type) &&
          entry.texts.every((text, at) => text === texts[at]);
        bind(entry, isSame ? row : (replace(row, rowOf(entry)) as HTMLElement));
        entry.row!.classList.remove('fv-dx-edited', 'fv-dx-new');
        return entry;
      });
      tools.remove();
      report();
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

function rowOf({ para, texts, src }: ParaEntry): Html {
  const { parts, locked, inTable, style } = para;
  const reason =
    locked &&
    t(
      locked === 'field'
        ? 'fm.edit.lockedField'
        : locked === 'sdt'
          ? 'fm.edit.lockedSdt'
          : 'fm.edit.lockedOther',
    );
  const marks = [
    inTable && 'fv-dx-cell',
    isHeading(style) && 'fv-dx-h',
    src === null && 'fv-dx-new',
    locked && 'fv-dx-locked',
  ];
  let text = 0;
  return html`
    <div class="fv-dx-p ${marks.filter(Boolean).join(' ')}" role="listitem" ${inTable && html`title="${t('fm.edit.tableCell')}"`}><div class="fv-dx-c" dir="auto">${parts.map(
      part =>
        part.type === 'atom'
          ? chipOf(part.kind, part.text)
          : spanOf(texts[text]!, text++, part.link, !locked),
    )}</div>${reason && html`<span class="fv-dx-lock" title="${reason}" aria-label="${reason}" role="img">${icon('lock', 14)}</span>`}</div>`;
}

const spanOf = (text: string, part: number, link: boolean, editable: boolean) =>
  html`<span class="fv-dx-t ${link && 'fv-dx-link'}" data-part="${part}" ${editable && EDITABLE}>${displayed(text)}</span>`;
const EDITABLE = html`contenteditable="plaintext-only" spellcheck="true" role="textbox" aria-multiline="true"`;

function chipOf(kind: AtomKind, text: string): Html {
  const label = t(`fm.edit.atom.${kind}`);
  const shown = text.replace(/\s+/g, ' ').trim();
  const short = shown.length > LONGEST_CHIP ? `${shown.slice(0, LONGEST_CHIP)}…` : shown;
  return html`<span class="fv-dx-a" title="${label}">${icon(ATOM_ICON[kind], 14)}${short || label}</span>`;
}
