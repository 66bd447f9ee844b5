import { isNews, newsFromEnd, type StoredMessage } from '../../shared/messages/kinds.ts';
import { latePlace, placeTs } from '../../shared/messages/log.ts';
import {
  API,
  activeChat,
  type ChatRecord,
  findChat,
  messageChanged,
  quietly,
  stateChanged,
} from '../state.ts';
import { messageById } from './log.ts';
import { showMessage } from './timeline/timeline.ts';

/**
 * A new message comes into its chat, whoever has written it: loaded list, preview, timeline, chat list. A chat that was
 * never opened stays unloaded, so that its history still comes with the first opening.
 */
export function addMessage(message: StoredMessage) {
  const chat = findChat(message.peerId);
  // The newest page may have been asked for while the message was on its way, and holds it then.
  if (chat && !messageById(chat, message.id)) enter(chat, message);
  stateChanged();
  messageChanged(message);
}

function enter(chat: ChatRecord, message: StoredMessage) {
  const isNewest = message.lateTs === undefined || !chat.preview || placeTs(chat.preview) <= message.lateTs;
  if (isNewest && isNews(message)) chat.preview = message;
  if (!chat.messages && message.kind === 'reaction' && !message.reaction.on) void showEarlier(chat, message);
  const place = placeOf(chat, message);
  if (place < 0) return;
  chat.messages!.splice(place, 0, message);
  if (chat === activeChat()) showMessage(chat, message);
}

/** The list shows again what it did before a reaction that was taken back. */
async function showEarlier(chat: ChatRecord, takenBack: StoredMessage) {
  const page = await quietly(API.getMessages(chat.id, { limit: 50 }));
  const last = page?.items.findLast(newsFromEnd());
  if (!last || chat.preview !== takenBack) return;
  chat.preview = last;
  stateChanged();
}

/** Where it stands among the loaded messages; -1 when that is above them. */
function placeOf({ messages, hasMoreOlder }: ChatRecord, message: StoredMessage): number {
  if (!messages) return -1;
  if (message.lateTs === undefined) return messages.length;
  return latePlace(messages, message, one => one) || (hasMoreOlder ? -1 : 0);
}
