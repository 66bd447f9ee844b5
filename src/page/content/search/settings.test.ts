/*
 * Walks through a real page from the file search to the index settings, with parts of the
 * `talvero` bridge replaced by scripted answers. One test turns the index on where no AI is set
 * up, the other holds the status back to see what is drawn before it is known. Functions put on
 * `globalThis` inside the page let the test decide when a pending answer arrives.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted } from '../../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';

declare const talvero: any;

/** Nobody has set up any AI; the small model comes when the test says so. */
function haveNoAi() {
  // `mode` and `isHere` are shared by the replacements below, so a finished download or a changed
  // config shows in later answers.
  let mode = 'off';
  let isHere = false;
  const status = { enabled: false, roots: ['documents'], files: 0, chunks: 0, problems: [], paused: null };
  talvero.fm.index.status = async () => status;
  talvero.fm.index.setEnabled = async () => {
    // 'aiOff' is one of the reasons that `lacksModel` accepts, so the dialog offers the model in
    // place of an error.
    if (mode === 'off') return { ok: false, error: 'aiOff', status };
    // Changes the very object that `status` returns, so the next load finds the index enabled.
    return { ok: true, status: Object.assign(status, { enabled: true }) };
  };
  talvero.ai.getConfig = async () => ({ mode, builtinEmbReady: isHere });
  talvero.ai.setConfig = async (patch: { mode: string }) => {
    mode = patch.mode;
    return talvero.ai.getConfig();
  };
  talvero.ai.modelStatus = async () => [{ kind: 'embed', sizeMB: 418, ready: isHere }];
  const listeners: ((progress: object) => void)[] = [];
  talvero.ai.onModelProgress = (listener: (typeof listeners)[0]) => listeners.push(listener);
  talvero.ai.downloadModel = () =>
    new Promise(resolve => {
      // 100 of 400 is the 25% awaited below. The download then hangs until `bringModel` is called.
      for (const listener of listeners) listener({ kind: 'embed', received: 100, total: 400 });
      (globalThis as any).bringModel = () => {
        isHere = true;
        resolve({ ok: true });
      };
    });
}

test('without any AI the index is turned on with the small model alone', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, haveNoAi);
  await page.click('#railFiles');
  await page.click('#filesInContent');
  await page.click('#indexSetUp');
  const dialog = page.getByRole('dialog');
  const isOn = dialog.getByLabel('Enable content index');
  const folder = dialog.locator('[data-root]').first();
  // Measured before the click, to compare once the offer has appeared.
  const place = await folder.boundingBox();
  await isOn.click();
  const offer = dialog.getByRole('button', { name: /418 MB/ });
  await offer.waitFor();
  assert.deepEqual(await folder.boundingBox(), place); // whoever is about to tick it presses nothing else
  await offer.click();
  await dialog.getByText('25%').waitFor();
  await page.evaluate(() => (globalThis as any).bringModel());
  await offer.waitFor({ state: 'detached' });
  await dialog.locator('#indexSwitch:checked').waitFor();
  assert.equal(await dialog.getByRole('alert').count(), 0);

  // What can't be fetched here is put right in the settings of AI.
  await page.evaluate(() => {
    const { index } = talvero.fm;
    // 'noUrl' is no lack of a model, so it has to appear as an alert with the way to the AI
    // settings.
    index.setEnabled = async () => ({ ok: false, error: 'noUrl', status: await index.status() });
  });
  await isOn.click();
  await dialog.getByRole('alert').getByText('The local AI server address is not set.').waitFor();
  await dialog.getByRole('button', { name: 'Open AI settings' }).waitFor();
});

test('nobody reads that the index is off before that is known', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t, () => {
    const { index } = talvero.fm;
    // Taken before it is replaced, as the new `status` still calls it for the real answer.
    const { status } = index;
    index.status = () =>
      new Promise(resolve => Object.assign(globalThis, { tellStatus: () => resolve(status()) }));
  });
  await page.click('#railFiles');
  await page.click('#filesInContent');
  const setUp = page.locator('#indexSetUp');
  assert.equal(await setUp.count(), 0);
  await page.evaluate(() => (globalThis as any).tellStatus());
  await setUp.waitFor();
});
