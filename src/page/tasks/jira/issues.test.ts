/*
 * Plays the back end by hand to test how the user's list and the details of an issue are read,
 * kept, replaced and dropped. Each test puts its own function into `API`, then answers the
 * recorded calls in the order it wants, which lets an answer come late or after a change of Jira.
 * The modules keep their state from one test to the next, the connected Jira included, so the
 * order of the tests matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { jiraIssue } from '../../../../test/kit/jira-server.ts';
import '../../../../test/kit/page-texts.ts';
import type { JiraConfig, JiraDetail, JiraResult } from '../../../shared/jira.ts';

/**
 * Loaded only after the static imports above have run, the page texts among them.
 */
const { API } = await import('../../state.ts');
const { jiraErrText, setJiraConfig } = await import('./jira.ts');
const { applyIssues, jiraIssues, loadJiraIssues, loadOldIssues, ownIssues } = await import('./issues.ts');
const { ensureJiraDetail, jiraDetailOf, jiraIssueOf, reloadJiraDetail } = await import('./details.ts');

/** A Jira that answers when the test says so. */
function asked<A extends unknown[], T>() {
  // Calls stand in the order they were made, so `open[2]` is the third, and its promise stays
  // pending until `answer` is called.
  const open: { args: A; answer: (result: JiraResult<T>) => void }[] = [];
  return {
    open,
    ask: (...args: A) => new Promise<JiraResult<T>>(answer => void open.push({ args, answer })),
  };
}
/**
 * An immediate runs after the waiting promise callbacks, so the code under test has dealt with an
 * answer by then.
 */
const turn = () => new Promise(setImmediate);
const connected = (baseUrl: string): JiraConfig => ({ configured: true, baseUrl, auth: 'pat', username: '' });
const keys = () =>
  jiraIssues()
    .map(({ key }) => key)
    .join();

test('issues stay through a failure, and go with their Jira', async () => {
  const lists = asked<[], { issues: ReturnType<typeof jiraIssue>[]; total: number }>();
  Object.assign(API, { jiraIssues: lists.ask });
  // Connecting fires `jiraLeft`, whose listener starts the first load. The explicit load after it
  // finds the reading busy and asks nothing.
  setJiraConfig(connected('https://old'));
  void loadJiraIssues();
  assert.equal(lists.open.length, 1, 'a second load while one runs');
  lists.open[0]!.answer({ ok: true, issues: [jiraIssue({ key: 'OLD-1' })], total: 250 });
  await turn();
  assert.deepEqual([keys(), ownIssues.answer?.total, ownIssues.busy], ['OLD-1', 250, false]);

  void loadJiraIssues();
  lists.open[1]!.answer({ ok: false, error: 'timeout' });
  await turn();
  assert.deepEqual([keys(), ownIssues.error], ['OLD-1', 'timeout']);

  // This is the third call and goes to the old Jira; the switch below starts the fourth without
  // waiting for it.
  void loadJiraIssues();
  setJiraConfig(connected('https://new'));
  assert.equal(keys(), '');
  // The new Jira answers first and the old one last. The late OLD-2 must not replace NEW-1.
  lists.open[3]!.answer({ ok: true, issues: [jiraIssue({ key: 'NEW-1' })], total: 1 });
  lists.open[2]!.answer({ ok: true, issues: [jiraIssue({ key: 'OLD-2' })], total: 1 });
  await turn();
  assert.deepEqual([keys(), ownIssues.error], ['NEW-1', null]);
});

