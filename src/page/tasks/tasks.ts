/** The tasks of every chat, for the count of those that wait for this user. */
import { addScreen, type Badge } from '../shell/modes.ts';
import { state } from '../state.ts';
import { allTasksCache, followTasks } from './all-tasks.ts';

export function setUpTasks() {
  addScreen('tasks', { badge: waiting });
  followTasks();
}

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
