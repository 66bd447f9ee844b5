import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../../test/kit/page-texts.ts';
import type { DocIndexStatus } from '../../../shared/bridge/content.ts';

const { noteOn } = await import('./status.ts');

test('whoever searches hears what may be missing', () => {
  const note = (status: Partial<DocIndexStatus>, found?: Parameters<typeof noteOn>[1]) =>
    noteOn(status as DocIndexStatus, found);
  assert.equal(note({ total: 9 }), '');
  assert.match(note({}, { mode: 'keyword' }), /^Keyword search/);
  assert.match(note({ limitHit: true }), /^The index is full/);
  assert.match(note({ limitHit: true, running: true, done: 1, total: 9 }), /1\/9.* The index is full/);
  assert.match(
    note({ limitHit: true, running: true, total: 9, paused: 'aiOff' }),
    /^Paused.* The index is full/,
  );
});
