import assert from 'node:assert/strict';
import { test } from 'node:test';
import { NO_LIBRE_OFFICE, officeTexts } from '../../../test/kit/libre-office.ts';
import { effort } from '../../../test/kit/process-costs.ts';
import { cleanValue, fillXml, scanXml, type TemplateKind } from './placeholders.ts';
import { autoValues, fillZip, scanZip } from './template.ts';
import { buildMinimalDocx } from './write-docx.ts';
import { buildMinimalXlsx } from './write-xlsx.ts';
import { buildPackage, openZip, pack } from './zip.ts';

const paragraph = (...texts: string[]) =>
  `<w:p>${texts.map((text, i) => `<w:r><w:rPr><w:sz w:val="${i}"/></w:rPr><w:t>${text}</w:t></w:r>`).join('')}</w:p>`;
const keysOf = (text: string, kind: TemplateKind = 'docx') =>
  scanXml(kind === 'docx' ? paragraph(text) : text, kind).map(({ key, label }) =>
    label ? [key, label] : key,
  );

test('only what is written as a variable is one', () => {
  for (const [text, found] of [
    ['{{a}} {{ Tên_1 | Họ và tên }} {{\u00a0b\u00a0}}', ['a', ['Tên_1', 'Họ và tên'], 'b']],
    ['{{{a}}} {{__proto__}}{{constructor|  }}', ['a', '__proto__', 'constructor']],
    [`{{}} {{a|}} {{a b}} {{${'k'.repeat(41)}}} {{a|${'l'.repeat(61)}}} {{a|{}}`, []],
    ['&#123;{a}&#x7d;}', ['a']],
    ['{{ชื่อ}} {{số}} {{sô\u0301}}', ['ชื่อ', 'số', 'số']],
  ] as const)
    assert.deepEqual(keysOf(text), found, text);
  const strings =
    '<si><rPh sb="0"><t>{{a}}</t></rPh><r><t>{{</t></r><r><t>b}}</t></r></si><is><t>{{c}}</t></is>';
  assert.deepEqual(
    keysOf(`${strings}<f>{{d}}</f><t>{{e}}</t><si><t>{{</t></si><si><t>f}}</t></si>`, 'xlsx'),
    ['b', 'c'],
  );
});

test('a value stands in the run in which its variable begins, and all the rest stays to the letter', () => {
  const fill = (xml: string, kind: TemplateKind, values: Record<string, string>) =>
    fillXml(xml, kind, new Map(Object.entries(values)));
  const kept = '<w:t xml:space="preserve">';

  const split = fill(paragraph('Ông {{ch', 'u_t', 'ri}}, {{b}}', '&#65;'), 'docx', { chu_tri: 'An' });
  const [first, second, third, last] = split.xml.split('</w:r>');
  assert.ok(first!.endsWith(`${kept}Ông An</w:t>`) && second!.endsWith(`${kept}</w:t>`));
  assert.ok(third!.endsWith(`${kept}, {{b}}</w:t>`) && last!.endsWith('<w:t>&#65;</w:t>'));
  assert.deepEqual([split.replaced, [...split.empty], [...split.unknown]], [1, [], ['b']]);

  // The text box inside a paragraph is one of its own.
  const box = `<w:p><w:r><w:t>{{a</w:t></w:r>${paragraph('{{a}}')}<w:r><w:t>}}</w:t></w:r></w:p>`;
  assert.deepEqual(fill(box, 'docx', { a: '1' }).xml.match(/<w:t[^/]*<\/w:t>/g), [
    `${kept}1</w:t>`,
    `${kept}1</w:t>`,
    `${kept}</w:t>`,
  ]);

  const lines = { a: 'x\ty\r\n<&"\'>' };
  assert.ok(
    fill(paragraph('{{a}}'), 'docx', lines).xml.includes(
      `${kept}x</w:t><w:tab/>${kept}y</w:t><w:br/>${kept}&lt;&amp;&quot;&apos;&gt;</w:t>`,
    ),
  );
  assert.equal(
    fill(`<si><t xml:space='default' a="1">{{a}}</t></si>`, 'xlsx', lines).xml,
    '<si><t a="1" xml:space="preserve">x\ty\n&lt;&amp;&quot;&apos;&gt;</t></si>',
  );
  assert.deepEqual([...fill(paragraph('{{a}}'), 'docx', { a: ' \0' }).empty], ['a']);
  assert.equal(cleanValue(`${'x'.repeat(1999)}😀`).length, 1999);
});

