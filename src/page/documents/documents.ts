/**
 * The document library's screen. What it knows lies in four small states, each with a signal: `library` (the
 * documents), `marks` (stars, tags, collections, recent ones), `listing` (what the list shows, and what is chosen in
 * it) and `opened` (the document in the right pane). Whoever draws from one listens to it; nobody draws for others.
 *
 * The list's column holds regions of their own: `#filesModes` for the choice between own files and colleagues',
 * `#filesHints` for what could be cleaned up, `#filesFound` for what was found inside documents.
 *
 * `API.fm` answers with or without a back end; menus, questions and short notices are those of `ui/`.
 */
import type { DocLoc } from '../../shared/assistant.ts';
import { shelf } from '../chat/files/documents.ts';
import { addScreen, setRail } from '../shell/modes.ts';
import { API, quietly } from '../state.ts';
import { closePopup } from '../ui/menu.ts';
import { whenAtRest } from './aim.ts';
import { done } from './answers.ts';
import { closeCleanup } from './cleanup/cleaning.ts';
import { setUpHints } from './cleanup/hints.ts';
import { setUpCleanup } from './cleanup/screen.ts';
import { setUpDragging } from './drag/drag.ts';
import { isShown } from './draw.ts';
import { keepReceived } from './keep.ts';
import { setUpKeys } from './keys.ts';
import { findFile } from './library.ts';
import { setUpArranging } from './list/arrange.ts';
import { setUpColumn } from './list/column.ts';
import { stopOpening } from './list/cursor.ts';
import { setUpEmptyList } from './list/empty-list.ts';
import { setUpList } from './list/list.ts';
import { list, NO_FILTERS } from './listing.ts';
import { loadMarks, loadRecent, touchRecent } from './marks.ts';
import { setUpModes, showOwnList } from './modes.ts';
import { opened } from './opened.ts';
import { setUpOverview } from './overview/overview.ts';
import { setUpSummary } from './overview/summary.ts';
import { mayDropEdits, writeOn } from './pane/edits.ts';
import { setUpPaneHead } from './pane/head.ts';
import { leaveFile, openFile, setUpPane } from './pane/pane.ts';
import { askWhatToOpen, askWhatToSend } from './pane/which.ts';
import { loadRoots } from './roots.ts';
import { findAbsent, followLibrary, refresh } from './scanning.ts';
import { sendFiles } from './send.ts';
import { closeTemplates, mayCloseTemplates } from './templates/dialog.ts';
import { setUpTemplateHint } from './templates/hint.ts';
import { fillIn } from './templates/templates.ts';
import { setUpVersions } from './versions/column.ts';

export function setUpDocuments() {
  // In the order in which they are drawn: first what the user comes for.
  setUpColumn();
  setUpArranging();
  setUpDragging();
  setUpList();
  setUpEmptyList();
  setUpPane(fillIn);
  setUpPaneHead();
  setUpTemplateHint();
  setUpVersions();
  setUpHints();
  setUpSummary();
  setUpOverview();
  setUpCleanup();
  setUpModes();
  setUpKeys();
  followLibrary();
  addEventListener('blur', () => {
    // The list of folders waits while the system asks for another one.
    const isAsking = document.activeElement?.closest('.folders-menu');
    if (isShown() && !isAsking) closePopup();
  });
  addEventListener('focus', () => isShown() && whenAtRest(findAbsent));
  shelf.show = showInDocuments;
  shelf.fillIn = async path => (await showInDocuments(path)) && fillIn(opened.file!);
  shelf.keep = keepReceived;
  shelf.noteRead = noteRead;
  shelf.useOriginal = useOriginal;
  const mayLeave = async () => (await mayDropEdits()) && mayCloseTemplates();
  addScreen('files', { show, hide, mayLeave, goOn: writeOn });
}

/** The first list comes with its stars and tags, so that no row changes under the pointer. */
async function show() {
  await loadRoots(); // a search leaves out their paths
  void refresh(Promise.all([loadRecent(), loadMarks()]));
  void findAbsent();
}

/**
 * Comes to the screen with this document open, if need be at a place; false when the library doesn't hold it, or the user
 * stays.
 */
async function showInDocuments(path: string, place?: DocLoc | null): Promise<boolean> {
  const found = await findFile(path);
  if (!found || !(await setRail('files'))) return false;
  await showOwnList();
  list(NO_FILTERS);
  await openFile(found, { again: true, place });
  return true;
}

async function useOriginal(messageId: string, how: 'open' | 'send'): Promise<boolean> {
  const copy = await quietly(API.fm.recv.locate(messageId));
  if (!copy) return false;
  const meant = how === 'open' ? await askWhatToOpen(copy) : (await askWhatToSend([copy]))?.[0];
  if (meant === copy) return false;
  if (meant) await (how === 'open' ? done(API.fm.open(meant.path)) : sendFiles([meant], true));
  return true;
}

/** It is among the recent ones, as if it had been opened here. */
async function noteRead(messageId: string) {
  const listed = await quietly(API.fm.recv.locate(messageId));
  if (listed) await touchRecent(listed, 'open');
}

function hide() {
  stopOpening();
  closeTemplates();
  closeCleanup();
  leaveFile();
}
