/** The tasks of every chat in one place. */
import { listen } from '../shell/events.ts';
import { addScreen, type Badge } from '../shell/modes.ts';
import { API } from '../state.ts';
import { allTasksCache, followTasks, refreshTasks } from './all-tasks.ts';
import { isOverdue, isWaitingForMe } from './hub-task.ts';
import { setUpKeys } from './keys.ts';
import { drawTasks, setUpScreen } from './screen.ts';
import { openTasks } from './visit.ts';

export function setUpTasks() {
  setUpScreen();
  setUpKeys();
  addScreen('tasks', { badge: waiting, show, hide });
  listen(API.onOpenTasks, openTasks);
  followTasks();
}

function show() {
  drawTasks();
  void refreshTasks();
}

/** What is being written in the details counts once its field is left. */
function hide() {
  const { activeElement } = document;
  if (activeElement instanceof HTMLElement && activeElement.closest('#tasksView')) activeElement.blur();
}

/** The user's own open tasks; late as soon as one of them is overdue. */
function waiting(): Badge {
  const mine = allTasksCache.filter(isWaitingForMe);
  return { count: String(mine.length || ''), isLate: mine.some(task => isOverdue(task)) };
}
