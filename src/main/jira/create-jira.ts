import { join } from 'node:path';
import type { Handlers } from '../../shared/bridge/entry.ts';
import type { jira } from '../../shared/bridge/jira.ts';
import type { JiraResult } from '../../shared/jira.ts';
import type { Platform } from '../platform/types.ts';
import { createChanges } from './changes.ts';
import { createConnection, failed } from './connection.ts';
import { createIssues } from './issues.ts';
import { createProjects } from './projects.ts';
import { createJiraRefresh } from './refresh.ts';
import { createSprints } from './sprints.ts';

type RefreshDeps = Omit<Parameters<typeof createJiraRefresh>[0], 'myIssues'>;

/** The company's Jira, once the user has connected it, with the list of their issues that everything else reads. */
export function createJira(deps: RefreshDeps & { platform: Platform; openWeb: (url: string) => void }) {
  const { folders, fetch, protect, unprotect } = deps.platform;
  const connection = createConnection({
    fetch,
    protect,
    unprotect,
    file: join(folders.userData, 'jira.json'),
  });
  const { call } = connection;
  const issues = createIssues(call);
  const changes = createChanges(connection);
  const sprints = createSprints(call);
  const projects = createProjects(call, connection.userName);
  const list = createJiraRefresh({
    ...deps,
    myIssues: () => (connection.isConfigured() ? issues.myIssues : null),
  });

  /** The user's lists, counts and reminders follow what was changed. */
  const andRefresh =
    <T>(change: (...args: unknown[]) => Promise<JiraResult<T>>) =>
    async (...args: unknown[]) => {
      const result = await change(...args);
      if (result.ok) void list.refresh('key' in result ? result.key : args[0]);
      return result;
    };

  const operations: Handlers<typeof jira> = {
    jiraGetConfig: connection.getConfig,
    async jiraConnect(login) {
      const result = await connection.connect(login);
      if (result.ok) list.forget(); // another Jira's issues are no news
      return result;
    },
    jiraCancelConnect: connection.cancel,
    jiraDisconnect() {
      connection.disconnect();
      list.forget();
      return connection.getConfig();
    },
    jiraOpen(key) {
      const url = connection.browseUrl(key);
      if (url) deps.openWeb(url);
      return !!url;
    },
    jiraTryAgain: connection.tryAgain,
    jiraIssues: async () => (await list.refresh()) ?? failed('notConfigured'),
    jiraDetail: issues.detail,
    jiraTransitions: issues.transitionsOf,
    jiraUpdateIssue: andRefresh(changes.updateIssue),
    jiraAssign: andRefresh(changes.assign),
    jiraTransition: andRefresh(changes.transition),
    jiraCreateIssue: andRefresh(changes.createIssue),
    jiraCreateSubtask: andRefresh(changes.createSubtask),
    jiraComment: changes.addComment,
    jiraAddWorklog: changes.addWorklog,
    jiraDeleteWorklog: changes.deleteWorklog,
    jiraIssueTypes: changes.issueTypes,
    jiraBoards: sprints.boards,
    jiraSprint: sprints.sprintData,
    jiraProjects: projects.projects,
    jiraProjectOverview: projects.projectOverview,
    jiraProjectIssues: projects.projectIssues,
  };
  return { list, operations };
}
