import assert from 'node:assert/strict';
import { test } from 'node:test';
import { chunkText } from './chunk-text.ts';

const letters = (n: number) => 'a'.repeat(n);

for (const [what, text, chunks] of [
  ['nothing of a blank text', ' \r\n\r ', []],
  [
    'lines together while they fit',
    `one\r\n\r\n two \rthree\n${letters(90)}`,
    ['one\ntwo\nthree', letters(90)],
  ],
  ['a word without end at the limit', letters(250), [letters(100), letters(100), letters(50)]],
  ['a line after its last blank that fits', `${letters(60)} ${letters(60)}`, [letters(60), letters(60)]],
  [
    'no short piece off a line',
    `${letters(20)} ${letters(100)}`,
    [`${letters(20)} ${letters(79)}`, letters(21)],
  ],
  [
    'the rest of a long line apart from what follows it only when that is too long',
    `Short\n${letters(60)} ${letters(60)}\nnext`,
    [`Short\n${letters(60)}`, `${letters(60)}\nnext`],
  ],
  ['no character in two', `${letters(99)}😀`, [letters(99), '😀']],
] as const)
  test(`a text is cut: ${what}`, () => assert.deepEqual(chunkText(text, 100), chunks));
