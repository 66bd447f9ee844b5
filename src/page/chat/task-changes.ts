/** What becomes of a task after it was given. */
import { type Message, type StoredMessage, wordsOf } from '../../shared/messages/kinds.ts';
import {
  type ChecklistItem,
  changesOnlySteps,
  changesStatus,
  type TaskState,
  taskAfter,
  wordsOfTask,
} from '../../shared/messages/tasks.ts';
import { nameNow } from '../people.ts';
import { findChat, state } from '../state.ts';
import { fmtDateTime } from '../ui/format.ts';
import { t } from '../ui/texts.ts';
import { messagesAbout, subjectMessage } from './log.ts';

type Update = Message<'task-update'>;

/** The loaded changes of a task, in list order. */
const taskUpdates = (chatId: string, taskId: string): Update[] =>
  messagesAbout(findChat(chatId), taskId).filter(
    (m: StoredMessage): m is Update => m.kind === 'task-update' && !m.deleted,
  );

/** The task as its card shows it; an update from before the task changes nothing. */
export const taskStateOf = (message: Message<'task'>): TaskState =>
  taskAfter(
    message.task,
    taskUpdates(message.peerId, message.task.taskId).filter(update => update.ts >= message.ts),
  );

const VERBS = {
  open: 'service.taskVerbOpen',
  doing: 'service.taskVerbMoved',
  done: 'service.taskVerbDone',
  cancelled: 'service.taskVerbCancelled',
} as const;

/** The steps as they are with this change and those above it, of which its author may not have known yet. */
function stepsAt(message: Update): ChecklistItem[] {
  const { taskId, checklist } = message.taskUpdate;
  const updates = taskUpdates(message.peerId, taskId);
  const place = updates.findIndex(({ id }) => id === message.id);
  const above = place < 0 ? updates : updates.slice(0, place);
  return taskAfter({ taskId, title: '', checklist: checklist ?? [] }, [...above, message]).checklist ?? [];
}

/** What a change means for the others. Of one that leaves the status alone they want to know whose the task is, and till when. */
function verbOf(message: Update, isSame: boolean): string {
  const { taskUpdate, out, from, peerId } = message;
  const { status, assignee, assigneeName, deadline } = taskUpdate;
  const author = out ? state.me?.deviceId : (from ?? peerId);
  if (assignee && assignee === author && (isSame || status === 'doing')) return t('service.taskVerbDoing');
  if (!isSame) return t(VERBS[status] ?? 'service.taskVerbDefault');
  const steps = changesOnlySteps(taskUpdate) ? stepsAt(message) : [];
  if (steps.length) {
    const done = steps.filter(step => step.done).length;
    return t('service.taskVerbSteps', { done, total: steps.length });
  }
  const name = assignee && nameNow(assignee, assigneeName ?? undefined);
  if (name) return t('service.taskVerbGiven', { name });
  return deadline ? t('service.taskVerbDue', { time: fmtDateTime(deadline) }) : t('service.taskVerbEdited');
}

/** Fills in what isn't loaded here: a task may have been given months ago. */
export const allTasks: { titleOf?: (taskId: string) => string | undefined } = {};

/** What a task is called now, whatever it was called when it was given. */
export function taskTitle(chatId: string, taskId: string): string | undefined {
  const given = subjectMessage(findChat(chatId), taskId);
  if (given?.kind === 'task') return taskStateOf(given).title;
  const title = allTasks.titleOf?.(taskId);
  // A change that has just come is loaded here first.
  return title && taskAfter({ taskId, title }, taskUpdates(chatId, taskId)).title;
}

/** What a search looks through. */
export function wordsNow(message: StoredMessage): string {
  if (message.kind !== 'task') return wordsOf(message);
  const now = taskStateOf(message);
  return wordsOfTask({ ...now, title: taskTitle(message.peerId, now.taskId) ?? now.title });
}

/** What its author has done with which task, to stand behind their name. */
export function taskChange(message: Update): string {
  const { taskId, status } = message.taskUpdate;
  const before = taskUpdates(message.peerId, taskId)
    .filter(update => update.id !== message.id && update.ts <= message.ts)
    .reduce<Update | null>((last, update) => (last && last.ts > update.ts ? last : update), null);
  const task = subjectMessage(findChat(message.peerId), taskId);
  const isSame =
    !changesStatus(message.taskUpdate) || status === (before?.taskUpdate.status ?? (task && 'open'));
  const title = !task?.deleted && taskTitle(message.peerId, taskId);
  return `${verbOf(message, isSame)}${title ? `: “${title}”` : ''}`;
}
