/** The keys of the screen. Menus and dialogs have their own, and come first. */
import type { FmFile } from '../../shared/bridge/library.ts';
import { stepOf } from '../ui/long-list.ts';
import { closeNewest } from '../ui/newest.ts';
import { cleaning } from './cleanup/cleaning.ts';
import { isShown } from './draw.ts';
import {
  choose,
  cursorIndex,
  fileAtHand,
  hasLeftOut,
  meant,
  moveCursor,
  open,
  openFound,
} from './list/cursor.ts';
import { FILE_HEIGHT } from './list/sections.ts';
import { list, listing, selectedFiles } from './listing.ts';
import { isInContent, searchContent } from './modes.ts';
import { opened } from './opened.ts';
import { saveFile } from './pane/edits.ts';
import { stepBack } from './pane/pane.ts';
import { trashFiles } from './trash.ts';
import { history } from './versions/history.ts';

const isSearch = ({ id }: Element) => id === 'filesSearch';
/**
 * Something can be typed or chosen there. The cells of a sheet that is only read are a field that takes nothing, but in one
 * that is edited, the locked ones are among the others.
 */
const isEditable = (element: Element) =>
  element.matches(':read-write, select') ||
  (opened.editing && element.matches('.document-host :is(textarea, .fv-dx-c)'));

/** The open document isn't meant while it is edited, or while something else stands in its place or has the focus. */
const isOpenDocumentMeant = (focused: Element) =>
  !opened.editing &&
  !cleaning.tab &&
  !history.picked &&
  !focused.closest('.document-host, #filesHistory, .found-document:not([aria-current])');

/**
 * For Delete: those that the menu of the document at hand is for. Who has gone on to another one no longer means what was
 * ticked before, maybe long ago and out of sight.
 */
function filesMeant(focused: Element): FmFile[] {
  const isInList = focused.id === 'filesList';
  if (!isInList && !isOpenDocumentMeant(focused)) return [];
  const atHand = fileAtHand(isInList);
  if (isInContent()) return atHand ? [atHand] : []; // no ticks are seen there
  const isChoosing = !!focused.closest('#filesSelection') || hasLeftOut();
  const chosen = isChoosing ? selectedFiles() : [];
  return chosen.length || !atHand ? chosen : meant(atHand);
}

/** The arrow keys go through the list from wherever they have no other use. */
function isListMeant(focused: Element): boolean {
  if (isInContent()) return false; // it isn't there
  if (isSearch(focused)) return true;
  if (opened.editing && !focused.closest('#filesColumn')) return false; // it would end there
  return !isEditable(focused) && !focused.closest('.document-host, #filesCleanup, #filesHistory');
}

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
  const { key } = event;
  const focused = document.activeElement ?? document.body;
  if (event.ctrlKey || event.metaKey) {
    const isSaving = key.toLowerCase() === 's' && opened.editing;
    if (isSaving) void saveFile();
    return isSaving;
  }
  if (key === 'Escape') {
    goBack(focused);
    return false;
  }
  if (key === 'Delete' && !isEditable(focused)) {
    const files = filesMeant(focused);
    void trashFiles(files);
    return files.length > 0;
  }
  if (key === 'ArrowDown' || key === 'ArrowUp') {
    const isMeant = isListMeant(focused);
    if (isMeant) moveCursor(key === 'ArrowDown' ? 1 : -1);
    return isMeant;
  }
  if (key === 'Enter' && isSearch(focused) && !isInContent()) {
    openFound();
    return true;
  }
  return focused.id === 'filesList' && onListKey(event, focused);
}

/** One step at a time: out of the search, then out of what is open. */
function goBack(focused: Element) {
  if (isSearch(focused) && listing.query) list({ query: '' });
  else if (isSearch(focused) && isInContent()) searchContent(false);
  else if (isSearch(focused) || !isEditable(focused)) void stepBack();
  else closeNewest(document.getElementById('filesBody')!); // whoever writes stays in the document
}

function onListKey({ key, shiftKey }: KeyboardEvent, focused: Element): boolean {
  const step = stepOf(key, focused, FILE_HEIGHT);
  if (step) moveCursor(step);
  else if (cursorIndex() < 0) return false;
  else if (key === 'Enter') void open();
  else if (key === ' ') choose(cursorIndex(), shiftKey);
  else return false;
  return true;
}
