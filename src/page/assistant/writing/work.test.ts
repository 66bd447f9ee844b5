import { test } from 'node:test';
import { openScripted } from '../../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';

declare const talvero: any;

test('a suggested task waits until it is made, or dismissed', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t, () => {
    const { getConfig } = talvero.ai;
    const task = JSON.stringify({ type: 'task', title: 'Nộp báo cáo', assignee: 'Đạt' });
    Object.assign(talvero.ai, {
      getConfig: async () => ({ ...(await getConfig()), mode: 'local', localUrl: 'http://10.0.0.9/v1' }),
      chat: async () => ({ ok: true, text: task }),
    });
    talvero.createTask = async (peerId: string, { title }: { title: string }) => ({
      ...{ id: 'made', peerId, ts: Date.now(), out: true, state: 'delivered', text: title },
      ...{ kind: 'task', task: { taskId: 'made', title } },
    });
  });
  await page.click('#chatList [data-chat="4"]');
  await tell('onMessageNew', {
    ...{ id: 'said', peerId: '4', ts: Date.now(), out: false, state: 'delivered' },
    ...{ kind: 'text', text: 'Mai nộp báo cáo nhé' },
  } as const);
  const create = page.locator('[data-id="said"] [data-work="create"]');
  const form = page.locator('.dialog');
  await create.click();
  await form.getByRole('button', { name: 'Cancel' }).click();
  await form.waitFor({ state: 'detached' });
  await create.click();
  await form.locator('.solid').click();
  await create.waitFor({ state: 'detached' });
});
