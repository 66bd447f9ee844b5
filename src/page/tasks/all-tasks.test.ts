import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../test/kit/page-texts.ts';
import type { StoredMessage } from '../../shared/messages/kinds.ts';

const allTasks = await import('./all-tasks.ts');
const { allTasks: named } = await import('../chat/task-changes.ts');
const { messageChanged } = await import('../state.ts');

const { talvero } = globalThis as any;

test('of thousands of tasks only those are read again that have changed', async t => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  let tasks = ['a', 'b', 'c'].map((taskId, i) => ({ taskId, deadline: i + 1, title: taskId }));
  const asked: unknown[] = [];
  Object.assign(talvero, {
    onGroupUpdated() {},
    async getTasks(only?: string[]) {
      asked.push(only);
      return tasks.filter(({ taskId }) => !only || only.includes(taskId));
    },
  });
  const listed = () => allTasks.allTasksCache.map(({ taskId, deadline }) => `${taskId}${deadline}`).join(' ');
  const titleOf = (taskId: string) => named.titleOf!(taskId);
  allTasks.followTasks(() => false);
  await allTasks.tasksRead();

  tasks = [
    { taskId: 'a', deadline: 9, title: 'A' },
    { taskId: 'd', deadline: 4, title: 'd' },
  ];
  messageChanged({ kind: 'task-update', taskUpdate: { taskId: 'a' } } as StoredMessage);
  messageChanged({ kind: 'task', task: { taskId: 'b' } } as StoredMessage); // was taken back
  messageChanged({ kind: 'task', task: { taskId: 'd' } } as StoredMessage);
  messageChanged({ kind: 'text' } as StoredMessage);
  await allTasks.tasksRead();
  assert.equal(listed(), 'c3 d4 a9');
  assert.deepEqual(asked, [undefined, ['a', 'b', 'd']]);
  assert.deepEqual(['a', 'b', 'c', 'd'].map(titleOf), ['A', undefined, 'c', 'd']);

  const { getTasks } = talvero;
  t.mock.method(console, 'error', () => {});
  talvero.getTasks = () => Promise.reject(new Error('the disk is silent'));
  tasks = [];
  messageChanged({ kind: 'task', task: { taskId: 'd' } } as StoredMessage);
  await allTasks.tasksRead();
  assert.equal(listed(), 'c3 d4 a9');
  talvero.getTasks = getTasks;
  t.mock.timers.tick(60_000);
  await allTasks.tasksRead();
  assert.equal(listed(), '');
  assert.equal(titleOf('c'), undefined);
});
