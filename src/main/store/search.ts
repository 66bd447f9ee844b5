import { type Message, type StoredMessage, wordsOf } from '../../shared/messages/kinds.ts';
import { latest, placeTs } from '../../shared/messages/log.ts';
import { notebookText } from '../../shared/messages/notebook.ts';
import { soughtBy } from '../../shared/messages/search.ts';
import { type TaskDetails, taskAfter, wordsOfTask } from '../../shared/messages/tasks.ts';
import type { ChatLog } from './chat-log.ts';
import type { MessageLog } from './message-log.ts';

/** The newest messages that a test takes, newest first; equal times stay in the order of the chats. */
export function newestOf(
  chats: Iterable<ChatLog>,
  limit: number,
  takes: (message: StoredMessage) => boolean,
): StoredMessage[] {
  let found: StoredMessage[] = [];
  /** Nothing older can be among the answers. */
  let oldest = Number.NEGATIVE_INFINITY;
  const best = () => found.sort((a, b) => b.ts - a.ts).slice(0, limit);
  for (const chat of chats) {
    const here: StoredMessage[] = [];
    for (const message of chat.backwards()) {
      if (message.ts < oldest || (here.length >= limit && message.ts < here.at(-1)!.ts)) break;
      if (takes(message)) here.push(message);
    }
    found = found.concat(here.reverse());
    if (found.length < 2 * limit) continue;
    found = best();
    oldest = found.at(-1)?.ts ?? oldest;
  }
  return best().sort((a, b) => placeTs(b) - placeTs(a));
}

export const taskNow = (log: MessageLog, { task }: Message<'task'>): TaskDetails =>
  taskAfter(task, log.about(task.taskId).ofKind('task-update'));

const MOST_FOUND = 200;

/**
 * Newest first, but what holds the words as they were typed before what has them apart. A notebook is found as it is now,
 * by its last change, and so is a task.
 */
export function searchIn(log: MessageLog, chats: Iterable<ChatLog>, query: string): StoredMessage[] {
  const sought = soughtBy(query);
  if (!sought) return [];
  const all = [...chats];
  const now = new Map<StoredMessage, string>();
  for (const chat of all) {
    const changes = chat.ofKind('note-update');
    const notebook = latest(changes);
    if (notebook) now.set(notebook, notebookText(changes));
  }
  for (const { taskUpdate } of log.ofKind('task-update'))
    if (taskUpdate.title || taskUpdate.description !== undefined)
      for (const task of log.about(taskUpdate.taskId).ofKind('task'))
        now.set(task, wordsOfTask(taskNow(log, task)));
  const apart = new Set<unknown>();
  const together = newestOf(all, MOST_FOUND, message => {
    if (message.deleted) return false;
    const text = (message.kind !== 'text' && now.get(message)) || wordsOf(message);
    if (sought.phrase.test(text)) return true;
    if (sought.holdsWords(text)) apart.add(message);
    return false;
  });
  const isFull = together.length === MOST_FOUND || !apart.size;
  const others = isFull ? [] : newestOf(all, MOST_FOUND - together.length, message => apart.has(message));
  return [...together, ...others];
}
