import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';

declare const talvero: any;

test('each list of tasks says who has to do them', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t, () => {
    // Both were given in the same chat.
    talvero.getTasks = async () => {
      const { deviceId } = await talvero.getMe();
      const deadline = new Date().setHours(12, 0, 0, 0);
      return ['4', deviceId].map((assignee, i) => ({
        ...{ taskId: `t${i}`, msgId: `m${i}`, chatId: '4', createdBy: '4', ts: i, updatedTs: i },
        ...{ title: 'Đọc nội quy', status: 'open', priority: 'high', assignee, deadline },
      }));
    };
  });
  for (const [press, row] of [
    ['#railTasks', '.task-row'],
    ['[data-mode="board"]', '.task-card'],
    ['#railCalendar', '.cal-task'],
  ] as const) {
    await page.click(press);
    const doers = page.locator(`${row} .task-doer`);
    await doers.nth(1).waitFor();
    assert.deepEqual((await doers.allTextContents()).sort(), ['Me', 'Trần Quốc Đạt'], row);
  }

  // A long name covers nothing.
  const name = 'Nguyễn Thị Phương Thảo Linh';
  await tell('onPeerUpdated', { deviceId: '4', name, ip: '', chatPort: 1, online: true, lastSeen: 1 });
  await page.click('#railTasks');
  await page.click('[data-mode="list"]');
  const doer = page.locator('.task-row .task-doer', { hasText: name });
  const [inner, outer] = await doer.evaluate(({ parentElement: line }) => [
    line!.scrollWidth,
    line!.clientWidth,
  ]);
  assert.equal(inner, outer);
});
