/** Answering an event from the calendar, whose chat may not be loaded. */
import type { EventView } from '../../shared/messages/views.ts';
import { answerEvent } from '../chat/event-answers.ts';
import { refreshSubject } from '../chat/timeline.ts';
import { findChat } from '../state.ts';
import { refreshEvents } from './events.ts';

export async function answer(event: EventView, status: string) {
  const chat = findChat(event.chatId);
  await answerEvent(event, event.answers.myStatus, status);
  await refreshEvents();
  refreshSubject(chat, event.eventId);
}
