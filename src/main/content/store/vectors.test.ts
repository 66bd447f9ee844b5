import assert from 'node:assert/strict';
import { test } from 'node:test';
import { quantize } from './vectors.ts';

test('a vector keeps its direction in bytes', () => {
  assert.deepEqual(quantize([0, 0]), { bytes: new Int8Array(2), scale: 1, norm: 1 });
  assert.deepEqual(quantize([-2, 1]).bytes, Int8Array.of(-127, 64));
  const vector = Array.from({ length: 384 }, (_, i) => Math.sin(i * i) * 3);
  const { bytes, scale, norm } = quantize(vector);
  const product = vector.reduce((sum, value, i) => sum + value * bytes[i]! * scale, 0);
  assert.ok(Math.abs(product / (norm * Math.hypot(...vector)) - 1) < 1e-4);
});