test('a template is scanned and filled as a whole', async () => {
  const many = Array.from({ length: 51 }, (_, i) => `{{k_${i}}}`);
  const bytes = await buildMinimalDocx(['{{nguoi_lap}} {{nguoi_lap|Họ tên}} {{số tiền}}', ...many]);
  const { kind, vars, truncated, misnamed } = await scanZip(bytes);
  assert.deepEqual([kind, vars.length, truncated, misnamed], ['docx', 50, true, ['{{số tiền}}']]);
  assert.deepEqual(vars.slice(0, 2), [
    { key: 'nguoi_lap', label: 'Họ tên', count: 2, auto: true },
    { key: 'k_0', label: 'k 0', count: 1, auto: false },
  ]);
  assert.deepEqual(autoValues('An', new Date(2026, 2, 3, 9, 5)), {
    ngay: '03/03/2026',
    gio: '09:05',
    nguoi_lap: 'An',
  });

  const filled = await fillZip(bytes, new Map([['k_1', 'một']]));
  assert.deepEqual([filled.replaced, filled.unknown.size], [1, 51]);
  const [before, after] = [openZip(bytes), openZip(filled.bytes)];
  const changed = after.entries.filter(
    (entry, i) => !Buffer.from(entry.packed).equals(before.entries[i]!.packed),
  );
  assert.deepEqual(
    changed.map(({ name }) => name),
    ['word/document.xml'],
  );
});

test('only texts that a cell shows are asked for', async () => {
  const parts = {
    'xl/workbook.xml': '<workbook/>',
    'xl/sharedStrings.xml':
      '<sst><si/><si><t>{{cũ}}</t></si><si><t>{{ten}}</t></si><si><t>{{gia}}</t></si></sst>',
    'xl/worksheets/sheet1.xml': `<sheetData><row><c r="A1" t='s'><v>2</v></c><c r="B1"><v>1</v></c></row></sheetData>`,
    'xl/worksheets/sheet2.xml': '<c t="inlineStr"><is><t>{{ngay}}</t></is></c><c s="1" t="s"><v>3</v></c>',
  };
  const packed = Object.entries(parts).map(([name, text]) => pack({ name }, text));
  const { vars } = await scanZip(buildPackage(await Promise.all(packed)));
  assert.deepEqual(
    vars.map(({ key }) => key),
    ['ten', 'gia', 'ngay'],
  );
});

test('LibreOffice reads what was filled', { skip: NO_LIBRE_OFFICE }, async () => {
  const values = new Map([['a', 'Nguyễn Thị <Ánh> & "Bình"\nhai']]);
  const letter = await fillZip(await buildMinimalDocx(['Gửi {{a}}.']), values);
  assert.deepEqual(await officeTexts({ 'a.docx': letter.bytes }), ['Gửi Nguyễn Thị <Ánh> & "Bình"\nhai.\n']);
  const sheet = await fillZip(await buildMinimalXlsx([['{{a}}']]), values);
  assert.equal((await scanZip(sheet.bytes)).vars.length, 0);
});

test('what is no template, or an unsafe one, is refused', async () => {
  const packed = async (parts: Record<string, string>) =>
    buildPackage(await Promise.all(Object.entries(parts).map(([name, text]) => pack({ name }, text))));
  const document = { 'word/document.xml': paragraph('{{a}}') };
  const entry = await pack({ name: 'word/document.xml' }, 'x'.repeat(21 * 2 ** 20));
  const parts = Array.from({ length: 2001 }, (_, i) => ({ ...entry, name: `${i}` }));
  for (const [why, bytes, code, message] of [
    ['no package', new Uint8Array(9), 'invalid', 'zip'],
    ['a package of something else', await packed({ 'a.txt': '' }), 'invalid', 'kind'],
    ...(await Promise.all(
      ['/a', 'C:a', 'a/../b', '..\\a', 'a\0'].map(
        async name => [name, await packed({ ...document, [name]: '' }), 'invalid', 'name'] as const,
      ),
    )),
    ['too many entries', buildPackage(parts), 'zipBomb', 'entries'],
    ['a part that is too long', buildPackage([entry]), 'zipBomb', 'part'],
    ['one that says it is short', buildPackage([{ ...entry, size: 9 }]), 'zipBomb', 'part'],
    ['too much in all', buildPackage([entry, entry, entry]), 'zipBomb', 'size'],
  ] as const)
    await assert.rejects(scanZip(bytes), { code, message }, why);
});

test('hostile parts take no longer than others', () => {
  for (const piece of ['<w:t>', '<w:p>', '{{', '{{a ', '{{ '])
    assert.ok(effort(() => scanXml(`<w:p><w:t>${piece.repeat(200_000)}</w:t></w:p>`, 'docx')) < 5000, piece);
  assert.ok(effort(() => scanXml('<rPh>'.repeat(200_000), 'xlsx')) < 5000);
  assert.throws(() => scanXml('<w:t '.repeat(100_000), 'docx'), { code: 'xml' });
});
