import './editor.css';
import { headOf, joined, newText, tailOf } from '../../../../shared/office/docx/edited-text.ts';
import { cleanTyped } from '../../../../shared/office/docx/paragraph.ts';
import { html } from '../../../ui/html.ts';
import { iconButton } from '../../../ui/icons.ts';
import { everyFrame, on } from '../../../ui/on.ts';
import { render } from '../../../ui/render.ts';
import { t } from '../../../ui/texts.ts';
import { appToast } from '../../../ui/toast.ts';
import { fromTop } from '../../../ui/zoom.ts';
import type { Place } from '../../contract.ts';
import { copiedLines } from '../../grid/copied-cells.ts';
import { findLine } from '../../line-place.ts';
import { scrollBack, scrolled } from '../../scroll-back.ts';
import { addRows } from '../rows.ts';
import { changeCell, endMove, enter, enterAt, hasText, keepCaret, moveOn, turnPage } from './caret-way.ts';
import { chooseByMouse, chooseParagraph, chosenText } from './choose-parts.ts';
import { partTexts } from './hand-over.ts';
import type { EditedPara, ParaEntry } from './paragraph-row.ts';
import { createParagraphs } from './paragraphs.ts';
import { caretOffset, readSpan } from './span-text.ts';
import { createSteps } from './steps.ts';
import { rowsOf } from './table-rows.ts';

export type ParaEditor = ReturnType<typeof createParaEditor>;

/**
 * Edits the text of a document paragraph by paragraph. Everything else in it stands there as a chip. It begins where
 * somebody has written before, or at the paragraph that they have read.
 */
