/** What the task hub lists: tasks of chats, and issues of Jira in the same form. */
import type { JiraIssue } from '../../shared/jira.ts';
import type { TaskPriority } from '../../shared/messages/kinds.ts';
import { isOpenTask } from '../../shared/messages/tasks.ts';
import type { TaskView } from '../../shared/messages/views.ts';
import { nameNow } from '../people.ts';
import { state } from '../state.ts';
import { allTasksCache } from './all-tasks.ts';

export interface ChatTask extends TaskView {
  source?: undefined;
}
export interface JiraTask extends Omit<TaskView, 'chatId' | 'msgId'> {
  source: 'jira';
  key: string;
  jira: JiraIssue;
  chatId: null;
  msgId: null;
}
export type HubTask = ChatTask | JiraTask;

export const isJiraTask = (task: HubTask): task is JiraTask => task.source === 'jira';

const JIRA_ID = 'jira:';
/** The issue that a task of the hub stands for. */
export const jiraKeyOf = (taskId: string | null): string | undefined =>
  taskId?.startsWith(JIRA_ID) ? taskId.slice(JIRA_ID.length) : undefined;

const JIRA_STATUS = { new: 'open', indeterminate: 'doing', done: 'done' } as const;

export const jiraAsTask = (issue: JiraIssue): JiraTask => ({
  taskId: JIRA_ID + issue.key,
  source: 'jira',
  key: issue.key,
  jira: issue,
  title: issue.summary,
  status: JIRA_STATUS[issue.statusCat],
  chatId: null,
  msgId: null,
  createdBy: 'jira',
  assignee: '#jira',
  deadline: issue.due,
  priority: issue.priority,
  description: issue.description,
  ts: issue.updated,
  updatedTs: issue.updated,
});

export const hubTasks = (issues: readonly JiraIssue[]): HubTask[] => [
  ...allTasksCache.filter(task => task.status !== 'cancelled'),
  ...issues.map(jiraAsTask),
];

export const prioOf = (task: HubTask): TaskPriority => task.priority ?? 'normal';

/** Jira lists only issues of the user. */
export const isMineTask = (task: HubTask): boolean =>
  isJiraTask(task) || (!!task.assignee && task.assignee === state.me?.deviceId);

/** The user has it still to do. */
export const isWaitingForMe = (task: HubTask): boolean => isMineTask(task) && isOpenTask(task);

export const taskAssigneeName = (task: HubTask): string | undefined =>
  isJiraTask(task) ? task.jira.assignee : nameNow(task.assignee, task.assigneeName);
