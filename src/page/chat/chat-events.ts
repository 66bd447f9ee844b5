/** Small changes of known conversations; peers, new messages and downloads are followed in chat/live.ts. */
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import type { GroupInfo } from '../../shared/people.ts';
import { noteChanged } from '../notes/notes.ts';
import { groupToChat, syncGroupFields } from '../people.ts';
import { listen } from '../shell/events.ts';
import { API, type ChatRecord, findChat, state } from '../state.ts';
import { leaveMessage, updateComposerContext } from './composer.ts';
import { drawEmptyChat } from './empty-chat.ts';
import { updateHeaderStatus } from './header.ts';
import { renderChatList } from './list.ts';
import { messageById } from './log.ts';
import { renderRightPanel } from './panel/panel.ts';
import { updatePinBar } from './pins.ts';
import { refreshBubble, updateMessageDom } from './timeline.ts';

export function followChats() {
  listen(API.onGroupUpdated, groupUpdated);
  listen(API.onGroupKicked, ({ groupId }) => changeChat(groupId, { left: true, kicked: true }));
  listen(API.onPeerAvatar, ({ deviceId, avatar }) => changeChat(deviceId, { avatar }));
  listen(API.onKeyChanged, ({ deviceId }) => changeChat(deviceId, { keyChanged: true }));
  listen(API.onTyping, ({ peerId, senderName }) => showTyping(peerId, senderName));
  listen(API.onPinned, ({ chatId, refId, on }) => {
    const chat = findChat(chatId);
    const message = messageById(chat, refId);
    if (message) message.pinned = on;
    if (!chat || chat.id !== state.activeId) return;
    void updatePinBar(chat);
    renderRightPanel();
  });
  listen(API.onMessageState, ({ peerId, id, ...delivery }) => {
    const message = changeMessage(peerId, id, delivery);
    if (message && peerId === state.activeId) updateMessageDom(message);
  });
  listen(API.onFileUpdate, ({ peerId, id, file }) => {
    changeMessage(peerId, id, { file });
    refreshBubble(peerId, id);
  });
  listen(API.onMessageDeleted, ({ peerId, id }) => {
    rewriteMessage(peerId, id, { deleted: true, text: '', file: undefined });
    leaveMessage(id);
  });
  listen(API.onMessageEdited, ({ peerId, id, text, editedTs }) =>
    rewriteMessage(peerId, id, { text, editedTs, edited: true }),
  );
}

/** Its author, here or elsewhere, has changed it or taken it back; it may stand in the bar of pins too. */
function rewriteMessage(chatId: string, id: string, change: object) {
  changeMessage(chatId, id, change);
  refreshBubble(chatId, id);
  noteChanged(findChat(chatId));
  if (chatId === state.activeId) void updatePinBar(findChat(chatId));
}

function groupUpdated(group: GroupInfo) {
  const chat = findChat(group.groupId);
  if (chat) syncGroupFields(chat, group);
  else state.chats.push(groupToChat(group));
  changeChat(group.groupId, {});
  drawEmptyChat();
}

/** Changes a conversation's record and redraws what shows it; nothing for one that the page doesn't know. */
export function changeChat(id: string, change: Partial<ChatRecord>) {
  const chat = findChat(id);
  if (!chat) return;
  Object.assign(chat, change);
  renderChatList();
  updateHeaderStatus(chat);
  if (chat.id === state.activeId) updateComposerContext(chat);
}

/** Changes a message where it is loaded, and the list's preview of it. */
function changeMessage(chatId: string, id: string, change: object): StoredMessage | undefined {
  const chat = findChat(chatId);
  const message = messageById(chat, id);
  if (message) Object.assign(message, change);
  if (chat?.preview?.id === id) Object.assign(chat.preview, change);
  renderChatList();
  return message;
}

const TYPING_MS = 3000;

function showTyping(chatId: string, name?: string) {
  const chat = findChat(chatId);
  if (!chat) return;
  chat.typingUntil = Date.now() + TYPING_MS;
  chat.typingName = name ?? null;
  updateHeaderStatus(chat);
  // A little later than the end, when the next signal would have come; the newest signal's time decides.
  setTimeout(() => Date.now() >= (chat.typingUntil ?? 0) && updateHeaderStatus(chat), TYPING_MS + 200);
}
