/** What is on the screen counts as read. */
import { API, type ChatRecord, quietly } from '../state.ts';

/** Whether the open conversation is on the screen, and not behind another one. */
export const isChatSeen = (): boolean => document.getElementById('chatView')!.checkVisibility();

/** What is shown was read: nothing waits there any more, and its author hears of it, but for a group. */
export function markSeen(chat: ChatRecord) {
  if (chat.kind === 'announce') void quietly(API.markAnnounceRead());
  else if (chat.kind === 'person' || chat.kind === 'group') void quietly(API.markRead(chat.id));
}
