/** The company's Jira, when the user has connected it. Whatever changes an issue of the user is followed by `onJiraUpdated`. */
import type {
  JiraBoard,
  JiraComment,
  JiraConfig,
  JiraDetail,
  JiraList,
  JiraLogin,
  JiraProject,
  JiraResult,
  JiraTransition,
  JiraWorklog,
  ProjectOverview,
  SprintData,
} from '../jira.ts';
import { op, stream } from './entry.ts';

export const jira = {
  jiraGetConfig: op<() => JiraConfig>(),
  /** Stores the login only when Jira accepts it. */
  jiraConnect: op<(login: JiraLogin) => JiraResult<{ user: string }>>(),
  /** The user doesn't wait any more for the answer to `jiraConnect`. */
  jiraCancelConnect: op<() => void>(),
  jiraDisconnect: op<() => JiraConfig>(),
  /** Opens an issue in the browser; false without a Jira, or when the key is none. */
  jiraOpen: op<(key: string) => boolean>(),

  /** A login that Jira has refused rests for a day, unless the user asks for it before the next reading. */
  jiraTryAgain: op<() => void>(),
  /** The user's unresolved issues. */
  jiraIssues: op<() => JiraResult<JiraList>>(),
  onJiraUpdated: stream<JiraList>(),
  jiraDetail: op<(key: string) => JiraResult<JiraDetail>>(),
  jiraTransitions: op<(key: string) => JiraResult<{ transitions: JiraTransition[] }>>(),

  /** With the texts that new ones were written upon, it leaves those alone that a colleague has changed since. */
  jiraUpdateIssue:
    op<
      (
        key: string,
        patch: { summary?: string; description?: string; dueDate?: string | null },
        from?: { summary?: string; description?: string },
      ) => JiraResult
    >(),
  jiraAssign: op<(key: string, who: 'me' | 'none') => JiraResult>(),
  jiraTransition: op<(key: string, transitionId: string) => JiraResult>(),
  jiraComment: op<(key: string, text: string) => JiraResult<{ comment: JiraComment | null }>>(),
  jiraAddWorklog:
    op<
      (
        key: string,
        seconds: number,
        started: number,
        note?: string,
      ) => JiraResult<{ worklog: JiraWorklog | null }>
    >(),
  jiraDeleteWorklog: op<(key: string, worklogId: string) => JiraResult>(),
  jiraIssueTypes: op<(projectKey: string) => JiraResult<{ types: { id: string; name: string }[] }>>(),
  jiraCreateIssue:
    op<
      (
        projectKey: string,
        typeId: string,
        summary: string,
        description?: string,
      ) => JiraResult<{ key: string }>
    >(),
  /** The message "no-subtask-type" says that the project has no subtasks. */
  jiraCreateSubtask: op<(parentKey: string, summary: string) => JiraResult<{ key: string }>>(),

  jiraBoards: op<() => JiraResult<{ boards: JiraBoard[] }>>(),
  jiraSprint: op<(boardId: number, sprintId?: number | null) => JiraResult<{ data: SprintData }>>(),
  jiraProjects: op<() => JiraResult<{ projects: JiraProject[] }>>(),
  jiraProjectOverview: op<(projectKey: string) => JiraResult<{ overview: ProjectOverview }>>(),
  jiraProjectIssues:
    op<
      (
        projectKey: string,
        mode: 'open' | 'backlog',
        query?: string,
        startAt?: number,
      ) => JiraResult<JiraList & { startAt: number }>
    >(),
};
