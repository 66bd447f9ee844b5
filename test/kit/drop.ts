import type { Page } from 'playwright-core';
import { eventually } from './eventually.ts';

declare const dropped: boolean;

/** A file of the desktop is dragged over the page. */
export async function dragFile(page: Page, file: string, ...steps: ('dragEnter' | 'dragOver' | 'drop')[]) {
  const hand = await page.context().newCDPSession(page);
  const data = { items: [], files: [file], dragOperationsMask: 1 };
  for (const type of steps) await hand.send('Input.dispatchDragEvent', { type, x: 600, y: 300, data });
  await hand.detach();
}

/** Drops it there. A busy browser sometimes ends a drag without a drop, so it is tried until the page has it. */
export async function dropFile(page: Page, file: string) {
  await page.evaluate(() => {
    Object.assign(globalThis, { dropped: false });
    addEventListener('drop', () => Object.assign(globalThis, { dropped: true }), {
      capture: true,
      once: true,
    });
  });
  await eventually(async () => {
    await dragFile(page, file, 'dragEnter', 'dragOver', 'drop');
    await page.waitForFunction(() => dropped, null, { timeout: 5000 });
  });
}
