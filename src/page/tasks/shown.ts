/** What the hub shows now. It is worked out once for each drawing. */
import type { TaskStatus } from '../../shared/messages/kinds.ts';
import { messageChanged } from '../state.ts';
import { allTasksCache, tasksChanged } from './all-tasks.ts';
import { hub, hubChanged } from './hub.ts';
import { type ChatTask, type HubTask, hubTasks, isJiraTask, jiraAsTask, jiraKeyOf } from './hub-task.ts';
import { jiraIssueOf } from './jira/details.ts';
import { jiraIssues } from './jira/issues.ts';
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
  /** The Jira projects in which the user has issues. */
  projects: [] as string[],
  /** The one that was chosen; empty for all. */
  project: '',
  /** Conversations with unfinished tasks, the busiest first. */
  chats: [] as ReturnType<typeof chatTaskGroups>,
  /** The parts of the list, or the lanes of the board. */
  parts: [] as [Bucket | Lane | null, HubTask[]][],
  /** The same tasks one after the other, as they are seen. */
  tasks: [] as HubTask[],
};

/** The view that this was worked out for. */
let arrangedFor = '';
/** The tasks or the time have changed since. */
let isOld = true;
let issues = jiraIssues();
tasksChanged.on(() => {
  isOld = true;
});

/**
 * Tasks that were ended or reopened while the pointer or the keys meant them, as they were before. They keep the places that
 * they had then, or the next press would fall on another task.
 */
const held = new Map<string, HubTask>();

export function keepPlace(task: HubTask) {
  if (!held.has(task.taskId)) held.set(task.taskId, task);
}

/** The next key means the chosen task. */
const isAtHand = () => !!document.activeElement?.matches('#taskList, #taskBoard');
/** By the user. */
const cancelled = new Set<string | null>();
messageChanged.on(change => {
  if (change.kind !== 'task-update') return;
  const { taskId, status } = change.taskUpdate;
  if (change.out && status === 'cancelled') cancelled.add(taskId);
  const task = !change.out && taskId === hub.selected && chatTaskOf(taskId);
  if (task && isAtHand()) keepPlace(task);
});

/** The pointer has gone on, or the keys have: those that are still meant stay. */
export const goOn = () => freePlaces(isAtHand() ? hub.selected : null);

export function freePlaces(besides: string | null = null) {
  const left = [...held.keys()].filter(taskId => taskId !== besides);
  if (!left.length) return;
  for (const taskId of left) held.delete(taskId);
  isOld = true;
  hubChanged();
}

/** Changes with what the user wants to see, and not with the tasks. */
export function chosenView(): string {
  const { filter, source, project, chat, query, sort, mode } = hub;
  return JSON.stringify([filter, source, project, chat, query, sort, mode]);
}

function arrange() {
  const { mode, project } = hub;
  const view = chosenView();
  if (view === arrangedFor && !isOld && issues === jiraIssues()) return;
  if (view !== arrangedFor) held.clear();
  arrangedFor = view;
  isOld = false;
  issues = jiraIssues();
  const times = timesAt(Date.now());
  shown.all = hubTasks(issues);
  shown.projects = [...new Set(issues.map(issue => issue.project))].sort();
  // Where the user has no issues any more, or none is known yet, the choice of a project would leave nothing.
  shown.project = shown.projects.includes(project) ? project : '';
  const looked = { ...hub, project: shown.project };
  shown.counts = taskHubCounts(shown.all, looked, times);
  shown.chats = chatTaskGroups(shown.all);
  const now = new Map(shown.all.map(task => [held.get(task.taskId) ?? task, task]));
  const found = tasksForHub([...now.keys()], looked, times);
  const parts: typeof shown.parts =
    mode === 'list'
      ? bucketsOf(found, looked, times)
      : LANES.map(lane => [lane, found.filter(({ status }) => status === lane)]);
  shown.parts = parts.map(([part, tasks]) => [part, tasks.map(task => now.get(task)!)]);
  shown.tasks = shown.parts.flatMap(([, tasks]) => tasks);
}

/** Whether a task is among those that are shown now. */
export function isListed(taskId: string | null): boolean {
  arrange();
  return shown.tasks.some(task => task.taskId === taskId);
}

/**
 * Brings all this up to date. The details go on to another task when theirs leaves the list, but not while the user is
 * writing about it, nor where the next key would end that one.
 */
export function arrangeTasks(isWriting: boolean) {
  const isSameView = chosenView() === arrangedFor;
  const isShown = isListed(hub.selected) || isFromElsewhere(hub.selected);
  const isGone = isSameView && isTakenAway(hub.selected);
  if (isShown || isGone || isWriting || hub.page !== 'tasks') return;
  const next = shown.tasks.find(({ status }) => status !== 'done') ?? shown.tasks[0];
  hub.selected = (!isAtHand() && next?.taskId) || null;
}

/** An issue that was opened from a chat, or from another issue; or that is resolved since. */
function isFromElsewhere(taskId: string | null): boolean {
  const key = jiraKeyOf(taskId);
  return !!key && !!jiraIssueOf(key) && !issues.some(issue => issue.key === key);
}

/** A colleague has cancelled it, or taken it back: the next press would fall on another one. */
const isTakenAway = (taskId: string | null): boolean =>
  !cancelled.has(taskId) && !shown.all.some(task => task.taskId === taskId) && !!selectedTask();

export const chatTaskOf = (taskId: unknown): ChatTask | undefined =>
  allTasksCache.find(task => task.taskId === taskId);

/** The one that a control in the details is about: a field is left after another task was pressed. */
export const chatTaskAt = (control: Element): ChatTask | undefined =>
  chatTaskOf(control.closest<HTMLElement>('[data-task]')?.dataset.task);

/** As it was when it was last there. */
let lastSelected: ChatTask | undefined;
export function selectedTask(): HubTask | undefined {
  const key = jiraKeyOf(hub.selected);
  if (key) {
    const issue = jiraIssueOf(key);
    return issue && jiraAsTask(issue);
  }
  lastSelected = chatTaskOf(hub.selected) ?? lastSelected;
  return lastSelected?.taskId === hub.selected ? lastSelected : undefined;
}

/** Issues of Jira change in Jira. */
export const shownChatTasks = (): ChatTask[] => shown.tasks.filter(task => !isJiraTask(task));
