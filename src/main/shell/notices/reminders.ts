import { randomUUID } from 'node:crypto';
import type { Reminder } from '../../../shared/bridge/shell.ts';
import { fields, isTime } from '../../../shared/fields.ts';
import { isLocalChat, SELF_CHAT_ID } from '../../../shared/messages/chats.ts';
import { excerptOf } from '../../../shared/messages/excerpt.ts';
import { isOver } from '../../../shared/messages/views.ts';
import type { Arrivals } from '../../messages/arrivals.ts';
import type { Names } from '../../messages/names.ts';
import type { Store } from '../../store/store.ts';
import { createAlarm } from './alarm.ts';
import type { Announcer } from './notices.ts';

/** Shows each reminder at its time, also one that passed while the program was closed. */
export function createReminders(
  deps: Announcer & {
    store: Pick<
      Store,
      'getReminders' | 'addReminder' | 'removeReminder' | 'getById' | 'getEvents' | 'getTitle'
    >;
    names: Pick<Names, 'chatName'>;
    arrivals: Pick<Arrivals, 'bringUp'>;
  },
) {
  const { store, names, t, toPage } = deps;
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

  /**
   * Not when an event was called off, its group was left, or the user has said no since; nor when the computer has slept
   * through it, unless the reminder was meant for afterwards.
   */
  function isWanted({ msgId = '', at }: Reminder): boolean {
    if (store.getById(msgId)?.kind !== 'event') return true;
    const event = store.getEvents().find(event => event.msgId === msgId);
    if (!event || event.answers.myStatus === 'no') return false;
    return at > event.at || !isOver(event, deps.now());
  }

  /** What the message says by now, which may be another hour than when the reminder was set. */
  function textOf({ msgId = '', text }: Reminder): string {
    const message = store.getById(msgId);
    const title = message?.kind === 'task' && store.getTitle(message);
    const isRenamed = title && title !== message.task.title;
    if (!message || !(message.edited || message.deleted || isRenamed)) return text;
    const now = isRenamed ? t('preview.task', { title }) : excerptOf(message.text);
    const words = message.deleted ? t('preview.recalled') : now;
    const name = names.chatName(message.peerId);
    const isOwn = message.out && !isLocalChat(message.peerId);
    return `${isOwn ? t('remind.fromYou', { name }) : name}: ${words}`;
  }

  /** A message was changed or recalled. Once it's deleted here, only its reminder can still tell what it said last. */
  function follow(msgId: string) {
    const about = store.getReminders().filter(reminder => reminder.msgId === msgId);
    for (const reminder of about) {
      store.removeReminder(reminder.id);
      store.addReminder({ ...reminder, text: textOf(reminder) });
    }
    if (about.length) arm();
  }

  /**
   * Of several in one chat the notice leads to its own message. The personal calendar has no conversation; there the event
   * stands on its day.
   */
  function open(reminder: Reminder) {
    const { chatId, msgId = '' } = reminder;
    const about = store.getById(msgId);
    if (chatId !== SELF_CHAT_ID) {
      deps.arrivals.bringUp(msgId, true);
      if (chatId) toPage.onOpenChat(chatId);
    } else if (about?.kind === 'event') toPage.onOpenDay(about.event.at);
  }

  function fire(reminder: Reminder) {
    store.removeReminder(reminder.id);
    if (!isWanted(reminder)) return;
    deps.notices.raise({
      title: t('notify.reminderTitle'),
      get body() {
        return textOf(reminder);
      },
      open: () => open(reminder),
      flash: true,
      isOutdated: () => !isWanted(reminder),
    });
    toPage.onReminderFired(reminder);
    deps.arrivals.bringUp(reminder.msgId ?? ''); // whoever is away may never see the notice
  }

  /** Answers the whole list, unchanged when the reminder has no real time or no text. */
  function add(draft: unknown): Reminder[] {
    const { at, text, chatId, msgId } = fields(draft);
    if (isTime(at) && typeof text === 'string') {
      store.addReminder({
        id: randomUUID(),
        at,
        text,
        ...(typeof chatId === 'string' && { chatId }),
        ...(typeof msgId === 'string' && { msgId }),
      });
      arm();
    }
    return store.getReminders();
  }

  function remove(id: unknown) {
    if (typeof id === 'string') store.removeReminder(id);
    arm();
  }

  return { arm, add, remove, follow, stop: alarm.stop };
}
export type Reminders = ReturnType<typeof createReminders>;
