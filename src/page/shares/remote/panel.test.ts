/*
 * Drives the page in a real browser against a scripted back end, whose answers some tests replace
 * through talvero.fm.remote. The functions given to openScripted and evaluate run inside the page,
 * so they share state with the test only through arguments, results and globalThis. The longest
 * test keeps a version number on both sides, raises them together, and compares what the page
 * shows with its own. The others look at restored scroll places, hints and ways into a dialog.
 * Without a browser all of them are skipped.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted } from '../../../../test/kit/demo.ts';
import { eventually } from '../../../../test/kit/eventually.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';
import { toast } from '../../../../test/kit/toasts.ts';

/**
 * Exists only in the page, so it may be used only inside functions that run there.
 */
declare const talvero: any;

test("a colleague's folder and document are as they were when the user comes back", {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, () => {
    const { remote } = talvero.fm;
    const { preview } = remote;
    // Only the first preview is refused; from the second on, the call goes to the original
    // function kept above.
    let hasTime = false;
    remote.preview = async (...file: string[]) => {
      if (hasTime) return preview(...file);
      hasTime = true;
      return { ok: false, error: 'busy', retryMs: 1 };
    };
    remote.stat = preview; // nobody has saved it since
    // 500 lines make the text tall enough to be scrolled to 700 further down.
    remote.readText = async () => ({ ok: true, text: 'a line\n'.repeat(500), mtimeMs: 1 });
  });
  await page.click('#railFiles');
  await page.getByRole('tab', { name: 'Colleagues' }).click();
  for (const place of ['Máy Kế toán', 'Hồ sơ kế toán', 'Chứng từ lớn'])
    await page.getByText(place).first().click();
  const list = page.locator('#remoteList');
  const row = list.getByText('Chung tu 00100.txt');
  // The list must have its entries before it is scrolled, since scrollTo stops at the present
  // height.
  await list.getByText('Chung tu 00001').waitFor();
  await list.evaluate(element => element.scrollTo(0, 4_500));
  // Installed before the click, so that the timer of the retry belongs to the clock that is moved
  // on below.
  await page.clock.install();
  await row.click();
  // A colleague who has no time is asked again without a word from the user.
  await page.getByText('Máy Kế toán is busy').waitFor();
  await page.clock.fastForward(2_000);
  const text = page.locator('#remoteBody .fv-text');
  await text.evaluate(element => element.scrollTo(0, 700));

  await page.click('#railChat');
  // Waiting until the row has gone proves that the view was really left; otherwise the next wait
  // could be met by the old one.
  await row.waitFor({ state: 'hidden' });
  await page.click('#railFiles');
  await row.waitFor();
  const places = await Promise.all([list, text].map(at => at.evaluate(({ scrollTop }) => scrollTop)));
  // The two numbers differ, so a mix-up of list and text would show as well.
  assert.deepEqual(places, [4_500, 700]);

  // Until the next frame the rows are older than the list, and nothing is fetched in the place of another document.
  await list.evaluate(element => {
    // Both clicks happen in one go inside the page, so no frame can be drawn between the refresh
    // and the click on a row's button.
    document.querySelector<HTMLElement>('#colleaguesColumn [data-do="refresh"]')!.click();
    element.querySelector<HTMLElement>('.icon-button')!.click();
  });
  await list.getByText('Chung tu 00001').waitFor();

  // A button that has done its work leaves the keyboard to the list.
  for (const name of ['Download', 'Close preview']) {
    // Pressing Enter puts the focus on the button first. Download then gives way to a disabled
    // button and Close preview vanishes with the head, so the focus has to go elsewhere.
    await page.locator('#remoteHead').getByRole('button', { name, exact: true }).press('Enter');
    await page.locator('#remoteList:focus').waitFor();
  }
  await page.keyboard.press('Home');
  await list.locator('.cursor', { hasText: 'Chung tu 00001' }).waitFor();
  await page.keyboard.press('Control+f');
  await page.locator('#remoteSearch:focus').waitFor();
});

