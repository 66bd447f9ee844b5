/** What the user changes in Jira. Each change tells how it went, and is followed by what it has changed. */
import type { JiraResult, JiraTransition } from '../../../shared/jira.ts';
import type { TextKey } from '../../../shared/texts.ts';
import { createTurns } from '../../../shared/turns.ts';
import { API } from '../../state.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { confirmOverwrite } from '../edits.ts';
import { addComment, jiraIssueOf, reloadJiraDetail } from './details.ts';
import { durationText } from './durations.ts';
import { issueChanged, jiraAnswer, jiraChanged, jiraErrText } from './jira.ts';

/** Answers whether Jira did what was asked; the user hears why not. */
export async function send<T>(
  asked: Promise<JiraResult<T>>,
  taken: (answer: T) => unknown,
  refused?: TextKey,
): Promise<boolean> {
  const result = await jiraAnswer(asked);
  if (result.ok) await taken(result);
  else appToast(jiraErrText(result, refused));
  return result.ok;
}

/** The lists of the user follow by themselves: the back end reads them after each change. */
async function follow(key: string, text: string) {
  appToast(text);
  issueChanged(key);
  await reloadJiraDetail(key);
}

type Sent = 'step' | 'comment' | 'worklog' | 'subtask' | 'move';
const sending = new Set<string>();
/** Whether Jira hasn't answered yet; until then, the same can't be sent again. */
export const isSending = (what: Sent, key: string): boolean => sending.has(`${what} ${key}`);

/** Does it, unless the same is on its way for this issue. */
export async function once(what: Sent, key: string, change: () => Promise<boolean>): Promise<boolean> {
  if (isSending(what, key)) return false;
  sending.add(`${what} ${key}`);
  jiraChanged();
  try {
    const isTaken = await change();
    // A colleague may have moved the issue on, and a slow Jira may have taken the change after all.
    if (!isTaken) void reloadJiraDetail(key);
    return isTaken;
  } finally {
    sending.delete(`${what} ${key}`);
    jiraChanged();
  }
}

export const jiraDoTransition = (key: string, { id, toStatus }: JiraTransition): Promise<boolean> =>
  once('step', key, () =>
    send(API.jiraTransition(key, id), () => follow(key, t('jira.transitioned', { status: toStatus }))),
  );

export const jiraSendComment = (key: string, text: string): Promise<boolean> =>
  once('comment', key, () =>
    send(API.jiraComment(key, text), ({ comment }) =>
      comment ? addComment(key, comment) : reloadJiraDetail(key),
    ),
  );

export const jiraLogWork = (key: string, seconds: number, started: number, note: string): Promise<boolean> =>
  once('worklog', key, () =>
    send(API.jiraAddWorklog(key, seconds, started, note), () =>
      follow(key, t('jira.logSaved', { time: durationText(seconds) })),
    ),
  );

export const jiraRemoveWorklog = (key: string, id: string): Promise<boolean> =>
  once('worklog', key, () => send(API.jiraDeleteWorklog(key, id), () => follow(key, t('jira.logDeleted'))));

export const jiraAddSubtask = (parentKey: string, summary: string): Promise<boolean> =>
  once('subtask', parentKey, () =>
    send(
      API.jiraCreateSubtask(parentKey, summary),
      ({ key }) => follow(parentKey, t('jira.subtaskCreated', { key })),
      'jira.createFailed',
    ),
  );

type IssuePatch = Parameters<typeof API.jiraUpdateIssue>[1] | { assign: 'me' | 'none' };
type IssueTexts = Parameters<typeof API.jiraUpdateIssue>[2];

const inTurn = createTurns(1);
/** Settles when Jira has answered to every change of a field. */
export const editsSent = (): Promise<void> => inTurn(async () => {});
/**
 * One after the other, so that of two changes of a field the later one stays. A new text was written upon `from`; where
 * Jira refuses that, what was there `before` still is.
 */
export const jiraEditIssue = (
  key: string,
  patch: IssuePatch,
  from?: IssueTexts,
  before?: string,
): Promise<boolean> =>
  send<unknown>(
    inTurn(() => ('assign' in patch ? API.jiraAssign(key, patch.assign) : update(key, patch, from, before))),
    () => follow(key, t('taskhub.saved')),
  );

async function update(
  key: string,
  patch: Exclude<IssuePatch, { assign: unknown }>,
  from?: IssueTexts,
  before?: string,
) {
  const answer = await API.jiraUpdateIssue(key, patch, from);
  if (answer.ok || answer.error !== 'changed') return answer;
  await reloadJiraDetail(key);
  const issue = jiraIssueOf(key);
  const theirs = (from?.summary === undefined ? issue?.description : issue?.summary) ?? '';
  return theirs.trim() === before?.trim() || (await confirmOverwrite(theirs))
    ? API.jiraUpdateIssue(key, patch)
    : answer;
}
