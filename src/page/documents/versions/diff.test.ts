import assert from 'node:assert/strict';
import { test } from 'node:test';
import { diffOps, linesToShow } from './diff.ts';

const diff = (before: string, now: string) =>
  diffOps(before.split(','), now.split(','))
    .map(([sign, line]) => sign + line)
    .join(',');

test('lines that are gone come before those that replace them', () => {
  for (const [before, now, expected] of [
    ['a,b,c', 'a,b,c', ' a, b, c'],
    ['a,b,c', 'a,x,c', ' a,-b,+x, c'],
    ['', 'a,b', '-,+a,+b'],
    ['a,b,c,d', 'b,x,d,e', '-a, b,-c,+x, d,+e'],
    ['a,a', 'a', ' a,-a'],
  ] as const)
    assert.equal(diff(before, now), expected);
});

test('very long changes are two blocks', () => {
  const lines = (letter: string, count: number) =>
    Array.from({ length: count }, (_, i) => `${letter}${i % 7}`);
  const signs = diffOps(['same', ...lines('a', 2001), 'x'], ['same', 'x', ...lines('a', 1999), 'y']).map(
    ([sign]) => sign,
  );
  assert.equal(signs.join(''), ` ${'-'.repeat(2002)}${'+'.repeat(2001)}`);
});

test('only the neighbourhood of a change is shown, and no more than a page can take', () => {
  const text = Array.from({ length: 20 }, (_, i) => `${i}`);
  const { lines, isCut } = linesToShow(diffOps(text, text.with(9, 'x')));
  assert.deepEqual([lines.at(0), lines.length, lines.at(-1), isCut], [6, 10, 7, false]);
  const long = linesToShow(diffOps([], Array(4001).fill('a')));
  assert.deepEqual([long.lines.length, long.isCut], [4000, true]);
});
