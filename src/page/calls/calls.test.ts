import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';

declare const talvero: any;

declare const next: HTMLElement;

test('a call on the page', { skip: withoutBrowser }, async t => {
  const { page, tell } = await openScripted(t, () => {
    const signals: unknown[] = [];
    Object.assign(globalThis, { signals });
    talvero.sendCallSignal = async (_: string, { type, reason }: { type: string; reason?: string }) =>
      type === 'CALL_ICE' || !!signals.push([type, reason].filter(Boolean).join(' '));
    talvero.logCall = async () => null;
    talvero.fm.share.onRequest = (ask: unknown) => Object.assign(globalThis, { ask });
    new MutationObserver(() => {
      const answers = document.querySelectorAll<HTMLButtonElement>('#incomingCall button');
      const writesIn = document.querySelector(':not([inert] *):focus')?.id;
      const atFirst = [...[...answers].map(({ disabled }) => disabled), writesIn];
      if (answers.length) (globalThis as any).atFirst ??= atFirst;
    }).observe(document, { childList: true, subtree: true });
  });
  const ring = () => tell('onCallSignal', { type: 'CALL_OFFER', callId: 'c', sdp: 'v=0', from: '4' });
  const answers = page.locator('#incomingCall button');
  const prompt = page.getByRole('alertdialog', { name: 'Incoming call' });
  const peer = (online: boolean) =>
    tell('onPeerUpdated', {
      deviceId: '4',
      name: 'Lê <b>Hoa</b>',
      online,
      ip: '10.0.0.4',
      chatPort: 1,
      lastSeen: 1,
    });

  await t.test('is offered for a colleague who is there', async () => {
    const button = page.getByRole('button', { name: 'Voice call' });
    await peer(true);
    await page.click('#chatList [data-chat="4"]');
    await button.waitFor();
    await peer(false);
    await button.waitFor({ state: 'hidden' });
    await peer(true);
    await button.waitFor();
    for (const other of ['.chat-item:has(.square)', '[data-chat="announce"]']) {
      await page.locator(`#chatList ${other}`).first().click();
      await button.waitFor({ state: 'hidden' });
    }
    await page.click('#chatList [data-chat="4"]');
  });

  await t.test('comes in above everything, and no key meant for a text answers it', async () => {
    await page.fill('#msgInput', 'Chào');
    await ring();
    await prompt.getByText('Lê <b>Hoa</b> is calling you').waitFor();
    // The user was about to click on what stood there, or to send it.
    assert.deepEqual(await page.evaluate(() => (globalThis as any).atFirst), [true, true, 'msgInput']);
    await answers.first().and(page.locator(':enabled')).waitFor();
    // Whoever looks at the paper beside them goes on typing, also if they wanted to close what came.
    for (const [more, sent] of [
      ['', /^Chào\d/],
      ['Em gửi báo giá', /^Em gửi báo giá\d/], // and the time
    ] as const) {
      await page.keyboard.type(more);
      await page.keyboard.press('Enter');
      await page.locator('#messages .msg-text', { hasText: sent }).waitFor();
      await page.keyboard.press('Escape');
    }
    await page.keyboard.type('Em');
    assert.ok(await prompt.isVisible());
    await answers.first().and(page.locator(':enabled')).waitFor();
    await page.keyboard.press('Tab');
    await page.keyboard.press('Enter');
    await prompt.waitFor({ state: 'hidden' });
    assert.deepEqual(await page.evaluate(() => (globalThis as any).signals), ['CALL_END reject']);
    await page.keyboard.type('!');
    assert.equal(await page.inputValue('#msgInput'), 'Em!');
  });

  await t.test('leaves whoever searches for a chat the keys that choose one', async () => {
    await page.fill('#searchInput', 'Hoa');
    await page.locator('#chatList [data-chat="4"]').waitFor();
    await ring();
    await answers.first().and(page.locator(':enabled')).waitFor();
    await page.keyboard.press('ArrowDown');
    await page.keyboard.press('Enter');
    await page.locator('#msgInput:focus').waitFor();
    assert.ok(await prompt.isVisible());
    await tell('onCallSignal', { type: 'CALL_END', callId: 'c', from: '4', reason: 'hangup' });
    await prompt.waitFor({ state: 'hidden' });
  });

  await t.test('that ends while its chat is not seen is told of', async () => {
    for (const [screen, told] of [
      ['chat', 0],
      ['tasks', 1],
    ] as const) {
      await page.click(`#rail [data-shows="${screen}"]`);
      await ring();
      await prompt.waitFor();
      await tell('onCallSignal', { type: 'CALL_END', callId: 'c', from: '4', reason: 'timeout' });
      await prompt.waitFor({ state: 'hidden' });
      const toasts = page.locator('.toast', { hasText: 'Lê <b>Hoa</b>: Missed call' });
      assert.equal(await toasts.count(), told, screen);
    }
    await page.click('#rail [data-shows="chat"]');
  });

  await t.test('waits on top of a dialog, which comes back afterwards', async () => {
    await page.click('#taskBtn');
    const dialog = page.locator('[role="dialog"]');
    const [name, deadline] = [dialog.locator('[name="title"]'), dialog.locator('[name="deadline"]')];
    for (const [field, before, meanwhile] of [
      [name, 'Order flowers', ' and a cake'],
      [deadline, '22/1/2030', ' 8:00'],
      [deadline, '23/1/2030', ''],
    ] as const) {
      await field.click();
      await page.keyboard.type(before);
      await ring();
      await prompt.waitFor();
      // Whoever looks at the paper beside them goes on typing here, too.
      await page.keyboard.type(meanwhile);
      assert.equal(await field.inputValue(), before + meanwhile);
      if (meanwhile) await page.keyboard.press('Escape');
      await tell('onCallSignal', { type: 'CALL_END', callId: 'c', from: '4', reason: 'hangup' });
      await dialog.waitFor();
      await prompt.waitFor({ state: 'hidden' });
      await page.keyboard.press('Tab');
      if (field === deadline) assert.match(await field.inputValue(), /, 2[23]\/01\/2030 08:00$/);
    }
    // The text may go on in another field, as in the next paragraph of a document.
    await name.click();
    await name.evaluate((field: HTMLElement) =>
      field.addEventListener('keydown', ({ key }) => key === 'F9' && next.focus()),
    );
    await deadline.evaluate(field => Object.assign(globalThis, { next: field }));
    await deadline.fill('');
    await name.focus();
    await ring();
    await prompt.waitFor();
    for (const key of ['1', 'F9', '2', '5', '/', '1']) await page.keyboard.press(key);
    assert.match(await name.inputValue(), /1$/);
    assert.equal(await deadline.inputValue(), '25/1');
    // Whoever answers with the mouse goes on where they were, too.
    await answers.first().click();
    await dialog.waitFor();
    await page.keyboard.type('2');
    assert.equal(await deadline.inputValue(), '25/12');

    // Tab leads through the form, and no blank refuses the call.
    await name.fill('');
    await ring();
    await prompt.waitFor();
    for (const key of ['a', 'Tab', 'b', 'Space', 'c', 'Shift+Tab']) await page.keyboard.press(key);
    await page.keyboard.type('d');
    assert.ok(await prompt.isVisible());
    assert.equal(await name.inputValue(), 'd');
    assert.equal(await dialog.locator('[name="description"]').inputValue(), 'b c');
    await tell('onCallSignal', { type: 'CALL_END', callId: 'c', from: '4', reason: 'hangup' });
    await dialog.waitFor();
    await dialog.getByRole('button', { name: 'Cancel' }).click();
  });

  await t.test('ends with the window, also where its page stays', async () => {
    await ring();
    await prompt.waitFor();
    await tell('onWindowClosed', undefined);
    await prompt.waitFor({ state: 'hidden' });
    assert.equal(await page.evaluate(() => (globalThis as any).signals.at(-1)), 'CALL_END reject');
  });

  await t.test('is answered with two clicks, and nobody is let in below it', async () => {
    await page.evaluate(() => (globalThis as any).ask({ deviceId: '8', name: 'Bảo', fpShort: '' }));
    const allow = page.getByRole('button', { name: 'Allow' });
    await allow.and(page.locator(':enabled')).waitFor();
    await ring();
    await answers.first().and(page.locator(':enabled')).waitFor();
    const isOpenToClicks = await page.evaluate(async () => {
      document.getElementById('callReject')!.click();
      await null;
      return document.querySelector('#shareReqOverlay .solid')!.matches(':enabled');
    });
    assert.equal(isOpenToClicks, false);
    await allow.and(page.locator(':enabled')).waitFor();
    await page.locator('#shareReqOverlay .button').first().click();
    await allow.waitFor({ state: 'detached' });
  });

  await t.test('gives the keys to what has come below it, and then back to the text', async () => {
    await page.focus('#msgInput');
    await ring();
    await answers.first().and(page.locator(':enabled')).waitFor();
    await page.locator('#taskBtn').evaluate((button: HTMLElement) => button.click()); // as a shortcut would
    await tell('onCallSignal', { type: 'CALL_END', callId: 'c', from: '4', reason: 'hangup' });
    await page.locator('[role="dialog"] [name="title"]:focus').waitFor();
    await page.keyboard.press('Escape');

    await page.locator('#msgInput:focus').waitFor();
    await ring();
    await answers.first().and(page.locator(':enabled')).waitFor();
    await page.keyboard.press('Escape');
    await page.evaluate(() => (globalThis as any).ask({ deviceId: '9', name: 'Chi', fpShort: '' }));
    await page.locator('#shareReqOverlay').waitFor({ state: 'attached' });
    await tell('onCallSignal', { type: 'CALL_END', callId: 'c', from: '4', reason: 'hangup' });
    await page.locator('#shareReqOverlay :focus').waitFor();
    await page.keyboard.press('Escape');
    await page.locator('#msgInput:focus').waitFor();
  });
});
