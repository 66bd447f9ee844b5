import { isNews, type StoredMessage } from '../../shared/messages/kinds.ts';
import { latePlace, placeTs } from '../../shared/messages/log.ts';
import { API, activeChat, type ChatRecord, findChat, messageChanged, stateChanged } from '../state.ts';
import { messageById, refOf } from './log.ts';
import { showMessage } from './timeline/timeline.ts';

/**
 * A new message comes into its chat, whoever has written it: loaded list, preview, timeline, chat list. A chat that was
 * never opened stays unloaded, so that its history still comes with the first opening.
 */
export function addMessage(message: StoredMessage) {
  const chat = findChat(message.peerId);
  // The newest page may have been asked for while the message was on its way, and holds it then.
  if (messageById(chat, message.id)) void showLast(chat!);
  else if (chat) enter(chat, message);
  stateChanged();
  messageChanged(message);
}

function enter(chat: ChatRecord, message: StoredMessage) {
  const isNewest = message.lateTs === undefined || !chat.preview || placeTs(chat.preview) <= message.lateTs;
  if (isNewest && isNews(message)) {
    chat.preview = message;
    if (refOf(message)) void showLast(chat); // it may take a reaction back, or answer what is gone
  }
  const place = placeOf(chat, message);
  if (place < 0) return;
  chat.messages!.splice(place, 0, message);
  if (chat === activeChat()) showMessage(chat, message);
}

/** What the list has shown of a chat may say nothing any more. */
export async function showLast(chat: ChatRecord) {
  chat.preview = await API.getLast(chat.id);
  stateChanged();
}

/** Where it stands among the loaded messages; -1 when that is above them. */
function placeOf({ messages, hasMoreOlder }: ChatRecord, message: StoredMessage): number {
  if (!messages) return -1;
  if (message.lateTs === undefined) return messages.length;
  return latePlace(messages, message, one => one) || (hasMoreOlder ? -1 : 0);
}
