/*
 * Checks how text is cut into passages: which segments may share one, where a long line breaks,
 * and how much of a passage the next one repeats. The expected lengths rest on the default limits.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DocLoc } from '../../../shared/assistant.ts';
import { chunkSegments, hardSplit } from './chunks.ts';

/**
 * The name is left out when there is none, since a strict comparison tells a missing key from an
 * undefined one.
 */
const at = (k: DocLoc['k'], n: number, text: string, name?: string) => ({
  loc: { k, n, ...(name && { name }) },
  text,
});

test('pages go on into each other, sheets don’t', () => {
  const pages = [
    at('page', 1, 'a  b'),
    at('page', 2, '\n'),
    at('page', 3, 'c\n\n d'),
    at('page', 3, 'e ........ . . . . _____ 7'),
  ];
  assert.deepEqual(chunkSegments(pages).chunks, [
    { loc: { k: 'page', n: 1, n2: 3 }, text: 'a b\nc\nd\ne ... ___ 7' },
  ]);
  // Together they have 1,002 characters and would fit into one passage, so only the change of
  // sheet parts them.
  const sheets = [at('sheet', 1, 'a'.repeat(1000), 'A'), at('sheet', 2, 'b', 'B')];
  assert.deepEqual(
    chunkSegments(sheets).chunks.map(({ loc, text }) => [loc?.name, text.length]),
    [
      ['A', 1000],
      ['B', 1],
    ],
  );
});

test('a long text is cut where it pauses, and each passage begins with the end of the one before', () => {
  const text = 'x'.repeat(5000);
  assert.deepEqual(
    hardSplit(text, 1800).map(piece => piece.length),
    [1800, 1800, 1400],
  );
  const whole = chunkSegments([{ loc: null, text }]);
  // 220 repeated characters and a line break come before each later piece: 220 + 1 + 1,800 =
  // 2,021.
  assert.deepEqual(
    [whole.chunks.map(chunk => chunk.text.length), whole.truncated],
    [[1800, 2021, 1621], false],
  );
  const cut = chunkSegments([{ loc: null, text }], { maxChunks: 2 });
  assert.deepEqual([cut.chunks.length, cut.truncated], [2, true]);

  // A break counts only beyond half of 13, so the full stop in "A. " is passed over for a later
  // blank.
  for (const [sentence, left] of [
    ['Một hai. Ba bốn, năm', 'Một hai. '],
    ['Một hai ba, bốn năm', 'Một hai ba, '],
    ['Một hai ba bốn năm', 'Một hai ba '],
    ['A. Một hai ba bốn', 'A. Một hai '],
  ] as const)
    assert.deepEqual(hardSplit(sentence, 13), [left, sentence.slice(left.length)]);

  const lines = Array.from({ length: 9 }, (_, i) => `line ${i} ${'word '.repeat(20)}`.trim()).join('\n');
  // Three lines of 106 characters make 320; a fourth would make 427.
  const { chunks } = chunkSegments([{ loc: null, text: lines }], { chunkChars: 400, overlapChars: 50 });
  for (const [i, { text }] of chunks.slice(1).entries()) {
    const [tail] = text.split('\n');
    assert.ok(tail!.startsWith('word') && chunks[i]!.text.endsWith(tail!), tail);
  }
});
