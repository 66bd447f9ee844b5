/** Views over the whole log: the items that users share are nowhere else than in its messages. */
import { ANNOUNCE_CHAT_ID, isAiPeer, isLocalChat } from '../../shared/messages/chats.ts';
import { type Message, type StoredMessage, traitsOf } from '../../shared/messages/kinds.ts';
import { authorOf } from '../../shared/messages/log.ts';
import { taskAfter } from '../../shared/messages/tasks.ts';
import type { DailyActivity, EventView, TaskView } from '../../shared/messages/views.ts';
import type { MessageLog } from './message-log.ts';
import { newestOf } from './search.ts';

const originOf = (message: StoredMessage) => ({
  chatId: message.peerId,
  msgId: message.id,
  createdBy: authorOf(message),
  creatorName: message.out ? undefined : message.senderName,
  ts: message.ts,
});

/**
 * By deadline, those without one last; then the newest first. An update counts in whatever chat it stands. With an id
 * only that task is worked out, which costs little beside all of them.
 */
export function tasksOf(log: MessageLog, only?: string): TaskView[] {
  const updates = new Map<string, Message<'task-update'>[]>();
  for (const update of log.ofKind('task-update')) {
    const { taskId } = update.taskUpdate;
    if (only !== undefined && taskId !== only) continue;
    const known = updates.get(taskId);
    if (known) known.push(update);
    else updates.set(taskId, [update]);
  }
  const tasks = new Map<string, TaskView>();
  for (const message of log.ofKind('task')) {
    const { taskId } = message.task;
    if (only !== undefined && taskId !== only) continue;
    const changes = updates.get(taskId) ?? [];
    const updatedTs = changes.reduce((newest, { ts }) => Math.max(newest, ts), message.ts);
    tasks.set(taskId, Object.assign(taskAfter(message.task, changes), originOf(message), { updatedTs }));
  }
  const due = (task: TaskView) => task.deadline || Number.POSITIVE_INFINITY;
  return [...tasks.values()].sort((a, b) => (due(a) === due(b) ? b.ts - a.ts : due(a) - due(b)));
}

/** Earliest first. */
export const eventsOf = (log: MessageLog): EventView[] =>
  [...log.ofKind('event')]
    .map(message => Object.assign({}, message.event, originOf(message)))
    .sort((a, b) => a.at - b.at);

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

/** The newest texts that a test takes, but for announcements and what the assistant was asked. */
export function recentTexts(
  log: MessageLog,
  takes: (message: StoredMessage) => boolean,
  limit: number,
): StoredMessage[] {
  const chats = [...log.chats.values()].filter(({ id }) => !isAiPeer(id) && id !== ANNOUNCE_CHAT_ID);
  return newestOf(chats, limit, m => m.kind === 'text' && !m.deleted && !!m.text && takes(m));
}
