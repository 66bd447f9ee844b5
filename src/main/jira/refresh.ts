import type { ToPage } from '../../shared/bridge/index.ts';
import type { JiraIssue, JiraList, JiraResult } from '../../shared/jira.ts';
import type { Translate } from '../shell/localizer.ts';
import type { Notices } from '../shell/notices.ts';

/** Keeps the user's Jira issues for the page, the briefing and the due check, and announces new ones. */
export function createJiraRefresh(deps: {
  /** Loads the issues assigned to the user; null while no Jira is connected. */
  myIssues: () => (() => Promise<JiraResult<JiraList>>) | null;
  notices: Pick<Notices, 'raise' | 'settings' | 'welcome'>;
  t: Translate;
  toPage: Pick<ToPage, 'onJiraUpdated' | 'onOpenTasks'>;
}) {
  const { notices, t, toPage } = deps;
  let issues: JiraIssue[] = [];
  /** Until a first load everything would look new. */
  let seen = false;
  /** Grows with each Jira that is left behind: what it still answers no longer counts. */
  let left = 0;

  function forget() {
    left++;
    issues = [];
    seen = false;
  }

  /** Answers the load's result, or nothing while no Jira is connected. */
  async function refresh(): Promise<JiraResult<JiraList> | undefined> {
    const load = deps.myIssues();
    if (!load) {
      forget();
      return;
    }
    const before = left;
    const result = await load();
    if (!result.ok || left !== before) return result;
    const known = new Set(issues.map(({ key }) => key));
    const fresh = seen ? result.issues.filter(({ key }) => !known.has(key)) : [];
    issues = result.issues;
    seen = true;
    toPage.onJiraUpdated({ issues, total: result.total });
    announce(fresh);
    return result;
  }

  function announce(fresh: JiraIssue[]) {
    const [first] = fresh;
    if (!first || !notices.welcome()) return;
    const words =
      fresh.length > 1
        ? t('notify.jiraAssignedMany', { n: fresh.length })
        : `${first.key} · ${first.summary}`;
    notices.raise({
      title: t('notify.jiraAssignedTitle'),
      body: notices.settings().hideContent ? t('notify.hiddenBody') : words,
      open: () => toPage.onOpenTasks(`jira:${first.key}`),
    });
  }

  return { refresh, forget, issues: () => issues };
}
export type JiraRefresh = ReturnType<typeof createJiraRefresh>;
