import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openDemo } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';
import { LOCALES } from '../../shared/texts.ts';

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

test('what can be searched for is read whole, in a small window too', { skip: withoutBrowser }, async t => {
  for (const locale of LOCALES) {
    const page = await openDemo(t, [], { locale, viewport: { width: 1000, height: 760 } });
    for (const [rail, search] of [
      ['#railChat', '#searchInput'],
      ['#railFiles', '#filesSearch'],
    ] as const) {
      await page.click(rail);
      const field = page.locator(search);
      await field.waitFor();
      const isWhole = await field.evaluate((field: HTMLInputElement) => {
        document.getElementById('filesInContent')!.hidden = false;
        field.type = 'text'; // without the sign that clears it
        field.value = field.placeholder;
        return field.scrollWidth <= field.clientWidth;
      });
      assert.ok(isWhole, `${locale}: ${await field.inputValue()}`);
    }
  }
});
