/** Notes and assistant chats never leave this device; their records follow the back end's lists. */
import type { AiChatInfo } from '../../shared/messages/views.ts';
import { API, type ChatKind, state, stateChanged } from '../state.ts';
import { aiChatOf, noteToChat, type Told, takeChat } from './records.ts';

/** Takes over what the back end lists: new chats, new names, and those that are gone. */
function follow(kind: ChatKind, listed: Told[]) {
  const ids = new Set(listed.map(({ id }) => id));
  state.chats = state.chats.filter(chat => chat.kind !== kind || ids.has(chat.id));
  listed.forEach(takeChat);
  stateChanged();
}

export const followAiChats = (list: AiChatInfo[]) => follow('assistant', list.map(aiChatOf));

/** After a note or what is in it has changed. */
export const refreshNotes = async () => follow('note', (await API.listNotes()).map(noteToChat));
