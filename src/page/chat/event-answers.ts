/** Answering an event, on its card or in the calendar. */
import type { CalendarEvent } from '../../shared/messages/kinds.ts';
import type { EventView } from '../../shared/messages/views.ts';
import { createTurns } from '../../shared/turns.ts';
import { API, answerOf } from '../state.ts';
import { fmtTime } from '../ui/format.ts';
import { t } from '../ui/texts.ts';
import { pushSentMessages } from './sent.ts';

const REMIND_BEFORE_MS = 15 * 60_000;

type AnyEvent = CalendarEvent & Pick<EventView, 'chatId' | 'msgId' | 'answers'>;

export async function answerEvent(event: AnyEvent, status: string) {
  const answer = await answerOf(API.rsvpEvent(event.chatId, event.eventId, status));
  if (!answer) return;
  pushSentMessages([answer]); // the calendar is read anew with it
  const isSoon = event.at - REMIND_BEFORE_MS <= Date.now(); // whoever says so now needs no reminder
  if (status === 'going' && event.answers.myStatus !== 'going' && !isSoon) void remindOfEvent(event);
}

/** One after the other, so that two quick answers set one reminder. */
const inTurn = createTurns(1);

/**
 * Whoever comes is reminded before it begins, or then where that is too near, once per event, whatever else they want to be
 * reminded of there.
 */
export const remindOfEvent = ({
  chatId,
  msgId,
  at,
  title,
  place,
}: Omit<AnyEvent, 'answers'>): Promise<void> =>
  inTurn(async () => {
    const remindAt = [at - REMIND_BEFORE_MS, at].find(time => time > Date.now());
    if (!remindAt) return;
    const reminders = await answerOf(API.listReminders());
    if (!reminders || reminders.some(known => known.msgId === msgId && known.at === remindAt)) return;
    const what = `${fmtTime(at)} ${title.replace(/\n/g, ' ')}`;
    const text = t('event.reminderText', { title: what }) + (place ? ` @ ${place}` : '');
    await answerOf(API.addReminder({ at: remindAt, text, chatId, msgId }));
  });
