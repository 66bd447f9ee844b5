import { randomUUID } from 'node:crypto';
import type { ToPage } from '../../shared/bridge/index.ts';
import type { Reminder } from '../../shared/bridge/shell.ts';
import { fields } from '../../shared/fields.ts';
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { eventStateOf } from '../../shared/messages/tallies.ts';
import type { EventView } from '../../shared/messages/views.ts';
import { createAlarm } from './alarm.ts';
import type { Translate } from './localizer.ts';
import type { Notices } from './notices.ts';

/** Shows each reminder at its time, also one that passed while the program was closed. */
export function createReminders(deps: {
  store: {
    /** Earliest first. */
    getReminders: () => Reminder[];
    addReminder: (reminder: Reminder) => void;
    removeReminder: (id: string) => void;
    getById: (messageId: string) => StoredMessage | undefined;
    getMessages: (chatId: string) => StoredMessage[];
    getEvents: () => Pick<EventView, 'msgId'>[];
  };
  notices: Pick<Notices, 'raise'>;
  t: Translate;
  now: () => number;
  toPage: Pick<ToPage, 'onOpenChat' | 'onReminderFired'>;
}) {
  const { store, toPage } = deps;
  const alarm = createAlarm(deps.now);

  /** Waits for the earliest one. */
  function arm() {
    const [next] = store.getReminders();
    if (!next) return alarm.stop();
    alarm.set(next.at, () => {
      fire(next);
      arm();
    });
  }

  /** Not when an event was called off, its group was left, or the user has said no since. */
  function isWanted({ msgId = '', chatId = '' }: Reminder): boolean {
    const about = store.getById(msgId);
    if (about?.kind !== 'event') return true;
    const { myStatus } = eventStateOf(store.getMessages(chatId), about.event.eventId);
    return myStatus !== 'no' && store.getEvents().some(event => event.msgId === msgId);
  }

  function fire(reminder: Reminder) {
    const { chatId } = reminder;
    store.removeReminder(reminder.id);
    if (!isWanted(reminder)) return;
    deps.notices.raise({
      title: deps.t('notify.reminderTitle'),
      body: reminder.text,
      open: () => chatId && toPage.onOpenChat(chatId),
      flash: true,
    });
    toPage.onReminderFired(reminder);
  }

  /** Answers the whole list, unchanged when the reminder has no real time or no text. */
  function add(draft: unknown): Reminder[] {
    const { at, text, chatId, msgId } = fields(draft);
    if (Number.isFinite(at) && typeof text === 'string') {
      store.addReminder({
        id: randomUUID(),
        at: at as number,
        text,
        ...(typeof chatId === 'string' && { chatId }),
        ...(typeof msgId === 'string' && { msgId }),
      });
      arm();
    }
    return store.getReminders();
  }

  return { arm, add, stop: alarm.stop };
}
