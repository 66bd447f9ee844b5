import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createCanvas } from '@napi-rs/canvas';
import type { Page } from 'playwright-core';
import type { Talvero } from '../src/shared/bridge/index.ts';
import { dropFile } from './kit/drop.ts';
import { eventually } from './kit/eventually.ts';
import { openDesk, withoutBrowser } from './kit/page.ts';

declare const talvero: Talvero;

/** The page and its back end talk to each other, as soon as the page is there. */
const answers = (page: Page) => eventually(async () => assert.ok(await page.evaluate(() => talvero.getMe())));

test('an ordinary browser as the window', { skip: withoutBrowser }, async t => {
  const desk = await openDesk(t);
  const { page, home } = desk;

  await t.test('hands over what is dropped and picked', async () => {
    const report = join(home, 'Báo cáo.txt');
    writeFileSync(report, 'Doanh thu tháng mười');
    // Two trips: nothing may be dropped before the page listens.
    const dropped = await page.evaluateHandle(() => ({
      paths: new Promise<string[]>(resolve => {
        addEventListener('drop', event =>
          resolve([...event.dataTransfer!.files].map(talvero.getPathForFile)),
        );
      }),
    }));
    await dropFile(page, report);
    const [copy] = await dropped.evaluate(({ paths }) => paths);
    assert.match(copy!, /\/Báo cáo\.txt$/);
    assert.equal(readFileSync(copy!, 'utf8'), 'Doanh thu tháng mười');

    const photo = join(home, 'photo.png');
    writeFileSync(photo, createCanvas(40, 40).toBuffer('image/png'));
    const chooser = page.waitForEvent('filechooser');
    const preview = page.evaluate(() => talvero.pickAvatarPreview());
    await (await chooser).setFiles(photo);
    assert.match((await preview)!.dataUrl, /^data:image\/jpeg/);
  });

  await t.test('starts anew when it was cut off, and says when nobody answers', async () => {
    await page.locator('#chatList .chat-item').waitFor();
    const reloaded = page.waitForEvent('load');
    // As the browser does when the computer goes to sleep.
    await page.evaluate(() => {
      const { send } = WebSocket.prototype;
      WebSocket.prototype.send = function (data) {
        send.call(this, data);
        this.close();
      };
      talvero.getMe().catch(error => sessionStorage.setItem('answer', error.message));
    });
    await reloaded;
    assert.match((await page.evaluate(() => sessionStorage.getItem('answer')))!, /gone/);
    await answers(page);

    await desk.quit();
    await page.getByText('Mất kết nối với Talvero').waitFor();
    await desk.start();
    // The address of another start, pasted into the open tab.
    const loaded = page.waitForEvent('load');
    await page.evaluate(() => {
      location.hash = `#token=${sessionStorage.getItem('talvero-token')}`;
    });
    await loaded;
    await answers(page);
  });

  await t.test('gives way to a second one', async () => {
    const [second] = await Promise.all([
      page.waitForEvent('popup'), // it gets a copy of the session's storage, and the token in it
      page.evaluate(() => void open('/')),
    ]);
    await page.getByText('Talvero đang mở ở trang khác').waitFor();
    await answers(second);
  });

  await t.test('is the demo without its token', async () => {
    await page.evaluate(() => sessionStorage.clear());
    await page.reload();
    assert.equal(await page.evaluate('typeof talvero'), 'undefined');
    await page.getByText('Nguyễn').first().waitFor();
  });
});
