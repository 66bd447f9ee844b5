import { fields, plainText } from '../../shared/fields.ts';
import {
  JIRA_PAGE,
  type JiraList,
  type JiraProject,
  type JiraResult,
  type ProjectOverview,
} from '../../shared/jira.ts';
import { byName, summarizeProject } from '../../shared/project-figures.ts';
import { API, type Call, failed } from './connection.ts';
import { search } from './issues.ts';
import { isIssueKey, isProjectKey, isWhole, mapped, personOf } from './records.ts';
import { AGILE, mapBoard, mapSprint } from './sprints.ts';

const MAX_PROJECTS = 300;
const MAX_START = 10_000;

function mapProject(entry: unknown): JiraProject | null {
  const { key, name, lead, projectTypeKey } = fields(entry);
  if (!isProjectKey(key)) return null;
  return {
    key,
    name: plainText(name, 120) || key,
    lead: personOf(lead) || undefined,
    type: plainText(projectTypeKey, 30) || undefined,
  };
}

/** What somebody types enters a query only as a quoted text, without a sign that could end it. */
export function jqlSearchClause(query: unknown): string {
  const text = plainText(query)
    .replace(/[^\p{L}\p{M}\p{N}\s._@-]/gu, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 100)
    .trim();
  if (!/[\p{L}\p{N}]/u.test(text)) return '';
  const key = text.toUpperCase();
  return isIssueKey(key) ? ` AND key = "${key}"` : ` AND text ~ "${text.replaceAll('-', ' ')}"`;
}

export function createProjects(call: Call, userName: () => string | undefined) {
  /** A Jira without boards has none for the project either. */
  async function boardsOf(key: string): Promise<ProjectOverview['boards']> {
    const answer = await call('GET', `${AGILE}/board?projectKeyOrId=${key}&type=scrum&maxResults=5`);
    const boards = (answer.ok && mapped(fields(answer.body).values, mapBoard)) || [];
    return Promise.all(
      boards.slice(0, 5).map(async board => {
        const sprints = await call('GET', `${AGILE}/board/${board.id}/sprint?state=active&maxResults=5`);
        return { board, sprints: (sprints.ok && mapped(fields(sprints.body).values, mapSprint)) || [] };
      }),
    );
  }

  return {
    async projects(): Promise<JiraResult<{ projects: JiraProject[] }>> {
      const answer = await call('GET', `${API}/project?expand=lead`);
      if (!answer.ok) return answer;
      if (!Array.isArray(answer.body)) return failed('badResponse');
      return { ok: true, projects: mapped(answer.body.slice(0, MAX_PROJECTS), mapProject)!.sort(byName) };
    },

    async projectOverview(key: unknown): Promise<JiraResult<{ overview: ProjectOverview }>> {
      if (!isProjectKey(key)) return failed('invalidInput');
      const jql = `project = "${key}" AND resolution = Unresolved ORDER BY updated DESC`;
      const [itself, sample, boards] = await Promise.all([
        call('GET', `${API}/project/${key}`),
        search(call, jql, 'maxResults=200'),
        boardsOf(key),
      ]);
      if (!sample.ok) return sample;
      const { issues, total } = sample;
      const project = (itself.ok && mapProject(itself.body)) || { key, name: key };
      const figures = summarizeProject(issues, userName(), Date.now());
      return { ok: true, overview: { project, total, sampled: issues.length, boards, ...figures } };
    },

    async projectIssues(
      key: unknown,
      mode: unknown,
      query: unknown,
      from: unknown,
    ): Promise<JiraResult<JiraList & { startAt: number }>> {
      if (!isProjectKey(key) || (mode !== 'open' && mode !== 'backlog')) return failed('invalidInput');
      const startAt = isWhole(from) && from <= MAX_START ? from : 0;
      const which = `project = "${key}" AND resolution = Unresolved${mode === 'backlog' ? ' AND sprint is EMPTY' : ''}`;
      const jql = `${which}${jqlSearchClause(query)} ORDER BY priority DESC, updated DESC`;
      const found = await search(call, jql, `startAt=${startAt}&maxResults=${JIRA_PAGE}`);
      return found.ok ? { ...found, startAt } : found;
    },
  };
}
