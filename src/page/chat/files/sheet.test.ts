import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted, stopClock } from '../../../../test/kit/demo.ts';
import { fileMessage } from '../../../../test/kit/file-message.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';
import { toast } from '../../../../test/kit/toasts.ts';

declare const talvero: any;

test('a document beside the conversation', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t, () => {
    Object.assign(talvero.fm.recv, {
      stat: async (id: string) =>
        id === 'gone' ? { ok: false, error: 'notFound' } : { ok: true, size: 9, mtimeMs: 1 },
      readText: async () => ({ ok: true, text: 'a,b\n1,2', mtimeMs: 1 }),
      locate: async () => null,
      readDocText: async () => ({ ok: true, paragraphs: ['Kính gửi'], mtimeMs: 1 }),
      editedTs: async (id: string) => (id === 'here' ? Date.now() : null),
    });
    talvero.recall = async () => ({});
    talvero.forwardMessage = async () => [];
    talvero.acceptFile = async () => {
      throw new Error('Error: senderOffline');
    };
    talvero.openFile = async (id: string) => {
      if (id === 'sent') throw new Error('Error: openFailed');
      document.title = `opened ${id}`;
    };
  });
  await page.click('#chatList [data-chat="4"]');
  const names = {
    old: 'Thư.doc',
    here: '<b x=1>"\'&.csv',
    text: 'Ghi chú.txt',
    gone: 'Cũ.txt',
    other: 'Bản vẽ.dwg',
  };
  for (const [id, name] of Object.entries(names))
    await tell('onMessageNew', fileMessage(id, { name, path: `/d/${id}` }));
  const card = (name: string) => page.locator('.file-card', { hasText: name }).locator('.file-main');
  const sheet = page.locator('.sheet');

  await t.test('shows it, and says when the library lacks it', async () => {
    await card(names.here).click();
    await sheet.locator('[role="grid"]').waitFor();
    assert.equal(await sheet.locator('h2').innerText(), names.here);
    await sheet.getByText("It's no longer what").waitFor();
    await sheet.locator('textarea:focus').waitFor(); // the next keys read on
    await sheet.getByRole('gridcell', { name: 'a' }).click();
    await page.keyboard.press('Tab');
    assert.equal(await page.locator(':focus').getAttribute('aria-label'), 'B1 b', 'the next cell');
    await stopClock(page);
    await page.keyboard.type('x'); // it changes nothing here, and says where it would
    await page.clock.runFor(60_000); // for slow readers, too
    await page.clock.resume();
    const hint = sheet.locator('.fv-banner', { hasText: 'You can only view the file here' });
    assert.equal(await hint.count(), 1);
    await hint.getByRole('button', { name: 'Show in Documents' }).click();
    await sheet.getByText('This file is outside the folders').waitFor();
    await sheet.getByRole('gridcell', { name: 'a' }).click();
    const isLeftToBrowser = await page.evaluate(() => {
      const key = { key: 'f', ctrlKey: true, bubbles: true, cancelable: true };
      return document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', key));
    });
    assert.equal(isLeftToBrowser, false, 'it would search only the rows in view');
    await sheet.getByText('search inside the file').waitFor();
    await page.mouse.click(300, 400);
    assert.equal(await sheet.count(), 0, 'a click beside it closes it');
  });

  await t.test('has one button for other programs, whatever its format adds below', async () => {
    await card(names.old).click();
    await sheet.getByText('Kính gửi').waitFor();
    assert.equal(await sheet.getByRole('button', { name: 'Open with app' }).count(), 1);
    assert.ok(await sheet.locator('.fv-bar').isHidden());
    await page.keyboard.press('Escape');
  });

  await t.test('is left with a key, wherever one reads', async () => {
    await card(names.text).click();
    // It stands in a field, where nobody has typed it.
    const field = sheet.locator('textarea');
    await field.focus();
    assert.ok(await field.evaluate((area: HTMLTextAreaElement) => area.value !== area.defaultValue));
    await sheet.locator('h2').click();
    await page.keyboard.press('Escape');
    assert.equal(await sheet.count(), 0);
  });

  await t.test('says that it is gone, and fetches it again', async () => {
    await card(names.gone).click();
    await sheet.getByText('File not found').waitFor();
    for (const useless of ['Show in Documents', 'Open with app'])
      assert.equal(await sheet.getByRole('button', { name: useless }).count(), 0);
    await page.keyboard.press('Escape');
    assert.equal(await sheet.count(), 0);
    assert.ok(await card(names.gone).evaluate(button => button === document.activeElement));
    await card(names.gone).click();
    await sheet.getByRole('button', { name: 'Retry download' }).click();
    await toast(page, 'Sender is offline');
    assert.equal(await sheet.count(), 0);
  });

  await t.test('says why an own one that is gone goes to nobody', async () => {
    await tell('onMessageNew', fileMessage('sent', { name: 'Giá.txt' }, { out: true }));
    await card('Giá.txt').click();
    await toast(page, "This file couldn't be opened");
    await page.locator('[data-id="sent"] .bubble').click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Forward' }).click();
    await page.locator('.dialog .chat-choice').first().click();
    await page.locator('.dialog').getByRole('button', { name: 'Send' }).click();
    await toast(page, 'Is it still on this computer?');
  });

  await t.test(
    'stays with whoever has it when its message is recalled, and the sender hears of that',
    async () => {
      const note = page.getByRole('dialog', { name: 'The file was already downloaded' });
      for (const remoteDone of [false, true]) {
        const id = `own ${remoteDone}`;
        const file = { name: 'Lương.dwg', remoteDone };
        await tell('onMessageNew', fileMessage(id, file, { out: true, state: 'read' }));
        await page.locator(`[data-id="${id}"] .bubble`).click({ button: 'right' });
        await page.getByRole('menuitem', { name: 'Recall' }).click();
      }
      await note.getByText('on the computer of: Trần Quốc Đạt').waitFor();
      // Whoever looks at the keys writes why, and reads the notice later.
      await page.keyboard.type('Không phải tệp này');
      assert.equal(await page.inputValue('#msgInput'), 'Không phải tệp này');
      assert.ok(await note.isVisible());
      await page.keyboard.press('Tab');
      await page.keyboard.press('Space');
      assert.equal(await note.count(), 0);
    },
  );

  await t.test('leaves everything else to its own program', async () => {
    await card(names.other).click();
    assert.equal(await page.title(), 'opened other');
    assert.equal(await sheet.count(), 0);
  });
});
