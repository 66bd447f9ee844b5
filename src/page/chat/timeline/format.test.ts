import assert from 'node:assert/strict';
import { test } from 'node:test';
import { chatRecord } from '../../../../test/kit/chat-record.ts';
import '../../../../test/kit/page-texts.ts';
import { effort } from '../../../../test/kit/process-costs.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';

const { codeIn, foldTexts, mdFormat, mentionsOf, renderText, unfoldText } = await import('./format.ts');
const { state } = await import('../../state.ts');
const { setKnownIssues } = await import('./issue-keys.ts');

const members = ['An', 'Anh Thư', 'Tí <b>'].map(name => ({ deviceId: name, name }));
const link = (url: string) => `<a href="${url}" data-ext rel="noreferrer">${url}</a>`;
const at = (name: string) => `<span class="mention ">@${name}</span>`;

for (const [text, markup] of [
  ['<img src=x onerror=alert(1)> & "co"', '&lt;img src=x onerror=alert(1)&gt; &amp; &quot;co&quot;'],
  ['**đậm** *nghiêng* ~~bỏ~~ `a*b*`', '<b>đậm</b> <i>nghiêng</i> <s>bỏ</s> <code>a*b*</code>'],
  ['**a *b* ~~c~~**', '<b>a <i>b</i> <s>c</s></b>'],
  ['****', '****'],
  ['một * sao', 'một * sao'],
  ['**Giá:** *60*40 cm*, *nhẹ*.', '<b>Giá:</b> *60*40 cm*, <i>nhẹ</i>.'],
  ['สินค้า**ใหม่**มาแล้ว', 'สินค้า<b>ใหม่</b>มาแล้ว'],
  [
    '> trích\n>liền\n>\nxong > hết',
    '<span class="quoted">trích</span><span class="quoted">liền</span><span class="quoted"></span>xong &gt; hết',
  ],
  ['> 5 triệu\n>= 3\n>_<', '&gt; 5 triệu\n&gt;= 3\n&gt;_&lt;'],
  ['(xem https://a.vn/x?b=1&c=2).', `(xem ${link('https://a.vn/x?b=1&amp;c=2')}).`],
  ['"http://a.vn/&" http://a.vn/<', `&quot;${link('http://a.vn/&amp;')}&quot; ${link('http://a.vn/&lt;')}`],
  ['javascript:alert(1)', 'javascript:alert(1)'],
  ['@Anh Thư ơi @Everyone', `${at('Anh Thư')} ơi <span class="mention mention-all">@Everyone</span>`],
  ['@Tí <b>', at('Tí &lt;b&gt;')],
  ['mở ``` *x*', 'mở ``` <i>x</i>'],
  ['UTF-8', 'UTF-8'],
] as const)
  test(`formats ${JSON.stringify(text)}`, () => {
    const mentions = mentionsOf({ kind: 'group', members }, text);
    assert.equal(mdFormat(text, mentions).text, markup);
  });

test('all are called in the language of whoever does it', () => {
  state.chats = [chatRecord('g', { id: 'g', kind: 'group', members })];
  const isMarked = (text: string, ...called: string[]) =>
    renderText({ id: text, peerId: 'g', text, mentions: called } as unknown as StoredMessage).text.includes(
      'mention-all',
    );
  for (const text of ['@Semua kas opname jam 3', 'Họp nhé @Tất cả', '@Everyone'])
    assert.ok(isMarked(text, 'An', 'Anh Thư'), text);
  assert.ok(!isMarked('@Semua'), 'nobody was');
});

test('a part of a name is marked where it has called somebody', () => {
  const marked = (called: string[]) => {
    const text = '@thư ơi, @tí';
    return mdFormat(text, mentionsOf({ kind: 'group', members }, text, called)).text;
  };
  assert.equal(marked(['Anh Thư']), `${at('thư')} ơi, @tí`);
  assert.equal(marked([]), '@thư ơi, @tí');
});

test('stars and waves of sizes, sums, passwords and codes arrive as they were written', () => {
  const texts = ['60*40*50 cm', '2 * 3 * 4', '2**3**2', 'Abc*12*x', 'Abc**12**x', '~~12~~x', '*100*12#'];
  for (const text of [...texts, '**21*0912*11#', '4* hay 5*', 'Tên* (*), tuổi* (*)', '*a**'])
    assert.equal(mdFormat(text, []).text, text);
});

