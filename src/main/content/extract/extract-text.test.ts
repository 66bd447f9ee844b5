/*
 * Runs extractText on small documents that are mostly built here, and compares the text and place
 * of each segment or the reason for a refusal. The helpers write only the parts of a format that
 * the reader needs, so a case shows just what matters to it.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { buildCompoundFile } from '../../../../test/kit/compound-file.ts';
import { workbook } from '../../../../test/kit/workbook.ts';
import { buildZip, type PackagePart } from '../../../shared/office/package-parts.ts';
import { buildPackage, openZip } from '../../../shared/office/zip.ts';
import { extractText } from './extract-text.ts';

const zip = async (...parts: PackagePart[]) => Buffer.from(await buildZip(parts));
const docx = (body: string) =>
  zip(['word/document.xml', `<w:document><w:body>${body}</w:body></w:document>`]);
const p = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`;
/**
 * Serves for odp as well, since both formats keep their text in content.xml.
 */
const odt = (body: string) => zip(['content.xml', `<office:text>${body}</office:text>`]);
const drawing = 'xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"';
const slide = (n: number, text: string): PackagePart => [
  `ppt/slides/slide${n}.xml`,
  `<p:sld ${drawing}><a:p><a:r><a:t>${text}</a:t></a:r></a:p></p:sld>`,
];
/** A page for each text, without compression. */
function pdf(...pages: string[]): Buffer {
  // Objects 1 to 3 are the catalog, the page tree and the font. Each page then takes two numbers:
  // the third page is object 8 and its content object 9.
  const kids = pages.map((_, i) => `${4 + 2 * i} 0 R`);
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    `<</Type/Pages/Kids[${kids.join(' ')}]/Count ${pages.length}>>`,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
    ...pages.flatMap((text, i) => {
      // An empty text stays an empty stream, which makes a page without words.
      const content = text && `BT /F1 12 Tf 10 10 Td (${text}) Tj ET`;
      return [
        `<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Resources<</Font<</F1 3 0 R>>>>/Contents ${5 + 2 * i} 0 R>>`,
        `<</Length ${content.length}>>stream\n${content}\nendstream`,
      ];
    }),
  ];
  // The number comes from the position in the list, so the order there must match the references
  // above.
  const body = objects.map((object, i) => `${i + 1} 0 obj ${object} endobj\n`).join('');
  // There is no cross-reference table, so the reader has to find the objects by itself.
  return Buffer.from(`%PDF-1.4\n${body}trailer<</Root 1 0 R>>`);
}
/** Declares more than it holds. */
async function swollen(size: number, count = 1): Promise<Buffer> {
  const [entry] = openZip(await docx(p('a'))).entries;
  // Copies of a real, tiny entry of which only the name and the declared size are changed, so a
  // refusal must come from what the package claims.
  const others = Array.from({ length: count }, (_, i) => ({ ...entry!, name: `${i}.xml`, size }));
  return Buffer.from(buildPackage([entry!, ...others]));
}

