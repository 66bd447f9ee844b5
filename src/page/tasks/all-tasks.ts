/** The tasks of every chat, as the hub, the calendar and the Today page show them. */
import { inDueOrder, type TaskView } from '../../shared/messages/views.ts';
import { createReload } from '../../shared/turns.ts';
import { MINUTE_MS } from '../../shared/units.ts';
import { allTasks } from '../chat/task-changes.ts';
import { listen } from '../shell/events.ts';
import { API, messageChanged, quietly, stateChanged } from '../state.ts';
import { signal } from '../ui/signal.ts';

/** In the order of their deadlines. Each reading of the tasks makes another list. */
export let allTasksCache: readonly TaskView[] = [];
const titles = new Map<string, string>();
/** They were read anew, or time has made others late. */
export const tasksChanged = signal();

/** The ids of those to be read anew; null for all. There may be thousands, and each change is about one. */
let changed: Set<string> | null = null;

/** Settles when every change that is known here was read. */
export const tasksRead = createReload(async () => {
  const only = changed;
  changed = new Set();
  if (only?.size === 0) return;
  const read = await quietly(API.getTasks(only ? [...only] : undefined));
  if (read) {
    const others = only ? allTasksCache.filter(({ taskId }) => !only.has(taskId)) : [];
    allTasksCache = [...others, ...read.map(withDay)].sort(inDueOrder);
    for (const taskId of only ?? titles.keys()) titles.delete(taskId);
    for (const { taskId, title } of read) titles.set(taskId, title);
  } else changed = null;
  tasksChanged();
  stateChanged();
});

function refreshTasks() {
  changed = null;
  return tasksRead();
}

/** A colleague's computer may name a deadline that no calendar has. */
const withDay = (task: TaskView): TaskView =>
  task.deadline && Number.isNaN(new Date(task.deadline).getTime()) ? { ...task, deadline: undefined } : task;

/** What colleagues do waits while the pointer aims at a task. */
export function followTasks(isAimedAt: () => boolean) {
  messageChanged.on(message => {
    if (!message.kind) return void refreshTasks(); // it isn't loaded, and nobody knows whether it was one
    if (message.kind !== 'task' && message.kind !== 'task-update') return;
    changed?.add((message.kind === 'task' ? message.task : message.taskUpdate).taskId);
    if (message.out || !isAimedAt()) void tasksRead();
  });
  listen(API.onGroupUpdated, refreshTasks); // its tasks go with a group that was left
  void refreshTasks();
  setInterval(() => tasksRead().then(tasksChanged), MINUTE_MS); // what couldn't be read is tried again
  allTasks.titleOf = taskId => titles.get(taskId);
}
