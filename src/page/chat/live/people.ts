/** Keeps colleagues and groups current: who they are, whether they are there, and what they do. */
import type { GroupInfo, PeerEntry } from '../../../shared/people.ts';
import { nameNow } from '../../people.ts';
import { listen } from '../../shell/events.ts';
import { API, activeChat, changeChat, findChat, messageChanged, state, stateChanged } from '../../state.ts';
import { readDetails } from '../details.ts';
import { closeChat } from '../open.ts';
import { groupToChat, peerToChat, takeChat } from '../records.ts';
import { redrawBlocks } from '../timeline/blocks.ts';

/** Called once, before the page reads its lists. */
export function followPeople() {
  listen(API.onPeerUpdated, peerUpdated);
  listen(API.onPeerForgotten, peerForgotten);
  listen(API.onPeerAvatar, ({ deviceId, avatar }) => changeChat(deviceId, { avatar }));
  listen(API.onPeerMet, ({ deviceId, code }) => changeChat(deviceId, { code }));
  listen(API.onKeyChanged, ({ deviceId }) => changeChat(deviceId, { keyChanged: true }));
  listen(API.onTyping, ({ peerId, from, senderName }) => showTyping(peerId, nameNow(from, senderName)));
  listen(API.onGroupUpdated, groupUpdated);
  listen(API.onGroupKicked, ({ groupId }) => {
    changeChat(groupId, { left: true, kicked: true });
    redrawGroup(groupId);
  });
  setInterval(timePassed, 60_000);
}

/**
 * What the clock alone changes: who was seen how long ago, what is overdue, whose birthday it is, "today", and who still
 * writes in the notebook.
 */
function timePassed() {
  stateChanged();
  const chat = activeChat();
  if (chat) redrawBlocks(chat);
  void readDetails(chat);
}

function peerUpdated(peer: PeerEntry) {
  const { name, online } = findChat(peer.deviceId) ?? {};
  takeChat(peerToChat(peer));
  const open = activeChat();
  const isIn = open?.id === peer.deviceId || open?.members?.some(one => one.deviceId === peer.deviceId);
  // A group shows everybody by the name that they have now, and files say when they can be fetched.
  if (open && name !== undefined && (name !== peer.name || (isIn && online !== peer.online)))
    redrawBlocks(open);
  stateChanged();
}

function peerForgotten({ deviceId }: { deviceId: string }) {
  const isGroup = findChat(deviceId)?.kind === 'group';
  if (deviceId === state.activeId) {
    if (!isGroup) return;
    closeChat(); // what is written there would go to the device
  }
  state.chats = state.chats.filter(chat => chat.id !== deviceId);
  stateChanged();
  if (isGroup) messageChanged({ peerId: deviceId }); // its tasks and events are gone with it
}

function groupUpdated(group: GroupInfo) {
  takeChat(groupToChat(group));
  stateChanged();
  redrawGroup(group.groupId);
}

/** Who was removed from a group can't answer its cards, and who was taken back can again. */
function redrawGroup(groupId: string) {
  const chat = activeChat();
  if (chat?.id === groupId) redrawBlocks(chat);
}

const TYPING_MS = 3000;

function showTyping(chatId: string, name?: string) {
  changeChat(chatId, { typingUntil: Date.now() + TYPING_MS, typingName: name ?? null });
  // A little later than the end, when the next signal would have come.
  setTimeout(stateChanged, TYPING_MS + 200);
}