test('the text of each format comes with its place', async () => {
  const old = readFileSync('test/files/every-kind-of-text.doc');
  // B1 is missing and must still leave its empty place between the bars; the empty row 9 adds
  // nothing.
  const two =
    '<sheetData><row r="1"><c r="A1"><v>1</v></c><c r="C1"><v>2.5</v></c></row><row r="9"/></sheetData>';
  // Places count what is there, not what has text: an empty slide or page gives no segment, but
  // the next keeps its number. Slides go by number, so 10 comes after 2. Deleted text is left out,
  // a text box that is stored twice is read once, and a .doc that holds a docx is read as one.
  // Long runs are capped: 50 spaces become 20, and a cell in the last column follows after 20
  // bars. Accents are composed, and a cell in a font from before Unicode is converted while its
  // neighbour with the same character isn't.
  for (const [ext, bytes, ...expected] of [
    ['txt', Buffer.from('\ufeffmột\r\nhai\x07'), [null, 'một\nhai ']],
    ['md', Buffer.from('Thảo'.normalize('NFD')), [null, 'Thảo']],
    ['md', Buffer.from('น\u0e4d\u0e49\u0e32'), [null, 'น้\u0e33']],
    ['json', Buffer.from('\ufeffmột', 'utf16le'), [null, 'một']],
    [
      'docx',
      await docx(
        `${p('a &amp; &#7843;')}<w:p><w:pPr><w:tabs><w:tab w:val="left"/></w:tabs></w:pPr><w:r><w:t xml:space="preserve">b </w:t><w:tab/><w:delText>x</w:delText><w:br/><w:t>c</w:t></w:r></w:p>`,
      ),
      [null, 'a & ả\nb \t\nc'],
    ],
    [
      'docx',
      await docx(
        `<w:p><w:r><w:t>a</w:t></w:r><mc:AlternateContent><mc:Choice>${p('box')}</mc:Choice><mc:Fallback>${p('box')}</mc:Fallback></mc:AlternateContent><w:r><w:t>b</w:t></w:r></w:p>`,
      ),
      [null, 'a\nbox\nb'],
    ],
    ['doc', await docx(p('new')), [null, 'new']],
    [
      'odt',
      await odt(
        '<text:tracked-changes><text:p>x</text:p></text:tracked-changes><text:h>A</text:h><text:p>b<text:s text:c="50"/>c<text:tab/><text:span>d</text:span></text:p><text:p/>',
      ),
      [null, `A\nb${' '.repeat(20)}c\td`],
    ],
    [
      'odp',
      await odt(
        '<draw:page><text:p>a</text:p></draw:page><draw:page/><draw:page><text:p>b</text:p></draw:page>',
      ),
      [{ k: 'slide', n: 1 }, 'a'],
      [{ k: 'slide', n: 3 }, 'b'],
    ],
    [
      'pptx',
      await zip(slide(10, 'c'), slide(2, ' '), slide(1, 'a')),
      [{ k: 'slide', n: 1 }, 'a'],
      [{ k: 'slide', n: 3 }, 'c'],
    ],
    ['xlsx', Buffer.from(await workbook({ sheet: two })), [{ k: 'sheet', n: 1, name: 'Một' }, '1 |  | 2.5']],
    [
      'xlsx',
      Buffer.from(await workbook({ sheet: two.replace('C1', 'XFD1') })),
      [{ k: 'sheet', n: 1, name: 'Một' }, `1${' | '.repeat(20)}2.5`],
    ],
    [
      'xlsx',
      Buffer.from(
        await workbook({
          styles:
            '<fonts><font/><font><name val=".VnTime"/></font></fonts><cellStyleXfs><xf/></cellStyleXfs><cellXfs><xf/><xf fontId="1"/></cellXfs>',
          sheet:
            '<sheetData><row r="1"><c r="A1" s="1" t="inlineStr"><is><t>C«ng ty</t></is></c><c r="B1" t="inlineStr"><is><t>«</t></is></c></row></sheetData>',
        }),
      ),
      [{ k: 'sheet', n: 1, name: 'Một' }, 'Công ty | «'],
    ],
    ['pdf', pdf('one', '', 'three'), [{ k: 'page', n: 1 }, 'one '], [{ k: 'page', n: 3 }, 'three ']],
  ] as [string, Buffer, ...[object | null, string][]][]) {
    const text = await extractText(bytes, ext);
    const segs = expected.map(([loc, text]) => ({ loc, text }));
    assert.deepEqual(text, { ok: true, segs, truncated: false }, ext);
  }
  const text = await extractText(old, 'doc');
  // Of the old binary format only the beginning is compared.
  assert.ok(text.ok && text.segs[0]!.text.startsWith('Tiêu đề\n'));
});

test('a sheet says what the window shows of it', async () => {
  // The styles give A1 no format, B1 thousands and two decimals, C1 a date and D1 a date with
  // time. A day is a whole number, so the .5 in D1 is noon.
  const bytes = await workbook({
    styles: '<cellXfs><xf/><xf numFmtId="4"/><xf numFmtId="14"/><xf numFmtId="22"/></cellXfs>',
    sheet:
      '<sheetData><row r="1"><c r="A1"><v>2.375</v></c><c r="B1" s="1"><v>14250.5</v></c><c r="C1" s="2"><v>46030</v></c><c r="D1" s="3"><v>46030.5</v></c></row></sheetData>',
  });
  // The language changes the separators of numbers; the dates look the same in both.
  for (const [locale, shown] of [
    ['vi', '2,375 | 14.250,50 | 08/01/2026 | 08/01/2026 12:00'],
    ['en', '2.375 | 14,250.50 | 08/01/2026 | 08/01/2026 12:00'],
  ] as const) {
    const text = await extractText(Buffer.from(bytes), 'xlsx', { locale });
    assert.equal(text.ok && text.segs[0]!.text, shown);
  }
});

