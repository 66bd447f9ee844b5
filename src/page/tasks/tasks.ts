/** The tasks of every chat, for the count of those that wait for this user. */
import type { TaskView } from '../../shared/messages/views.ts';
import { createReload } from '../../shared/turns.ts';
import { addScreen, type Badge } from '../shell/modes.ts';
import { API, messageChanged, quietly, state, stateChanged } from '../state.ts';

/** Each reading of the tasks makes another list. */
export let allTasksCache: readonly TaskView[] = [];

export function setUpTasks() {
  addScreen('tasks', { badge: waiting });
  // Of a message that isn't loaded, nobody knows whether it was one.
  messageChanged.on(({ kind }) => {
    if (!kind || kind === 'task' || kind === 'task-update') void refreshTasks();
  });
  void refreshTasks();
}

export const refreshTasks = createReload(async () => {
  allTasksCache = (await quietly(API.getTasks())) ?? allTasksCache;
  stateChanged();
});

/** The user's own open tasks; late as soon as one of them is overdue. */
function waiting(): Badge {
  const mine = allTasksCache.filter(
    task => task.assignee === state.me?.deviceId && (task.status === 'open' || task.status === 'doing'),
  );
  return {
    count: String(mine.length || ''),
    isLate: mine.some(task => !!task.deadline && task.deadline < Date.now()),
  };
}
