/** The user's unresolved issues in the company's Jira. */
import type { JiraIssue, JiraList } from '../../../shared/jira.ts';
import { setKnownIssues } from '../../chat/timeline/issue-keys.ts';
import { API, stateChanged } from '../../state.ts';
import { t } from '../../ui/texts.ts';
import { changeHub, hub } from '../hub.ts';
import { isJiraOn, jiraLeft } from './jira.ts';
import { createReading } from './reading.ts';

/** Jira doesn't send more than a hundred, and counts the others. */
export const ownIssues = createReading<JiraList>();

const NONE: readonly JiraIssue[] = [];
export const jiraIssues = (): readonly JiraIssue[] => ownIssues.answer?.issues ?? NONE;

/** Why nobody knows whether the user has any, in words; null as soon as a list has come, and without Jira. */
export function unreadIssues(): string | null {
  const { answer, error, busy } = ownIssues;
  if (answer || !(error || busy)) return null;
  return error ? `Jira · ${t(`jira.err.${error}`)}` : t('jira.loading');
}

jiraLeft.on(() => {
  follow();
  void loadJiraIssues();
});

export async function loadJiraIssues() {
  if (isJiraOn() && !ownIssues.busy && (await ownIssues.read(() => API.jiraIssues()))) follow();
}

/** Reads them anew for somebody who comes to see them: the network may be back, or the token have expired. */
export const loadOldIssues = async (freshMs?: number) => {
  if (ownIssues.error || ownIssues.isOld(freshMs)) await loadJiraIssues();
};

/** The back end has read the list anew. */
export function applyIssues(list: JiraList) {
  ownIssues.take(list);
  follow();
}

function follow() {
  const issues = jiraIssues();
  setKnownIssues(issues);
  // Nothing is left there for the user, and everything else would stay hidden.
  if (ownIssues.answer && hub.project && !issues.some(({ project }) => project === hub.project))
    changeHub({ project: '' });
  stateChanged(); // the user's open tasks are counted on the rail
}
