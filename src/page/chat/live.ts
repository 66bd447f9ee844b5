/** Keeps people, messages and downloads current while the page runs. */
import { type StoredMessage, traitsOf } from '../../shared/messages/kinds.ts';
import { latePlace, placeTs } from '../../shared/messages/log.ts';
import type { Unread } from '../../shared/messages/views.ts';
import type { PeerEntry } from '../../shared/people.ts';
import { peerToChat, senderOf, unknownChat } from '../people.ts';
import { countSweptPeer } from '../shell/diagnosis.ts';
import { listen } from '../shell/events.ts';
import {
  API,
  activeChat,
  type ChatRecord,
  changeChat,
  findChat,
  messageChanged,
  state,
  stateChanged,
} from '../state.ts';
import { html } from '../ui/html.ts';
import { render } from '../ui/render.ts';
import { downloadText, percentOf } from './cards/file.ts';
import { messageById } from './log.ts';
import { closeChat } from './open.ts';
import { previewText } from './preview.ts';
import { areMessagesSeen, markSeen } from './reading.ts';
import { redrawBlocks, rowOf } from './timeline/blocks.ts';
import { appendMessage, insertMessage, refreshBubble } from './timeline/timeline.ts';

/** Called once, before the page reads its lists. */
export function startLiveUpdates() {
  listen(API.onPeerUpdated, peerUpdated);
  listen(API.onPeerForgotten, peerForgotten);
  listen(API.onMessageNew, messageArrived);
  listen(API.onUnread, unreadChanged);
  listen(API.onFileProgress, showProgress);
  setInterval(timePassed, 60_000);
}

/** What the clock alone changes: who was seen how long ago, what is overdue, whose birthday it is, and "today". */
function timePassed() {
  stateChanged();
  const chat = activeChat();
  if (chat) redrawBlocks(chat);
}

function peerUpdated(peer: PeerEntry) {
  countSweptPeer(peer.deviceId);
  const fresh = peerToChat(peer);
  const chat = findChat(peer.deviceId);
  if (!chat) state.chats.push(fresh);
  else {
    const { name, online, ip, lastSeen, bday, avatar, code } = fresh;
    const isRenamed = chat.name !== name;
    // An update without a picture says nothing about the known one.
    Object.assign(chat, { name, online, ip, lastSeen, bday, code, avatar: avatar || chat.avatar });
    // A group shows everybody by the name that they have now.
    const open = activeChat();
    if (isRenamed && open) redrawBlocks(open);
  }
  stateChanged();
}

function peerForgotten({ deviceId }: { deviceId: string }) {
  if (deviceId === state.activeId) {
    if (findChat(deviceId)?.kind !== 'group') return;
    closeChat(); // what is written there would go to the device
  }
  state.chats = state.chats.filter(chat => chat.id !== deviceId);
  stateChanged();
}

function messageArrived(message: StoredMessage) {
  let chat = findChat(message.peerId);
  if (!chat) {
    chat = unknownChat(message);
    state.chats.push(chat);
  }
  if (messageById(chat, message.id)) return;
  const place = placeOf(chat, message);
  const isLast = place === chat.messages?.length;
  if (place >= 0) chat.messages?.splice(place, 0, message);
  const isNewest = message.lateTs === undefined || !chat.preview || placeTs(chat.preview) <= message.lateTs;
  if (isNewest && traitsOf(message).isNews) chat.preview = message;
  chat.typingUntil = 0;
  if (chat === activeChat() && place >= 0) show(chat, message, isLast);
  stateChanged();
  messageChanged(message);
}

/** Where it stands among the loaded messages; -1 when that is above them. */
function placeOf({ messages, hasMoreOlder }: ChatRecord, message: StoredMessage): number {
  if (!messages) return -1;
  if (message.lateTs === undefined) return messages.length;
  return latePlace(messages, message, one => one) || (hasMoreOlder ? -1 : 0);
}

function show(chat: ChatRecord, message: StoredMessage, isLast: boolean) {
  if (isLast) appendMessage(chat, message);
  else insertMessage(chat, message);
  if (!message.out) readOut([senderOf(message) ?? chat.name, previewText(message)].join(': '));
}

/** For screen readers: the timeline itself also changes while somebody only scrolls. */
const readOut = (text: string) => render(document.getElementById('newestMessage')!, html`${text}`);

/** What is on the screen is read at once. Behind another one the open chat is as unread as any other. */
function unreadChanged({ peerId, unread, mention }: { peerId: string } & Unread) {
  const chat = findChat(peerId);
  if (!chat) return;
  if (unread && chat === activeChat() && areMessagesSeen()) markSeen(chat);
  else changeChat(peerId, { unread, mentionFlag: mention });
}

/** Moves the bar and the numbers of a drawn file; everything else of its card stays as it is. */
function showProgress(progress: { id: string; peerId: string; received: number; size: number }) {
  const chat = findChat(progress.peerId);
  const message = messageById(chat, progress.id);
  const file = message && 'file' in message ? message.file : undefined;
  if (!chat || !file) return;
  const hasBegun = file.fstate === 'downloading';
  Object.assign(file, { received: progress.received, fstate: 'downloading' });
  if (!hasBegun) return refreshBubble(chat.id, progress.id);
  const row = chat === activeChat() ? rowOf(progress.id) : null;
  if (!row) return;
  const percent = percentOf(progress);
  const bar = row.querySelector('progress');
  const text = row.querySelector('.file-sub');
  const wait = row.querySelector('.photo-wait, .voice-play');
  if (bar) bar.value = percent;
  if (text) text.textContent = downloadText(progress);
  if (wait) wait.textContent = `${percent}%`;
}
