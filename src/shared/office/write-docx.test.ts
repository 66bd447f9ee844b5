import assert from 'node:assert/strict';
import { test } from 'node:test';
import { NO_LIBRE_OFFICE, officeTexts } from '../../../test/kit/libre-office.ts';
import { cleanDocText } from './text.ts';
import { buildMinimalDocx, buildStructuredDocx, paraXml } from './write-docx.ts';
import { openZip } from './zip.ts';

async function partsOf(bytes: Uint8Array): Promise<Record<string, string>> {
  const zip = openZip(bytes);
  const texts = zip.entries.map(async entry => [entry.name, await zip.text(entry)] as const);
  return Object.fromEntries(await Promise.all(texts));
}

test('what XML cannot hold leaves the text, and every line break is a line feed', () => {
  for (const [text, clean] of [
    ['a\r\nb\rc\vd\fe\tf', 'a\nb\nc\nd\ne\tf'],
    ['\0\x01a\x13\x1f\ufffe\uffffb', 'ab'],
    ['\udc00\udc00x\ud83d😀\ud83d', 'x😀'],
  ] as const)
    assert.equal(cleanDocText(text), clean);
});

test('a paragraph keeps its blanks, tabs, line breaks and special characters', () => {
  for (const [text, run] of [
    ['', ''],
    ['a b & <c>', '<w:r><w:t>a b &amp; &lt;c&gt;</w:t></w:r>'],
    ['a  b', '<w:r><w:t xml:space="preserve">a  b</w:t></w:r>'],
    [
      'a\u00a0\t\r\n b',
      '<w:r><w:t xml:space="preserve">a\u00a0</w:t><w:tab/><w:br/><w:t xml:space="preserve"> b</w:t></w:r>',
    ],
  ] as const)
    assert.equal(paraXml(text), `<w:p>${run}</w:p>`);
});

test('tables are rectangular and followed by a paragraph, and headings go three levels deep', async () => {
  const { 'word/document.xml': xml } = await partsOf(
    await buildStructuredDocx([
      { t: 'p', text: 'Chương', h: 7 },
      { t: 'table', rows: [['một', 'hai\nba', ''], [[]]] },
      { t: 'table', rows: [] },
    ]),
  );
  assert.match(xml!, /<w:pStyle w:val="Heading3"\/>/);
  assert.equal(xml!.match(/<w:gridCol w:w="3000"\/>/g)!.length, 3);
  const cells = xml!.match(/<w:tc>.*?<\/w:tc>/g)!.map(cell => cell.match(/<w:p>/g)!.length);
  assert.deepEqual(cells, [1, 2, 1, 1, 1, 1]);
  assert.match(xml!, /<\/w:tbl><w:p><\/w:p><w:sectPr>/);
});

test('a header without words is left out everywhere', async () => {
  const parts = await partsOf(await buildStructuredDocx([], { header: [' ', ''], footer: ['Trang 1'] }));
  assert.deepEqual(Object.keys(parts).slice(5), ['word/footer1.xml']);
  const all = Object.values(parts).join('');
  assert.ok(!/header/.test(all.replace(/w:header="709"/, '')));
  assert.match(parts['word/document.xml']!, /<w:body><w:p><\/w:p><w:sectPr><w:footerReference /);
});

/** As the published schema has them, for the elements that these documents use. */
const ORDER: Record<string, string> = {
  style: 'name basedOn next qFormat pPr rPr tblPr',
  pPr: 'pStyle keepNext spacing outlineLvl',
  rPr: 'rFonts b sz szCs lang',
  tbl: 'tblPr tblGrid tr',
  tblPr: 'tblStyle tblW tblBorders tblCellMar',
  tblBorders: 'top left bottom right insideH insideV',
  tc: 'tcPr p',
  sectPr: 'headerReference footerReference pgSz pgMar',
};

test('the children of each element stand as the schema has them', async () => {
  const parts = await partsOf(
    await buildStructuredDocx(
      [
        { t: 'p', text: 'a', h: 1 },
        { t: 'table', rows: [['b']] },
      ],
      {
        header: ['c'],
        footer: ['d'],
      },
    ),
  );
  let checked = 0;
  for (const name of ['word/document.xml', 'word/styles.xml']) {
    const open: { element: string; children: string[] }[] = [];
    for (const [, close, element, isEmpty] of parts[name]!.matchAll(/<(\/?)w:(\w+)[^>]*?(\/?)>/g)) {
      if (!close) {
        open.at(-1)?.children.push(element!);
        if (!isEmpty) open.push({ element: element!, children: [] });
        continue;
      }
      const { children } = open.pop()!;
      const order = ORDER[element!]?.split(' ');
      if (!order) continue;
      assert.deepEqual(
        children,
        children.toSorted((a, b) => order.indexOf(a) - order.indexOf(b)),
        element,
      );
      assert.ok(
        children.every(child => order.includes(child)),
        `${element} holds ${children}`,
      );
      checked++;
    }
  }
  assert.ok(checked > 15);
});

test('LibreOffice reads what was written', { skip: NO_LIBRE_OFFICE }, async () => {
  const table = { t: 'table' as const, rows: [['Họ tên', 'Đơn vị\nPhòng'], ['An']] };
  const [plain, whole] = await officeTexts({
    'plain.docx': await buildMinimalDocx(['Kính gửi: Ông & Bà', '', '  đậm\tnhạt']),
    'whole.docx': await buildStructuredDocx([{ t: 'p', text: 'Chương 1', h: 1 }, table], { header: ['Mẫu'] }),
  });
  assert.equal(plain, 'Kính gửi: Ông & Bà\n\n  đậm\tnhạt\n');
  assert.deepEqual(whole!.match(/\S.*/g), ['Chương 1', 'Họ tên', 'Đơn vị', 'Phòng', 'An']);
});
