import assert from 'node:assert/strict';
import { test } from 'node:test';
import { effort } from '../../../test/kit/process-costs.ts';
import { bool, find, findAll, int, kid, num, parseTree, unesc, unx } from './xml-tree.ts';

test('references are resolved once, and nothing that a file declares is', () => {
  for (const [text, expected] of [
    ['&lt;&amp;lt;&quot;&apos;&#65;&#x1F600;', '<&lt;"\'A😀'],
    ['a&#0;&#xD800;&#x110000;b', 'ab'],
    ['&nbsp; &amp &#1234567890;', '&nbsp; &amp &#1234567890;'],
  ] as const)
    assert.equal(unesc(text), expected);
  assert.equal(unx('a_x000D_b_x005F_x0041_ _x41_'), 'a\rb_x0041_ _x41_');
  const declared = parseTree('<!DOCTYPE a [<!ENTITY x "long">]><a>&x;</a>');
  assert.equal(find(declared, 'a')!.t, '&x;');
});

test('a tree has local names, its own text and attributes with and without their prefix', () => {
  const tree = parseTree(
    `<?xml version="1.0"?><x:a xmlns:r="u" r:id='1' id="2" r:embed="a &gt; b">1<!-- <b/> -->2<b/><![CDATA[<&amp;]]></x:a>`,
  );
  const a = kid(tree, 'a')!;
  assert.deepEqual(
    [...a.a],
    [
      ['r:id', '1'],
      ['id', '2'],
      ['r:embed', 'a > b'],
      ['embed', 'a > b'],
    ],
  );
  assert.equal(a.t, '12<&amp;');
  assert.deepEqual(
    a.k.map(({ n }) => n),
    ['b'],
  );
});

test('broken markup is text, and stray or missing end tags cost nothing but themselves', () => {
  const p = kid(parseTree('<p>a<b>x</i>y</b>z 1 < 2<c><d></p><q/>'), 'p')!;
  assert.equal(p.t, 'az 1 < 2');
  assert.equal(kid(p, 'b')!.t, 'xy');
  assert.ok(find(p, 'd'));
  assert.ok(kid(parseTree('<p></p><q/>'), 'q'));
});

test('hostile markup takes no longer than other markup', () => {
  const fast = (text: string) => {
    const took = effort(() => {
      for (const _ of findAll(parseTree(text), 'none'));
    });
    assert.ok(took < 20_000, text.slice(0, 20)); // going back each time would take minutes
  };
  fast('<!--'.repeat(500_000));
  fast('<![CDATA['.repeat(300_000));
  fast('<?'.repeat(1_000_000));
  fast('<a b="'.repeat(300_000));
  fast(`<a x='`.repeat(300_000) + `<a x="`.repeat(300_000));
  fast('<a>'.repeat(300_000) + '</b>'.repeat(300_000));
});

test('flags and numbers are read as spreadsheets write them', () => {
  assert.deepEqual(
    [undefined, '0', 'false', 'off', '', '1', 'FALSE'].map(value => bool(value, true)),
    [true, false, false, false, true, true, true],
  );
  assert.equal(num(' 12.5pt', 0), 12.5);
  assert.equal(num('pt', null), null);
  assert.equal(int('12.9', 0), 12);
});
