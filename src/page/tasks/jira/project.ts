/** The project that is open: its figures, and as much of its issues as the user has asked for. */
import { JIRA_PAGE, type JiraIssue, type JiraResult, type ProjectOverview } from '../../../shared/jira.ts';
import { API } from '../../state.ts';
import { changeHub, hub } from '../hub.ts';
import { keepListed } from './details.ts';
import { isJiraOn, issueChanged } from './jira.ts';
import { createReading } from './reading.ts';

export type ProjectTab = 'open' | 'backlog';
interface Pages {
  issues: readonly JiraIssue[];
  /** As Jira counts them. */
  total: number;
  /** How far Jira's list was read. */
  until: number;
}

export const overviewState = createReading<{ overview: ProjectOverview }>();
export const issueState = createReading<Pages>();
export const projectView = { key: '', tab: 'open' as ProjectTab, query: '' };

/** Jira may move an issue from one page to the next meanwhile; it stands in the list once all the same. */
async function readPages(from: number, until: number): Promise<JiraResult<Pages>> {
  const { key, tab, query } = projectView;
  const found = new Map((from ? issueState.answer!.issues : []).map(issue => [issue.key, issue]));
  let total: number;
  do {
    const page = await API.jiraProjectIssues(key, tab, query, from);
    if (!page.ok) return page;
    for (const issue of page.issues) found.set(issue.key, issue);
    total = page.total;
    from += JIRA_PAGE;
  } while (from < Math.min(until, total));
  return { ok: true, issues: [...found.values()], total, until };
}

async function read(from: number, until: number) {
  const answer = await issueState.read(() => readPages(from, until));
  for (const issue of answer?.issues ?? []) keepListed(issue);
}

export const readMore = () => {
  const { until } = issueState.answer!;
  return read(until, until + JIRA_PAGE);
};

/** Reads what is shown anew. */
export function reloadProject() {
  if (!isJiraOn()) return;
  void overviewState.read(() => API.jiraProjectOverview(projectView.key));
  void read(0, issueState.answer?.until ?? JIRA_PAGE);
}

/** Shows other issues of the project. */
export function chooseIssues(wanted: Partial<Pick<typeof projectView, 'tab' | 'query'>>) {
  Object.assign(projectView, wanted);
  issueState.forget();
  changeHub({ selected: null });
  void read(0, JIRA_PAGE);
}

/** The user has opened a project, or comes back to it. */
export function visitProject(isOpened: boolean) {
  if (!isOpened) return overviewState.isOld() && reloadProject();
  const key = hub.openProject;
  if (key !== projectView.key) overviewState.forget();
  issueState.forget();
  Object.assign(projectView, { key, tab: 'open', query: '' });
  reloadProject();
}

issueChanged.on(() => {
  if (hub.page === 'project') reloadProject();
  else overviewState.at = 0;
});
