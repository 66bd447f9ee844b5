import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Locator } from 'playwright-core';
import { beUnhurried, openScripted } from '../../../../test/kit/demo.ts';
import { eventually } from '../../../../test/kit/eventually.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';
import { toast } from '../../../../test/kit/toasts.ts';

declare const talvero: any;
declare const sent: unknown[][];
declare const tell: (name: string, payload: unknown) => void;
declare const copied: () => void;
declare const tellChange: (change: unknown) => void;

/** Runs in the page: the back end sends nothing to Quốc Đạt, all but one file to Phương Thảo, and all to others, of whom Bảo doesn't answer. */
function prepare() {
  const sent: unknown[][] = [];
  Object.assign(globalThis, { sent });
  talvero.fm.onChanged = (tellChange: unknown) => Object.assign(globalThis, { tellChange });
  talvero.sendFiles = async (chatId: string, paths: string[]) => {
    sent.push([chatId, paths.length]);
    const state = chatId === '8' ? 'sending' : 'delivered';
    const message = { kind: 'file', text: '', out: true, state, ts: 1, peerId: chatId };
    const taken = chatId === '4' ? [] : chatId === '2' ? paths.slice(1) : paths;
    return taken.map(path => ({ ...message, id: path }));
  };
}

test('dragging documents out of the library', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t, prepare, beUnhurried);
  const rows = page.locator('.file-row');
  const isDragging = () => page.locator('[data-dragging]').count();
  async function dragTo(target: Locator) {
    await rows.nth(1).hover();
    await page.mouse.down();
    const { x, y } = (await target.boundingBox())!;
    for (const step of [9, 10, 11]) await page.mouse.move(x + step, y + step);
  }
  await page.click('#railFiles');

  await t.test('the chat button asks who gets them, and tells what was not sent', async () => {
    await page.evaluate(async () => {
      const members = [await talvero.getMe()];
      tell('onGroupUpdated', { groupId: 'outing', name: 'Outing', createdTs: 1, members });
    });
    for (const i of [0, 1, 2]) await rows.nth(i).click({ modifiers: ['Control'] });
    for (const [chats, expected, told] of [
      [['4'], [['4', 3]], 'Could not send the files'],
      [
        ['2', '4'],
        [
          ['2', 3],
          ['4', 3],
        ],
        'Some files could not be sent',
      ],
      [
        ['3', '5', '8'],
        [
          ['3', 3],
          ['5', 3],
          ['8', 3],
        ],
        'Trang — files can be downloaded as long as this computer is on · Waiting to be delivered to: Phạm',
      ],
      [['outing'], [['outing', 1]], 'Nobody else is in “Outing” yet'],
    ] as const) {
      await dragTo(page.locator('#railChat'));
      await page.mouse.up();
      for (const id of chats) await page.check(`.dialog [value="${id}"]`);
      await page.click('.dialog-actions > .solid');
      await toast(page, told);
      assert.deepEqual(await page.evaluate(() => sent.splice(0)), expected);
    }
    assert.equal(await page.locator('.dialog').count(), 0);
  });

  await t.test('a large document is said to be on its way until it is', async () => {
    await page.evaluate(() => {
      const { sendFiles } = talvero;
      talvero.sendFiles = async (...asked: unknown[]) => {
        talvero.sendFiles = sendFiles;
        await new Promise(resolve => Object.assign(globalThis, { copied: resolve }));
        return sendFiles(...asked);
      };
    });
    await dragTo(page.locator('#railChat'));
    await page.mouse.up();
    await page.check('.dialog [value="2"]');
    await page.click('.dialog-actions > .solid');
    await toast(page, 'Preparing to send');
    await page.evaluate(() => copied());
    await page.locator('.toast', { hasText: 'Preparing' }).waitFor({ state: 'detached' });
    await page.evaluate(() => sent.splice(0));
  });

  await t.test('a colleague with a new computer is there twice, each with its code', async () => {
    await page.evaluate(name => {
      tell('onPeerUpdated', { deviceId: 'new', name, online: true, ip: '10.0.0.9' });
      tell('onPeerMet', { deviceId: 'new', code: '9F3A-0C7E-B12D-44E8' });
    }, 'Trần Quốc Đạt'.normalize('NFD'));
    await dragTo(page.locator('#railChat'));
    await page.mouse.up();
    const facts = page.locator('.chat-choice .meta');
    await page.locator('.chat-choice', { hasText: '9F3A-0C7E-B12D-44E8 · online' }).waitFor();
    assert.equal(await facts.count(), 2);
    await page.keyboard.press('Escape');
  });

  await t.test('whatever comes meanwhile, the document that was grabbed goes', async () => {
    await page.locator('#filesSelection').waitFor({ state: 'hidden' }); // they were sent
    const name = await rows.nth(1).locator('.ellipsis').first().innerText();
    await rows.nth(1).hover();
    await page.evaluate(async () => {
      const [file] = (await talvero.fm.scan({})).files;
      const upserted = [1, 2, 3].map(i => ({
        ...file,
        id: `new${i}`,
        path: `/new${i}`,
        mtimeMs: Date.now(),
      }));
      tellChange({ upserted, removed: [] });
    });
    await page.waitForTimeout(300); // without a pointer there they would be listed by now
    await dragTo(page.locator('#railChat'));
    await page.mouse.up();
    await page.locator('.dialog', { hasText: name }).waitFor();
    await page.keyboard.press('Escape');
  });

  await t.test('a drag whose row was redrawn ends with the next move of the pointer', async () => {
    await dragTo(page.locator('#filesSearch'));
    assert.equal(await isDragging(), 1);
    await rows.nth(1).evaluate(row => row.remove());
    await page.mouse.up();
    await page.waitForTimeout(1600);
    await page.mouse.move(700, 300);
    assert.equal(await isDragging(), 0);
  });

  await t.test('a column that grows under the pointer takes no document along', async () => {
    const left = async () => (await page.locator('#filesResizer').boundingBox())!.x;
    const x = await left();
    await page.mouse.move(x + 3, 400);
    await page.mouse.down();
    for (const step of [40, 80, 120]) await page.mouse.move(x + 3 + step, 400);
    await page.mouse.up();
    await eventually(async () => assert.equal(await left(), x + 120));
  });

  await t.test('what comes from another window is not taken for the own drag', async () => {
    await dragTo(page.locator('#railChat'));
    await page.evaluate(() => {
      const dataTransfer = new DataTransfer();
      dataTransfer.setData('application/x-talvero-fm', 'theirs');
      const drop = new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true });
      document.getElementById('railChat')!.dispatchEvent(drop);
    });
    await page.mouse.up();
    assert.equal(await page.locator('.dialog').count(), 0);
  });
});
