/*
 * Follows what the page says about an AI server that goes off and on. A scripted server answers or
 * fails by one switch, which the test turns inside the page. A failure must show in the settings
 * and in the bar above the chat and outlast a reload, yet never block the next question. Any
 * success, also one the user did not ask for, must bring the bar back to ready.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted } from '../../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';

declare const talvero: any;
declare const server: { isOn: boolean };

test('a server that is off is not called ready, and can still be asked', {
  skip: withoutBrowser,
}, async t => {
  const { page, tell } = await openScripted(t, () => {
    Object.assign(globalThis, { server: { isOn: false } });
    let config = { mode: 'local', localUrl: 'http://10.0.0.9/v1', localModel: '', cloudUrl: '' };
    const chats = [{ id: 'ai:1', name: 'Kho', ts: 1 }];
    // One switch decides for the connection test, the questions and the other AI calls alike.
    const call = async () => (server.isOn ? { ok: true } : { ok: false, error: 'ai.err.network' });
    talvero.listAiChats = async () => chats;
    Object.assign(talvero.ai, {
      getConfig: async () => config,
      setConfig: async (patch: object) => (config = { ...config, ...patch }),
      genCatalog: async () => null,
      docCloudGet: async () => null,
      test: call,
      assistantAsk: call,
      chat: async () => ({ ...(await call()), text: '' }),
    });
  });
  const bar = page.locator('#aiBar');
  // Does not wait for an answer; the callers watch the bar for that. Filling replaces what stands
  // in the composer, such as a question given back after a failure.
  const ask = async () => {
    await page.fill('#msgInput', 'Ai hỏi về kho?');
    await page.keyboard.press('Enter');
  };
  await page.click('#railAssistant');
  await bar.getByText('Ready · Local').waitFor();
  await page.click('#aiBarSettings');
  await page.click('#aiTest');
  await page.locator('#aiStatus.warn', { hasText: 'Could not reach' }).waitFor();
  await page.fill('[name="localUrl"]', 'http://10.0.0.8/v1');
  await page.keyboard.press('Enter');
  // The server is still off, but the failure belonged to the old address, and the new one has not
  // been tried.
  await page.locator('#aiStatus.ok').waitFor();
  await page.keyboard.press('Escape');

  // The value is handed over as an argument, because the function runs in the page and cannot see
  // the variables of the test.
  const turn = (isOn: boolean) =>
    page.evaluate(isOn => {
      server.isOn = isOn;
    }, isOn);
  await ask();
  await bar.getByText('Could not reach').waitFor();
  await page.reload();
  await page.click('#railAssistant');
  await bar.getByText('Could not reach').waitFor(); // nor after the next start
  await turn(true);
  await ask();
  await bar.getByText('Ready · Local').waitFor();
  assert.equal(await bar.locator('.ok').count(), 1);

  // Whatever else it does tells that it is there again, such as looking for work in what somebody says.
  await turn(false);
  await ask();
  await bar.getByText('Could not reach').waitFor();
  await turn(true);
  await page.click('#railChat');
  await page.click('#chatList [data-chat="4"]');
  const said = {
    id: 'm',
    peerId: '4',
    out: false,
    ts: Date.now(),
    kind: 'text',
    text: 'Mai 9h họp',
    state: 'delivered',
  } as const;
  // No question is asked here: the bar can only recover through what the page itself does with the
  // message.
  await tell('onMessageNew', said);
  // The bar shows only above an assistant chat, so the test goes back there to read it.
  await page.click('#railAssistant');
  await bar.getByText('Ready · Local').waitFor();
});
