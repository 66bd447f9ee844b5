/** Ways to a task: from a notice, and from the dialog that has made it. */
import { openTaskModal } from '../chat/dialogs/task.ts';
import { setRail } from '../shell/modes.ts';
import { refreshTasks } from './all-tasks.ts';
import { hub, hubChanged } from './hub.ts';
import { hubTasks } from './hub-task.ts';
import { tasksForHub, timesAt } from './views.ts';

/** Lists everything, so that whatever is looked for is there. What the user has chosen is back after a restart. */
const listAll = () => Object.assign(hub, { filter: 'all', source: 'all', chat: '', query: '' });

function goTo(taskId: string) {
  Object.assign(hub, { selected: taskId, isSought: true });
  hubChanged();
}

/** Switches the window to the tasks, and to one of them where its id is given. */
export async function openTasks(taskId?: string) {
  await refreshTasks();
  listAll();
  hub.hasDetails ||= !!taskId;
  if (taskId) goTo(taskId);
  await setRail('tasks');
}

export const createTask = () =>
  openTaskModal({ chatId: hub.chat }, null, async message => {
    if (message.kind !== 'task') return;
    const { taskId } = message.task;
    await refreshTasks();
    const listed = tasksForHub(hubTasks(), hub, timesAt(Date.now()));
    if (!listed.some(task => task.taskId === taskId)) listAll();
    goTo(taskId);
  });
