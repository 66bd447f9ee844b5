import assert from 'node:assert/strict';
import { test } from 'node:test';
import { jiraIssue } from '../../../../test/kit/jira-server.ts';
import { shellParts } from '../../../../test/kit/shell-parts.ts';
import type { JiraIssue } from '../../../shared/jira.ts';
import type { TaskView } from '../../../shared/messages/views.ts';
import { checkDueTasks, collectDue } from './due.ts';

const NOW = new Date(2026, 2, 5, 9).getTime();
const MINUTE_MS = 60_000;
const DAY_MS = 86_400_000;
const task = (fields: Partial<TaskView> = {}) =>
  ({
    taskId: 't1',
    chatId: 'binh',
    title: 'Nộp báo cáo',
    assignee: 'me',
    status: 'open',
    ...fields,
  }) as TaskView;
const issue = (fields: Partial<JiraIssue> = {}) => jiraIssue({ due: NOW, ...fields });

test('which work is due, and in which phase', () => {
  for (const [why, fields, phase, quiet] of [
    ['in 30 minutes', { deadline: NOW + 30 * MINUTE_MS }, 'soon', false],
    ['a moment later', { deadline: NOW + 30 * MINUTE_MS + 1 }],
    ['now', { deadline: NOW, status: 'doing' }, 'over', false],
    ['24 hours ago', { deadline: NOW - DAY_MS }, 'over', false],
    ['longer ago', { deadline: NOW - DAY_MS - 1 }, 'over', true],
    ['no deadline', {}],
    ['done', { deadline: NOW, status: 'done' }],
    ['of somebody else', { deadline: NOW, assignee: 'binh' }],
  ] as [string, Partial<TaskView>, string?, boolean?][]) {
    const found = collectDue([task(fields)], [], 'me', NOW, () => undefined);
    assert.deepEqual(
      found.map(item => [item.phase, item.quiet]),
      phase ? [[phase, quiet]] : [],
      why,
    );
  }
  const issues = [issue(), issue({ statusCat: 'done' }), issue({ due: undefined })];
  assert.deepEqual(
    collectDue([], issues, 'me', NOW, () => undefined).map(item => [item.flag, item.title, item.id]),
    [['taskdue.over.jira:KT-7', 'KT-7 · Sửa hoá đơn', 'jira:KT-7']],
  );
});

test('a deadline is announced as soon and as overdue, and again when it moves', async () => {
  const parts = shellParts({ now: NOW });
  let deadline = NOW + 20 * MINUTE_MS;
  let status: TaskView['status'] = 'open';
  const check = (now: number) => {
    parts.clock.now = now;
    checkDueTasks({
      ...parts,
      store: { getTasks: () => [task({ status, deadline })] },
      jira: { issues: () => [] },
    });
  };
  check(NOW);
  check(NOW + MINUTE_MS);
  check(deadline);
  check(deadline + MINUTE_MS);
  deadline += 60 * MINUTE_MS;
  check(deadline - 40 * MINUTE_MS);
  check(deadline - 30 * MINUTE_MS);
  assert.deepEqual(
    parts.shown.map(({ title }) => title),
    ['⏳ Due soon', '⚠️ Task overdue', '⏳ Due soon'],
  );
  parts.clock.now = deadline;
  assert.deepEqual(
    parts.shown.map(notice => notice.isOutdated!()),
    [true, false, true],
  );
  status = 'done';
  assert.ok(parts.shown[1]!.isOutdated!());
  await parts.shown[0]?.click?.();
  assert.deepEqual(parts.events.at(-1), ['onOpenChat', 'binh']);
  checkDueTasks({
    ...parts,
    store: { getTasks: () => [task({ taskId: 'own', chatId: 'self', deadline })] },
    jira: { issues: () => [] },
  });
  await parts.shown.at(-1)?.click?.();
  assert.deepEqual(
    parts.events.at(-1),
    ['onOpenTasks', 'own'],
    'the user has no conversation with themselves',
  );
});

test('quiet hours postpone, old work is only marked, hidden content stays hidden', async () => {
  const parts = shellParts({ now: NOW, flags: { 'notify.dnd': '08:00-10:00', 'notify.hideContent': '1' } });
  const check = () =>
    checkDueTasks({
      ...parts,
      store: { getTasks: () => [task({ deadline: NOW - 2 * DAY_MS })] },
      jira: { issues: () => [issue()] },
    });
  check();
  assert.equal(parts.settings.size, 2);
  parts.clock.now += 60 * MINUTE_MS;
  check();
  assert.equal(parts.flags.getFlag('taskdue.over.t1'), String(NOW - 2 * DAY_MS));
  assert.deepEqual(
    parts.shown.map(({ body }) => body),
    ['🔒 New message'],
  );
  await parts.shown[0]?.click?.();
  assert.deepEqual(parts.events.at(-1), ['onOpenTasks', 'jira:KT-7']);
});

test('a day on which much is due makes one notice for each phase', async () => {
  const parts = shellParts({ now: NOW });
  const issues = Array.from({ length: 25 }, (_, i) => issue({ key: `KT-${i}`, summary: `Việc ${i}` }));
  const soon = [1, 2, 3].map(n => task({ taskId: `t${n}`, deadline: NOW + n * MINUTE_MS }));
  checkDueTasks({ ...parts, store: { getTasks: () => soon }, jira: { issues: () => issues } });
  assert.deepEqual(
    parts.shown.map(({ title }) => title),
    ['⚠️ Task overdue (25)', '⏳ Due soon', '⏳ Due soon', '⏳ Due soon'],
  );
  const { body, click } = parts.shown[0]!;
  assert.match(body, /^KT-0 · Việc 0\nKT-1 · Việc 1\n/);
  await click?.();
  assert.deepEqual(parts.events.at(-1), ['onOpenTasks', 'jira:KT-0']);
});
