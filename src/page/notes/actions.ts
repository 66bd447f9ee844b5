/** What can be done with a note as a whole. */
import { noteChatId } from '../../shared/messages/chats.ts';
import { closeChat, openChat } from '../chat/open.ts';
import { refreshNotes } from '../chat/own-chats.ts';
import { lostWith } from '../chat/panel/clear-history.ts';
import { clearSearch } from '../shell/sidebar.ts';
import { API, activeChat, type ChatRecord, messageChanged, quietly } from '../state.ts';
import { askModal, confirmModal } from '../ui/dialogs.ts';
import { openMenu, type Place } from '../ui/menu.ts';
import { remember } from '../ui/storage.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';

/** The note that was made or opened last, for what is captured without choosing one. */
export const LAST_NOTE = 'talvero-last-note';

export async function openNote(id: string) {
  remember(LAST_NOTE, id);
  await openChat(noteChatId(id));
}

export const openNoteMenu = (chat: ChatRecord, at: Place) =>
  openMenu(
    [
      { icon: 'pencil', text: t('notes.rename'), run: () => renameNote(chat) },
      { icon: 'trash-2', text: t('notes.delete'), danger: true, run: () => deleteNote(chat) },
    ],
    at,
  );

export async function createNote() {
  const name = await askModal({
    title: t('notes.create'),
    placeholder: t('notes.namePlaceholder'),
    act: t('modal.create'),
  });
  if (!name) return;
  const note = await quietly(API.createNote(name));
  if (!note) return appToast(t('composer.createFailed'));
  clearSearch();
  await refreshNotes();
  await openNote(note.id);
}

export async function renameNote(chat: ChatRecord) {
  const name = await askModal({ title: t('notes.rename'), value: chat.name, act: t('modal.save') });
  if (!name) return;
  await API.renameNote(chat.note!.id, name);
  await refreshNotes();
}

export async function deleteNote(chat: ChatRecord) {
  const sure = await confirmModal({
    title: chat.name,
    desc: t('notes.deleteConfirm') + (await lostWith(chat)),
    act: t('notes.delete'),
    destroys: true,
  });
  if (!sure) return;
  await API.deleteNote(chat.note!.id);
  if (chat === activeChat()) closeChat();
  messageChanged({ peerId: chat.id }); // tasks and events are gone with it
}
