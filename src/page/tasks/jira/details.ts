/** What Jira tells of single issues: comments, work log, and the steps that each can take now. */

import type { JiraComment, JiraDetail, JiraError, JiraIssue } from '../../../shared/jira.ts';
import { keptAt } from '../../../shared/maps.ts';
import { createReload } from '../../../shared/turns.ts';
import { API } from '../../state.ts';
import { jiraAnswer, jiraChanged, jiraLeft, jiraState } from './issues.ts';

/** How long an answer counts, unless the issue was changed. */
const FRESH_MS = 60_000;
const FAILED_MS = 30_000;

interface Entry {
  /** When it was asked for, or answered. */
  at: number;
  /** From the last load that went well. */
  data?: JiraDetail;
  /** Why the last load has failed. */
  error?: JiraError;
  /** As a list told it, until the details are there. */
  listed?: JiraIssue;
  busy: boolean;
  read: () => Promise<void>;
}

let entries = new Map<string, Entry>();
jiraLeft.on(() => {
  entries = new Map();
});

const newEntry = (key: string): Entry => {
  const entry: Entry = {
    at: 0,
    busy: false,
    read: createReload(async () => {
      Object.assign(entry, { at: Date.now(), busy: true });
      jiraChanged();
      const result = await jiraAnswer(API.jiraDetail(key));
      if (result.ok) {
        const { issue, comments, transitions, worklogs } = result;
        entry.data = { issue, comments, transitions, worklogs };
      }
      Object.assign(entry, { at: Date.now(), busy: false, error: result.ok ? undefined : result.error });
      jiraChanged();
    }),
  };
  return entry;
};

const entryOf = (key: string): Entry => keptAt(entries, key, () => newEntry(key));

export const jiraDetailOf = (key: string): Readonly<Entry> | undefined => entries.get(key);

/** An issue as Jira told it last, whether in its details or in a list: a text from before would undo a colleague's. */
export function jiraIssueOf(key: string): JiraIssue | undefined {
  const { data, listed } = entries.get(key) ?? {};
  const told = [data?.issue, jiraState.issues.find(issue => issue.key === key), listed];
  return told.filter(issue => !!issue).sort((a, b) => b.updated - a.updated)[0];
}

/** Of an issue that isn't the user's, only the list that it stands in knows something at once. */
export const keepListed = (issue: JiraIssue) => void Object.assign(entryOf(issue.key), { listed: issue });

/** Reads the details of an issue, unless they are new enough: no list may know of a later change. */
export async function ensureJiraDetail(key: string) {
  const { at, busy, error, data } = entryOf(key);
  const isChanged = !!data && !error && jiraIssueOf(key)!.updated > data.issue.updated;
  if (!busy && (isChanged || Date.now() - at > (error ? FAILED_MS : FRESH_MS))) await entryOf(key).read();
}

/** Reads them anew, whatever is known: the issue was changed. */
export const reloadJiraDetail = (key: string): Promise<void> => entryOf(key).read();

export function addComment(key: string, comment: JiraComment) {
  entries.get(key)?.data?.comments.push(comment);
  jiraChanged();
}
