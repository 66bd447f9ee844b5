import assert from 'node:assert/strict';
import { test } from 'node:test';
import { effort } from '../../../test/kit/process-costs.ts';
import { parseNodes, textOf, type XmlNode } from './xml-nodes.ts';
import { attrMap, decodeEntities } from './xml-scanner.ts';

const shape = (node: XmlNode): unknown => [node.name, ...node.children.map(shape)];

test('keeps the place of everything it finds', () => {
  const text = '\ufeff<?xml version="1.0"?><w:a b=">" c=\'/\'><!-- < --><b/>x<![CDATA[</w:a>]]></w:a >';
  const tree = parseNodes(text);
  assert.deepEqual(shape(tree), [
    '#doc',
    ['#text'],
    ['#pi'],
    ['w:a', ['#comment'], ['b'], ['#text'], ['#cdata']],
  ]);
  const a = tree.children[2]!;
  const b = a.children[1]!;
  const at = (node: XmlNode) => text.slice(node.start, node.end);
  assert.equal(text.slice(a.start, a.openEnd), '<w:a b=">" c=\'/\'>');
  assert.equal(text.slice(a.closeStart, a.end), '</w:a >');
  assert.deepEqual([at(b), b.self, at(a.children[2]!)], ['<b/>', true, 'x']);
  assert.deepEqual([...attrMap(a.attrs)], Object.entries({ b: '>', c: '/' }));
});

for (const [text, message] of [
  ['<a><!-- </a>', 'comment @3'],
  ['<a><![CDATA[ </a>', 'cdata @3'],
  ['<?xml', 'pi @0'],
  ['<!DOCTYPE a [<!ENTITY b "c">]><a/>', 'doctype @0'],
  ['<a></a', 'close @3'],
  ['<a></b>', 'mismatch b @3'],
  ['</a>', 'mismatch a @0'],
  ['<a <b/></a>', 'lt in tag @3'],
  ['<a b="1', 'open @0'],
  ['<a>< b/></a>', 'name @3'],
  ['<a><b></b>', 'unclosed a'],
  ['<a>'.repeat(2000), 'too deep @3000'],
] as const)
  test(`refuses ${text.slice(0, 30)}`, () =>
    assert.throws(() => parseNodes(text), { code: 'xml', message: `XML: ${message}` }));

test('references are resolved, and unreadable ones refused', () => {
  for (const [text, value] of [
    ['&lt;&#65;&#x1F600;&amp;lt;', '<A😀&lt;'],
    ['a & b &#X41;', 'a & b &#X41;'],
  ] as const)
    assert.equal(decodeEntities(text), value);
  for (const text of ['&nbsp;', '&amp', '&#1114112;', '&constructor;'])
    assert.throws(() => decodeEntities(text), { code: 'xml' });
});

test('attributes count with quotes only, and text without elements', () => {
  assert.deepEqual([...attrMap(' a = "1" b=2 c\n=\'&quot;\' a="3" d="')], Object.entries({ a: '3', c: '"' }));
  const text = '<t>a<!--b-->&amp;<![CDATA[&amp;]]></t><t><u/></t>';
  const [good, bad] = parseNodes(text).children;
  assert.equal(textOf(good!, text), 'a&&amp;');
  assert.throws(() => textOf(bad!, text), { message: 'XML: element in text' });
});

test('hostile text takes no longer than its length', () => {
  const many = 3_000_000;
  const read = (text: string) => {
    try {
      decodeEntities(text);
      attrMap(text);
      parseNodes(text);
    } catch {
      // refused, which is as good
    }
  };
  for (const text of ['<a '.repeat(many), '<a '.padEnd(many, 'b'), '<a>'.repeat(many), '&#'.repeat(many)])
    assert.ok(effort(() => read(text)) < 10_000, text.slice(0, 9));
});
