import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';
import '../../../test/kit/page-texts.ts';
import type { HubTask } from './hub-task.ts';

const { bulk, bulkBarHtml, endBulk, toggleBulk } = await import('./bulk.ts');
const { shown } = await import('./shown.ts');

const list = (...ids: string[]) => {
  shown.tasks = ids.map(taskId => ({ taskId, source: taskId === 'jira' ? 'jira' : undefined }) as HubTask);
};

test('tasks are chosen one by one, or from the last one on', () => {
  list('a', 'b', 'jira', 'c', 'd');
  for (const [taskId, isRange, expected] of [
    ['b', true, 'b'], // nothing was pressed before
    ['d', true, 'b c d'],
    ['c', false, 'b d'],
    ['a', true, 'a b c d'],
  ] as const) {
    toggleBulk(taskId, isRange);
    assert.equal([...bulk.chosen].sort().join(' '), expected);
  }
  list('c', 'd'); // the last one is filtered out: its range has no beginning
  bulk.chosen.clear();
  toggleBulk('d', true);
  assert.deepEqual([bulk.chosen.size, bulk.anchor, bulk.isOn], [0, 'd', true]);
  endBulk();
  assert.equal(bulk.isOn, false);
});

test('tasks that are chosen but not seen are counted apart', () => {
  list('a', 'b', 'c');
  for (const taskId of ['a', 'b', 'c']) toggleBulk(taskId);
  const isTold = (text: string) => `${bulkBarHtml()}`.includes(`>${text}</span>`);
  assert.ok(isTold('3 selected'));
  list('c', 'd');
  assert.ok(isTold('3 selected · 2 not in this list'));
  endBulk();
});

test('the bar of a choice moves no task away from under the pointer', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t);
  await page.click('#railTasks');
  const task = page.locator('.task-row').nth(1);
  const place = await task.boundingBox();
  await task.click({ modifiers: ['Control'] });
  await page.locator('#taskBulkBar', { hasText: '1 selected' }).waitFor();
  assert.deepEqual(await task.boundingBox(), place);
});
