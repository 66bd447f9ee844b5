/** The keys of the screen. Menus and dialogs have their own, and come first. */
import { isShown } from './library.ts';
import { choose, cursorIndex, fileAtHand, moveCursor, open } from './list/list.ts';
import { list, listing, selectedFiles } from './listing.ts';
import { isInContent, searchContent } from './modes.ts';
import { opened } from './opened.ts';
import { saveFile, stepBack } from './pane/pane.ts';
import { trashFiles } from './trash.ts';

/** Something can be typed or chosen there. The cells of a sheet that is only read are a field that takes nothing. */
const isEditable = (element: Element) => element.matches(':read-write, select');

export function setUpKeys() {
  document.addEventListener('keydown', event => {
    // Colleagues' documents stand in a column of their own, with its own keys.
    const isListThere = isShown() && document.getElementById('filesColumn')!.checkVisibility();
    if (!isListThere || document.getElementById('app')!.inert) return;
    if (event.isComposing || event.defaultPrevented || document.activeElement?.closest('#overlays')) return;
    if (onKey(event)) event.preventDefault();
  });
}

/** Answers whether the key did something that the browser must not add to. */
function onKey(event: KeyboardEvent): boolean {
  const { key, shiftKey } = event;
  const focused = document.activeElement ?? document.body;
  const search = document.querySelector<HTMLInputElement>('#filesSearch')!;
  const isInList = focused.id === 'filesList';
  // A sheet or a page has its own use for these keys.
  const isInDocument = !!focused.closest('.document-host');

  if (event.ctrlKey || event.metaKey) {
    const letter = key.toLowerCase();
    if (letter === 'f') {
      search.focus();
      search.select();
    } else if (letter === 's' && opened.editing) void saveFile();
    else return false;
    return true;
  }
  if (key === 'Escape') {
    if (focused === search && listing.query) list({ query: '' });
    else if (focused === search && isInContent()) searchContent(false);
    else if (focused === search || !isEditable(focused)) void stepBack();
    return false;
  }
  // Nobody who edits a document means the document itself, unless they are in the list.
  if (key === 'Delete' && !isEditable(focused) && !isInDocument && (isInList || !opened.editing)) {
    const chosen = selectedFiles();
    const atHand = fileAtHand();
    const files = chosen.length || !atHand ? chosen : [atHand];
    void trashFiles(files);
    return files.length > 0;
  }
  if (key === 'ArrowDown' || key === 'ArrowUp') {
    const hasRows = !!focused.closest('#filesCleanup, #filesHistory');
    if (isInDocument || hasRows || (isEditable(focused) && focused !== search)) return false;
    if (isInContent() && !focused.closest('#filesView')) return false; // the list isn't there
    moveCursor(key === 'ArrowDown' ? 1 : -1);
    return true;
  }
  if (!isInList || cursorIndex() < 0) return false;
  if (key === 'Enter') void open();
  else if (key === ' ') choose(cursorIndex(), shiftKey);
  else return false;
  return true;
}
