/** What the hub shows now. It is worked out once for each drawing. */
import type { TaskStatus } from '../../shared/messages/kinds.ts';
import { allTasksCache, tasksChanged } from './all-tasks.ts';
import { hub } from './hub.ts';
import { type ChatTask, type HubTask, hubTasks, isJiraTask } from './hub-task.ts';
import {
  type Bucket,
  bucketsOf,
  type Counts,
  chatTaskGroups,
  taskHubCounts,
  tasksForHub,
  timesAt,
} from './views.ts';

export const LANES = ['open', 'doing', 'done'] as const satisfies TaskStatus[];
export type Lane = (typeof LANES)[number];

export const shown = {
  /** Of every view and conversation. */
  all: [] as HubTask[],
  counts: {} as Counts,
  /** Conversations with unfinished tasks, the busiest first. */
  chats: [] as ReturnType<typeof chatTaskGroups>,
  /** The parts of the list, or the lanes of the board. */
  parts: [] as [Bucket | Lane | null, HubTask[]][],
  /** The same tasks one after the other, as they are seen. */
  tasks: [] as HubTask[],
};

/** The view that this was worked out for; nothing once the tasks or the time have changed. */
let arrangedFor = '';
tasksChanged.on(() => {
  arrangedFor = '';
});

function arrange() {
  const { filter, source, chat, query, sort, mode } = hub;
  const view = JSON.stringify([filter, source, chat, query, sort, mode]);
  if (view === arrangedFor) return;
  arrangedFor = view;
  const times = timesAt(Date.now());
  shown.all = hubTasks();
  shown.counts = taskHubCounts(shown.all, hub, times);
  shown.chats = chatTaskGroups(shown.all);
  const found = tasksForHub(shown.all, hub, times);
  shown.parts =
    mode === 'list'
      ? bucketsOf(found, hub, times)
      : LANES.map(lane => [lane, found.filter(({ status }) => status === lane)]);
  shown.tasks = shown.parts.flatMap(([, tasks]) => tasks);
}

/**
 * Brings all this up to date. The details go on to another task when theirs leaves the list, but not while the user is
 * writing about it.
 */
export function arrangeTasks(isWriting: boolean) {
  arrange();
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
