/** Answering an event, on its card or in the calendar. */
import type { CalendarEvent } from '../../shared/messages/kinds.ts';
import { type EventState, eventStateOf } from '../../shared/messages/tallies.ts';
import { createTurns } from '../../shared/turns.ts';
import { API, answerOf, type ChatRecord } from '../state.ts';
import { t } from '../ui/texts.ts';
import { messageById, messagesAbout } from './log.ts';

/** Where the answers are: a conversation, or the personal calendar, which has no record. */
export type AnswerLog = Pick<ChatRecord, 'id' | 'messages' | 'hasMoreOlder'>;

/** What the loaded messages of its chat say about an event. */
export const answersTo = (log: AnswerLog | undefined, eventId: string): EventState =>
  eventStateOf(messagesAbout(log, eventId), eventId);

const REMIND_BEFORE_MS = 15 * 60_000;

type EventMessage = CalendarEvent & { msgId: string };

/** Settles when the answer is there to be shown. */
export async function answerEvent(log: AnswerLog, event: EventMessage, status: string) {
  const wasGoing = answersTo(log, event.eventId).myStatus === 'going';
  const answer = await answerOf(API.rsvpEvent(log.id, event.eventId, status));
  if (!answer) return;
  // The newest page may have been asked for meanwhile, and holds it then.
  if (!messageById(log, answer.id)) log.messages?.push(answer);
  if (status === 'going' && !wasGoing) void inTurn(() => calEnsureEventReminder(log.id, event));
}

/** One after the other, so that two quick answers set one reminder. */
const inTurn = createTurns(1);

/** Who says that they come is reminded, once per event. */
async function calEnsureEventReminder(chatId: string, event: EventMessage) {
  const { at, title, place, msgId } = event;
  const remindAt = at - REMIND_BEFORE_MS;
  if (remindAt <= Date.now()) return;
  const reminders = await answerOf(API.listReminders());
  if (!reminders || reminders.some(reminder => reminder.msgId === msgId)) return;
  const text = t('event.reminderText', { title: title.replace(/\n/g, ' ') }) + (place ? ` @ ${place}` : '');
  await answerOf(API.addReminder({ at: remindAt, text, chatId, msgId }));
}
