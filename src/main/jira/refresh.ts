import type { JiraIssue, JiraList, JiraResult } from '../../shared/jira.ts';
import { MINUTE_MS } from '../../shared/units.ts';
import type { Announcer } from '../shell/notices/notices.ts';

/** So far may Jira's clock be behind this one. */
const CLOCKS_MS = 10 * MINUTE_MS;

/** Keeps the user's Jira issues for the page, the briefing and the due check, and announces new ones. */
export function createJiraRefresh(
  deps: Announcer & {
    /** Loads the issues assigned to the user; null while no Jira is connected. */
    myIssues: () => (() => Promise<JiraResult<JiraList>>) | null;
  },
) {
  const { notices, t, toPage } = deps;
  let list: JiraList = { issues: [], total: 0 };
  /** Until a first load, everything would look new. */
  let loadedAt = 0;
  /** Loads are numbered: a slow one may end after a later one, or when its Jira is left already. */
  let lastLoad = 0;
  let keptLoad = 0;

  function forget() {
    keptLoad = ++lastLoad;
    list = { issues: [], total: 0 };
    loadedAt = 0;
  }

  /**
   * Answers the list, or why it couldn't be loaded; nothing while no Jira is connected. The issue that the user has just
   * changed is no news, even when it is new there.
   */
  async function refresh(changed?: unknown): Promise<JiraResult<JiraList> | undefined> {
    const load = deps.myIssues();
    if (!load) {
      forget();
      return;
    }
    const number = ++lastLoad;
    const result = await load();
    if (!result.ok) return result;
    if (number > keptLoad) {
      const known = new Set([changed, ...list.issues.map(({ key }) => key)]);
      // Jira sends a part of a long list. Old issues move up into it, and are no news.
      const oldest = list.total > list.issues.length ? loadedAt - CLOCKS_MS : 0;
      const isNews = ({ key, updated }: JiraIssue) => !known.has(key) && updated >= oldest;
      const fresh = loadedAt ? result.issues.filter(isNews) : [];
      keptLoad = number;
      loadedAt = Date.now();
      list = { issues: result.issues, total: result.total };
      toPage.onJiraUpdated(list);
      announce(fresh);
    }
    return { ok: true, ...list };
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
      body: words,
      isPrivate: true,
      open: () => toPage.onOpenTasks(`jira:${first.key}`),
    });
  }

  return { refresh, forget, issues: () => list.issues };
}
export type JiraRefresh = ReturnType<typeof createJiraRefresh>;
