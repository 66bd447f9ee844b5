import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openDesk, withoutBrowser } from './kit/page.ts';

test('a page opens with its back end', { skip: withoutBrowser }, async t => {
  const { page } = await openDesk(t);
  assert.equal(await page.title(), 'Talvero');
});
