/*
 * Checks the block of text read out of a picture, first as bare HTML and then in a browser. The
 * table of cases calls extractedHtml directly and looks for the hint and the button that offer a
 * second look by AI. The browser test replaces the calls behind the page with scripted ones, holds
 * back each reading until the test releases it, and records what was requested. That record shows
 * that hiding a finished text and asking again costs no new request. A long letter then goes
 * through the same with its translation.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../../test/kit/page-texts.ts';
import type { Page } from 'playwright-core';
import { openScripted } from '../../../../test/kit/demo.ts';
import { eventually } from '../../../../test/kit/eventually.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';
import type { Extracted } from './block.ts';

declare const talvero: any;
declare const calls: string[];

const { extractedHtml } = await import('./block.ts');
const { aiState } = await import('../../shell/ai-readiness.ts');

const HINT = /hard to read/;
const LOOK = /data-extracted="look"/;
// The hint needs a confidence above 0 and below 78: 77 gives it, 78 does not, and 0 counts as
// unknown, so the button stands without a hint. No button comes for a voice message, for text the
// AI has already read, or while it is looking.
for (const [mode, more, hasHint, canLook] of [
  ['local', { confidence: 77 }, true, true],
  ['cloud', { confidence: 1 }, true, true],
  ['local', { confidence: 78 }, false, true],
  ['local', { confidence: 0 }, false, true],
  ['builtin', { confidence: 20 }, false, false],
  ['local', { confidence: 20, isByAi: true }, false, false],
  ['local', { confidence: 20, vision: { text: '', isWriting: true } }, false, false],
  ['local', { of: 'voice' }, false, false],
] as [typeof aiState.mode, Partial<Extracted>, boolean, boolean][])
  test(`whether AI should look again, with ${mode} and ${JSON.stringify(more)}`, t => {
    const { mode: before } = aiState;
    // The mode is shared by the whole module, so it is put back for the next case.
    t.after(() => Object.assign(aiState, { mode: before }));
    aiState.mode = mode;
    const shown = String(extractedHtml({ of: 'picture', text: { text: '<b>', isWriting: false }, ...more }));
    // The text read is "<b>", which must come out escaped and not as a tag.
    assert.match(shown, /&lt;b&gt;/);
    assert.equal(HINT.test(shown), hasHint);
    assert.equal(LOOK.test(shown), canLook);
  });

/** A chat with a picture, whose text comes when the test says so, and an AI that sees more of it. */
function receivePicture() {
  const file = { name: 'a.png', size: 9, received: 9, mime: 'image/png', fstate: 'done', path: '/a.png' };
  const picture = { id: 'p', peerId: '4', out: false, ts: Date.now(), kind: 'image', text: '', file };
  // Readings not yet answered, oldest first: each call of answer resolves the one that has waited
  // longest.
  const waiting: ((text: string) => void)[] = [];
  // Both go on the global object of the page, where the test reaches them through page.evaluate.
  Object.assign(globalThis, { calls: [], answer: (text: string) => waiting.shift()!(text) });
  // Its 99 lines make it tall, so a translation below it can easily lie out of sight.
  const letter = { ...picture, id: 'l', kind: 'text', text: 'Dear all\n'.repeat(99), file: undefined };
  talvero.getMessages = async () => ({ items: [letter, picture], hasMore: false });
  talvero.ai.getConfig = async () => ({ mode: 'local', localUrl: 'http://ai.local/v1' });
  talvero.ai.modelStatus = async () => [];
  talvero.ai.chatStream = async (_: string, { messages }: any) => {
    // Four letters are enough to tell which text was sent: "Read" is the whole text of the
    // picture.
    calls.push(messages[0].content.slice(0, 4));
    return { ok: true, text: 'Translated' };
  };
  talvero.ocr.image = (id: string) => {
    calls.push(id);
    return new Promise(resolve => waiting.push(text => resolve({ ok: true, text, confidence: 50 })));
  };
  talvero.ocr.vision = async () => ({ ok: true, text: ' Seen \n' });
}
const answer = (page: Page, text: string) => page.evaluate(text => (globalThis as any).answer(text), text);

test('a picture is read once, and what comes after it was hidden stays hidden', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, receivePicture);
  await page.click('#chatList [data-chat="4"]');
  const read = async () => {
    await page.locator('[data-id="p"] > .bubble').click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Extract text from image' }).click();
  };
  const block = page.locator('[data-id="p"] .below');
  const press = (name: string) => block.getByRole('button', { name }).click();
  await read();
  await block.getByText('Extracting text…').waitFor();
  await press('Hide');
  await read();
  // This resolves the first reading, whose entry was deleted when it was hidden while still being
  // written. The next line resolves the second, which is the one on show.
  await answer(page, 'Late');
  await answer(page, 'Read');
  // Exact, because the button "Read with AI" also contains the word.
  await block.getByText('Read', { exact: true }).waitFor();
  await press('Translate');
  await block.getByText('Translated').waitFor();
  await press('Read with AI');
  await block.getByText('Seen', { exact: true }).waitFor();
  // The translation was made of the old text, so the second look drops it.
  assert.equal(await block.getByText('Translated').count(), 0);

  await press('Hide');
  await eventually(async () => assert.equal(await block.count(), 0));
  // This time a finished text was hidden, so its entry was kept and is shown again.
  await read();
  await block.getByText('Seen', { exact: true }).waitFor();
  // Two readings, as the first was hidden too early, and one translation; the last request to read
  // added nothing.
  assert.deepEqual(await page.evaluate(() => calls), ['p', 'p', 'Read']);

  const translation = page.locator('[data-id="l"] .below');
  const translate = async () => {
    await page.locator('[data-id="l"]').click({ button: 'right', position: { x: 40, y: 40 } });
    await page.getByRole('menuitem', { name: 'Translate' }).click();
    await translation.locator('.below-text').waitFor();
  };
  await translate();
  const end = () => translation.evaluate(block => block.getBoundingClientRect().bottom);
  // Measured from the top of the window, and tried repeatedly, as the page may still be moving.
  await eventually(async () => assert((await end()) < 800, 'what was asked for is out of sight'));
  await translation.getByRole('button', { name: 'Hide' }).click();
  await eventually(async () => assert.equal(await translation.count(), 0));
  // Emptied, so that only what the second request causes would show up below.
  await page.evaluate(() => calls.splice(0));
  await translate();
  assert.deepEqual(await page.evaluate(() => calls), []);
});
