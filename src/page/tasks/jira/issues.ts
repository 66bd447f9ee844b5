/** The user's issues in the company's Jira, as this page knows them. */
import type {
  JiraConfig,
  JiraError,
  JiraFailure,
  JiraIssue,
  JiraList,
  JiraResult,
} from '../../../shared/jira.ts';
import type { TextKey } from '../../../shared/texts.ts';
import { setKnownIssues } from '../../chat/timeline/issue-keys.ts';
import { API, quietly, stateChanged } from '../../state.ts';
import { signal } from '../../ui/signal.ts';
import { t } from '../../ui/texts.ts';
import { changeHub, hub } from '../hub.ts';

export const jiraState = {
  /** Null until the back end was asked. */
  config: null as JiraConfig | null,
  /** Unresolved ones only. */
  issues: [] as readonly JiraIssue[],
  /** As Jira counts them: it doesn't send more than a hundred. */
  total: 0,
  /** Why the last load has failed; the issues from before stay. */
  error: null as JiraError | null,
  busy: false,
  /** When the issues came; 0 before the first time. */
  updatedAt: 0,
};

/** Anything that is shown of Jira has changed: the connection, the issues, or the details of one. */
export const jiraChanged = signal();
/** The user has changed an issue, or made one; what lists it outside of `jiraState` reads it anew. */
export const issueChanged = signal<string>();
/** The Jira from before is left: nothing that came from it may stay. */
export const jiraLeft = signal();

export const isJiraOn = (): boolean => !!jiraState.config?.configured;

/** The host and port of the connected Jira. */
export const jiraHost = (): string => URL.parse(jiraState.config?.baseUrl ?? '')?.host ?? '';

/** What Jira answers. A call that fails as such counts like a network that is down. */
export const jiraAnswer = async <T>(asked: Promise<JiraResult<T>>): Promise<JiraResult<T>> =>
  (await quietly(asked)) ?? { ok: false, error: 'network' };

/** Jira's own words about what it has refused, or ours. */
export function jiraErrText({ error, message }: JiraFailure, refused: TextKey = 'jira.refused'): string {
  if (message === 'no-subtask-type') return t('jira.noSubtaskType');
  return message ? t(refused, { msg: message }) : t(`jira.err.${error}`);
}

function change(news: Partial<typeof jiraState>) {
  Object.assign(jiraState, news);
  jiraChanged();
}

/** The page is connected to this Jira now, or to none. */
export function setJiraConfig(config: JiraConfig) {
  Object.assign(jiraState, { config, busy: false });
  if (!config.configured) changeHub({ page: 'tasks', project: '' });
  jiraLeft();
  applyIssues({ issues: [], total: 0 }, 0);
  void loadJiraIssues();
}

export async function loadJiraConfig() {
  const config = await quietly(API.jiraGetConfig());
  if (config) setJiraConfig(config);
}

export async function loadJiraIssues() {
  const { config } = jiraState;
  if (!isJiraOn() || jiraState.busy) return;
  change({ busy: true, error: null });
  const result = await jiraAnswer(API.jiraIssues());
  if (jiraState.config !== config) return; // from a Jira that was left meanwhile
  jiraState.busy = false;
  if (result.ok) applyIssues(result);
  else change({ error: result.error });
}

const OLD_MS = 60_000;
/** Reads them anew for somebody who comes to see them: the network may be back, or the token have expired. */
export const loadOldIssues = async (oldMs = OLD_MS) => {
  if (jiraState.error || Date.now() - jiraState.updatedAt > oldMs) await loadJiraIssues();
};

/** The back end has read the list anew. */
export function applyIssues({ issues, total }: JiraList, updatedAt = Date.now()) {
  setKnownIssues(issues);
  change({ issues, total, updatedAt, error: null });
  // Nothing is left there for the user, and everything else would stay hidden.
  if (updatedAt && hub.project && !issues.some(({ project }) => project === hub.project))
    changeHub({ project: '' });
  stateChanged(); // the user's open tasks are counted on the rail
}
