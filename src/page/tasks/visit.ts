/** Ways to a task: from a notice, and from the dialog that has made it. */
import { openTaskModal } from '../chat/dialogs/task.ts';
import { setRail } from '../shell/modes.ts';
import { refreshTasks } from './all-tasks.ts';
import { changeHub, hub } from './hub.ts';
import { hubTasks } from './hub-task.ts';
import { tasksForHub, timesAt } from './views.ts';

/** Everything is listed, so that whatever is looked for is there. */
const everything = { filter: 'all', source: 'all', chat: '', query: '' } as const;

/** Switches the window to the tasks, and to one of them where its id is given. */
export async function openTasks(taskId?: string) {
  await refreshTasks();
  changeHub({ ...everything, ...(taskId && { selected: taskId, isSought: true, hasDetails: true }) });
  await setRail('tasks');
}

export const createTask = () =>
  openTaskModal({}, null, async message => {
    if (message.kind !== 'task') return;
    const { taskId } = message.task;
    await refreshTasks();
    const isListed = tasksForHub(hubTasks(), hub, timesAt(Date.now())).some(task => task.taskId === taskId);
    changeHub({ ...(!isListed && everything), selected: taskId, isSought: true });
  });