// Follows one document through many savings by the colleague: neither the text, the buttons, the
// list nor the downloads may pass off an earlier version as the latest.
test('what was downloaded before the colleague saved it again is not what is sent', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, () => {
    const { remote } = talvero.fm;
    const { preview, list } = remote;
    // Kept before the global one is replaced, or the replacement would call itself without end.
    // Delays up to 500 ms are divided by 20, so 400 becomes 20, while 600 stays 600.
    const { setTimeout } = globalThis;
    let version = 0;
    // Colleagues' computers are twenty times as fast.
    Object.assign(globalThis, {
      setTimeout: (run: () => void, ms = 0) => setTimeout(run, ms > 500 ? ms : ms / 20),
    });
    Object.assign(globalThis, { saveAgain: () => version++ });
    remote.preview = async (...file: string[]) => {
      const copy = await preview(...file);
      // Each saving moves the time on by 5 seconds: at version 2 the file is 10,000 ms newer than
      // at version 0. The list adds the same amount, so both agree on which version is current.
      return { ...copy, mtimeMs: copy.mtimeMs + 5_000 * version };
    };
    remote.stat = remote.preview;
    remote.list = async (...folder: string[]) => {
      // Tells the test at which version the list was last asked for.
      Object.assign(globalThis, { listed: version });
      const page = await list(...folder);
      const entries = page.entries.map((entry: any) => ({
        ...entry,
        mtimeMs: entry.mtimeMs + 5_000 * version,
      }));
      // At odd versions another file stands above the rest, which moves the rows down by one and
      // back again at the next saving.
      const others = version % 2 ? [{ name: 'A.txt', kind: 'file', ext: 'txt', size: 1, mtimeMs: 1 }] : [];
      return { ...page, entries: [...others, ...entries] };
    };
    // The version can be read from the text itself. The line breaks give room for scrolling, and
    // trim removes them before the comparison.
    remote.readText = async () => ({ ok: true, text: `version ${version}${'\n'.repeat(500)}`, mtimeMs: 1 });
  });
  await page.click('#railFiles');
  await page.getByRole('tab', { name: 'Colleagues' }).click();
  for (const place of ['Máy Kế toán', 'Hồ sơ kế toán', 'Chứng từ lớn'])
    await page.getByText(place).first().click();
  const row = (name: string) => page.locator('#remoteList').getByText(name);
  const head = page.locator('#remoteHead');
  const button = (name: string) => head.getByRole('button', { name, exact: true });
  await row('Chung tu 00004').click();
  await button('Download').click();
  await button('Show in folder').waitFor({ timeout: 20_000 });
  await page.evaluate(() => (globalThis as any).saveAgain());
  // Turning to another document and back makes the page look at this one afresh.
  await row('Chung tu 00008').click();
  await row('Chung tu 00004').click();
  const text = page.locator('#remoteBody .fv-text');
  await text.waitFor();
  await button('Download').waitFor();
  // The count is taken at once, without waiting, so it means something only after Download has
  // come back.
  assert.equal(await button('Show in folder').count(), 0);
  await page.locator('#remoteDownloads').getByText('No longer the latest version').waitFor();
  await page.locator('#remoteList .chip.ok').waitFor({ state: 'detached' });

  // Nor is it what is read by whoever turns to it again.
  const refresh = () => page.click('#colleaguesColumn [data-do="refresh"]');
  const comeBack = () => page.evaluate(() => void dispatchEvent(new Event('focus')));
  const lookIntoChat = async () => {
    await page.click('#railChat');
    await page.click('#railFiles');
  };
  await text.evaluate(element => element.scrollTo(0, 700));
  // The test's own count of the savings, 1 because saveAgain has run once. It must go up with each
  // further call, or the comparisons below fail.
  let version = 1;
  const openRow = () => row('Chung tu 00004').click();
  // Five ways of turning to the document again, each after a new saving, so version ends at 6. The
  // text must be replaced each time while its scroll place stays at 700.
  for (const turnTo of [lookIntoChat, refresh, comeBack, openRow, () => button('Download').click()]) {
    await page.evaluate(() => (globalThis as any).saveAgain());
    await turnTo();
    version++;
    await eventually(async () => assert.equal((await text.inputValue()).trim(), `version ${version}`));
    await eventually(async () => assert.equal(await text.evaluate(({ scrollTop }) => scrollTop), 700));
  }
  await button('Show in folder').waitFor({ timeout: 20_000 }); // the newest is here now
  await page.evaluate(() => (globalThis as any).saveAgain());
  // The copy is of version 6 and the colleague has 7 by now: the click brings a message and the
  // newer text instead of sending the old file.
  await button('Send to chat').click();
  await toast(page, 'No longer the latest version');
  version++;
  await button('Download').waitFor();
  await eventually(async () => assert.equal((await text.inputValue()).trim(), `version ${version}`));

  // Nor is it sent from the list, which is as the colleague has it now as soon as the user is back.
  await button('Close preview').click();
  const list = page.locator('#remoteList');
  const tag = list.locator('.chip.ok');
  const sendButton = page.locator('#remoteDownloads').getByRole('button', { name: 'Send to chat' });
  // In each round the current version is downloaded from the list and then made old by another
  // saving, which takes version from 7 to 10. Mark and button must both go, whichever way the user
  // returns.
  for (const turnTo of [() => sendButton.click(), comeBack, lookIntoChat]) {
    await list.locator('[data-name="Chung tu 00004.txt"] .icon-button').click();
    await tag.waitFor({ timeout: 20_000 });
    await sendButton.waitFor();
    await page.evaluate(() => (globalThis as any).saveAgain());
    version++;
    await turnTo();
    for (const old of [tag, sendButton]) await old.waitFor({ state: 'detached' });
  }
  await openRow();
  for (let i = 0; i < 2; i++) {
    await eventually(async () => assert.equal((await text.inputValue()).trim(), `version ${version}`));
    // Version 10 is even and has no A.txt; 11 is odd and has it. The cursor must stay with its
    // document although the row has moved.
    await list.getByText('A.txt').waitFor({ state: version % 2 ? 'visible' : 'detached' });
    await list.locator('.cursor', { hasText: 'Chung tu 00004' }).waitFor();
    await page.evaluate(() => (globalThis as any).saveAgain());
    version++;
    await comeBack();
  }
  await eventually(async () => assert.equal((await text.inputValue()).trim(), `version ${version}`));

  // Whoever comes back with a click on a document gets that one, whatever has come above it since.
  const isListedAnew = () => page.evaluate(version => (globalThis as any).listed === version, version);
  await row('Chung tu 00004').hover();
  // The mouse button is held while version 13 brings A.txt in above. Were the list renewed now,
  // another row would lie under the pointer at the release, so it has to wait until then.
  await page.mouse.down();
  await page.evaluate(() => (globalThis as any).saveAgain());
  version++;
  await comeBack();
  assert.equal(await isListedAnew(), false);
  await page.mouse.up();
  await eventually(async () => assert.ok(await isListedAnew()));
  await eventually(async () => assert.equal((await text.inputValue()).trim(), `version ${version}`));

  // A computer that has fallen asleep takes away nothing that was pressed.
  await page.evaluate(() => {
    Object.assign(globalThis, { silent: 0 });
    // A promise that never settles stands for a computer that doesn't answer; silent counts how
    // often it was asked.
    talvero.fm.remote.stat = () => new Promise(() => (globalThis as any).silent++);
  });
  await button('Download').click();
  await button('Close preview').click();
  await toast(page, 'Downloaded: Chung tu 00004.txt');
  await openRow();
  await button('Send to chat').waitFor();
  // Both clicks and the reading of the count happen without a pause inside the page, so the second
  // click comes while the first question is still open.
  const asked = await button('Send to chat').evaluate((send: HTMLElement) => {
    (globalThis as any).silent = 0;
    for (let i = 0; i < 2; i++) send.click(); // impatiently
    return (globalThis as any).silent;
  });
  assert.equal(asked, 1, 'or there would be two dialogs');
  await page.getByRole('dialog', { name: 'Send to chat' }).waitFor();
  await page.keyboard.press('Escape');

  // The error is handed over as an argument, since the function in the page can't see the
  // variables of the test. List and stat are replaced together, so column and pane meet the same
  // refusal.
  const answerWith = (error: string) =>
    page.evaluate(error => {
      const { remote } = talvero.fm;
      remote.list = remote.stat = async () => ({ ok: false, error });
    }, error);
  await answerWith('offline');
  await comeBack();
  for (const told of ['#remoteNote', '.remote-status'])
    await page
      .locator(told, { hasText: 'This may not be the latest version. That computer is offline.' })
      .waitFor();
  await row('Chung tu 00004').waitFor();
  // Being offline takes nothing away: the text read last stays, with a doubt beside it. A denial,
  // below, removes it.
  assert.equal((await text.inputValue()).trim(), `version ${version}`);

  // Its folder has another name there, or is shared no longer: that isn't as if nothing had ever been shared.
  await answerWith('denied');
  await comeBack();
  await page.locator('#remoteBody').getByText('They no longer share this with you').waitFor();
  assert.equal(await text.count(), 0);
  await refresh();
  await page.locator('#remoteList').getByText('or have moved it').waitFor();
});

