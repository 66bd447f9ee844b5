import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';

declare const talvero: any;

test('each list of tasks says who has to do them', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t, () => {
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
    const doers = page.locator(`${row} .task-doer > .ellipsis`);
    await doers.nth(1).waitFor();
    assert.deepEqual((await doers.allTextContents()).sort(), ['Me', 'Trần Quốc Đạt'], row);
  }
});

test('beside its priority a row has whole names, or one of them', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t, () => {
    talvero.getTasks = async () => {
      const { deviceId } = await talvero.getMe();
      const task = { chatId: '4', createdBy: '4', ts: 1, updatedTs: 1, status: 'open', priority: 'urgent' };
      const checklist = [{ id: 'a', text: 'Ký', done: false }];
      const doers = [
        { assignee: deviceId },
        { assignee: '4' },
        { assigneeName: 'Nguyễn Thị Phương Thảo Linh' },
      ];
      return doers.map((doer, i) => ({
        ...{ ...task, ...doer, assignee: doer.assignee ?? 'x', checklist },
        ...{ taskId: `t${i}`, msgId: `m${i}`, title: `Hồ sơ ${i}` },
      }));
    };
  });
  await page.click('#railTasks');
  await page.locator('[data-key="t2"]').waitFor();
  /** What is seen of the line below a title, with "…" where it's cut. */
  const seen = (id: string) =>
    page.locator(`[data-key="${id}"] .task-facts`).evaluate(line => {
      const { top, bottom, right } = line.getBoundingClientRect();
      return [...line.querySelectorAll('.ellipsis, .chip, .task-items')]
        .filter(part => {
          const box = part.getBoundingClientRect();
          return box.top < bottom && box.bottom > top && box.right <= right + 1;
        })
        .map(part => {
          const text = document.createRange();
          text.selectNodeContents(part);
          const isCut = text.getBoundingClientRect().width > part.getBoundingClientRect().width;
          return part.textContent + (isCut ? '…' : '');
        });
    });
  assert.deepEqual(await Promise.all(['t0', 't1', 't2'].map(seen)), [
    ['Me', 'Trần Quốc Đạt…', 'Urgent', '0/1'],
    ['Trần Quốc Đạt', 'Urgent', '0/1'],
    ['Nguyễn Thị Phương Thảo Linh…', 'Urgent', '0/1'],
  ]);
});
