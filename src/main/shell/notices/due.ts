import type { JiraIssue } from '../../../shared/jira.ts';
import { isOpenTask } from '../../../shared/messages/tasks.ts';
import type { TaskView } from '../../../shared/messages/views.ts';
import { DAY_MS } from '../../../shared/units.ts';

const TASK_SOON_MS = 30 * 60_000;
/** Work overdue by more than this is old news: it is marked as announced without a notice. */
const STALE_OVERDUE_MS = DAY_MS;

type DuePhase = 'soon' | 'over';

/** Work to announce now. Storing its deadline under its flag keeps it from being announced again. */
interface DueItem {
  /** Of a task; of an issue in Jira, "jira:" and its key. */
  id: string;
  flag: string;
  deadline: number;
  phase: DuePhase;
  title: string;
  quiet: boolean;
  /** Where a task stands. */
  chatId?: string;
}

function phaseOf(deadline: number, now: number): DuePhase | '' {
  if (deadline <= now) return 'over';
  return deadline - now <= TASK_SOON_MS ? 'soon' : '';
}

export const isOpenFor = (deviceId: string, task: TaskView): boolean =>
  task.assignee === deviceId && isOpenTask(task);

/** My open tasks and issues that just came due, and whose deadline wasn't announced in this phase yet. */
export function collectDue(
  tasks: readonly TaskView[],
  jira: readonly JiraIssue[],
  myId: string,
  now: number,
  getFlag: (key: string) => string | undefined,
): DueItem[] {
  const items: DueItem[] = [];
  const add = (id: string, deadline: number, title: string, chatId?: string) => {
    const phase = phaseOf(deadline, now);
    if (!phase) return;
    const flag = `taskdue.${phase}.${id}`;
    if (getFlag(flag) === String(deadline)) return;
    const quiet = phase === 'over' && now - deadline > STALE_OVERDUE_MS;
    items.push({ id, flag, deadline, phase, title, quiet, chatId });
  };
  for (const task of tasks) {
    const { taskId, title, chatId, deadline } = task;
    if (deadline && isOpenFor(myId, task)) add(taskId, deadline, title, chatId);
  }
  for (const { key, summary, due, statusCat } of jira)
    if (due && statusCat !== 'done') add(`jira:${key}`, due, `${key} · ${summary}`);
  return items;
}
