/** Notes and assistant chats never leave this device; their records follow the back end's lists. */
import type { AiChatInfo } from '../../shared/messages/views.ts';
import { aiChatOf, noteToChat } from '../people.ts';
import { API, type ChatKind, type ChatRecord, findChat, state, stateChanged } from '../state.ts';

/** Takes over what the back end lists: new chats, new names, and those that are gone. */
function follow(kind: ChatKind, listed: ChatRecord[]) {
  const ids = new Set(listed.map(({ id }) => id));
  state.chats = state.chats.filter(chat => chat.kind !== kind || ids.has(chat.id));
  for (const fresh of listed) {
    const { name, aiUnnamed, note } = fresh;
    const chat = findChat(fresh.id);
    if (chat) Object.assign(chat, { name, aiUnnamed, note });
    else state.chats.push(fresh);
  }
  stateChanged();
}

export const followAiChats = (list: AiChatInfo[]) => follow('assistant', list.map(aiChatOf));

/** After a note or what is in it has changed. Every note then has its record. */
export async function refreshNotes() {
  const notes = (await API.listNotes()).map(noteToChat);
  const isNew = notes.some(({ id }) => !findChat(id));
  const newest = isNew ? await API.getSummary() : null;
  for (const note of notes) note.preview = newest?.find(row => row.peerId === note.id)?.last ?? null;
  follow('note', notes);
}
