/** Views over the whole log. */
import { ANNOUNCE_CHAT_ID, isLocalChat } from '../../shared/messages/chats.ts';
import { type StoredMessage, traitsOf } from '../../shared/messages/kinds.ts';
import type { DailyActivity } from '../../shared/messages/views.ts';
import type { MessageLog } from './message-log.ts';
import { newestOf } from './search.ts';

/** What went on between colleagues from `start` to before `end`. */
export function activityOf(log: MessageLog, start: number, end: number): DailyActivity {
  const activity: DailyActivity = { chats: 0, messages: 0, calls: 0 };
  for (const chat of log.chats.values()) {
    if (isLocalChat(chat.id) || chat.id === ANNOUNCE_CHAT_ID) continue;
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
/** Without announcements and what stays on this device. */
const chatsWithOthers = (log: MessageLog) =>
  [...log.chats.values()].filter(({ id }) => !isLocalChat(id) && id !== ANNOUNCE_CHAT_ID);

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
