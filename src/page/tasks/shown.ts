/** What the hub shows now. It is worked out once for each drawing. */
import type { TaskStatus } from '../../shared/messages/kinds.ts';
import { allTasksCache } from './all-tasks.ts';
import { hub } from './hub.ts';
import { type ChatTask, type HubTask, hubTasks, isJiraTask } from './hub-task.ts';
import { type Bucket, bucketsOf, type Counts, taskHubCounts, tasksForHub, timesAt } from './views.ts';

export const LANES = ['open', 'doing', 'done'] as const satisfies TaskStatus[];
export type Lane = (typeof LANES)[number];

export const shown = {
  /** Of every view and conversation. */
  all: [] as HubTask[],
  counts: {} as Counts,
  /** The parts of the list, or the lanes of the board. */
  parts: [] as [Bucket | Lane | null, HubTask[]][],
  /** The same tasks one after the other, as they are seen. */
  tasks: [] as HubTask[],
};

/** Keeps the details at their task, also when that leaves the list: the user is writing about it. */
export function arrange(isWriting: boolean) {
  const times = timesAt(Date.now());
  shown.all = hubTasks();
  shown.counts = taskHubCounts(shown.all, hub, times);
  const found = tasksForHub(shown.all, hub, times);
  shown.parts =
    hub.mode === 'list'
      ? bucketsOf(found, hub, times)
      : LANES.map(lane => [lane, found.filter(({ status }) => status === lane)]);
  shown.tasks = shown.parts.flatMap(([, tasks]) => tasks);
  if (isWriting || shown.tasks.some(({ taskId }) => taskId === hub.selected)) return;
  const next = shown.tasks.find(({ status }) => status !== 'done') ?? shown.tasks[0];
  hub.selected = next?.taskId ?? null;
}

export const chatTaskOf = (taskId: unknown): ChatTask | undefined =>
  allTasksCache.find(task => task.taskId === taskId);

export const selectedTask = (): HubTask | undefined =>
  shown.tasks.find(({ taskId }) => taskId === hub.selected) ?? chatTaskOf(hub.selected);

/** Issues of Jira change in Jira. */
export const shownChatTasks = (): ChatTask[] => shown.tasks.filter(task => !isJiraTask(task));
