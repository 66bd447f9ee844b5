import assert from 'node:assert/strict';
import { test } from 'node:test';
import { linksIn } from './links.ts';

test('links are found wherever they begin, without what ends the sentence', () => {
  const found = linksIn('Xem ởhttps://x.vn/a, (Https://y.vn/b?c=1). http:// không phải.');
  assert.deepEqual(found, ['https://x.vn/a', 'Https://y.vn/b?c=1']);
});
