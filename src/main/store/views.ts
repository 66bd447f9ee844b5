/** Views over the whole log. */
import { isWithOthers } from '../../shared/messages/chats.ts';
import { type StoredMessage, traitsOf } from '../../shared/messages/kinds.ts';
import type { DailyActivity } from '../../shared/messages/views.ts';
import type { MessageLog } from './message-log.ts';
import { newestOf } from './search.ts';

/** What went on between colleagues from `start` to before `end`. */
export function activityOf(log: MessageLog, start: number, end: number): DailyActivity {
  const activity: DailyActivity = { chats: 0, messages: 0, calls: 0 };
  for (const chat of chatsWithOthers(log)) {
    const before = activity.messages;
    for (const message of chat.since(start)) {
      if (message.ts >= end) break;
      if (message.deleted || !traitsOf(message).isActivity) continue;
      activity.messages++;
      if (message.kind === 'call-log') activity.calls++;
    }
    if (activity.messages > before) activity.chats++;
  }
  return activity;
}

const isText = (message: StoredMessage): boolean =>
  message.kind === 'text' && !message.deleted && !!message.text;
const chatsWithOthers = (log: MessageLog) => [...log.chats.values()].filter(({ id }) => isWithOthers(id));

/** What was written in them, to be gone through while messages come and go. */
export function* textsOf(log: MessageLog): Generator<StoredMessage> {
  for (const chat of chatsWithOthers(log))
    for (const message of chat.all()) if (isText(message)) yield message;
}

/** The newest that a test takes. */
export const recentTexts = (
  log: MessageLog,
  takes: (message: StoredMessage) => boolean,
  limit: number,
): StoredMessage[] => newestOf(chatsWithOthers(log), limit, message => isText(message) && takes(message));