test('pasted cells stand in columns, and indented lines as they are', () => {
  const cells = (text: string) =>
    mdFormat(text, []).text.replace(/<table class="cells">(.*?)<\/table>/gs, (_, rows: string) =>
      rows
        .replaceAll(/ class="\w*"/g, '')
        .replaceAll('<tr><td>', '[')
        .replaceAll('</td><td>', '|')
        .replaceAll('</td></tr>', ']'),
    );
  assert.equal(cells('Chi:\n\tThg 1\nThuê nhà\t**12**\nHết'), 'Chi:\n[|Thg 1][Thuê nhà|<b>12</b>]Hết');
  for (const text of ['\ta();\n\tb();', 'Tên\tSố', 'a\tb\nc\td\te', `a${'\t'.repeat(9999)}\n`.repeat(2)])
    assert.equal(cells(text), text);
});

test('a fenced piece is code, named by its first line', () => {
  const parts = (text: string) =>
    /code-head">([^<]*)<.*<code>(.*)<\/code><\/pre><\/div>(.*)/s.exec(mdFormat(text, []).text)!.slice(1);
  assert.deepEqual(parts('```js\n**a** @An\n\n```\n*rồi*'), ['js', '**a** @An\n', '<i>rồi</i>']);
  assert.deepEqual(parts('```<i>```'), ['', '&lt;i&gt;', '']);
});

test('a long text shows its beginning, and the whole when that is asked for', () => {
  const draw = (text: string) => renderText({ id: 'm', peerId: 'p', text } as StoredMessage).text;
  const lines = (count: number) => Array.from({ length: count }, (_, i) => `dòng ${i}`).join('\n');
  assert.equal(draw(lines(40)), lines(40));
  const isWhole = (markup: string) => !markup.includes('data-unfold="m"');
  assert.ok(draw(lines(41)).includes(`>${lines(40)}…</div><button`));
  assert.ok(draw('👍'.repeat(5000)).includes(`>${'👍'.repeat(1500)}…</div><button`));
  unfoldText('m');
  assert.equal(draw(lines(2000)), lines(2000));
  foldTexts();

  // The log's end stands behind its fence.
  const log = `\`\`\`\n${lines(2000)}\n\`\`\``;
  const start = draw(log);
  assert.ok(!isWhole(start));
  assert.match(start, /<code>dòng 0\n[^<]*dòng 38…<\/code>/);
  assert.equal(codeIn(log, 0), lines(2000));
});

test('a text of marks alone is drawn at once', () => {
  for (const sign of ['`', '`a`', '**a** ', '>\n', '```a```', 'a\tb\n', '\ta\n']) {
    let markup = '';
    const took = effort(() => {
      markup = mdFormat(sign.repeat(200_000 / sign.length), []).text;
    });
    assert.ok((markup.match(/<(code|b|span)[ >]/g) ?? []).length <= 500, sign);
    assert.ok(took < 2000, `${sign}: ${took} ms`);
  }
});

test('who is named in a group of the whole office is found at once', t => {
  t.after(() => {
    state.chats = [];
  });
  const people = Array.from({ length: 3000 }, (_, i) =>
    chatRecord(`${i}`, { name: `Lan ${i}`, code: 'A1B2-0' }),
  );
  const members = people.map(({ id, name }) => ({ deviceId: id, name }));
  state.chats = [chatRecord('g', { kind: 'group', members }), ...people];
  const text = 'Chào @Lan 2999';
  const took = effort(() => {
    for (let i = 0; i < 20; i++)
      assert.match(renderText({ id: '', peerId: 'g', text } as StoredMessage).text, /span/);
  });
  assert.ok(took < 300, `${took} ms`);
});

test('names are plain text in a chat between two', () => {
  assert.equal(mdFormat('@An', mentionsOf({ kind: 'person', members }, '@An')).text, '@An');
});

test('only keys of known projects become chips', () => {
  setKnownIssues([{ key: 'KHO-1', project: 'KHO', status: 'Mở', summary: 'Dọn "kho"' }]);
  const chips = (text: string) =>
    [...mdFormat(text, []).text.matchAll(/data-jira-key="([^"]+)" title="([^"]+)"/g)].map(
      m => `${m[1]}: ${m[2]}`,
    );
  assert.deepEqual(chips('**KHO-1** (KHO-22), AKHO-1 KHO-1a UTF-8 KHO-1234567890 KHO'), [
    'KHO-1: Mở · Dọn &quot;kho&quot;',
    'KHO-22: Open in Jira',
  ]);
  setKnownIssues([]);
  assert.deepEqual(chips('KHO-1'), []);
});
