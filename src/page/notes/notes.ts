/** Personal notes: chats that never leave this device, with a list of their own in the second column. */
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import type { NoteSummary } from '../../shared/messages/views.ts';
import { openChat } from '../chat/open.ts';
import { renderRightPanel } from '../chat/panel/panel.ts';
import { previewText } from '../chat/preview.ts';
import { answerOf } from '../chat/sent.ts';
import { noteToChat } from '../people.ts';
import { addScreen } from '../shell/modes.ts';
import { searchText } from '../shell/sidebar.ts';
import { API, type ChatRecord, findChat, state } from '../state.ts';
import { emptyState } from '../ui/empty.ts';
import { fmtShort } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { everyFrame, on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { walkRows } from '../ui/rows.ts';
import { remember } from '../ui/storage.ts';
import { t } from '../ui/texts.ts';
import { createNote, openNoteMenu } from './actions.ts';
import { onHold } from './hold.ts';
import './notes.css';
import './page.css';

/** The note that was made or opened last, for what is captured without choosing one. */
export const LAST_NOTE = 'talvero-last-note';

/** As the back end lists them: the first one made comes first. */
let notes: NoteSummary[] = [];
const noteChatId = (note: { id: string }) => `note:${note.id}`;
/** What the back end counts in a note, also in messages that aren't loaded. */
export const summaryOf = (chat: ChatRecord): NoteSummary | undefined =>
  notes.find(note => noteChatId(note) === chat.id);

export function setUpNotes() {
  const column = document.getElementById('notesColumn')!;
  on(column, 'click', { '[data-chat]': row => openNote(row.dataset.chat!) });
  on(column, 'contextmenu', {
    '[data-chat]': (row, event) => {
      event.preventDefault();
      // The menu key has no place of its own.
      const { left, bottom } = row.getBoundingClientRect();
      openNoteMenu(findChat(row.dataset.chat)!, event.button === 2 ? event : { x: left + 24, y: bottom });
    },
  });
  walkRows(column, '[data-chat]');
  onHold(column, '[data-chat]', (row, at) => openNoteMenu(findChat(row.dataset.chat)!, at));
  addScreen('notes', {
    show() {
      search(searchText());
      void refreshNotes();
      renderRightPanel();
    },
    create: createNote,
    search,
  });
}

/** After a message of a chat was written, changed or removed here: a note's entry in the list tells of it. */
export function noteChanged(chat: ChatRecord | undefined) {
  if (chat?.isNote) void refreshNotes();
}

export async function openNote(chatId: string) {
  remember(LAST_NOTE, chatId.slice('note:'.length));
  const opening = openChat(chatId);
  renderNotesView();
  await opening;
}

/** Reads the list anew, after a note or what is in it has changed. Every note then has its record. */
export async function refreshNotes() {
  const list = await answerOf(API.listNotes());
  if (!list) return;
  const isNew = list.some(note => !findChat(noteChatId(note)));
  const newest = isNew ? await answerOf(API.getSummary()) : null;
  notes = list;
  for (const note of notes) {
    const chatId = noteChatId(note);
    const chat = findChat(chatId);
    const preview = newest?.find(row => row.peerId === chatId)?.last ?? null;
    if (chat) chat.name = note.name;
    else state.chats.push({ ...noteToChat(note), preview });
  }
  renderNotesView();
  renderRightPanel();
}

// Search

const WAIT_MS = 160;

let query = '';
/** The newest message with the searched text in each note. */
let hits = new Map<string, StoredMessage>();
let timer: ReturnType<typeof setTimeout> | undefined;

/** Names are compared at once, contents a moment after the last keystroke. */
function search(text: string) {
  clearTimeout(timer);
  const wanted = text.trim();
  query = wanted;
  hits = new Map();
  renderNotesView();
  if (!wanted) return;
  timer = setTimeout(async () => {
    const found = (await answerOf(API.searchNotes(wanted))) ?? [];
    if (query !== wanted || state.railMode !== 'notes') return;
    for (const hit of found) if (!hits.has(hit.peerId)) hits.set(hit.peerId, hit);
    renderNotesView();
  }, WAIT_MS);
}

// The list

export const renderNotesView = everyFrame(() => {
  const shown = notes.filter(
    note => note.name.toLowerCase().includes(query.toLowerCase()) || hits.has(noteChatId(note)),
  );
  const reached = shown.find(note => noteChatId(note) === state.activeId) ?? shown[0];
  render(
    document.getElementById('notesColumn')!,
    html`
      <h2 class="section-label notes-head">${t('notes.listTitle')}<span>${shown.length || ''}</span></h2>
      ${
        shown.length
          ? html`<nav class="notes-list" aria-label="${t('notes.listTitle')}">${shown.map(note => noteRow(note, note === reached))}</nav>`
          : html`<p class="meta notes-none">${t(query ? 'notes.searchEmpty' : 'notes.empty')}</p>`
      }
    `,
  );
  render(
    document.getElementById('notesView')!,
    notes.length
      ? emptyState({ icon: 'notebook-pen', title: t('notes.select') })
      : emptyState({ icon: 'notebook-pen', title: t('notes.emptyTitle'), text: t('notes.emptyHint') }),
  );
});

function noteRow(note: NoteSummary, takesTab: boolean): Html {
  const chatId = noteChatId(note);
  const chat = findChat(chatId);
  const latest = chat?.messages ? chat.messages.findLast(message => !message.deleted) : chat?.preview;
  const text = hits.get(chatId)?.text || previewText(latest) || t('notes.defaultSub');
  return html`
    <button class="row note-item" data-key="${chatId}" data-chat="${chatId}" tabindex="${takesTab ? 0 : -1}" aria-current="${String(chatId === state.activeId)}">
      <span class="chat-facts">
        <span class="chat-line">
          <span class="chat-name ellipsis" title="${note.name}">${note.name}</span>
          <time class="meta" title="${t('notes.infoUpdated')}">${fmtShort(note.updatedTs)}</time>
        </span>
        <span class="chat-preview ellipsis">${text}</span>
      </span>
    </button>`;
}
