import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openDemo } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';

test('the smallest window at the largest zoom can be worked with', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t, [], { viewport: { width: 800, height: 520 } });
  await page.evaluate(() => {
    document.documentElement.style.zoom = '1.5';
  });
  await page.click('#chatList >> text=Dời văn phòng');
  const menu = (await page.locator('#railAvatar').boundingBox())!;
  assert.ok(menu.y + menu.height <= 520, 'the way to the settings is on the screen');
  const field = (await page.locator('#msgInput').boundingBox())!;
  assert.ok(field.width >= 300, `there is room to write: ${field.width}`);
});
