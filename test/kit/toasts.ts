import assert from 'node:assert/strict';
import type { Page } from 'playwright-core';
import { eventually } from './eventually.ts';

declare const toasted: string[];

/** On the page: keeps what toasts say, since they may be gone before a busy machine looks. */
export function keepToasts() {
  Object.assign(globalThis, { toasted: [] });
  new MutationObserver(changes => {
    for (const { target, addedNodes } of changes)
      if ((target as Element).id === 'toasts') for (const node of addedNodes) toasted.push(node.textContent!);
  }).observe(document, { childList: true, subtree: true });
}

/** Waits for a toast that says this. One that came before the last one waited for doesn't count. */
export const toast = (page: Page, text: string) =>
  eventually(async () => {
    const others = await page.evaluate(text => {
      const at = toasted.findIndex(told => told.includes(text));
      return at < 0 ? toasted : void toasted.splice(0, at + 1);
    }, text);
    assert.equal(others, undefined, `no toast says “${text}”`);
  });
