/*
 * Each case is a pair of input and exact expected output for the pure functions of `clean-css.ts`,
 * so a changed space or quote fails it. The last test looks at cost instead of output.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { effort } from '../../../../../test/kit/process-costs.ts';
import { cleanCss, fontStack } from './clean-css.ts';

const PICTURE = 'data:image/png;base64,iVBORw0KGgo=';
for (const [css, cleaned] of [
  ['color:red', 'color:red'],
  ['a{background:URL( "http://x/y" )}', 'a{background:none}'],
  ["background:u\\72l('//x')", 'background:none'],
  ['background:\\url(//x', 'background:none'],
  [`content:url(${PICTURE})`, `content:url("${PICTURE}")`],
  ['fill:url(#a)', 'fill:url("#a")'],
  ['background:image-set("http://x" 1x)', 'background:none'],
  ['@import "http://x";a{}', 'a{}'],
  ['@font-face{src:url(http://x)}b{}', 'b{}'],
  ['width:expression(1);behavior:a', 'width:x-blocked(1);x-blocked:a'],
  ['</style>/* a */b', ' /style b'],
  ['content:"\uf0b7\uf001\\9"', 'content:"••\\9"'],
] as const)
  test(`${css.slice(0, 40)} is ${cleaned === css ? 'left alone' : 'made harmless'}`, () =>
    assert.equal(cleanCss(css), cleaned));

// The alias comes behind the whole list, and the first font alone chooses it and the generic
// family; a symbol font is replaced altogether.
test('fonts get others behind them for computers that lack them', () => {
  for (const [list, stack] of [
    ['Calibri', 'Calibri, "Carlito", sans-serif'],
    ["'Times New Roman', SimSun", '\'Times New Roman\', SimSun, "Liberation Serif", serif'],
    ['Consolas', 'Consolas, monospace'],
    ['Wingdings', '"Segoe UI Symbol", "Noto Sans Symbols", sans-serif'],
  ] as const)
    assert.equal(fontStack(list), stack);
});

// Openings that never close would cost quadratic time if a pattern searched on to the end from
// each; for `--a-` the limit of 60 characters in a name prevents that.
test('hostile styles take no longer than their length', () => {
  for (const piece of ['url(', '@import ', '/*', '--a-', 'image-set(', '\\0'])
    assert.ok(effort(() => cleanCss(piece.repeat(300_000))) < 5000, piece);
});
