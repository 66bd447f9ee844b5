import assert from 'node:assert/strict';
import { test } from 'node:test';
import { effort } from '../../../../test/kit/process-costs.ts';
import { mdToHtml } from './markdown.ts';

const draw = (source: string) => String(mdToHtml(source)).replace(/\n\s*/g, '').trim();

for (const [why, source, markup] of [
  [
    'shows markup as text',
    '<script src=x>a()</script> & "b" List<int>',
    '<p>&lt;script src=x&gt;a()&lt;/script&gt; &amp; &quot;b&quot; List&lt;int&gt;</p>',
  ],
  [
    'takes for markup only what is written like it',
    '<code dự án> a<b and c>d <details open class="x" id=y><b>e</b></details>',
    '<p>&lt;code dự án&gt; a&lt;b and c&gt;d e</p>',
  ],
  [
    'shows what badges and names of signs stand for',
    '<a href="u"><img onerror=a() alt="Bản <3" alt="đạt"></a> A&trade;&#42;B&#42; `&lt;` &x;',
    '<p>&lt;img onerror=a() alt=&quot;Bản &lt;3&quot; alt=&quot;đạt&quot;&gt; A™*B* <code>&amp;lt;</code> &amp;x;</p>',
  ],
  [
    'shows the text in place of a picture',
    '<p align=center><img src="x" alt="đạt"><br/></p>',
    '<p><span class="fv-md-img">[đạt]</span><br></p>',
  ],
  [
    'finds addresses that stand apart',
    '[![Bản][b]][L] [l][] [x][y]\n\n[b]: http://b "x"\n[l]: <http://l>',
    '<p><span class="fv-md-link" title="http://l"><span class="fv-md-img">[Bản]</span></span> <span class="fv-md-link" title="http://l">l</span> [x][y]</p>',
  ],
  [
    'keeps apart what a file says about itself',
    '---\ntitle: *A*\n---\nB',
    '<pre><code>title: *A*</code></pre><p>B</p>',
  ],
  [
    'begins a list with its own number',
    '2. a\n\nb\n\n3. c',
    '<ol start="2"><li>a</li></ol><p>b</p><ol start="3"><li>c</li></ol>',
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
    '[a][',
    '<a ',
    '<!--',
    '&lt;',
    '[a]: b\n',
  ]) {
    const took = effort(() => mdToHtml(part.repeat(MB / part.length)));
    assert.ok(took < 5000, `${JSON.stringify(part)} took ${Math.round(took)} ms`);
  }
  for (const text of [
    `[a]: b\n\n${'['.repeat(99_000)}]`,
    `[a]: ${'('.repeat(1900)} x\n`.repeat(2700),
    `<a${' b=c'.repeat(24_000)}\n`.repeat(10),
  ]) {
    const took = effort(() => mdToHtml(text));
    assert.ok(took < 5000, `${text.slice(0, 12)} took ${Math.round(took)} ms`);
  }
});
