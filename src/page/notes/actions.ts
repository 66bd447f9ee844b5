/** What can be done with a note as a whole. */
import { updateComposerContext } from '../chat/composer.ts';
import { updateHeaderStatus } from '../chat/header.ts';
import { closeChat } from '../chat/open.ts';
import { answerOf } from '../chat/sent.ts';
import { clearSearch } from '../shell/sidebar.ts';
import { API, activeChat, type ChatRecord, state } from '../state.ts';
import { askModal, confirmModal } from '../ui/dialogs.ts';
import { openMenu, type Place } from '../ui/menu.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { openNote, refreshNotes } from './notes.ts';

const idOf = (chat: ChatRecord) => chat.id.slice('note:'.length);

export const openNoteMenu = (chat: ChatRecord, at: Place) =>
  openMenu(
    [
      { icon: 'pencil', text: t('notes.rename'), run: () => renameNote(chat) },
      { icon: 'trash-2', text: t('notes.delete'), danger: true, run: () => deleteNote(chat) },
    ],
    at,
  );

export async function createNote() {
  const name = await askModal({ title: t('notes.create'), placeholder: t('notes.namePlaceholder') });
  if (!name) return;
  const note = await answerOf(API.createNote(name));
  if (!note) return appToast(t('composer.createFailed'));
  clearSearch();
  await refreshNotes();
  await openNote(`note:${note.id}`);
}

export async function renameNote(chat: ChatRecord) {
  const name = await askModal({ title: t('notes.rename'), value: chat.name });
  if (!name) return;
  await answerOf(API.renameNote(idOf(chat), name));
  await refreshNotes();
  updateHeaderStatus(chat);
  if (chat === activeChat()) updateComposerContext(chat);
}

export async function deleteNote(chat: ChatRecord) {
  const sure = await confirmModal({ title: chat.name, desc: t('notes.deleteConfirm') });
  if (!sure || !(await answerOf(API.deleteNote(idOf(chat))))) return;
  if (chat === activeChat()) closeChat();
  state.chats = state.chats.filter(one => one !== chat);
  await refreshNotes();
}
