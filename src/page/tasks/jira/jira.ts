/** The company's Jira that the user has connected, and how it answers. */
import type { JiraConfig, JiraFailure, JiraResult } from '../../../shared/jira.ts';
import type { TextKey } from '../../../shared/texts.ts';
import { API, quietly } from '../../state.ts';
import { signal } from '../../ui/signal.ts';
import { t } from '../../ui/texts.ts';
import { changeHub } from '../hub.ts';

/** Null until the back end was asked. */
export let jiraConfig: JiraConfig | null = null;

/** Anything that is shown of Jira has changed: the connection, the issues, or the details of one. */
export const jiraChanged = signal();
/** The user has changed an issue, or made one; what lists others than the user's own reads them anew. */
export const issueChanged = signal<string>();
/** The Jira from before is left: nothing that came from it may stay. */
export const jiraLeft = signal();

export const isJiraOn = (): boolean => !!jiraConfig?.configured;

/** The host and port of the connected Jira. */
export const jiraHost = (): string => URL.parse(jiraConfig?.baseUrl ?? '')?.host ?? '';

/** The page is connected to this Jira now, or to none. */
export function setJiraConfig(config: JiraConfig) {
  jiraConfig = config;
  if (!config.configured) changeHub({ page: 'tasks', project: '' });
  jiraLeft();
}

export async function loadJiraConfig() {
  const config = await quietly(API.jiraGetConfig());
  if (config) setJiraConfig(config);
}

/** What Jira answers. A call that fails as such counts like a network that is down. */
export const jiraAnswer = async <T>(asked: Promise<JiraResult<T>>): Promise<JiraResult<T>> =>
  (await quietly(asked)) ?? { ok: false, error: 'network' };

/** Jira's own words about what it has refused, or ours. */
export function jiraErrText({ error, message }: JiraFailure, refused: TextKey = 'jira.refused'): string {
  if (message === 'no-subtask-type') return t('jira.noSubtaskType');
  return message ? t(refused, { msg: message }) : t(`jira.err.${error}`);
}
