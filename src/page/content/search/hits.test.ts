/*
 * Checks how marks are drawn into a passage, escaping included, and how hits are grouped by
 * document.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DocSearchHit } from '../../../shared/bridge/content.ts';
import { byDocument, snippetView } from './hits.ts';

// With [0, 3] and [2, 5] the second mark begins at 3, where the first ended, so no character is
// drawn twice.
for (const [what, marks, drawn] of [
  [
    'in their places',
    [
      [0, 2],
      [4, 6],
    ],
    '<mark>a&lt;</mark>b <mark>cd</mark>',
  ],
  [
    'that overlap, once',
    [
      [0, 3],
      [2, 5],
    ],
    '<mark>a&lt;b</mark><mark> c</mark>d',
  ],
  [
    'as far as the text goes',
    [
      [4, 99],
      [99, 120],
    ],
    'a&lt;b <mark>cd</mark>',
  ],
  ['not at all where they end before they begin', [[4, 1]], 'a&lt;b cd'],
] as const)
  test(`words of a passage are marked ${what}`, () => assert.equal(snippetView('a<b cd', marks).text, drawn));

test('passages stand with their document, where its best one is', () => {
  // The first letter of an id stands for its document: 'b2' belongs to 'b'.
  const hits = ['b1', 'a1', 'b2', 'c1', 'a2'].map(id => ({ fileId: id[0], snippet: id }) as DocSearchHit);
  const texts = byDocument(hits).map(own => own.map(({ snippet }) => snippet));
  assert.deepEqual(texts, [['b1', 'b2'], ['a1', 'a2'], ['c1']]);
});
