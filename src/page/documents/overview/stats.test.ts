import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { FmFile } from '../../../shared/bridge/library.ts';
import { arcsOf, countStats, RADIUS } from './stats.ts';

test('kinds and folders are summed up, and the smallest kind can still be seen', () => {
  const { add, result } = countStats();
  for (let i = 0; i < 7; i++) add({ dir: `d${i}`, cat: 'doc', size: i * 100_000 } as FmFile);
  add({ dir: 'd1', cat: 'pdf', size: 1 } as FmFile);
  add({ dir: 'd0', cat: 'text', size: 0 } as FmFile);
  const stats = result();
  assert.equal(stats.total, 2_100_001);
  assert.deepEqual(
    stats.folders.map(({ dir, count }) => dir + count),
    ['d61', 'd51', 'd41', 'd31', 'd21'],
  );
  const [doc, pdf, ...others] = arcsOf(stats);
  assert.deepEqual([doc!.start, pdf!.length, others.length], [0, 1.5, 0]);
  assert.ok(pdf!.start === doc!.length && pdf!.start < 2 * Math.PI * RADIUS);
});
