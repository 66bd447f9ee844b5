/** Small changes of known conversations; people, new messages and downloads are followed in live.ts. */
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import type { GroupInfo } from '../../shared/people.ts';
import { groupToChat, nameNow, syncGroupFields } from '../people.ts';
import { listen } from '../shell/events.ts';
import {
  API,
  activeChat,
  type ChatRecord,
  changeChat,
  drawWithState,
  findChat,
  messageChanged,
  state,
  stateChanged,
} from '../state.ts';
import { textGone } from './assistance.ts';
import { leaveMessage } from './composer/writing.ts';
import { silenceVoice } from './files/voice-player.ts';
import { messageById } from './log.ts';
import { updatePinBar } from './pins.ts';
import { redrawBlocks } from './timeline/blocks.ts';
import { refreshAfterChange, refreshBubble, updateMessageDom } from './timeline/timeline.ts';

export function followChats() {
  followMembership();
  listen(API.onGroupUpdated, groupUpdated);
  listen(API.onGroupKicked, ({ groupId }) => changeChat(groupId, { left: true, kicked: true }));
  listen(API.onPeerAvatar, ({ deviceId, avatar }) => changeChat(deviceId, { avatar }));
  listen(API.onPeerMet, ({ deviceId, code }) => changeChat(deviceId, { code }));
  listen(API.onKeyChanged, ({ deviceId }) => changeChat(deviceId, { keyChanged: true }));
  listen(API.onTyping, ({ peerId, from, senderName }) => showTyping(peerId, nameNow(from, senderName)));
  listen(API.onPinned, ({ chatId, refId, on }) => {
    const chat = findChat(chatId);
    const message = messageById(chat, refId);
    if (message) message.pinned = on;
    if (!chat || chat.id !== state.activeId) return;
    void updatePinBar(chat);
    stateChanged();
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
    silenceVoice(id);
  });
  listen(API.onMessageEdited, ({ peerId, id, text, editedTs }) =>
    rewriteMessage(peerId, id, { text, editedTs, edited: true }, 'text'),
  );
}

/** Its author, here or elsewhere, has changed it or taken it back; it may stand in the bar of pins too. */
function rewriteMessage(chatId: string, id: string, change: object, kind?: 'text') {
  textGone(id);
  const message = changeMessage(chatId, id, change);
  const chat = findChat(chatId);
  if (chat && message) refreshAfterChange(chat, message);
  messageChanged(message ?? { peerId: chatId, kind });
  if (chatId === state.activeId) void updatePinBar(chat);
}

/** Who was removed from a group can't answer its cards, and who was taken back can again. */
function followMembership() {
  let before: { chat?: ChatRecord; left?: boolean } = {};
  drawWithState(() => {
    const chat = activeChat();
    const hasChanged = chat === before.chat && !!chat?.left !== !!before.left;
    before = { chat, left: chat?.left };
    if (!chat || !hasChanged) return;
    redrawBlocks(chat);
    void updatePinBar(chat);
  });
}

function groupUpdated(group: GroupInfo) {
  const chat = findChat(group.groupId);
  if (chat) syncGroupFields(chat, group);
  else state.chats.push(groupToChat(group));
  stateChanged();
}

/** Changes a message where it is loaded, and the list's preview of it. */
function changeMessage(chatId: string, id: string, change: object): StoredMessage | undefined {
  const chat = findChat(chatId);
  const message = messageById(chat, id);
  if (message) Object.assign(message, change);
  if (chat?.preview?.id === id) Object.assign(chat.preview, change);
  stateChanged();
  return message;
}

const TYPING_MS = 3000;

function showTyping(chatId: string, name?: string) {
  changeChat(chatId, { typingUntil: Date.now() + TYPING_MS, typingName: name ?? null });
  // A little later than the end, when the next signal would have come.
  setTimeout(stateChanged, TYPING_MS + 200);
}
