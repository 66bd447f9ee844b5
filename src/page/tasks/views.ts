/** Which tasks a view holds, in which order, and how many there are. */

import { fold, foldedOnce } from '../../shared/fold.ts';
import { keysOf } from '../../shared/keys.ts';
import { keptAt } from '../../shared/maps.ts';
import type { TaskPriority } from '../../shared/messages/kinds.ts';
import { wordPatterns } from '../../shared/messages/search.ts';
import { isOverdue } from '../../shared/messages/tasks.ts';
import { inDueOrder } from '../../shared/messages/views.ts';
import { chatNameOf } from '../people.ts';
import { findChat } from '../state.ts';
import type { Filter, hub, Sort } from './hub.ts';
import { type HubTask, isJiraTask, isMineTask, prioOf, taskAssigneeName } from './hub-task.ts';
import { midnight } from './times.ts';

/** Now, and where the days begin that the views tell apart. */
interface Times {
  now: number;
  today: number;
  tomorrow: number;
  /** Behind today and the six days after it. */
  later: number;
}
export const timesAt = (now: number): Times => ({
  now,
  today: midnight(now),
  tomorrow: midnight(now, 1),
  later: midnight(now, 7),
});

const isDueFrom = ({ deadline, status }: HubTask, from: number, until = Number.POSITIVE_INFINITY) =>
  status !== 'done' && !!deadline && deadline >= from && deadline < until;

const FILTERS: Record<Filter, (task: HubTask, times: Times) => boolean> = {
  all: () => true,
  today: (task, { today, tomorrow }) => isDueFrom(task, today, tomorrow),
  upcoming: (task, { tomorrow }) => isDueFrom(task, tomorrow),
  overdue: (task, { now }) => isOverdue(task, now),
  assigned: isMineTask,
  created: task => task.createdBy === 'me' && !isMineTask(task),
  done: ({ status }) => status === 'done',
};

type View = Pick<typeof hub, 'source' | 'project' | 'chat' | 'filter' | 'query' | 'sort'>;

/** Whether a task comes from where the user looks: a source, and a project of Jira or a conversation. */
const taskInScope = (task: HubTask, { source, project, chat }: View): boolean =>
  (source === 'all' || source === (task.source ?? 'chat')) &&
  (!project || (isJiraTask(task) && task.jira.project === project)) &&
  (!chat || task.chatId === chat);

const PRIORITY_RANK: Record<TaskPriority, number> = { urgent: 0, high: 1, normal: 2, low: 3 };

/** Those that are alike stay in the order in which the back end gave them. */
const ORDERS: Record<Sort, (a: HubTask, b: HubTask) => number> = {
  deadline: inDueOrder,
  priority: (a, b) => PRIORITY_RANK[prioOf(a)] - PRIORITY_RANK[prioOf(b)] || inDueOrder(a, b),
  newest: (a, b) => b.ts - a.ts,
};

/** Each reading of the tasks makes new ones, so their texts are folded once. */
const textOf = foldedOnce((task: HubTask) =>
  [
    task.title,
    task.description ?? '',
    taskAssigneeName(task) ?? '',
    ...(isJiraTask(task) ? [task.key] : (task.checklist ?? []).map(({ text }) => text)),
  ].join(' '),
);

/** By all that is written in them, and by the names of whom they are for and of the conversation. */
function searched(tasks: HubTask[], query: string): HubTask[] {
  const words = wordPatterns(fold(query));
  if (!words.length) return tasks;
  const chats = new Map<string | null, string>();
  const chatOf = ({ chatId }: HubTask) => keptAt(chats, chatId, () => fold(findChat(chatId)?.name ?? ''));
  return tasks.filter(task => words.every(word => word.test(textOf(task)) || word.test(chatOf(task))));
}

export function tasksForHub(tasks: readonly HubTask[], view: View, times: Times): HubTask[] {
  const isWanted = FILTERS[view.filter];
  const found = tasks.filter(task => taskInScope(task, view) && isWanted(task, times));
  return searched(found, view.query).sort(ORDERS[view.sort]);
}

export type Counts = Record<Filter | 'doing', number>;

/** How many tasks each view would hold, whatever is searched for. */
export function taskHubCounts(tasks: readonly HubTask[], view: View, times: Times): Counts {
  const counts = { all: 0, today: 0, upcoming: 0, overdue: 0, assigned: 0, created: 0, done: 0, doing: 0 };
  const filters = keysOf(FILTERS);
  for (const task of tasks) {
    if (!taskInScope(task, view)) continue;
    for (const filter of filters) if (FILTERS[filter](task, times)) counts[filter]++;
    if (task.status === 'doing') counts.doing++;
  }
  return counts;
}

/** Conversations with unfinished tasks, the busiest first. */
export function chatTaskGroups(tasks: readonly HubTask[]) {
  const counts = new Map<string, number>();
  for (const { chatId, status } of tasks)
    if (chatId && status !== 'done') counts.set(chatId, (counts.get(chatId) ?? 0) + 1);
  return [...counts]
    .map(([id, count]) => ({ id, count, name: chatNameOf(id) }))
    .sort((a, b) => b.count - a.count || a.name.localeCompare(b.name));
}

const TASK_BUCKETS = ['overdue', 'today', 'week', 'later', 'nodue', 'done'] as const;
export type Bucket = (typeof TASK_BUCKETS)[number];

/** The part of the list, by the time that is left. */
export function taskBucket(task: HubTask, { now, tomorrow, later }: Times): Bucket {
  const { deadline, status } = task;
  if (status === 'done') return 'done';
  if (!deadline) return 'nodue';
  if (deadline < now) return 'overdue';
  if (deadline < tomorrow) return 'today';
  return deadline < later ? 'week' : 'later';
}

/** The list in its parts; only by due date, and where tasks of all times stand together. */
export function bucketsOf(
  tasks: readonly HubTask[],
  { filter, sort }: View,
  times: Times,
): [Bucket | null, HubTask[]][] {
  const isGrouped = sort === 'deadline' && ['all', 'assigned', 'created'].includes(filter);
  if (!isGrouped) return [[null, [...tasks]]];
  const groups = new Map<Bucket, HubTask[]>(TASK_BUCKETS.map(bucket => [bucket, []]));
  for (const task of tasks) groups.get(taskBucket(task, times))!.push(task);
  return [...groups].filter(([, held]) => held.length);
}