export function createParaEditor(
  paras: readonly EditedPara[],
  changed: (dirty: boolean) => void,
  { para: first = 0, caret, scrolled: before }: Place = {},
) {
  const el = document.createElement('div');
  el.className = 'fv-dx';
  const page = document.createElement('div');
  page.className = 'fv-dx-page';
  page.setAttribute('role', 'list');
  el.append(page);
  const tools = document.createElement('span');
  tools.className = 'fv-dx-tools';
  let destroyed = false;
  const report = everyFrame(() => {
    if (!destroyed) changed(paragraphs.isDirty());
  });
  /** The browser knows one history for all paragraphs, and nothing of new and deleted ones. */
  const history = createSteps();
  const paragraphs = createParagraphs(paras, report);
  const { entryAt, textIn, write, drop, insertAfter, mayRemove, removal } = paragraphs;

  /** Writes these lines, each but the first into a paragraph of its own. False where the text can't be parted. */
  function writeLines(span: HTMLElement, lines: readonly string[]): boolean {
    const [entry, part] = [entryAt(span), Number(span.dataset.part)];
    const { canSplit, canInsertAfter } = entry.para;
    const text = textIn(span);
    const at = caretOffset(span) ?? text.text.length;
    const after = tailOf(text, caretOffset(span, 'end') ?? at); // what is selected gives way, as to any key
    // Where nothing but a footnote's mark or a form's field follows, nothing is parted.
    const isAtEnd = !after.text && entry.texts.slice(part + 1).every(({ text }) => !text);
    if (!canInsertAfter || !(canSplit || isAtEnd)) return false;
    const rest = canSplit ? after : newText('');
    const [first, ...others] = lines.map(newText);
    const last = others.pop()!;
    history.make(
      write(entry, part, joined(headOf(text, at), first!)),
      ...insertAfter(entry, ...others, joined(last, rest)),
    );
    const { activeElement } = document;
    getSelection()!.collapse(activeElement!.firstChild ?? activeElement, last.text.length);
    return true;
  }

  function remove(entry: ParaEntry): boolean {
    const steps = removal(entry);
    if (steps.length) history.make(...steps);
    return steps.length > 0;
  }

  /** At a paragraph's beginning: its text goes on where the one before it ends, or an empty one before it goes. */
  function join(span: HTMLElement): boolean {
    const entry = entryAt(span);
    const { para } = entry;
    const before = paragraphs.before(entry);
    const isAtStart =
      para.parts[0]!.type === 'text' && getSelection()!.isCollapsed && caretOffset(span) === 0;
    if (span.dataset.part !== '0' || !isAtStart || before?.para.container !== para.container) return false;
    const [text, own] = [before.texts[0], textIn(span)];
    if (entry.src !== null && before.texts.every(({ text }) => !text) && mayRemove(before))
      history.make(drop(before), write(entry, 0, own, 0));
    else if (!text || !para.canSplit || !before.para.canSplit) return false;
    // The address would be lost, or reach over the other's words.
    else if (entry.src !== null && [...para.parts, ...before.para.parts].some(isLink)) return false;
    else if (mayRemove(entry))
      history.make(drop(entry), write(before, 0, joined(text, own), text.text.length));
    // The last one has to stay.
    else if (mayRemove(before) && before.para.tplPPr === para.tplPPr)
      history.make(drop(before), write(entry, 0, joined(text, own), text.text.length));
    else return false;
    return true;
  }

  /** Whoever has marked words wants them further to the right, as in Word, and not gone. */
  function writeTab() {
    const selection = getSelection()!;
    if (selection.toString().trim()) selection.collapseToStart();
    document.execCommand('insertText', false, '\t');
  }

  function command(event: KeyboardEvent) {
    const key = event.key.toLowerCase();
    const isWay = ['home', 'end'].includes(key) && !event.shiftKey;
    if (!isWay && key !== 'z' && key !== 'y') return;
    event.preventDefault();
    if (isWay) enter(page, key === 'end');
    else if (key === 'y' || event.shiftKey) history.redo();
    else history.undo();
  }

  on(page, 'input', {
    '.fv-dx-t': span => {
      const [entry, part] = [entryAt(span), Number(span.dataset.part)];
      const before = entry.texts[part]!;
      paragraphs.read(span);
      if (entry.texts[part]!.text !== before.text) history.typed(span, write(entry, part, before));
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
      const pasted = copiedLines(event.clipboardData);
      // Word ends each paragraph that is copied, also a single one. Before other text that may be meant.
      const isMeant = pasted.trimEnd().includes('\n') && caretOffset(span, 'end') !== readSpan(span).length;
      const lines = (isMeant ? pasted : pasted.replace(/\n$/, '')).split('\n').map(cleanTyped);
      const text = lines.join('\n');
      if (text === event.clipboardData?.getData('text/plain') && lines.length === 1) return;
      event.preventDefault();
      if (lines.length === 1 || !writeLines(span, lines)) document.execCommand('insertText', false, text);
    },
  });
  on(page, 'keydown', {
    '.fv-dx-t': (_, event) => {
      endMove();
      const span = document.activeElement as HTMLElement;
      if (event.isComposing || event.altKey) return;
      if (event.ctrlKey || event.metaKey) {
        if (event.key.toLowerCase() === 'a') chooseParagraph(span);
        return command(event);
      }
      if (event.key.startsWith('Arrow') && !event.shiftKey) moveOn(page, span, event.key);
      if (/^Page(Up|Down)$/.test(event.key) && !event.shiftKey) {
        event.preventDefault();
        turnPage(el, event.key === 'PageDown');
      }
      if (event.key === 'Tab') {
        event.preventDefault();
        if (span.closest('.fv-dx-td')) changeCell(page, span, !event.shiftKey);
        else if (!event.shiftKey) writeTab();
      }
      if (event.key === 'F6' && event.shiftKey) {
        event.stopPropagation(); // without Shift it leaves the text
        event.preventDefault();
        showTools(span.closest<HTMLElement>('.fv-dx-p')!);
        tools.querySelector('button')?.focus();
      }
      if (event.key === 'Enter' && !event.shiftKey) {
        event.preventDefault();
        const { canInsertAfter } = entryAt(span).para;
        if (!writeLines(span, ['', '']))
          appToast(t(canInsertAfter ? 'fm.edit.unsplit' : 'fm.edit.lockedField'));
      }
      if (event.key !== 'Backspace') return;
      const entry = entryAt(span);
      const isEmpty = !readSpan(span) && entry.para.parts.length === 1;
      if (!(isEmpty && remove(entry)) && !join(span)) return;
      event.preventDefault();
    },
    '.fv-dx-c': (_, event) => {
      if ((event.ctrlKey || event.metaKey) && !event.altKey) command(event);
    },
  });
  on(page, 'copy', {
    '.fv-dx-c'(box, event) {
      const text = chosenText(partTexts(entryAt(box)));
      if (text === undefined) return;
      event.preventDefault();
      event.clipboardData!.setData('text/plain', text);
    },
  });
  on(page, 'mouseup', { '.fv-dx-c': chooseByMouse });
  on(page, 'click', {
    '[data-add]': button => {
      const entry = entryAt(button);
      const text = entry.para.canSplit ? entry.texts[0]! : newText('');
      history.make(...insertAfter(entry, tailOf(text, text.text.length)));
    },
    '[data-delete]': button => {
      const { scrollTop } = el;
      remove(entryAt(button));
      el.scrollTop = scrollTop; // the caret may be above; the next press is for what comes up from below
    },
  });
  on(page, 'mousedown', {
    // What can't be changed leaves the focus to its box: whoever types on would write into the text before.
    '.fv-dx-t, .fv-dx-a': () => {},
    '.fv-dx-lock'(lock, event) {
      event.preventDefault();
      (lock.previousElementSibling as HTMLElement).focus();
    },
    '.fv-dx-c:has([contenteditable])': (box, event) => {
      event.preventDefault(); // or the text would lose the focus again
      enterAt(box, event);
    },
  });
  /** One set of buttons serves the paragraph that is pointed at or written in. The Tab key passes them over. */
  const showTools = (row: HTMLElement, event?: Event) => {
    if (tools.parentElement === row) return;
    tools.classList.toggle('fv-dx-pointed', event?.type === 'mouseover');
    const entry = entryAt(row);
    render(
      tools,
      html`${entry.para.canInsertAfter && iconButton('plus', t('fm.edit.addPara'), html`data-add ${KEYS}`, SMALL)}
        ${removal(entry).length > 0 && iconButton('trash-2', t('fm.edit.delPara'), html`data-delete ${KEYS}`, SMALL)}`,
    );
    row.append(tools);
  };
  const kept = keepCaret(page);
  on(page, 'mouseover', { '.fv-dx-p': showTools });
  on(page, 'focusin', { '.fv-dx-p': showTools });

  const written = caret && findLine(paragraphs.lines(), caret.line);
  const isCaretLost = written === -1;
  let writtenRow: HTMLElement | undefined;
  if (before)
    queueMicrotask(() => {
      // What was in view together with the caret stays there, however much others have written above.
      if (isCaretLost || caret?.top === undefined) scrollBack(el, before);
      else scrollBack(el, { part: written, top: -caret.top }, () => writtenRow);
    });
  /** The last one with a text up to there. */
  let beginning: HTMLElement | undefined;
  void addRows(
    page,
    count => (destroyed ? [] : paragraphs.waiting(count)),
    rowsOf,
    (entries, part) => {
      for (const [i, row] of part.querySelectorAll<HTMLElement>('.fv-dx-p').entries()) {
        const entry = entries[i]!;
        paragraphs.bind(entry, row);
        // The first rows are there before the page is.
        if (entry.src === written) {
          writtenRow = row;
          const text = row.querySelector<HTMLElement>(`[data-part="${caret!.part}"][contenteditable]`);
          if (text) queueMicrotask(() => kept.putInto(text, caret!.letter));
        }
        if (before || !first) continue;
        if (entry.src! <= first && hasText(row)) beginning = row;
        if (entry.src === first)
          queueMicrotask(() => !el.scrollTop && !paragraphs.isDirty() && enter(beginning, false));
      }
    },
  );

  return {
    el,
    isDirty: paragraphs.isDirty,
    editItems: paragraphs.editItems,
    remaining: paragraphs.remaining,
    isCaretLost,
    place(): Place {
      const range = kept.place();
      const span = range && spanOf(range.startContainer);
      if (!span) return { scrolled: scrolled(el), caret }; // it may still be looked for
      const line = { lines: paragraphs.lines(), at: paragraphs.numberOf(span) };
      const letter = caretOffset(span, 'start', range)!;
      const row = span.closest('.fv-dx-p')!;
      const begins = fromTop(el, row);
      const top = fromTop(el, row, 'bottom') > 0 && begins < el.clientHeight ? begins : undefined;
      return { scrolled: scrolled(el), caret: { line, part: Number(span.dataset.part), letter, top } };
    },
    /** What stands here is about to be written. An input method may not have told the last characters yet. */
    beginWrite() {
      const span = document.activeElement;
      if (span instanceof HTMLElement && span.matches('.fv-dx-t') && page.contains(span))
        paragraphs.read(span);
      paragraphs.beginWrite();
    },
    endWrite: paragraphs.endWrite,
    destroy() {
      destroyed = true;
      el.remove();
    },
  };
}

const spanOf = (node: Node) =>
  (node instanceof Element ? node : node.parentElement)?.closest<HTMLElement>('.fv-dx-t');
const isLink = (part: EditedPara['parts'][number]) => part.type === 'text' && part.link;
const KEYS = html`aria-keyshortcuts="Shift+F6"`;
const SMALL = { look: 'small', size: 16 as const };
