/** Opening a conversation. */
import { isNoteChat } from '../../shared/messages/chats.ts';
import { setRailNow } from '../shell/modes.ts';
import { API, activeChat, answerOf, type ChatRecord, findChat, state, stateChanged } from '../state.ts';
import { everyFrame } from '../ui/on.ts';
import { enterComposer, leaveComposer } from './composer.ts';
import { refreshNotes } from './own-chats.ts';
import { updatePinBar } from './pins.ts';
import { markSeen } from './reading.ts';
import { closeMsgSearch } from './search-in-chat.ts';
import { fillTimeline, renderMessages } from './timeline.ts';
import { stopVoicePlayback } from './voice-player.ts';
import { focusComposer } from './writing.ts';

/** What was open before the notes; whoever leaves them for the chats finds it again. */
let beforeNotes: string | null = null;

/** Opens a conversation; settles when its newest messages are drawn. An id without a conversation changes nothing. */
export async function openChat(chatId: string): Promise<void> {
  if (isNoteChat(chatId) && !findChat(chatId)) await refreshNotes();
  const chat = findChat(chatId);
  if (!chat) return;
  const isOther = chat.id !== state.activeId;
  if (isOther) {
    if (chat.kind === 'note' && activeChat()?.kind !== 'note') beforeNotes = state.activeId;
    leaveChat();
    state.activeId = chat.id;
  }
  if (state.railMode === 'today') setRailNow('chat');
  showView(chat);
  if (isOther) enterComposer();
  stateChanged();
  focusComposer(); // what is typed while the messages are on their way is for this chat
  if (!chat.messages) {
    if (isOther) renderMessages(chat); // takes the other chat's messages away
    if (!(await loadNewest(chat)) || chat !== activeChat()) return;
  }
  renderMessages(chat);
  markSeen(chat);
  stateChanged();
  await Promise.all([updatePinBar(chat), fillTimeline(chat)]);
}

/** Closes the open conversation, when it no longer exists. */
export function closeChat() {
  leaveChat();
  state.activeId = null;
  showView(null);
  stateChanged();
}

function leaveChat() {
  if (state.activeId) leaveComposer(state.activeId);
  stopVoicePlayback();
  closeMsgSearch();
}

function showView(chat: ChatRecord | null) {
  const view = document.getElementById('chatView')!;
  view.hidden = !chat;
  view.classList.toggle('note-page', chat?.kind === 'note');
  document.getElementById('emptyState')!.hidden = !!chat;
}

/** For other screens, too, that need to know what is in a chat; `settle` says what becomes of a failure. */
export async function loadNewest(
  chat: Pick<ChatRecord, 'id' | 'messages' | 'hasMoreOlder'>,
  settle: typeof answerOf = answerOf,
): Promise<boolean> {
  const page = await settle(API.getMessages(chat.id));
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
  if (chat?.kind === 'note' && state.railMode === 'chat')
    return void (beforeNotes && findChat(beforeNotes) ? openChat(beforeNotes) : closeChat());
  if (!chat?.unread) return;
  markSeen(chat);
  stateChanged();
});
