import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted, stopClock } from '../../../test/kit/demo.ts';
import { eventually } from '../../../test/kit/eventually.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';
import type { StoredMessage } from '../../shared/messages/kinds.ts';

declare const talvero: any;
declare const calls: string[];

const GROUP = '3';
const SAVED_AT = 1e12;

test('a group notebook', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t, () => {
    Object.assign(globalThis, { calls: [] });
    talvero.lockNote = async (_: string, on: boolean) => void calls.push(on ? 'lock' : 'unlock');
    talvero.updateNote = async () => {
      calls.push('save');
      return null;
    };
  });
  const called = () => page.evaluate(() => calls.splice(0));
  const text = page.locator('#noteText');
  const button = (name: string) => page.getByRole('dialog').getByRole('button', { name });
  const open = async () => {
    await page.click('#rpNoteRow');
    await text.waitFor();
  };
  const discard = async () => {
    await button('Cancel').click();
    await button('Discard').click();
    await text.waitFor({ state: 'detached' });
  };
  /** The notebook as it is from now on; the message only tells that something has changed. */
  const change = async (now: { text: string; updatedTs?: number; lockedBy?: string }) => {
    await page.evaluate(
      note => {
        talvero.getNote = async () => note;
      },
      { updatedTs: SAVED_AT, updatedBy: '4', lockedByName: 'Đạt', ...now },
    );
    await tell('onMessageNew', {
      id: crypto.randomUUID(),
      peerId: GROUP,
      out: false,
      ts: SAVED_AT,
      kind: 'note-lock',
      text: '',
      state: 'delivered',
      from: '4',
      noteLock: { on: true },
    } satisfies StoredMessage);
  };
  const present = (online: boolean) =>
    tell('onPeerUpdated', { deviceId: '4', name: 'Đạt', online, ip: '10.0.0.4', chatPort: 1, lastSeen: 1 });
  await page.click(`#chatList [data-chat="${GROUP}"]`);
  await page.click('#panelToggle');
  await present(true);

  await t.test('is read without a word to the others', async () => {
    await open();
    await button('Save').click();
    await text.waitFor({ state: 'detached' });
    await open();
    await page.keyboard.press('Escape');
    await text.waitFor({ state: 'detached' });
    assert.deepEqual(await called(), []);
  });

  await t.test('keeps a text that could not be saved, and lets the others write', async () => {
    await open();
    await text.fill('Wifi: AnPhu-T7');
    await page.keyboard.press('Escape');
    await page.getByRole('button', { name: 'Keep editing' }).click();
    await button('Save').click();
    await page.getByText('Your text is still here').waitFor();
    assert.equal(await text.inputValue(), 'Wifi: AnPhu-T7');
    assert.ok(await text.isEditable());
    assert.deepEqual(await called(), ['lock', 'save', 'unlock']);
    await discard();
    assert.deepEqual(await called(), []);
  });

  await t.test('takes no more than everyone will get', async () => {
    await open();
    await text.fill('');
    await page.evaluate(() => {
      document.querySelector<HTMLTextAreaElement>('#noteText')!.focus();
      document.execCommand('insertText', false, 'x'.repeat(50_001));
    });
    assert.equal((await text.inputValue()).length, 50_000);
    await discard();
    assert.deepEqual(await called(), ['lock', 'unlock']);
  });

  await t.test('keeps what was being written when the window was closed', async () => {
    await open();
    await text.fill('Wifi: AnPhu-T7');
    await page.reload();
    await page.click(`#chatList [data-chat="${GROUP}"]`);
    await present(true);
    await open();
    assert.equal(await text.inputValue(), 'Wifi: AnPhu-T7');
    await page.getByText("What you wrote last time isn't saved yet").waitFor();
    await discard();
    await open();
    const saved = await text.inputValue();
    assert.notEqual(saved, 'Wifi: AnPhu-T7');
    await text.fill('Wifi: AnPhu-T7');
    await text.fill(saved);
    await page.reload();
    await page.click(`#chatList [data-chat="${GROUP}"]`);
    await present(true);
    await open();
    await page.getByText('visible to every member').waitFor();
    await button('Cancel').click();
    await text.waitFor({ state: 'detached' });
    await called();
  });

  await t.test('shows what a colleague saves meanwhile, and can be written in afterwards', async () => {
    await change({ text: 'Wifi: cũ', lockedBy: '4' });
    await open();
    await page.getByText('Đạt is editing').last().waitFor();
    assert.equal(await text.isEditable(), false);
    await change({ text: 'Wifi: mới', updatedTs: SAVED_AT + 1 });
    await page.locator('#noteHint', { hasText: 'updated' }).waitFor();
    assert.equal(await text.inputValue(), 'Wifi: mới');
    assert.ok(await text.isEditable());
    await button('Cancel').click();
  });

  await t.test('opens at the words that somebody searched for', async () => {
    const minutes = `${'Mục khác\n'.repeat(99)}Chốt: gạch cách nhiệt thay cho gạch block\n${'Mục khác\n'.repeat(99)}`;
    await change({ text: minutes });
    await page.evaluate(
      note => {
        const hit = { id: 'n', peerId: '3', ts: 1, kind: 'note-update', text: '', from: '4', note };
        talvero.searchMessages = async () => [hit];
      },
      { text: minutes },
    );
    const opensThere = async () => {
      const marked = () =>
        text.evaluate((field: HTMLTextAreaElement) =>
          field.value.slice(field.selectionStart, field.selectionEnd),
        );
      await text.waitFor();
      await eventually(async () => assert.equal(await marked(), 'cách nhiệt'));
      const [at, height] = await text.evaluate(field => [field.scrollTop, field.scrollHeight]);
      assert.ok(Math.abs(at! / height! - 0.5) < 0.1, 'its line is in sight');
      await button('Cancel').click();
    };
    await page.keyboard.press('Control+f');
    await page.fill('#msgSearchInput', 'CÁCH nhiệt');
    await page.getByRole('button', { name: 'In the group notebook' }).click();
    await opensThere();
    assert.equal(await page.locator('#msgSearchCount').innerText(), '');
    await page.fill('#msgSearchInput', 'bê tông');
    await page.getByText('0 results').waitFor();
    assert.equal(await page.isVisible('#msgSearchNotebook'), false);
    await change({ text: `${minutes}Bê tông: thứ hai` });
    await page.locator('#msgSearchNotebook').waitFor();
    await change({ text: minutes });

    await page.click('#chatList [data-chat="4"]');
    await page.fill('#searchInput', 'cách nhiệt');
    const hit = page.locator('#msgResults [data-hit]', { hasText: '📝 …Chốt: gạch cách nhiệt thay' });
    await hit.click();
    await opensThere();
    await page.fill('#searchInput', '');
    await page.locator(`#chatList [data-chat="${GROUP}"][aria-current="true"]`).waitFor();
    assert.deepEqual(await called(), []);
  });

  await t.test('is free again when its writer has gone', async () => {
    await change({ text: 'Wifi: cũ', lockedBy: '4' });
    await open();
    await button('Close').waitFor();
    await present(false);
    await button('Save').waitFor();
    assert.ok(await text.isEditable());
    await present(true);
    await button('Close').click();
    assert.deepEqual(await called(), []);
  });

  await t.test('goes to whoever locked it last, and loses neither text', async () => {
    await change({ text: 'Wifi: cũ\nCửa: 12' });
    await open();
    await text.fill('Wifi: của mình\nCửa: 12');
    await change({ text: 'Wifi: cũ\nCửa: 12', lockedBy: '4' });
    await page.getByText('Đạt also just opened the notebook').waitFor();
    assert.equal(await text.isEditable(), false);
    await button('Close').click();
    assert.deepEqual(await called(), ['lock'], 'an unlock would free the lock of the other one');

    await change({ text: 'Wifi: của Đạt\nCửa: 34', updatedTs: SAVED_AT + 1 });
    await open();
    await page.getByText('Đạt changed the notebook meanwhile').waitFor();
    assert.equal(await text.inputValue(), 'Wifi: của mình\nWifi: của Đạt\nCửa: 34');
    // Somebody saves although this one is being written.
    await text.fill('Wifi: của cả hai');
    await change({ text: 'Wifi: mới', updatedTs: SAVED_AT + 2 });
    await button('Save').click();
    await eventually(async () => assert.equal(await text.inputValue(), 'Wifi: mới\nWifi: của cả hai'));
    assert.deepEqual(await called(), ['lock']);
    await text.evaluate((field: HTMLTextAreaElement) => {
      field.value += 'x'.repeat(50_000);
    });
    await button('Save').click();
    await page.getByText('Shorten the text').waitFor();
    await text.fill('Wifi: của cả hai');
    await button('Save').click();
    await page.getByText('Your text is still here').waitFor();
    assert.deepEqual(await called(), ['save', 'unlock']);
    await discard();
  });

  await t.test('goes to whoever locked it last, also where a notice has led to another chat', async () => {
    await change({ text: 'Wifi: cũ' });
    await open();
    await text.fill('Wifi: của mình');
    await tell('onOpenChat', '4');
    await page.locator('#chatList [data-chat="4"][aria-current="true"]').waitFor();
    await change({ text: 'Wifi: cũ', lockedBy: '4' });
    await button('Close').waitFor();
    assert.equal(await text.isEditable(), false);
    await button('Close').click();
    assert.deepEqual(await called(), ['lock']);
    await page.click(`#chatList [data-chat="${GROUP}"]`);
    // The lock is on its way while this one saves.
    await change({ text: 'Wifi: cũ' });
    await open();
    await text.fill('Wifi: của cả hai');
    await page.evaluate(() => {
      const { getNote } = talvero;
      talvero.getNote = async () => ({ ...(await getNote()), lockedBy: '4' });
    });
    await button('Save').click();
    await button('Close').click();
    assert.deepEqual(await called(), ['lock']);
    await change({ text: 'Wifi: cũ' });
    await open();
    await discard();
  });

  await t.test('is locked as long as somebody writes, and no longer', async () => {
    await stopClock(page);
    await open();
    await text.fill('1');
    for (const more of ['2', '3', '4']) {
      await page.clock.runFor(120_000);
      await text.press(more);
    }
    assert.deepEqual(await called(), ['lock', 'lock'], 'the first one ends after ten minutes');
    await page.clock.runFor(180_000);
    assert.deepEqual(await called(), ['unlock']);
    await text.press('5');
    assert.deepEqual(await called(), ['lock']);
    await discard();
    assert.deepEqual(await called(), ['unlock']);
    await page.clock.resume();
  });

  await t.test('stays readable for who was removed', async () => {
    await tell('onGroupKicked', { groupId: GROUP, groupName: '' });
    await page.locator('#rpNoteRow', { hasText: 'you were removed' }).click();
    await page.getByText('You can no longer write').waitFor();
    assert.equal(await text.isEditable(), false);
    await page.keyboard.press('Escape');
    await text.waitFor({ state: 'detached' });
    assert.deepEqual(await called(), []);
  });
});
