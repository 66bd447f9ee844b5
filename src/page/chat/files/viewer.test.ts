import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { openScripted } from '../../../../test/kit/demo.ts';
import { fileMessage } from '../../../../test/kit/file-message.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';

declare const talvero: any;

/** The chat has a picture that is downloaded, and can be scrolled. */
async function openWithPicture(t: TestContext) {
  const { page, tell } = await openScripted(t, () => {
    talvero.openFile = async () => {};
  });
  await page.route('**/media/**', route =>
    route.fulfill({
      contentType: 'image/svg+xml',
      body: '<svg xmlns="http://www.w3.org/2000/svg" width="400" height="300"/>',
    }),
  );
  await page.evaluate(() => {
    document.documentElement.dataset.media = '/media/';
  });
  await page.click('#chatList [data-chat="4"]');
  await tell('onMessageNew', fileMessage('plan', { name: 'Sơ đồ.png' }, { kind: 'image' }));
  await tell('onMessageNew', fileMessage('long', { name: '' }, { kind: 'text', text: 'a\n'.repeat(50) }));
  await page.locator('[data-id="long"]').waitFor();
  return page;
}

test('a picture shows what was drawn on it in another program', { skip: withoutBrowser }, async t => {
  const page = await openWithPicture(t);
  await page.click('[data-id="plan"] .photo-open');
  await page.locator('#lightbox img[src$="/plan"]').waitFor();
  await page.click('#lightboxOpenExternal');
  for (const time of [1, 2]) {
    await page.evaluate(() => dispatchEvent(new Event('focus')));
    for (const place of ['#lightbox', '[data-id="plan"]'])
      await page.locator(`${place} img[src$="/plan?${time}"]`).waitFor();
  }
});

test('a picture tells its name where it is pointed at, and in full', { skip: withoutBrowser }, async t => {
  const page = await openWithPicture(t);
  await page.locator('[data-id="plan"]').getByTitle('Sơ đồ.png').click();
  await page.locator('#lightbox').getByText('Sơ đồ.png').waitFor();
});

test('the chat stays where it was when a picture is closed', { skip: withoutBrowser }, async t => {
  const page = await openWithPicture(t);
  const picture = page.locator('[data-id="plan"] .photo-open');
  const topNow = async () => (await picture.boundingBox())!.y;
  // Only its lower edge is seen.
  await picture.evaluate(element => {
    const list = document.getElementById('messages')!;
    list.scrollTop += element.getBoundingClientRect().bottom - list.getBoundingClientRect().top - 40;
  });
  const { x, y, height } = (await picture.boundingBox())!;
  await page.mouse.click(x + 20, y + height - 20);
  await page.locator('#lightbox img').waitFor();
  assert.equal(await topNow(), y);
  await page.keyboard.press('Escape');
  await page.locator('#lightbox').waitFor({ state: 'detached' });
  assert.equal(await topNow(), y);
});
