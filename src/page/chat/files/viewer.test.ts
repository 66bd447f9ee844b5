import { test } from 'node:test';
import { openScripted } from '../../../../test/kit/demo.ts';
import { fileMessage } from '../../../../test/kit/file-message.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';

declare const talvero: any;

test('a picture shows what was drawn on it in another program', { skip: withoutBrowser }, async t => {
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
  await page.click('[data-id="plan"] .photo-open');
  await page.locator('#lightbox img[src$="/plan"]').waitFor();
  await page.click('#lightboxOpenExternal');
  for (const time of [1, 2]) {
    await page.evaluate(() => dispatchEvent(new Event('focus')));
    for (const place of ['#lightbox', '[data-id="plan"]'])
      await page.locator(`${place} img[src$="/plan?${time}"]`).waitFor();
  }
});
