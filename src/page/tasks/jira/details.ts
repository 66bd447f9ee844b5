/** What Jira tells of single issues: comments, work log, and the steps that each can take now. */

import type { JiraComment, JiraDetail, JiraIssue } from '../../../shared/jira.ts';
import { keptAt } from '../../../shared/maps.ts';
import { createReload } from '../../../shared/turns.ts';
import { API } from '../../state.ts';
import { jiraIssues } from './issues.ts';
import { jiraChanged, jiraLeft } from './jira.ts';
import { createReading } from './reading.ts';

function newDetail(key: string) {
  const reading = createReading<JiraDetail>();
  return Object.assign(reading, { reload: createReload(() => reading.read(() => API.jiraDetail(key))) });
}
const details = new Map<string, ReturnType<typeof newDetail>>();
const detailOf = (key: string) => keptAt(details, key, () => newDetail(key));

/** Of an issue that isn't the user's, only the list that it stands in knows something at once. */
const listed = new Map<string, JiraIssue>();
jiraLeft.on(() => {
  details.clear(); // another Jira doesn't wait for one that is silent
  listed.clear();
});
export const keepListed = (issue: JiraIssue) => void listed.set(issue.key, issue);

export const jiraDetailOf = (key: string) => details.get(key);

/** An issue as Jira told it last, whether in its details or in a list: a text from before would undo a colleague's. */
export function jiraIssueOf(key: string): JiraIssue | undefined {
  const own = jiraIssues().find(issue => issue.key === key);
  const told = [details.get(key)?.answer?.issue, own, listed.get(key)];
  return told.filter(issue => !!issue).sort((a, b) => b.updated - a.updated)[0];
}

/** Reads the details of an issue, unless they are new enough: no list may know of a later change. */
export async function ensureJiraDetail(key: string) {
  const detail = detailOf(key);
  const { answer, busy, error } = detail;
  const isChanged = !!answer && !busy && !error && jiraIssueOf(key)!.updated > answer.issue.updated;
  if (isChanged || detail.isOld()) await detail.reload();
}

/** Reads them anew, whatever is known: the issue was changed. */
export const reloadJiraDetail = (key: string): Promise<unknown> => detailOf(key).reload();

export function addComment(key: string, comment: JiraComment) {
  details.get(key)?.answer?.comments.push(comment);
  jiraChanged();
}
