import assert from 'node:assert/strict';
import { test } from 'node:test';
import { jiraIssue } from '../../../test/kit/jira-server.ts';
import '../../../test/kit/page-texts.ts';
import type { ChatRecord } from '../state.ts';
import type { Filter, Sort } from './hub.ts';
import type { HubTask } from './hub-task.ts';

const { state } = await import('../state.ts');
const { jiraAsTask } = await import('./hub-task.ts');
const { readKept } = await import('./hub.ts');
const { bucketsOf, taskBucket, taskHubCounts, tasksForHub, timesAt } = await import('./views.ts');
const { taskDateText, taskDueQuick, taskRelTime } = await import('./times.ts');

/** A Tuesday afternoon. */
const at = (days: number, hours = 0, minutes = 0) => new Date(2026, 9, 20 + days, hours, minutes).getTime();
const now = at(0, 14);
const times = timesAt(now);

state.me = { deviceId: 'me', name: 'Châu' } as typeof state.me;
state.chats = [{ id: 'g', name: 'Phòng Kế toán' } as ChatRecord];

const task = (taskId: string, more: Partial<HubTask> = {}) =>
  ({ taskId, title: taskId, status: 'open', chatId: 'g', createdBy: 'an', ts: 0, ...more }) as HubTask;
const all = { filter: 'all', source: 'all', sort: 'deadline', project: '', chat: '', query: '' } as const;
const ids = (tasks: HubTask[]) => tasks.map(({ taskId }) => taskId).join(' ');

test('a task stands in every view that it belongs to, and is counted there', () => {
  const tasks = [
    task('morning', { deadline: at(0, 9), assignee: 'me' }),
    task('night', { deadline: at(0, 23, 59), status: 'doing' }),
    task('midnight', { deadline: at(1), createdBy: 'me', assignee: 'an' }),
    task('own', { createdBy: 'me', assignee: 'me' }),
    task('over', { deadline: at(-1), status: 'done' }),
    jiraAsTask(jiraIssue({ due: at(3) })),
  ];
  const counts = taskHubCounts(tasks, all, times);
  for (const [filter, expected] of Object.entries({
    all: 'over morning night midnight jira:KT-7 own',
    today: 'morning night',
    upcoming: 'midnight jira:KT-7',
    overdue: 'morning',
    assigned: 'morning jira:KT-7 own',
    created: 'midnight',
    done: 'over',
  }) as [Filter, string][]) {
    const found = tasksForHub(tasks, { ...all, filter }, times);
    assert.equal(ids(found), expected, filter);
    assert.equal(counts[filter], found.length, filter);
  }
  assert.equal(counts.doing, 2);
  // A conversation has no issues of Jira, whatever else is chosen.
  assert.equal(taskHubCounts(tasks, { ...all, chat: 'g' }, times).all, 5);
  assert.equal(taskHubCounts(tasks, { ...all, chat: 'g', source: 'jira' }, times).all, 0);
  assert.equal(taskHubCounts(tasks, { ...all, project: 'KT' }, times).all, 1);
});

test('the parts of the list begin at midnight', () => {
  for (const [deadline, bucket] of [
    [at(0, 13, 59), 'overdue'],
    [at(0, 14), 'today'],
    [at(0, 23, 59), 'today'],
    [at(1), 'week'],
    [at(6, 23, 59), 'week'],
    [at(7), 'later'],
    [0, 'nodue'],
    [undefined, 'nodue'],
  ] as const)
    assert.equal(taskBucket(task('a', { deadline }), times), bucket, `${deadline && new Date(deadline)}`);
  assert.equal(taskBucket(task('a', { deadline: at(0, 9), status: 'done' }), times), 'done');

  const tasks = [task('late', { deadline: at(0, 9) }), task('free'), task('later', { deadline: at(9) })];
  const parts = (view: object) => bucketsOf(tasks, { ...all, ...view }, times).map(([bucket]) => bucket);
  assert.deepEqual(parts({}), ['overdue', 'later', 'nodue']);
  assert.deepEqual(parts({ filter: 'today' }), [null]);
  assert.deepEqual(parts({ sort: 'newest' }), [null]);
});

test('sorts, and finds without marks', () => {
  const tasks = [
    task('old', { ts: 1, priority: 'low', title: 'Đặt cọc xe tải' }),
    task('new', {
      ts: 3,
      description: 'thuê bốc xếp',
      checklist: [{ id: 'a', text: 'Đếm bao', done: true }],
    }),
    task('due', { ts: 2, deadline: at(2), priority: 'urgent', chatId: 'gone', assigneeName: 'Minh Khoa' }),
  ];
  const sorted = (sort: Sort) => ids(tasksForHub(tasks, { ...all, sort }, times));
  assert.equal(sorted('deadline'), 'due new old');
  assert.equal(sorted('priority'), 'due new old');
  assert.equal(sorted('newest'), 'new due old');
  const found = (query: string) => ids(tasksForHub(tasks, { ...all, query }, times));
  assert.equal(found('dat coc '), 'old');
  assert.equal(found('BỐC XẾP'), 'new');
  assert.equal(found('đếm bao'), 'new');
  assert.equal(found('khoa'), 'due');
  assert.equal(found('kế toán'), 'new old');
  assert.equal(found('xe tải đặt'), 'old');
  assert.equal(found('thuê toán'), 'new', 'one of them names the conversation');
  assert.equal(found('tải bốc'), '');
});

test('what was kept is taken as far as it can be understood', () => {
  const kept = { filter: 'done', mode: 'board', sort: 'size', source: ['chat'], query: 'a' };
  assert.deepEqual(readKept(kept), { filter: 'done', mode: 'board' });
  const ofJira = { page: 'project', project: 'AB-1', sprintMine: 1, sprintBoard: 7 };
  assert.deepEqual(readKept(ofJira), { sprintBoard: 7 });
  for (const other of [null, [1], 'a']) assert.deepEqual(readKept(other), {});
});

test('tells how long it is until a deadline', () => {
  for (const [minutes, text] of [
    [0, '1 min left'],
    [89, '1 h left'],
    [1439, '24 h left'],
    [1440, '1 d left'],
    [-59, '59 min late'],
  ] as const)
    assert.equal(taskRelTime(now + minutes * 60_000, now), text);
  const early = at(0, 4, 30);
  for (const [deadline, text] of [
    [at(1, 18), '1 d left'],
    [at(3, 18), '3 d left'],
    [at(6, 0), '6 d left'], // the clocks are set back meanwhile, in many countries
    [at(-2, 1), '2 d late'],
  ] as const)
    assert.equal(taskRelTime(deadline, early), text);
});

test('a date says the day before the month, as everywhere else', t => {
  t.mock.timers.enable({ apis: ['Date'], now });
  assert.match(taskDateText(at(10, 9)), /^Fri,? 30\/10 · 09:00$/);
  assert.match(taskDateText(at(75, 9)), /^Sun,? 03\/01 · 09:00$/);
  assert.match(taskDateText(at(-290, 9)), /^Sat,? 03\/01\/2026 · 09:00$/);
});

test('one press makes a task due at a time that suits', () => {
  for (const [kind, from, due] of [
    ['today', at(0, 17, 20), at(0, 18)],
    ['today', at(0, 17, 45), at(0, 18, 45)],
    ['today', at(0, 19), at(0, 20)],
    ['today', at(0, 23, 30), at(1) - 1],
    ['tomorrow', at(0, 19), at(1, 9)],
    ['week', at(0, 19), at(7, 9)],
  ] as const)
    assert.equal(taskDueQuick(kind, from), due);
});
