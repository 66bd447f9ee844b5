import { fields } from '../../shared/fields.ts';
import type { JiraDetail, JiraList, JiraResult, JiraTransition } from '../../shared/jira.ts';
import { API, type Call, failed } from './connection.ts';
import {
  ISSUE_FIELDS,
  isAmount,
  isIssueKey,
  mapComment,
  mapIssue,
  mapped,
  mapTransition,
  mapWorklog,
} from './records.ts';

const MINE =
  'assignee = currentUser() AND resolution = Unresolved ORDER BY duedate ASC, priority DESC, updated DESC';
const MAX_WORKLOGS = 50;

/** Issues that a query finds. Jira counts also those beyond the page. */
export async function search(call: Call, jql: string, page: string): Promise<JiraResult<JiraList>> {
  const query = `jql=${encodeURIComponent(jql)}&${page}&fields=${ISSUE_FIELDS}`;
  const answer = await call('GET', `${API}/search?${query}`);
  return answer.ok ? listOf(answer.body) : answer;
}

function listOf(body: unknown): JiraResult<JiraList> {
  const { issues: list, total } = fields(body);
  const issues = mapped(list, mapIssue);
  if (!issues) return failed('badResponse');
  return { ok: true, issues, total: isAmount(total) ? total : issues.length };
}

/** What the user's lists and an issue's panel show. */
export function createIssues(call: Call) {
  async function transitionsOf(key: unknown): Promise<JiraResult<{ transitions: JiraTransition[] }>> {
    if (!isIssueKey(key)) return failed('invalidInput');
    const answer = await call('GET', `${API}/issue/${key}/transitions`);
    if (!answer.ok) return answer;
    const transitions = mapped(fields(answer.body).transitions, mapTransition);
    return transitions ? { ok: true, transitions } : failed('badResponse');
  }

  return {
    myIssues: () => search(call, MINE, 'maxResults=100'),
    transitionsOf,
    /** Without its comments, steps or work log, an issue is still shown. */
    async detail(key: unknown): Promise<JiraResult<JiraDetail>> {
      if (!isIssueKey(key)) return failed('invalidInput');
      const path = `${API}/issue/${key}`;
      const [whole, comments, transitions, worklogs] = await Promise.all([
        call('GET', `${path}?fields=${ISSUE_FIELDS}`),
        call('GET', `${path}/comment?maxResults=30&orderBy=-created`),
        transitionsOf(key),
        call('GET', `${path}/worklog`),
      ]);
      if (!whole.ok) return whole;
      const issue = mapIssue(whole.body);
      if (!issue) return failed('badResponse');
      const said = comments.ok ? mapped(fields(comments.body).comments, mapComment) : null;
      const logged = worklogs.ok ? mapped(fields(worklogs.body).worklogs, mapWorklog) : null;
      return {
        ok: true,
        issue,
        comments: (said ?? []).sort((a, b) => a.created - b.created),
        transitions: transitions.ok ? transitions.transitions : [],
        worklogs: (logged ?? []).sort((a, b) => b.started - a.started).slice(0, MAX_WORKLOGS),
      };
    },
  };
}
