/** The caret's way from one text to the next: the browser's own never leaves an editable element. */
import { on } from '../../../ui/on.ts';
import { placeCaret, selected } from './span-text.ts';

const TEXT = '[contenteditable]';
export const hasText = (row: Element) => !!row.querySelector(TEXT);

/** Puts the caret before the first text of a row or of the page, or behind the last one. */
export function enter(row: Element | undefined, atEnd: boolean) {
  const texts = row?.querySelectorAll<HTMLElement>(TEXT);
  const text = texts?.[atEnd ? texts.length - 1 : 0];
  if (text) placeCaret(text, atEnd);
}

/** Puts the caret into the line beside which somebody clicks. */
export function enterAt(row: Element, { clientX, clientY }: Pick<MouseEvent, 'clientX' | 'clientY'>) {
  const place = document.caretPositionFromPoint(clientX, clientY);
  const text = place?.offsetNode.parentElement?.closest<HTMLElement>(TEXT);
  if (!text || !row.contains(text)) return enter(row, true);
  text.focus({ preventScroll: true });
  getSelection()!.collapse(place!.offsetNode, place!.offset);
}

/** Turns a page of the view. The caret goes along: it stays where it is on the screen, or in the next text there. */
export function turnPage(view: Element, isForward: boolean) {
  const { left, top } =
    getSelection()!.getRangeAt(0).getClientRects()[0] ?? document.activeElement!.getBoundingClientRect();
  const { scrollTop, clientHeight: height } = view;
  view.scrollTop += (isForward ? 0.9 : -0.9) * height;
  if (view.scrollTop === scrollTop) return enter(view, isForward);
  const seen = view.getBoundingClientRect();
  const line = Math.max(seen.top, Math.min(top, seen.bottom)) + 10;
  for (let away = 0; away < seen.height; away += 10)
    for (const clientY of [line + away, line - away]) {
      const row = document.elementFromPoint(left, clientY)?.closest('.fv-dx-p');
      if (row && view.contains(row) && hasText(row)) return enterAt(row, { clientX: left, clientY });
    }
}

/** Whoever comes back to a text writes on where they were: the browser has forgotten it when they wrote elsewhere meanwhile. */
export function keepCaret(page: HTMLElement) {
  const selection = getSelection()!;
  let left: Range | undefined;
  on(page, 'focusout', {
    [TEXT]() {
      left = selected()?.cloneRange();
    },
  });
  // The mouse chooses anew, and would only drag the words that were chosen before.
  page.addEventListener('mousedown', () => {
    left = undefined;
  });
  on(page, 'focusin', {
    [TEXT](text) {
      if (!left || !text.contains(left.commonAncestorContainer)) return;
      selection.removeAllRanges();
      selection.addRange(left);
    },
  });
  return {
    /** Where somebody writes, or has written last. */
    place: () => (page.contains(document.activeElement) ? selected() : left),
    /** Whoever comes back writes on behind so many letters of this text; who has waited in the viewer does so at once. */
    putInto(text: HTMLElement, letter: number) {
      left = document.createRange();
      left.setStart(text.firstChild ?? text, text.firstChild ? letter : 0);
      text.tabIndex = 0;
      const { activeElement } = document;
      if (activeElement?.matches(TEXT) || !text.closest('.fv-root')?.contains(activeElement)) return;
      text.focus({ preventScroll: true });
    },
  };
}

/** The next text in `page`, or the one before. */
function textBeside(page: Element, text: HTMLElement, isForward: boolean): HTMLElement | null {
  const { FILTER_ACCEPT, FILTER_SKIP } = NodeFilter;
  const walker = document.createTreeWalker(page, NodeFilter.SHOW_ELEMENT, node =>
    (node as Element).matches(TEXT) ? FILTER_ACCEPT : FILTER_SKIP,
  );
  walker.currentNode = text;
  return (isForward ? walker.nextNode() : walker.previousNode()) as HTMLElement | null;
}

const cellOf = (text: Element) => text.closest('.fv-dx-td');

/** Leads to the next cell, or the one before. What is typed there replaces its text, as in Word. */
export function changeCell(page: Element, text: HTMLElement, isForward: boolean) {
  let next = textBeside(page, text, isForward);
  while (next && cellOf(next) === cellOf(text)) next = textBeside(page, next, isForward);
  if (!next) return;
  enter(next.closest('.fv-dx-p')!, true);
  if (next.matches('.fv-dx-td .fv-dx-t:only-child')) getSelection()!.selectAllChildren(next);
}

/** The next text above or below the caret, in a table that of the same column. */
function textInLine(page: Element, text: HTMLElement, isForward: boolean): HTMLElement | null {
  const caret = getSelection()!.getRangeAt(0).getClientRects()[0] ?? text.getBoundingClientRect();
  const isInLine = (other: Element) => {
    const cell = cellOf(other)?.getBoundingClientRect();
    return !cell || (cell.left <= caret.left && caret.left <= cell.right);
  };
  let next = textBeside(page, text, isForward);
  while (next && !isInLine(next)) next = textBeside(page, next, isForward);
  return next;
}

let leave: (() => void) | null = null;
/** The next key is meant for where the last one leads. */
export const endMove = () => leave?.();

/** Where an arrow key has no further place for the caret in this text, the next one in `page` gets it. */
export function moveOn(page: Element, text: HTMLElement, key: string) {
  const isSideways = /Left|Right/.test(key);
  if (isSideways && !getSelection()!.isCollapsed) return; // to the end of what is selected
  const isForward =
    key === 'ArrowDown' || key === (getComputedStyle(text).direction === 'rtl' ? 'ArrowLeft' : 'ArrowRight');
  const place = () => {
    const selection = getSelection()!;
    const line = isSideways ? undefined : selection.getRangeAt(0).getClientRects()[0];
    return line ? [line.top] : [selection.focusNode, selection.focusOffset]; // an empty line can't be measured
  };
  const before = place();
  leave = () => {
    leave = null;
    if (!text.isConnected || place().some((value, i) => value !== before[i])) return;
    const next = (isSideways ? textBeside : textInLine)(page, text, isForward);
    if (next) placeCaret(next, !isForward);
  };
  setTimeout(endMove); // the browser moves the caret first
}