test('a Word text in the fonts from before Unicode is read as it looks', async () => {
  // Without a font the run has empty properties, so its paragraph's style decides, or else the
  // default one.
  const run = (text: string, font = '') =>
    `<w:r><w:rPr>${font && `<w:rFonts w:hAnsi="${font}"/>`}</w:rPr><w:t>${text}</w:t></w:r>`;
  // Applies to paragraphs that name no style, as the first one below.
  const normal =
    '<w:style w:type="paragraph" w:default="1"><w:rPr><w:rFonts w:ascii=".VnTime"/></w:rPr></w:style>';
  // A font that draws small letters as capitals, so "céng ty" has to come out in capitals.
  const heading = '<w:style w:styleId="h"><w:rPr><w:rFonts w:ascii=".VnArialH"/></w:rPr></w:style>';
  const other = '<w:style w:styleId="o"><w:rPr><w:rFonts w:ascii="Arial"/></w:rPr></w:style>';
  const styled = (style: string, text: string) =>
    `<w:p><w:pPr><w:pStyle w:val="${style}"/></w:pPr>${run(text)}</w:p>`;
  // The same soft hyphen means two things. In the old default font its code is the letter ư, so
  // "n" and "íc" around it become "nước"; in Arial it is a mere hyphenation mark and vanishes from
  // "nhà". The third run is in another old encoding, so the font must be looked up run by run. The
  // last paragraph is in Arial by its style, and its "é" stays.
  const body = `<w:p>${run('Céng hßa n</w:t><w:softHyphen/><w:t>íc ')}${run('nhà</w:t><w:softHyphen/><w:t> ', 'Arial')}${run('SÖÏ', 'VNI-Times')}</w:p>${styled('h', 'céng ty')}${styled('o', 'é')}`;
  const bytes = await zip(
    ['word/document.xml', `<w:document><w:body>${body}</w:body></w:document>`],
    ['word/styles.xml', `<w:styles>${normal}${heading}${other}</w:styles>`],
  );
  const text = await extractText(bytes, 'docx');
  assert.equal(text.ok && text.segs[0]!.text, 'Cộng hòa nước nhà SỰ\nCỘNG TY\né');
});

test('what can’t be read has its reason', async () => {
  // An encrypted odt is still a zip, and only its manifest tells of the encryption.
  const locked = '<manifest:file-entry><manifest:encryption-data/></manifest:file-entry>';
  const compound = buildCompoundFile({ EncryptedPackage: Buffer.from('x') });
  // Encryption is reported even where the content itself is unreadable, and a declared size that
  // is too large is reported although the odt case has no content.xml. Three entries of 67 MiB are
  // refused as well as one of 81. A zip alone isn't enough: without the main part of its format it
  // is corrupt. A PDF whose pages hold nothing but the same web address counts as empty.
  for (const [error, ext, bytes] of [
    ['unsupported', 'rtf', Buffer.from('{}')],
    ['corrupt', 'txt', Buffer.from('a\0')],
    ['corrupt', 'docx', Buffer.from('not a package at all, whatever its name')],
    ['corrupt', 'docx', await zip(['word/other.xml', 'a'])],
    ['corrupt', 'pptx', await docx(p('a'))],
    ['corrupt', 'xlsx', Buffer.from('a,b')],
    ['corrupt', 'doc', Buffer.from('a')],
    ['corrupt', 'pdf', Buffer.from('a')],
    ['encrypted', 'docx', compound],
    ['encrypted', 'pptx', compound],
    ['encrypted', 'odt', await zip(['content.xml', '\x07'], ['META-INF/manifest.xml', locked])],
    ['empty', 'docx', await docx(p(' '))],
    ['empty', 'pdf', pdf('')],
    ['empty', 'pdf', pdf('www.scans.example', 'www.scans.example')],
    ['tooBig', 'docx', await swollen(81 * 2 ** 20)],
    ['tooBig', 'odt', await swollen(67 * 2 ** 20, 3)],
  ] as const)
    assert.deepEqual(await extractText(bytes, ext), { ok: false, error }, `${ext} ${error}`);
});

test('a long document is read up to a limit', async () => {
  // The limit is for all slides together: "one" takes 3 of the 5 characters, "two" gets the 2 that
  // are left, and the third slide gives no segment.
  const cut = await extractText(await zip(slide(1, 'one'), slide(2, 'two'), slide(3, 'three')), 'pptx', {
    maxChars: 5,
  });
  assert.ok(cut.ok && cut.truncated);
  assert.deepEqual(
    cut.segs.map(({ text }) => text),
    ['one', 'tw'],
  );
  // Pages beyond the limit also count as cut, however short the text is.
  const pages = await extractText(pdf('a', 'b', 'c'), 'pdf', { maxPdfPages: 2 });
  assert.ok(pages.ok && pages.truncated && pages.segs.length === 2);
});
