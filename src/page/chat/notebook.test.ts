import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';
import type { StoredMessage } from '../../shared/messages/kinds.ts';

declare const talvero: any;
declare const calls: string[];

const GROUP = '3';
const LOCKED_AT = 1e12;
/** A colleague opens the notebook to write in it. */
const lock = (ts: number): StoredMessage => ({
  id: `lock ${ts}`,
  peerId: GROUP,
  out: false,
  ts,
  kind: 'note-lock',
  text: '',
  state: 'delivered',
  from: '4',
  senderName: 'Đạt',
  noteLock: { on: true },
});

test('a group notebook', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t, () => {
    Object.assign(globalThis, { calls: [] });
    talvero.lockNote = async (_: string, on: boolean) => {
      calls.push(on ? 'lock' : 'unlock');
      return on ? { ts: 1e12 } : null;
    };
    talvero.updateNote = async () => {
      calls.push('save');
      return null;
    };
  });
  const called = () => page.evaluate(() => calls.splice(0));
  const text = page.locator('#noteText');
  const open = async () => {
    await page.click('#rpNoteRow');
    await page.waitForFunction(() => calls.includes('lock'));
    await called();
  };
  await page.click(`#chatList [data-chat="${GROUP}"]`);
  await page.click('#panelToggle');

  await t.test('keeps a text that could not be saved, and lets the others write', async () => {
    await open();
    await text.fill('Wifi: AnPhu-T7');
    await page.keyboard.press('Escape');
    await page.getByRole('button', { name: 'Keep editing' }).click();
    await page.getByRole('button', { name: 'Save' }).click();
    await page.getByText('Your text is still here').waitFor();
    assert.equal(await text.inputValue(), 'Wifi: AnPhu-T7');
    assert.ok(await text.isEditable());
    assert.deepEqual(await called(), ['save', 'unlock']);
    await page.getByRole('button', { name: 'Cancel' }).click();
    assert.deepEqual(await called(), []);
  });

  await t.test('tells nobody when nothing was changed', async () => {
    await open();
    await page.getByRole('button', { name: 'Save' }).click();
    await text.waitFor({ state: 'detached' });
    assert.deepEqual(await called(), ['unlock']);
  });

  await t.test('takes no more than everyone will get', async () => {
    await open();
    await text.fill('');
    await page.evaluate(() => {
      document.querySelector<HTMLTextAreaElement>('#noteText')!.focus();
      document.execCommand('insertText', false, 'x'.repeat(50_001));
    });
    assert.equal((await text.inputValue()).length, 50_000);
    await page.getByRole('button', { name: 'Cancel' }).click();
    assert.deepEqual(await called(), ['unlock']);
  });

  await t.test('goes to whoever locked it last', async () => {
    await open();
    await tell('onMessageNew', lock(LOCKED_AT - 1));
    assert.ok(await text.isEditable());
    await tell('onMessageNew', lock(LOCKED_AT));
    await page.getByText('Đạt also just opened the notebook').waitFor();
    assert.equal(await text.isEditable(), false);
    await page.getByRole('dialog').getByRole('button', { name: 'Close' }).click();
    assert.deepEqual(await called(), [], 'an unlock would free the lock of the other one');
  });

  await t.test('keeps what was being written when the window was closed', async () => {
    await open();
    await text.fill('Wifi: AnPhu-T7');
    await page.reload();
    await page.click(`#chatList [data-chat="${GROUP}"]`);
    await open();
    assert.equal(await text.inputValue(), 'Wifi: AnPhu-T7');
    await page.getByRole('button', { name: 'Cancel' }).click();
    await open();
    assert.notEqual(await text.inputValue(), 'Wifi: AnPhu-T7');
    await page.getByRole('button', { name: 'Cancel' }).click();
    await called();
  });

  await t.test('shows what a colleague saves meanwhile', async () => {
    const note = (text: string, lockedBy?: string) =>
      page.evaluate(
        note => {
          talvero.getNote = async () => note;
        },
        { text, updatedTs: 1e12, lockedBy, lockedByName: 'Đạt' },
      );
    await note('Wifi: cũ', '4');
    await page.click('#rpNoteRow');
    await page.getByText('Đạt is editing').last().waitFor();
    await note('Wifi: mới');
    await tell('onMessageNew', {
      ...lock(LOCKED_AT),
      id: 'saved',
      kind: 'note-update',
      note: { text: 'Wifi: mới' },
    } as StoredMessage);
    await page.locator('#noteHint', { hasText: 'updated' }).waitFor();
    assert.equal(await text.inputValue(), 'Wifi: mới');
    await page.getByRole('dialog').getByRole('button', { name: 'Close' }).click();
  });

  await t.test('stays readable for who was removed', async () => {
    await tell('onGroupKicked', { groupId: GROUP, groupName: '' });
    await page.click('#rpNoteRow');
    await page.getByText('you can only view old content').waitFor();
    assert.equal(await text.isEditable(), false);
    await page.keyboard.press('Escape');
    await text.waitFor({ state: 'detached' });
    assert.deepEqual(await called(), []);
  });
});