test("whoever misses a photo in a colleague's folder reads that only documents are shared", {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t);
  await page.click('#railFiles');
  await page.getByRole('tab', { name: 'Colleagues' }).click();
  for (const place of ['Máy Kế toán', 'Hồ sơ kế toán']) await page.getByText(place).first().click();
  await page.locator('#remoteList').getByText('Cu.doc').waitFor();
  const reason = page.locator('#colleaguesColumn').getByText('Only documents are shared (doc, ');
  await reason.waitFor();
  // A search for the missing photo finds nothing, and just then the explanation must still be
  // there.
  await page.fill('#remoteSearch', 'A-102.png');
  await page.getByText('Nothing matches.').waitFor();
  await reason.waitFor();
});

test("whoever downloads a colleague's template reads how to use it", { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t);
  const hint = page.getByText('copy it to the templates folder');
  await page.click('#railFiles');
  // The hint is looked for in two places: in the dialog for templates, which is cancelled before
  // going on, and in the colleague's folder of templates.
  await page.getByRole('button', { name: 'Create from template' }).click();
  await hint.waitFor();
  await page.getByRole('button', { name: 'Cancel' }).click();
  await page.getByRole('tab', { name: 'Colleagues' }).click();
  for (const place of ['Máy Kế toán', 'Mẫu văn bản']) await page.getByText(place).first().click();
  await hint.waitFor();
});

test('Documents lead to what is shared, above the own ones and below the colleagues', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t);
  const dialog = page.getByRole('dialog', { name: 'Shared cabinet' });
  // Menu item and button bear the same name, and both must open the same dialog. It is closed in
  // between, so that the second wait can't be met by the first opening.
  const share = { name: 'Share documents over LAN' };
  await page.click('#railFiles');
  await page.click('#filesMore');
  await page.getByRole('menuitem', share).click();
  await dialog.getByRole('button', { name: 'Close' }).last().click();
  await page.getByRole('tab', { name: 'Colleagues' }).click();
  await page.getByRole('button', share).click();
  await dialog.waitFor();
});
