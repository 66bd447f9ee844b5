/*
 * Gives `findLine` small texts before and after a change, in which a star marks the line to be
 * found.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findLine } from './line-place.ts';

test('a line is found again among equal ones, or not at all', () => {
  // Somebody is in the empty line at the star; the others stand as dots.
  const linesOf = (text: string) => text.match(/\w+|[.*]/g)!;
  for (const [before, after] of [
    ['a . . * . . b', 'new a . . * . . b new'],
    [`a ${'. '.repeat(30)} * ${'. '.repeat(30)} b`, `a ${'. '.repeat(29)} x * x ${'. '.repeat(29)} b new`],
    ['. . * . .', 'x . * x .'],
    ['a * b . c . d', 'b . c . d'],
    ['a . b * c', 'b * c . d'],
    ['a * b . c', 'a x b . new . c'],
  ] as const) {
    const [old, now] = [linesOf(before), linesOf(after)];
    // Star and dots all become empty lines, so `findLine` can't tell them apart. Where the new
    // text has no star, `indexOf` gives -1, which is also the answer expected.
    const lines = (marked: string[]) => marked.map(line => line.replace(/[.*]/, ''));
    const found = findLine(lines(now), { at: old.indexOf('*'), lines: lines(old) });
    assert.equal(found, now.indexOf('*'), `${before} → ${after}`);
  }
});
