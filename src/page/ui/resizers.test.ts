/*
 * Checks the limits of `clampWidth` by numbers alone, then works one handle in the demo by mouse,
 * key and double click. Those steps build on each other: the reload must bring back the width that
 * the drag and the key left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openDemo } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';
import { clampWidth } from './resizers.ts';

test('a column keeps its limits', () => {
  const files = { min: 280, max: 720, share: 0.6 };
  const notes = { min: 260, max: 520, share: 0.48 };
  // The share is rounded down: 1001 × 0.48 is 480.48 and gives 480.
  for (const [column, width, window, wanted] of [
    [files, 1000, 1200, 720],
    [notes, 1000, 1200, 520],
    [notes, 300.4, 1200, 300],
    [notes, 1000, 1001, 480],
    [files, 1000, 400, 280], // too narrow for both: the least width wins
  ] as const)
    assert.equal(clampWidth(width, column, window), wanted);
});

test('a column is resized and stays so', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t);
  const showColumn = () => page.click('#railFiles');
  const width = async () => (await page.locator('#sidebar').boundingBox())!.width;
  await showColumn();
  assert.equal(await width(), 340);
  const handle = page.locator('#filesResizer');
  const { x } = (await handle.boundingBox())!;
  await page.mouse.move(x + 3, 300);
  await page.mouse.down();
  await page.mouse.move(x + 63, 300);
  await page.mouse.up();
  await handle.press('ArrowRight');
  // The grip 3 px into the handle doesn't count, only the 60 px moved; the key adds one `STEP`.
  assert.equal(await width(), 340 + 60 + 24);

  // A resize changes neither `wanted` nor the remembered width.
  await page.setViewportSize({ width: 600, height: 600 });
  assert.equal(await width(), 252);
  await page.setViewportSize({ width: 1280, height: 800 });
  await page.reload();
  await showColumn();
  assert.equal(await width(), 424, 'a small window narrows it only for a while');
  await handle.dblclick();
  assert.equal(await width(), 340);
});
