/** Keeps messages current: new ones, what becomes of the others, and the files that come with them. */
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import type { Unread } from '../../../shared/messages/views.ts';
import { senderOf, unknownChat } from '../../people.ts';
import { listen } from '../../shell/events.ts';
import { API, activeChat, changeChat, findChat, messageChanged, state, stateChanged } from '../../state.ts';
import { html } from '../../ui/html.ts';
import { render } from '../../ui/render.ts';
import { addMessage } from '../add-message.ts';
import { textGone } from '../assistance.ts';
import { downloadText, percentOf } from '../cards/file.ts';
import { leaveMessage } from '../composer/writing.ts';
import { silenceVoice } from '../files/voice-player.ts';
import { messageById } from '../log.ts';
import { previewText } from '../preview.ts';
import { areMessagesSeen, markSeen } from '../reading.ts';
import { rowOf } from '../timeline/blocks.ts';
import { refreshAfterChange, refreshBubble, updateMessageDom } from '../timeline/timeline.ts';

/** Called once, before the page reads its lists. */
export function followMessages() {
  listen(API.onMessageNew, messageArrived);
  listen(API.onUnread, unreadChanged);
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
  listen(API.onFileProgress, showProgress);
  listen(API.onPinned, ({ chatId, refId, on }) => {
    messageChanged(changeMessage(chatId, refId, { pinned: on }) ?? { peerId: chatId });
  });
}

function messageArrived(message: StoredMessage) {
  let chat = findChat(message.peerId);
  if (!chat) {
    chat = unknownChat(message);
    state.chats.push(chat);
  }
  chat.typingUntil = 0;
  addMessage(message);
  if (chat === activeChat() && !message.out)
    readOut([senderOf(message) ?? chat.name, previewText(message)].join(': '));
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

/** Its author, here or elsewhere, has changed it or taken it back. */
function rewriteMessage(chatId: string, id: string, change: object, kind?: 'text') {
  textGone(id);
  const message = changeMessage(chatId, id, change);
  const chat = findChat(chatId);
  if (chat && message) refreshAfterChange(chat, message);
  messageChanged(message ?? { peerId: chatId, kind });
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
