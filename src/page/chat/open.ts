/** Opening a conversation. */
import { isAiPeer, isNoteChat } from '../../shared/messages/chats.ts';
import { placeTs } from '../../shared/messages/log.ts';
import { setRail } from '../shell/modes.ts';
import {
  API,
  activeChat,
  answerOf,
  type ChatRecord,
  findChat,
  state,
  stateChanged,
  type WindowMode,
} from '../state.ts';
import { closePopup } from '../ui/menu.ts';
import { everyFrame } from '../ui/on.ts';
import { leaveComposer } from './composer/composer.ts';
import { composerText, field, focusComposer, restoreDraft } from './composer/writing.ts';
import { readDetails } from './details.ts';
import { stopVoicePlayback } from './files/voice-player.ts';
import { messageById } from './log.ts';
import { firstNewIn, isChatSeen, lateIn, markSeen, opening } from './reading.ts';
import { foldTexts } from './timeline/format.ts';
import { fetchOlder, fillTimeline, renderMessages } from './timeline/history.ts';
import { findMessage, focusMessage, goBackTo } from './timeline/jump.ts';
import { arriveAtFound, catchUp, isInView, type Place, placeNow, READ_ABOVE } from './timeline/scroll.ts';
import { closeMsgSearch } from './timeline/search-in-chat.ts';

/** Notes and the assistant's chats have screens of their own, beside the one of the chats with colleagues. */
const homeOf = (chatId: string): WindowMode =>
  isNoteChat(chatId) ? 'notes' : isAiPeer(chatId) ? 'assistant' : 'chat';
const isOpenIn = (mode: WindowMode) => !!state.activeId && homeOf(state.activeId) === mode;

type Resumed = 'chat' | 'notes';
/** What was open when the chats with colleagues, or the notes, were left. */
const before: { [mode in Resumed]?: { chatId: string; place: Place | null } } = {};
export function rememberChat(left: Resumed) {
  if (isOpenIn(left)) before[left] = { chatId: state.activeId!, place: placeNow() };
}

/**
 * Whoever comes back to the chats with colleagues, or to the notes, finds the one that was open, at the same place. Only in
 * the next frame, since another one may be about to open.
 */
export const resumeChat = everyFrame(() => {
  const mode = state.railMode;
  if (mode !== 'chat' && mode !== 'notes') return seeChat();
  const last = before[mode];
  if (isOpenIn(mode)) seeChat();
  else if (last && findChat(last.chatId)) void openChat(last.chatId, last);
  else if (mode === 'chat' && state.activeId) closeChat();
});

/**
 * Opens a conversation on its screen; settles when its newest messages are drawn. Nothing changes for an id without a
 * conversation, and when the user stays because of unsaved work. Whoever only comes back stays on what brought them.
 * Others may come for one of its messages.
 */
export async function openChat(
  chatId: string,
  back?: { place: Place | null } | null,
  messageId?: string,
): Promise<void> {
  const chat = findChat(chatId);
  if (!chat) return;
  const home = homeOf(chatId);
  if (home !== state.railMode && !(await setRail(home))) return;
  const isOther = chat.id !== state.activeId;
  if (isOther) {
    leaveChat();
    state.activeId = chat.id;
  }
  const place = back ? back.place : isOther || !chat.unread ? null : placeNow();
  opening.chat = chat;
  showView(chat);
  if (isOther) restoreDraft();
  stateChanged();
  if (!back) focusComposer(); // what is typed while the messages are on their way is for this chat
  if (!chat.messages) {
    if (isOther) renderMessages(chat); // takes the other chat's messages away
    if (!(await loadNewest(chat)) || chat !== activeChat()) return;
  }
  renderMessages(chat);
  const wanted = messageId ?? lateIn(chat)?.id ?? chat.again?.id;
  if (wanted) {
    await findMessage(chat, wanted);
    if (chat !== activeChat()) return;
    arriveAtFound();
  } else await goToNew(chat, place);
  if (chat !== activeChat()) return;
  opening.chat = null;
  markSeen(chat, wanted);
  stateChanged();
  await Promise.all([readDetails(chat), fillTimeline(chat)]);
  if (chat === activeChat()) hearReminder(); // of one behind new messages the page has heard only now
}

/** Goes to where the new messages begin, or on to where the user was reading them. Without any, back to what was read. */
async function goToNew(chat: ChatRecord, place: Place | null) {
  const { unread, seenTs } = chat;
  const isFurtherUp = () => placeTs(chat.messages![0]!) > seenTs!;
  if (unread && seenTs !== undefined)
    while (chat.messages?.length && isFurtherUp() && (await fetchOlder(chat)));
  if (chat !== activeChat()) return;
  const first = firstNewIn(chat);
  const read = messageById(chat, place?.messageId);
  if (place && (!unread || (first && read && placeTs(read) >= placeTs(first)))) goBackTo(place);
  else if (first && !isInView(first)) goBackTo({ messageId: first.id, top: READ_ABOVE });
}

/**
 * Opens a chat and goes to one of its messages, loading older pages until it is there. Whoever came by keys goes on at the
 * message, unless they have begun something else meanwhile.
 */
export async function openChatAtMessage(chatId: string, messageId: string) {
  const isByKey = document.activeElement!.matches(':focus-visible');
  await openChat(chatId, null, messageId);
  const chat = activeChat();
  const isWaiting = document.activeElement === field() && !composerText();
  if (isByKey && chat?.id === chatId && isChatSeen() && isWaiting) focusMessage(messageById(chat, messageId));
}

/** Closes the open conversation, when it no longer exists. */
export function closeChat() {
  leaveChat();
  state.activeId = null;
  showView(null);
  stateChanged();
}

function leaveChat() {
  closePopup(); // a notice that is clicked opens another chat below the menu of a message
  if (state.activeId) leaveComposer(state.activeId);
  stopVoicePlayback();
  closeMsgSearch();
  foldTexts();
}

function showView(chat: ChatRecord | null) {
  const view = document.getElementById('chatView')!;
  view.hidden = !chat;
  view.classList.toggle('note-page', chat?.kind === 'note');
  view.classList.toggle('assistant-page', chat?.kind === 'assistant');
  document.getElementById('emptyState')!.hidden = !!chat;
}

async function loadNewest(chat: ChatRecord): Promise<boolean> {
  const page = await answerOf(API.getMessages(chat.id));
  if (!page) return false;
  // Another opening of the same chat may have been faster.
  chat.messages ??= page.items;
  chat.hasMoreOlder = page.hasMore;
  return true;
}

/**
 * The open conversation is there to be seen again: what has arrived meanwhile is read now. Only in the next frame, for
 * whoever brought the window back may be about to open another one.
 */
export const seeChat = everyFrame(() => {
  const chat = activeChat();
  if ((!chat?.unread && !chat?.changed) || chat.again) return;
  catchUp();
  markSeen(chat);
  stateChanged();
});

/**
 * A reminder rings at its hour, whoever is away from a chat that is on the screen: its mark stays until they do something
 * here and have its message before them. Only in the next frame, for a click on the mark leads there.
 */
export const hearReminder = everyFrame(() => {
  const chat = activeChat();
  if (!chat?.again) return;
  markSeen(chat);
  if (!chat.again) stateChanged();
});
