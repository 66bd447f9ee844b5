/** Personal notes: chats that never leave this device, with a list of their own in the second column. */

import { fold, isCalled, isPlain, namedFirst } from '../../shared/fold.ts';
import { isNoteChat } from '../../shared/messages/chats.ts';
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { soughtBy } from '../../shared/messages/search.ts';
import { draftOf, focusComposer } from '../chat/composer/writing.ts';
import { rememberChat, resumeChat } from '../chat/open.ts';
import { refreshNotes } from '../chat/own-chats.ts';
import { previewText } from '../chat/preview.ts';
import { wordsNow } from '../chat/task-changes.ts';
import { addScreen } from '../shell/modes.ts';
import {
  API,
  activeChat,
  answerOf,
  type ChatRecord,
  drawWithState,
  findChat,
  messageChanged,
  state,
  stateChanged,
} from '../state.ts';
import { emptyState } from '../ui/empty.ts';
import { fmtShort } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { menuPlace } from '../ui/menu.ts';
import { on, searchSoon } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { keepFocus } from '../ui/rows.ts';
import { t } from '../ui/texts.ts';
import { createNote, deleteNote, openNote, openNoteMenu, renameNote } from './actions.ts';
import { onHold } from './hold.ts';
import './notes.css';
import './page.css';

export function setUpNotes() {
  const column = document.getElementById('notesColumn')!;
  on(column, 'click', { '[data-chat]': row => openNote(findChat(row.dataset.chat)!.note!.id) });
  on(column, 'contextmenu', {
    '[data-chat]': (row, event) => {
      event.preventDefault();
      openNoteMenu(findChat(row.dataset.chat)!, menuPlace(event, row));
    },
  });
  onHold(column, '[data-chat]', (row, at) => openNoteMenu(findChat(row.dataset.chat)!, at));
  on(document.getElementById('rightPanel')!, 'click', {
    '#rpNoteRename': () => renameNote(activeChat()!),
    '#rpNoteDelete': () => deleteNote(activeChat()!),
  });
  messageChanged.on(({ peerId }) => {
    if (isNoteChat(peerId)) void refreshNotes();
  });
  drawWithState(() => {
    if (state.railMode === 'notes') keepFocus(column, draw);
  });
  addScreen('notes', {
    show: resumeChat,
    hide: () => rememberChat('notes'),
    goOn: focusComposer,
    list: {
      searchHint: t('notes.searchPlaceholder'),
      search,
      openFirst() {
        const [first] = query ? foundNotes() : [];
        if (first) void openNote(first.note!.id);
      },
      createHint: t('notes.create'),
      create: createNote,
    },
  });
}

const WAIT_MS = 160;

let query = '';
/** The message in each note that fits the searched text best. */
let hits = new Map<string, StoredMessage>();

/** Names are compared at once, contents a moment after the last keystroke. */
function search(text: string) {
  query = text.trim();
  hits = new Map();
  stateChanged();
  searchContents(query);
}
const searchContents = searchSoon(async (wanted, isWanted) => {
  const found = await answerOf(API.searchNotes(wanted));
  if (!found || !isWanted()) return;
  for (const hit of found) if (!hits.has(hit.peerId)) hits.set(hit.peerId, hit);
  stateChanged();
}, WAIT_MS);

/** What was written in last comes first, as among the conversations. */
const byUpdate = (a: ChatRecord, b: ChatRecord) => (b.note?.updatedTs ?? 0) - (a.note?.updatedTs ?? 0);

/** The text with the searched words in it. It may still wait in the composer: nothing tells that it isn't added yet. */
function foundText(noteId: string): string {
  const hit = hits.get(noteId);
  if (hit || !query) return hit ? wordsNow(hit) : '';
  const draft = draftOf(noteId);
  return soughtBy(query)?.test(draft) ? draft : '';
}

function foundNotes(): ChatRecord[] {
  const wanted = fold(query);
  const found = state.chats
    .filter(({ kind, id, name }) => kind === 'note' && (isCalled(name, wanted) || foundText(id)))
    .sort(byUpdate);
  return wanted ? namedFirst(found, query) : found;
}

function draw() {
  const shown = foundNotes();
  const reached = shown.find(({ id }) => id === state.activeId) ?? shown[0];
  const nothing = isPlain(query) ? 'notes.searchEmptyPlain' : 'notes.searchEmpty';
  render(
    document.getElementById('notesColumn')!,
    html`
      <h2 class="section-label notes-head">${t('notes.listTitle')}<span>${shown.length || ''}</span></h2>
      ${
        shown.length
          ? html`<nav class="notes-list" aria-label="${t('notes.listTitle')}">${shown.map(note => noteRow(note, note === reached))}</nav>`
          : html`<p class="meta notes-none">${t(query ? nothing : 'notes.empty')}</p>`
      }
    `,
  );
  render(
    document.getElementById('notesView')!,
    state.chats.some(({ kind }) => kind === 'note')
      ? emptyState({ icon: 'notebook-pen', title: t('notes.select') })
      : emptyState({ icon: 'notebook-pen', title: t('notes.emptyTitle'), text: t('notes.emptyHint') }),
  );
}

function noteRow({ id, name, note, messages, preview }: ChatRecord, takesTab: boolean): Html {
  const latest = messages ? messages.findLast(message => !message.deleted) : preview;
  const text = foundText(id) || previewText(latest) || t('notes.defaultSub');
  return html`
    <button class="row note-item" data-key="${id}" data-chat="${id}" tabindex="${takesTab ? 0 : -1}" aria-current="${String(id === state.activeId)}">
      <span class="row-text">
        <span class="chat-line">
          <span class="chat-name ellipsis" title="${name}">${name}</span>
          <time class="meta" title="${t('notes.infoUpdated')}">${note && fmtShort(note.updatedTs)}</time>
        </span>
        <span class="chat-preview ellipsis">${text}</span>
      </span>
    </button>`;
}
