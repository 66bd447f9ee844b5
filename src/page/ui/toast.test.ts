import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openDemo } from '../../../test/kit/demo.ts';
import { eventually } from '../../../test/kit/eventually.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';

declare const ui: typeof import('./toast.ts');

test('a toast covers no field, and lays out none that is out of sight', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t, ['ui/toast.ts']);
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable');
  const layouts = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'LayoutCount')!.value;
  };
  await page.evaluate(async () => {
    const part =
      '<div style="content-visibility: auto; contain-intrinsic-size: auto 500px"><textarea></textarea></div>';
    document.getElementById('overlays')!.innerHTML = `
      <div style="position: fixed; inset: 0; overflow: auto">${part.repeat(500)}</div>
      <textarea id="own" style="position: fixed; bottom: 0; width: 100%"></textarea>`;
    for (let i = 0; i < 2; i++) await new Promise(requestAnimationFrame);
  });
  const before = await layouts();
  const [toast, field] = await page.evaluate(() => {
    ui.appToast('Đã lưu');
    return ['.toast', '#own'].map(one => document.querySelector(one)!.getBoundingClientRect().toJSON());
  });
  assert.ok(toast.bottom < field.top);
  assert.ok((await layouts()) - before < 50);
});

test('a toast makes way for the field of the chat that is opened below it', {
  skip: withoutBrowser,
}, async t => {
  const page = await openDemo(t, ['ui/toast.ts']);
  const isWritingFree = () =>
    eventually(async () => {
      const [toast, field] = await Promise.all(
        ['.toast', '#msgInput'].map(one => page.locator(one).boundingBox()),
      );
      assert.ok(toast!.y + toast!.height <= field!.y);
    });
  await page.click('#railFiles');
  await page.evaluate(() => void ui.toastWhile('Sent to: your notes', new Promise(() => {})));
  await page.locator('.toast').waitFor();
  await page.click('#railChat');
  await page.click('#chatList [data-chat="4"]');
  await isWritingFree();
  await page.click('#railFiles');
  await page.click('#railChat');
  await isWritingFree();
});

test('a toast lies beside the newest message', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t, ['ui/toast.ts']);
  await page.click('#railChat');
  await page.evaluate(() => void ui.toastWhile('Sent to: '.repeat(9), new Promise(() => {})));
  // Theirs is on the left, an own one on the right.
  for (const [chat, look, width] of [
    ['3', '.msg-row:not(.out)', 1280],
    ['4', '.msg-row.out', 900],
    ['3', '.msg-row:not(.out)', 900], // there is room only above it
  ] as const) {
    await page.setViewportSize({ width, height: 700 });
    await page.click(`#chatList [data-chat="${chat}"]`);
    await page.locator(`.msg-row:last-child:is(${look})`).last().waitFor();
    await eventually(async () => {
      const [toast, newest] = await Promise.all(
        [page.locator('.toast'), page.locator('.bubble').last()].map(one => one.boundingBox()),
      );
      assert.ok(toast!.y < newest!.y + newest!.height);
      const isAbove = toast!.y + toast!.height <= newest!.y;
      assert.ok(
        isAbove || toast!.x >= newest!.x + newest!.width || toast!.x + toast!.width <= newest!.x,
        `${chat} at ${width}`,
      );
    });
  }
});
