import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatNumber, ListCounter } from './list-numbers.ts';

test('numbers are written as lists have them', () => {
  for (const [value, format, text] of [
    [4, undefined, '4'],
    [14, 'upperRoman', 'XIV'],
    [28, 'lowerLetter', 'bb'],
    [3, 'thaiLetters', 'ค'],
    [12, 'thaiNumbers', '๑๒'],
    [21, 'chineseCounting', '二十一'],
    [0, 'lowerRoman', '0'],
    [7, 'somethingNew', '7'],
    [2_000_000_000, 'upperRoman', '2000000000'],
  ] as const)
    assert.equal(formatNumber(value, format), text);
});

const level = (level: number, text: string, format = 'decimal', more = {}) => ({
  level,
  text,
  format,
  ...more,
});

test('levels count for themselves, and lists of one definition go on', () => {
  const counter = new ListCounter(
    {
      abstractNumberings: [
        {
          id: 'a',
          levels: [
            level(0, 'Điều %1.', 'upperRoman'),
            level(1, '%1.%2'),
            level(2, '-', 'bullet'),
            level(1e6, '%1'),
          ],
        },
        { id: 'linked', levels: [], numberingStyleLink: 'Contract' },
      ],
      numberings: [
        { id: '1', abstractId: 'a', overrides: [] },
        { id: '2', abstractId: 'a', overrides: [{ level: 0, start: 5 }] },
        { id: '3', abstractId: 'linked', overrides: [] },
      ],
    },
    style => (style === 'Contract' ? '1' : undefined),
  );
  const items = [
    ['1', 0],
    ['1', 1],
    ['1', 1],
    ['1', 2],
    ['1', 0],
    ['1', 1],
    ['2', 1],
    ['2', 0],
    ['3', 0],
    ['9', 0],
    ['1', 1e6],
  ] as const;
  assert.deepEqual(
    items.map(([list, at]) => counter.next(list, at)),
    ['Điều I.', 'I.1', 'I.2', '-', 'Điều II.', 'II.1', 'II.2', 'Điều V.', 'Điều VI.', null, null],
  );
});
