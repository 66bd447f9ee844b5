/** The tasks of every chat, as the hub, the calendar and the Today page show them. */
import type { TaskView } from '../../shared/messages/views.ts';
import { createReload } from '../../shared/turns.ts';
import { MINUTE_MS } from '../../shared/units.ts';
import { listen } from '../shell/events.ts';
import { API, messageChanged, quietly, stateChanged } from '../state.ts';
import { signal } from '../ui/signal.ts';

/** Each reading of the tasks makes another list. */
export let allTasksCache: readonly TaskView[] = [];
/** They were read anew, or time has made others late. */
export const tasksChanged = signal();

export const refreshTasks = createReload(async () => {
  const tasks = await quietly(API.getTasks());
  if (tasks) allTasksCache = tasks.map(withDay);
  tell();
});

function tell() {
  tasksChanged();
  stateChanged();
}

/** A colleague's computer may name a deadline that no calendar has. */
const withDay = (task: TaskView): TaskView =>
  task.deadline && Number.isNaN(new Date(task.deadline).getTime()) ? { ...task, deadline: undefined } : task;

export function followTasks() {
  // Of a message that isn't loaded, nobody knows whether it was one.
  messageChanged.on(({ kind }) => {
    if (!kind || kind === 'task' || kind === 'task-update') void refreshTasks();
  });
  listen(API.onGroupUpdated, refreshTasks); // its tasks go with a group that was left
  void refreshTasks();
  setInterval(tell, MINUTE_MS);
}
