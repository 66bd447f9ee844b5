import assert from 'node:assert/strict';
import { test } from 'node:test';
import { jiraIssue } from '../../../test/kit/jira-server.ts';
import { shellParts } from '../../../test/kit/shell-parts.ts';
import type { JiraIssue, JiraList, JiraResult } from '../../shared/jira.ts';
import { createJiraRefresh } from './refresh.ts';

const issues = (...keys: string[]): JiraResult<JiraList> => ({
  ok: true,
  issues: keys.map(key => jiraIssue({ key, summary: 'Việc' })),
  total: keys.length,
});

test('only issues that are new since the last load, and not by the user, are announced', async () => {
  const parts = shellParts();
  let answer: JiraResult<JiraList> | null = issues('A-1');
  const jira = createJiraRefresh({ ...parts, myIssues: () => answer && (async () => answer!) });
  const load = async (next: typeof answer, changed?: string) => {
    answer = next;
    return jira.refresh(changed);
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
  await load(issues('A-5', 'A-4', 'A-3', 'A-2'), 'A-5');
  assert.equal(parts.shown.length, 2);
  await parts.shown[1]?.click?.();
  assert.deepEqual(parts.events.at(-1), ['onOpenTasks', 'jira:A-4']);

  // Of a long list, Jira sends only the beginning.
  const part = (...found: JiraIssue[]) => load({ ok: true, issues: found, total: 300 });
  const [done, old] = [jiraIssue({ key: 'B-1' }), jiraIssue({ key: 'B-2', updated: Date.now() - 3_600_000 })];
  await part(done);
  parts.shown.length = 0;
  await part(old, jiraIssue({ key: 'B-3', updated: Date.now() }));
  assert.deepEqual(
    parts.shown.map(({ body }) => body),
    ['B-3 · Sửa hoá đơn'],
  );

  assert.equal(await load(null), undefined);
  assert.deepEqual(jira.issues(), []);
  await load(issues('A-9'));
  assert.equal(parts.shown.length, 1, 'the first load after a disconnect announces nothing');
});

test('a slow answer takes the place of no later one', async () => {
  const answers: ((result: JiraResult<JiraList>) => void)[] = [];
  const load = () => new Promise<JiraResult<JiraList>>(answer => void answers.push(answer));
  const jira = createJiraRefresh({ ...shellParts(), myIssues: () => load });
  const before = jira.refresh();
  const after = jira.refresh();
  answers[1]!(issues('A-2'));
  await after;
  answers[0]!(issues('A-1'));
  assert.deepEqual(await before, await after);
  assert.deepEqual(
    jira.issues().map(({ key }) => key),
    ['A-2'],
  );

  const left = jira.refresh();
  jira.forget();
  answers[2]!(issues('A-3'));
  await left;
  assert.deepEqual(jira.issues(), []);
});
