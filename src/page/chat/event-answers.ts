/** Answering an event, on its card or in the calendar. */
import type { CalendarEvent } from '../../shared/messages/kinds.ts';
import { type EventState, eventStateOf } from '../../shared/messages/tallies.ts';
import { createTurns } from '../../shared/turns.ts';
import { API, answerOf, findChat } from '../state.ts';
import { t } from '../ui/texts.ts';
import { messageById, messagesAbout } from './log.ts';

/** What the loaded messages of its chat say about an event. */
export const answersTo = (chatId: string, eventId: string): EventState =>
  eventStateOf(messagesAbout(findChat(chatId), eventId), eventId);

const REMIND_BEFORE_MS = 15 * 60_000;

type EventMessage = CalendarEvent & { chatId: string; msgId: string };

/** Settles when the answer is there to be shown. */
export async function answerEvent(event: EventMessage, before: EventState['myStatus'], status: string) {
  const { chatId, eventId } = event;
  const answer = await answerOf(API.rsvpEvent(chatId, eventId, status));
  if (!answer) return;
  // The personal calendar has no conversation; another's newest page may have been asked for meanwhile, and holds it then.
  const chat = findChat(chatId);
  if (chat && !messageById(chat, answer.id)) chat.messages?.push(answer);
  if (status === 'going' && before !== 'going') void inTurn(() => calEnsureEventReminder(event));
}

/** One after the other, so that two quick answers set one reminder. */
const inTurn = createTurns(1);

/** Who says that they come is reminded, once per event. */
async function calEnsureEventReminder({ chatId, msgId, at, title, place }: EventMessage) {
  const remindAt = at - REMIND_BEFORE_MS;
  if (remindAt <= Date.now()) return;
  const reminders = await answerOf(API.listReminders());
  if (!reminders || reminders.some(reminder => reminder.msgId === msgId)) return;
  const text = t('event.reminderText', { title: title.replace(/\n/g, ' ') }) + (place ? ` @ ${place}` : '');
  await answerOf(API.addReminder({ at: remindAt, text, chatId, msgId }));
}
