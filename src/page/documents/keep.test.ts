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
    talvero.fm.recv.saveToFolder = async (id: string) => ({ ok: true, name: id, folder: 'USB', file: null });
  });
  await page.click('#chatList [data-chat="4"]');
  await tell('onMessageNew', fileMessage('plan', { name: 'plan.docx', path: '/d/plan' }, { kind: 'file' }));
  await page.locator('[data-id="plan"] > .bubble').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Save to folder' }).click();
  const dialog = page.locator('.dialog');
  await dialog.getByText('No folder is enabled in Documents.').waitFor();
  assert.deepEqual(await dialog.locator('.dialog-actions button').allInnerTexts(), [
    'Cancel',
    'Another folder…',
  ]);
  await dialog.getByRole('button', { name: 'Another folder' }).click();
  await toast(page, 'Saved “plan” to the folder “USB”');
});
