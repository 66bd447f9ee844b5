/** Keeps messages current: new ones, what becomes of the others, and the files that come with them. */
import { fileOf, type StoredMessage } from '../../../shared/messages/kinds.ts';
import { changeQuote, setQuote } from '../../../shared/messages/quotes.ts';
import type { Unread } from '../../../shared/messages/views.ts';
import { writerOf } from '../../people.ts';
import { listen } from '../../shell/events.ts';
import { API, activeChat, changeChat, findChat, messageChanged, stateChanged } from '../../state.ts';
import { html } from '../../ui/html.ts';
import { render } from '../../ui/render.ts';
import { addMessage, showLast } from '../add-message.ts';
import { textGone } from '../assistance.ts';
import { leaveMessage } from '../composer/writing.ts';
import { silenceVoice } from '../files/voice-player.ts';
import { messageById, messagesQuoting, refOf } from '../log.ts';
import { seeChat } from '../open.ts';
import { previewText } from '../preview.ts';
import { markSeen } from '../reading.ts';
import { takeChat, unknownChat, waitingIn } from '../records.ts';
import { refreshAfterChange, refreshBubble } from '../timeline/timeline.ts';

/** Called once, before the page reads its lists. */
export function followMessages() {
  listen(API.onMessageNew, messageArrived);
  listen(API.onUnread, unreadChanged);
  listen(API.onMessageState, ({ peerId, id, ...delivery }) => {
    changeMessage(peerId, id, delivery);
    refreshBubble(peerId, id);
  });
  listen(API.onFileUpdate, ({ peerId, id, file }) => {
    changeMessage(peerId, id, { file });
    refreshBubble(peerId, id);
  });
  listen(API.onMessageDeleted, ({ peerId, id, ...calledOff }) => {
    const chat = findChat(peerId);
    if (chat?.preview && refOf(chat.preview)) void showLast(chat); // it may have answered this
    for (const quoting of messagesQuoting(chat, id)) setQuote(quoting, '');
    rewriteMessage(peerId, id, { deleted: true, text: '', file: undefined, ...calledOff });
    leaveMessage({ peerId, id });
    silenceVoice(id);
  });
  listen(API.onMessageEdited, ({ peerId, id, text, editedTs }) => {
    for (const quoting of messagesQuoting(findChat(peerId), id)) changeQuote(quoting, text);
    rewriteMessage(peerId, id, { text, editedTs, edited: true }, 'text');
  });
  listen(API.onFileProgress, ({ peerId, id, received }) => {
    const file = fileOf(messageById(findChat(peerId), id));
    if (!file) return;
    Object.assign(file, { received, fstate: 'downloading' });
    refreshBubble(peerId, id);
  });
  listen(API.onPinned, ({ chatId, refId, on }) => {
    messageChanged(changeMessage(chatId, refId, { pinned: on }) ?? { peerId: chatId });
  });
}

function messageArrived(message: StoredMessage) {
  const chat = findChat(message.peerId) ?? takeChat(unknownChat(message));
  chat.typingUntil = 0;
  addMessage(message);
  if (chat === activeChat() && !message.out)
    readOut([writerOf(message, chat), previewText(message)].join(': '));
}

/** For screen readers: the timeline itself also changes while somebody only scrolls. */
const readOut = (text: string) => render(document.getElementById('newestMessage')!, html`${text}`);

/** What is on the screen is read at once. Behind another one the open chat is as unread as any other. */
function unreadChanged({ peerId, ...unread }: { peerId: string } & Unread) {
  const chat = findChat(peerId);
  if (!chat) return;
  changeChat(peerId, waitingIn(unread));
  if (chat !== activeChat() || unread.again) return; // a reminder rings at its hour, whoever is there
  // Whoever reads at the end needn't go up to what a notice has told them.
  if (unread.told) markSeen(chat, unread.told);
  // What came late, or with many others, is seen only once it is drawn.
  if (unread.late || unread.unread > 1) seeChat();
  else if (unread.unread || unread.changed) markSeen(chat);
}

/** Its author, here or elsewhere, has changed it or taken it back. */
function rewriteMessage(chatId: string, id: string, change: object, kind?: 'text') {
  textGone(id);
  const message = changeMessage(chatId, id, change);
  const chat = findChat(chatId);
  if (chat && message) refreshAfterChange(chat, message);
  for (const quoting of messagesQuoting(chat, id)) refreshBubble(chatId, quoting.id);
  messageChanged(message ?? { peerId: chatId, kind });
}

/** Changes a message where it is loaded, and the list's preview of it. */
function changeMessage(chatId: string, id: string, change: object): StoredMessage | undefined {
  const chat = findChat(chatId);
  const message = messageById(chat, id);
  if (message) Object.assign(message, change);
  for (const named of [chat?.preview, chat?.late, chat?.newest, chat?.again])
    if (named?.id === id) Object.assign(named, change);
  stateChanged();
  return message;
}
