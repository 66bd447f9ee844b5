import { caretOffset, readSpan } from './span-text.ts';

/** Whether the text that has the focus is in this box, and chosen from its beginning to its end. */
export function isAllChosen(box: Element): boolean {
  const text = document.activeElement!;
  return (
    text.parentElement === box &&
    !getSelection()!.isCollapsed &&
    caretOffset(text) === 0 &&
    caretOffset(text, 'end') === readSpan(text).length
  );
}

/**
 * The browser chooses nothing beyond one editable text, and keys change no other. Whoever chooses all of it in order to copy
 * it means the whole paragraph: that is marked until something else is chosen.
 */
export function chooseParagraph(box: Element) {
  box.classList.add('fv-dx-all');
  const check = () => {
    if (isAllChosen(box)) return;
    box.classList.remove('fv-dx-all');
    document.removeEventListener('selectionchange', check);
  };
  document.addEventListener('selectionchange', check);
}
