/** Work that falls due: tasks of this device's user, and their issues in Jira. */
import type { JiraIssue } from '../../../shared/jira.ts';
import { SELF_CHAT_ID } from '../../../shared/messages/chats.ts';
import { isOpenTask } from '../../../shared/messages/tasks.ts';
import type { TaskView } from '../../../shared/messages/views.ts';
import { DAY_MS, MINUTE_MS } from '../../../shared/units.ts';
import type { JiraRefresh } from '../../jira/refresh.ts';
import type { Store } from '../../store/store.ts';
import type { Announcer } from './notices.ts';

const TASK_SOON_MS = 30 * MINUTE_MS;
/** Work overdue by more than this is old news: it is marked as announced without a notice. */
const STALE_OVERDUE_MS = DAY_MS;

type DuePhase = 'soon' | 'over';

interface Work {
  /** Of a task; of an issue in Jira, "jira:" and its key. */
  id: string;
  title: string;
  deadline: number;
  /** Where a task stands. */
  chatId?: string;
}

/** Work to announce now. Storing its deadline under its flag keeps it from being announced again. */
interface DueItem extends Work {
  flag: string;
  phase: DuePhase;
  quiet: boolean;
}

function phaseOf(deadline: number, now: number): DuePhase | '' {
  if (deadline <= now) return 'over';
  return deadline - now <= TASK_SOON_MS ? 'soon' : '';
}

/** What this device's user has still to do by some time: tasks of chats, then issues in Jira. */
export function openWork(tasks: readonly TaskView[], jira: readonly JiraIssue[], myId: string): Work[] {
  const work: Work[] = [];
  for (const task of tasks) {
    const { taskId: id, title, chatId, deadline } = task;
    if (deadline && task.assignee === myId && isOpenTask(task)) work.push({ id, title, chatId, deadline });
  }
  for (const { key, summary, due, statusCat } of jira)
    if (due && statusCat !== 'done')
      work.push({ id: `jira:${key}`, title: `${key} · ${summary}`, deadline: due });
  return work;
}

/** What of it just came due, and whose deadline wasn't announced in this phase yet. */
export function collectDue(
  tasks: readonly TaskView[],
  jira: readonly JiraIssue[],
  myId: string,
  now: number,
  getFlag: (key: string) => string | undefined,
): DueItem[] {
  return openWork(tasks, jira, myId).flatMap(work => {
    const { id, deadline } = work;
    const phase = phaseOf(deadline, now);
    const flag = `taskdue.${phase}.${id}`;
    if (!phase || getFlag(flag) === String(deadline)) return [];
    return { ...work, flag, phase, quiet: phase === 'over' && now - deadline > STALE_OVERDUE_MS };
  });
}

/** More are told together: a sprint ends for all its issues at once. */
const MOST_ALONE = 3;
const TITLES = { soon: 'notify.taskSoonTitle', over: 'notify.taskOverdueTitle' } as const;

/** Announces work that is about to fall due or has just done so. Runs every minute. */
export function checkDueTasks(
  deps: Announcer & {
    store: Pick<Store, 'getTasks'>;
    jira: Pick<JiraRefresh, 'issues'>;
  },
) {
  const { store, jira, notices, flags, t, toPage } = deps;
  // Nothing is marked meanwhile, so what is still due when the quiet hours end is announced then.
  if (!notices.welcome()) return;
  const me = deps.getSelf().deviceId;
  const due = collectDue(store.getTasks(), jira.issues(), me, deps.now(), key => flags.getFlag(key));
  for (const { flag, deadline } of due) flags.setFlag(flag, String(deadline));
  /** By now the work may be done, or due at another time. */
  const isStill = (phase: DuePhase, told: DueItem[]) =>
    openWork(store.getTasks(), jira.issues(), me).some(
      ({ id, deadline }) => phaseOf(deadline, deps.now()) === phase && told.some(item => item.id === id),
    );
  for (const phase of ['over', 'soon'] as const) {
    const items = due.filter(item => item.phase === phase && !item.quiet);
    for (const told of items.length > MOST_ALONE ? [items] : items.map(item => [item])) {
      const { id, chatId } = told[0]!;
      const isOne = told.length === 1;
      notices.raise({
        title: t(TITLES[phase]) + (isOne ? '' : ` (${told.length})`),
        body: told.map(({ title }) => title).join('\n'),
        isPrivate: true,
        isOutdated: () => !isStill(phase, told),
        // What users note for themselves stands in no conversation.
        open: () =>
          isOne && chatId && chatId !== SELF_CHAT_ID ? toPage.onOpenChat(chatId) : toPage.onOpenTasks(id),
      });
    }
  }
}