test('whoever comes to see old issues has them read anew, and hears why it fails', async t => {
  // Only `Date` is mocked, so the `setImmediate` in `turn` still fires.
  t.mock.timers.enable({ apis: ['Date'], now: 1_000_000 });
  const lists = asked<[], { issues: ReturnType<typeof jiraIssue>[]; total: number }>();
  Object.assign(API, { jiraIssues: lists.ask });
  setJiraConfig(connected('https://jira'));
  lists.open[0]!.answer({ ok: true, issues: [], total: 0 });
  await turn();
  t.mock.timers.tick(59_000);
  await loadOldIssues();
  assert.equal(lists.open.length, 1);
  // The list is 61 seconds old now and is read again; at 59 it was not.
  t.mock.timers.tick(2_000);
  // No time passes between the two rounds: the error of the first is enough for the second to read
  // again.
  for (const [i, error] of (['unauthorized', 'network'] as const).entries()) {
    void loadOldIssues();
    lists.open[i + 1]!.answer({ ok: false, error });
    await turn();
    assert.equal(ownIssues.error, error);
  }
});

test('details are read again once they are old, or changed', async t => {
  t.mock.timers.enable({ apis: ['Date'], now: 1_000_000 });
  const details = asked<[string], JiraDetail>();
  Object.assign(API, { jiraDetail: details.ask });
  const answer = (result: JiraResult<JiraDetail>) => {
    details.open.at(-1)!.answer(result);
    return turn();
  };
  const detail = (summary: string, updated = 0): JiraResult<JiraDetail> => ({
    ok: true,
    issue: jiraIssue({ summary, updated }),
    comments: [],
    transitions: [],
    worklogs: [],
  });

  void ensureJiraDetail('KT-7');
  await turn();
  void ensureJiraDetail('KT-7');
  // The running read may have missed the change, so a second call must follow, but only once the
  // first is answered. The `ensureJiraDetail` before it adds no call.
  void reloadJiraDetail('KT-7'); // the issue was changed while it was read
  await answer(detail('before'));
  assert.equal(details.open.length, 2);
  await answer(detail('after'));
  assert.equal(jiraIssueOf('KT-7')?.summary, 'after');

  const list = (summary: string, updated: number) =>
    applyIssues({ issues: [jiraIssue({ summary, updated })], total: 1 });
  list("a colleague's", 1);
  assert.equal(jiraIssueOf('KT-7')?.summary, "a colleague's");
  // No time has passed, but the list brought `updated` 1 where the details had 0, and that makes
  // them old: the third call.
  void ensureJiraDetail('KT-7'); // what was said about it may be new, too
  await turn();
  await answer(detail('newest', 2));
  // With `updated` 1 this is older than the details with 2, so it must not overwrite them.
  list('on its way before', 1);
  assert.equal(jiraIssueOf('KT-7')?.summary, 'newest');

  t.mock.timers.tick(59_000);
  await ensureJiraDetail('KT-7');
  assert.equal(details.open.length, 3);
  t.mock.timers.tick(2_000);
  void ensureJiraDetail('KT-7');
  await turn();
  // A failed read leaves the old details in place and sets the error beside them.
  await answer({ ok: false, error: 'forbidden' });
  assert.deepEqual([jiraIssueOf('KT-7')?.summary, jiraDetailOf('KT-7')?.error], ['newest', 'forbidden']);
  await ensureJiraDetail('KT-7'); // a failure isn't tried again at once
  assert.equal(details.open.length, 4);

  void reloadJiraDetail('KT-7');
  await turn();
  setJiraConfig(connected('https://other'));
  assert.equal(jiraIssueOf('KT-7'), undefined);
  void ensureJiraDetail('KT-7'); // the other Jira still owes its answer
  await turn();
  // The fifth call is the reload that was never answered, and the sixth asks the other Jira. A
  // pending read must not block it.
  assert.equal(details.open.length, 6);
});

test('Jira tells in its own words what it has refused', () => {
  // `no-subtask-type` is a code and gets a text of its own; other words from Jira are set into the
  // general sentence.
  for (const [message, text] of [
    ['Customer is required', 'Jira refused the change: Customer is required'],
    ['no-subtask-type', 'This project has no sub-task issue type.'],
    ['', 'Jira rejected the request (invalid data or the transition is no longer available).'],
  ] as const)
    assert.equal(jiraErrText({ ok: false, error: 'invalidInput', message }), text);
});
