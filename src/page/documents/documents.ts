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
import { addScreen } from '../shell/modes.ts';
import { closeFile, mayDropEdits, setUpPane } from './pane.ts';

export function setUpDocuments() {
  setUpPane();
  addScreen('files', { show: () => {}, hide: closeFile, mayLeave: mayDropEdits });
}
