/** Keeps people, messages and downloads current while the page runs. */
import { type StoredMessage, traitsOf } from '../../shared/messages/kinds.ts';
import type { PeerEntry } from '../../shared/people.ts';
import { peerToChat, senderOf, unknownChat } from '../people.ts';
import { countSweptPeer } from '../shell/diagnosis.ts';
import { listen } from '../shell/events.ts';
import { API, activeChat, type ChatRecord, findChat, messageChanged, state, stateChanged } from '../state.ts';
import { html } from '../ui/html.ts';
import { render } from '../ui/render.ts';
import { downloadText, percentOf } from './cards/file.ts';
import { messageById } from './log.ts';
import { previewText } from './preview.ts';
import { isChatSeen, markSeen } from './reading.ts';
import { appendMessage, refreshBubble, refreshTaskBubble, rowOf } from './timeline.ts';
import { renameDays } from './units.ts';

/** Called once, before the page reads its lists. */
export function startLiveUpdates() {
  listen(API.onPeerUpdated, peerUpdated);
  listen(API.onPeerForgotten, peerForgotten);
  listen(API.onMessageNew, messageArrived);
  listen(API.onFileProgress, showProgress);
  setInterval(timePassed, 60_000);
}

/** What the clock alone changes: who was seen how long ago, what is overdue, whose birthday it is, and "today". */
function timePassed() {
  stateChanged();
  renameDays(document.getElementById('messages')!);
}

function peerUpdated(peer: PeerEntry) {
  countSweptPeer(peer.deviceId);
  const fresh = peerToChat(peer);
  const chat = findChat(peer.deviceId);
  if (!chat) state.chats.push(fresh);
  else {
    const { name, online, ip, lastSeen, bday, avatar } = fresh;
    // An update without a picture says nothing about the known one.
    Object.assign(chat, { name, online, ip, lastSeen, bday, avatar: avatar || chat.avatar });
  }
  stateChanged();
}

function peerForgotten({ deviceId }: { deviceId: string }) {
  if (deviceId === state.activeId) return;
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
  chat.messages?.push(message);
  if (traitsOf(message).isNews) chat.preview = message;
  chat.typingUntil = 0;
  if (chat === activeChat()) show(chat, message);
  // Behind another screen the open chat is as unread as any other.
  if (chat === activeChat() && isChatSeen()) markSeen(chat);
  else countUnread(chat, message);
  if (isFetchedAtOnce(message)) API.acceptFile(message.id).catch(() => {}); // the card still offers the download
  stateChanged();
  messageChanged(message);
}

function show(chat: ChatRecord, message: StoredMessage) {
  appendMessage(chat, message);
  if (!message.out) readOut([senderOf(message) ?? chat.name, previewText(message)].join(': '));
  if (message.kind === 'task-update') refreshTaskBubble(chat, message.taskUpdate.taskId);
}

/** For screen readers: the timeline itself also changes while somebody only scrolls. */
const readOut = (text: string) => render(document.getElementById('newestMessage')!, html`${text}`);

function countUnread(chat: ChatRecord, message: StoredMessage) {
  if (message.out || !traitsOf(message).isNews) return;
  chat.unread++;
  if (state.me && message.mentions?.includes(state.me.deviceId)) chat.mentionFlag = true;
}

/** Bytes up to which pictures are fetched without a click; voice messages always are. */
const FETCHED_PICTURE = 5 * 1024 * 1024;

const isFetchedAtOnce = (message: StoredMessage): boolean =>
  (message.kind === 'voice' || (message.kind === 'image' && (message.file?.size ?? 0) <= FETCHED_PICTURE)) &&
  message.file?.fstate === 'offered';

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
