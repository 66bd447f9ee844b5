import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted } from '../../../../test/kit/demo.ts';
import { fileMessage } from '../../../../test/kit/file-message.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';

declare const talvero: any;
declare const calls: unknown[];

test('whoever types a name in a list of people ticks nobody out of sight', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, () => {
    Object.assign(globalThis, { calls: [] });
    talvero.forwardMessage = async (_: string, chatIds: string[]) => {
      calls.push(chatIds);
      return chatIds.map(() => null);
    };
    talvero.addGroupMembers = async (_: string, people: string[]) => calls.push(people); // and it's done
  });
  const dialog = page.locator('.dialog');
  const choose = async (name: string) => {
    await dialog.waitFor();
    await page.keyboard.type('Phạm Thu Trang');
    assert.equal(await dialog.locator(':checked').count(), 0);
    await dialog.getByRole('button', { name }).click();
    await dialog.locator('[aria-invalid="true"]').waitFor();
    const person = dialog.locator('.chat-choice').last();
    const id = await person.locator('input').inputValue();
    await person.locator('input').focus();
    for (const key of ['Enter', 'Shift', 'Enter']) await page.keyboard.press(key);
    await dialog.getByRole('button', { name }).click();
    await dialog.waitFor({ state: 'detached' });
    assert.deepEqual(await page.evaluate(() => calls.splice(0)), [[id]]);
  };
  await page.click('#chatList [data-chat="4"]');
  await page.locator('#messages [data-id] > .bubble').last().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Forward' }).click();
  await choose('Send');
  await page.getByText(/^Sent to: ./).waitFor();

  await page.click('#chatList [data-chat="3"]');
  await page.getByRole('button', { name: 'More' }).click();
  await page.getByRole('menuitem', { name: 'Add members' }).click();
  await choose('Add members');
});

test('whoever passes a file on, or keeps it, is told which version that is', {
  skip: withoutBrowser,
}, async t => {
  const { page, tell } = await openScripted(t, () => {
    talvero.fm.recv.editedTs = async (id: string) => (id === 'prices' ? Date.now() : null);
  });
  await page.click('#chatList [data-chat="4"]');
  const receive = (id: string, kind: 'file' | 'image', albumId?: string) =>
    tell('onMessageNew', fileMessage(id, { name: `${id}.csv`, path: `/d/${id}` }, { kind, albumId }));
  for (const id of ['gate', 'yard', 'hall']) await receive(id, 'image', 'store');
  for (const id of ['prices', 'plan']) await receive(id, 'file');
  for (const [row, hint] of [
    ['.album-tile >> nth=0', /^Only 1 of 3 photos/],
    ['[data-id="prices"] > .bubble', /The new version will be sent\.\nSelect/],
    ['[data-id="plan"] > .bubble', /^Select/],
  ] as const) {
    await page.locator(row).click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Forward' }).click();
    assert.match((await page.locator('.dialog legend').textContent())!, hint);
    await page.locator('.dialog .chat-choice', { hasText: 'your notes' }).waitFor(); // it may be called like a customer
    await page.keyboard.press('Escape');
  }
  // Whoever keeps one wants to know, too.
  for (const [id, count] of [
    ['prices', 1],
    ['plan', 0],
  ] as const) {
    await page.locator(`[data-id="${id}"] > .bubble`).click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Save to folder' }).click();
    await page.getByText('Choose a Documents folder').waitFor();
    assert.equal(await page.getByText('The new version will be saved.').count(), count);
    await page.keyboard.press('Escape');
  }
});
