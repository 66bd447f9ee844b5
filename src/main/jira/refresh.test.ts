import assert from 'node:assert/strict';
import { test } from 'node:test';
import { jiraIssue } from '../../../test/kit/jira-server.ts';
import { shellParts } from '../../../test/kit/shell-parts.ts';
import type { JiraList, JiraResult } from '../../shared/jira.ts';
import { createJiraRefresh } from './refresh.ts';

const issues = (...keys: string[]): JiraResult<JiraList> => ({
  ok: true,
  issues: keys.map(key => jiraIssue({ key, summary: 'Việc' })),
  total: keys.length,
});

test('only issues that are new since the last load are announced', async () => {
  const parts = shellParts();
  let answer: JiraResult<JiraList> | null = issues('A-1');
  const jira = createJiraRefresh({ ...parts, myIssues: () => answer && (async () => answer!) });
  const load = async (next: typeof answer) => {
    answer = next;
    return jira.refresh();
  };
  await load(issues('A-1'));
  await load(issues('A-2', 'A-1'));
  await load({ ok: false, error: 'timeout' });
  assert.equal(jira.issues().length, 2);
  await load(issues('A-4', 'A-3', 'A-2'));
  assert.deepEqual(
    parts.shown.map(({ body }) => body),
    ['A-2 · Việc', 'You have 2 new issues assigned on Jira'],
  );
  await parts.shown[1]?.click?.();
  assert.deepEqual(parts.events.at(-1), ['onOpenTasks', 'jira:A-4']);

  assert.equal(await load(null), undefined);
  assert.deepEqual(jira.issues(), []);
  await load(issues('A-9'));
  assert.equal(parts.shown.length, 2, 'the first load after a disconnect announces nothing');
});
