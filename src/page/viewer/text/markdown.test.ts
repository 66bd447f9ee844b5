import assert from 'node:assert/strict';
import { test } from 'node:test';
import { effort } from '../../../../test/kit/process-costs.ts';
import { mdToHtml } from './markdown.ts';

const draw = (source: string) => String(mdToHtml(source)).replace(/\n\s*/g, '').trim();

for (const [why, source, markup] of [
  [
    'shows markup as text',
    '<img src=x onerror=a()> & "b"',
    '<p>&lt;img src=x onerror=a()&gt; &amp; &quot;b&quot;</p>',
  ],
  ['drops closing signs of a heading', '## Mục 1 ##', '<h2>Mục 1</h2>'],
  ['takes seven signs for text', '####### x', '<p>####### x</p>'],
  ['tells a rule from a list', '* * *\n- a', '<hr><ul><li>a</li></ul>'],
  ['keeps code to the end when a fence stays open', '```js\na *b*\n', '<pre><code>a *b*</code></pre>'],
  [
    'shows where a link leads without following it',
    '[Nội quy](http://noi.bo/a*b*c "x")',
    '<p><span class="fv-md-link" title="http://noi.bo/a*b*c">Nội quy</span></p>',
  ],
  ['never loads a picture', '![sơ đồ](http://x/y.png)', '<p><span class="fv-md-img">[sơ đồ]</span></p>'],
  [
    'formats within a link and around one',
    '**xem [*đây*](u)**',
    '<p><strong>xem <span class="fv-md-link" title="u"><em>đây</em></span></strong></p>',
  ],
  ['nests', '***cả hai*** ~~bỏ~~', '<p><strong><em>cả hai</em></strong> <del>bỏ</del></p>'],
  [
    'leaves code alone',
    '`a *b*` and ``x`y`` and `open',
    '<p><code>a *b*</code> and <code>x`y</code> and `open</p>',
  ],
  [
    'leaves words with underscores alone',
    'tệp mã_số_đơn.csv, _thật_',
    '<p>tệp mã_số_đơn.csv, <em>thật</em></p>',
  ],
  ['wants no blanks inside the signs', '2 * 3 * 4 ** 5 **', '<p>2 * 3 * 4 ** 5 **</p>'],
  [
    'draws a table',
    'a | b\\|c\n--|:-:\n1 | 2 | 3',
    '<table><thead><tr><th>a</th><th>b|c</th></tr></thead><tbody><tr><td>1</td><td>2</td><td>3</td></tr></tbody></table>',
  ],
  [
    'draws a table that has only a head',
    'a|b\n---',
    '<table><thead><tr><th>a</th><th>b</th></tr></thead><tbody></tbody></table>',
  ],
  [
    'goes on with an indented line, and begins anew with another kind',
    '1. a\n   b\n2) c\n- [x] d',
    '<ol><li>a b</li><li>c</li></ol><ul><li>[x] d</li></ul>',
  ],
  ['breaks a line at two blanks', 'a  \nb\nc', '<p>a<br> b c</p>'],
] as const)
  test(`Markdown ${why}`, () => assert.equal(draw(source), markup));

test('Markdown stops formatting in the sixth quote', () => {
  const text = draw(`${'> '.repeat(8)}**x**`);
  assert.equal(text.split('<blockquote>').length - 1, 6);
  assert.match(text, /&gt; &gt; \*\*x\*\*/);
});

test('no text keeps the page busy', () => {
  const MB = 1024 * 1024;
  for (const part of [
    '[',
    '![',
    '[a](',
    '[a](b "',
    '**a',
    '*a ',
    '_a ',
    '~~a',
    '`',
    '`a``',
    '> ',
    '# ',
    '| ',
    '- ',
    '|-',
    ' ',
    '\n> ',
    'a\n',
    '\0',
    '***',
    '* *a',
    '[a]',
  ]) {
    const took = effort(() => mdToHtml(part.repeat(MB / part.length)));
    assert.ok(took < 5000, `${JSON.stringify(part)} took ${Math.round(took)} ms`);
  }
});
