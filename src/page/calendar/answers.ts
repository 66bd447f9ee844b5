/** The answers to events are messages in their chats, and those are read only when somebody needs them. */
import { SELF_CHAT_ID } from '../../shared/messages/chats.ts';
import type { EventView } from '../../shared/messages/views.ts';
import { type AnswerLog, answerEvent } from '../chat/event-answers.ts';
import { loadNewest } from '../chat/open.ts';
import { refreshSubject } from '../chat/timeline.ts';
import { findChat, quietly } from '../state.ts';
import { calendarChanged } from './view.ts';

/** The personal calendar isn't a conversation, but has answers all the same. */
const personal: AnswerLog = { id: SELF_CHAT_ID, messages: null };
export const answerLog = (chatId: string): AnswerLog | undefined =>
  chatId === SELF_CHAT_ID ? personal : findChat(chatId);

let isLoading = false;

/** Loads the newest messages of the events' chats, as opening those would. */
export async function calEnsureChats(events: EventView[]) {
  const missing = [...new Set(events.map(({ chatId }) => chatId))]
    .map(answerLog)
    .filter(log => log && !log.messages);
  if (isLoading || !missing.length) return;
  isLoading = true;
  let isLoaded = true;
  for (const log of missing) isLoaded &&= await loadNewest(log!, quietly);
  isLoading = false;
  if (isLoaded) calendarChanged(); // after a failure that would ask again at once
}

export async function answer(event: EventView, status: string) {
  const log = answerLog(event.chatId);
  if (!log) return;
  await answerEvent(log, event, status);
  const chat = findChat(event.chatId);
  if (chat) refreshSubject(chat, event.eventId);
  calendarChanged();
}
