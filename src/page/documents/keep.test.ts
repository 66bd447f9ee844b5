import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted } from '../../../test/kit/demo.ts';
import { fileMessage } from '../../../test/kit/file-message.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';
import { toast } from '../../../test/kit/toasts.ts';

declare const talvero: any;

test('a received file gets into any folder, also where Documents shows none', {
  skip: withoutBrowser,
}, async t => {
  const { page, tell } = await openScripted(t, () => {
    talvero.fm.getRoots = async () => [{ id: 'r', path: '/d', label: 'd', builtin: false, enabled: false }];
    talvero.fm.recv.saveToFolder = async ([name]: string[]) => {
      talvero.fm.recv.saveToFolder = async () => ({ ok: false, error: 'denied', message: 'isThere' });
      return { ok: true, kept: [{ name, folder: 'USB', file: null }] };
    };
  });
  await page.click('#chatList [data-chat="4"]');
  await tell('onMessageNew', fileMessage('plan', { name: 'plan.docx', path: '/d/plan' }, { kind: 'file' }));
  const keep = async () => {
    await page.locator('[data-id="plan"] > .bubble').click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Save to folder' }).click();
  };
  await keep();
  const dialog = page.locator('.dialog');
  await dialog.getByText('No folder is enabled in Documents.').waitFor();
  assert.deepEqual(await dialog.locator('.dialog-actions button').allInnerTexts(), [
    'Cancel',
    'Another folder…',
  ]);
  await dialog.getByRole('button', { name: 'Another folder' }).click();
  await toast(page, 'Saved “plan” to the folder “USB”');
  await keep();
  await dialog.getByRole('button', { name: 'Another folder' }).click();
  await toast(page, 'The file is already in that folder.');
});

test('photos that were sent together are kept together, or one of them', {
  skip: withoutBrowser,
}, async t => {
  const { page, tell } = await openScripted(t, () => {
    talvero.fm.getRoots = async () => [{ id: 'r', path: '/d', label: 'd', builtin: false, enabled: true }];
    talvero.fm.recv.saveToRoot = async (ids: string[]) => {
      await new Promise(done => addEventListener('saved', done, { once: true }));
      return {
        ok: true,
        kept: ids.filter(id => id !== 'gone').map(name => ({ name, folder: 'd', file: null })),
      };
    };
  });
  await page.click('#chatList [data-chat="4"]');
  for (const id of ['gate', 'gone', 'hall'])
    await tell(
      'onMessageNew',
      fileMessage(id, { name: `${id}.jpg`, path: `/d/${id}` }, { kind: 'image', albumId: 'store' }),
    );
  for (const said of ['Saved 2 of 3 photos to the folder “d”', 'Saved “hall” to the folder “d”']) {
    await page.locator('.album-tile').last().click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Save to folder' }).click();
    if (said.includes('hall')) await page.getByLabel('All 3 photos').uncheck();
    await page.getByRole('button', { name: 'Save here' }).click();
    await page.locator('.toast', { hasText: 'Saving…' }).waitFor();
    await page.evaluate(() => dispatchEvent(new Event('saved')));
    await toast(page, said);
  }
});
