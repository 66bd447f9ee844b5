/** What is on the screen counts as read. */
import { API, type ChatRecord, quietly } from '../state.ts';

/** Whether the open conversation is on the screen, and not behind another one. */
export const isChatSeen = (): boolean => document.getElementById('chatView')!.checkVisibility();

/** Tells the others that what is shown was read; groups don't tell. */
export function markSeen(chat: ChatRecord) {
  if (chat.kind === 'announce') void quietly(API.markAnnounceRead());
  else if (chat.kind === 'person') void quietly(API.markRead(chat.id));
}
