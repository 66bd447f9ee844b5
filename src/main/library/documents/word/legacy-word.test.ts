import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { buildCompoundFile } from '../../../../../test/kit/compound-file.ts';
import { effort } from '../../../../../test/kit/process-costs.ts';
import { createRandom } from '../../../../../test/kit/random.ts';
import { blocksToParagraphs, lines, parseDocBody } from './body.ts';
import { openCompoundFile } from './compound-file.ts';
import { extractDocStructured } from './legacy-word.ts';

const [CELL, PARA, H1, H5] = ['\ue007', '\ue020', '\ue011', '\ue015'];
const p = (text: string, h?: number) => (h ? { t: 'p', text, h } : { t: 'p', text });
const table = (...rows: string[][]) => ({ t: 'table', rows });

for (const [why, body, blocks] of [
  ['headings', `a${H1}b${H5} ${H1}c`, [p('a', 1), p('b', 3), p(' '), p('c')]],
  ['cells with several paragraphs', `a${PARA}b${CELL}c${CELL}\n`, [table(['a\nb', 'c'])]],
  ['rows of two lengths', `a${CELL}\nb${CELL}c${CELL}\n`, [table(['a', ''], ['b', 'c'])]],
  ['a paragraph in a cell that is not marked as one', `a${CELL}b\nc${CELL}\n`, [table(['a', 'b\nc'])]],
  ['text behind a table', `a${CELL}\nb\n`, [table(['a']), p('b')]],
  ['a table that breaks off', `a${CELL}b${PARA}c`, [table(['a', 'b\nc'])]],
  ['line breaks inside a paragraph', 'a\vb\fc\r\n', [p('a\nb\nc\n')]],
  ['blank paragraphs at the end', 'a\n\n \n', [p('a')]],
  ['nothing but blank paragraphs', '\n\n', [p('')]],
] as const)
  test(`a body with ${why}`, () => {
    assert.deepEqual(parseDocBody(body), { blocks, isWhole: true });
  });

test('a body ends where it gets too long, and tells so', () => {
  assert.deepEqual(parseDocBody('a\nb\nc\n', 2), { blocks: [p('a'), p('b')], isWhole: false });
  assert.ok(parseDocBody('a\nb\n', 2).isWhole);
  const wide = parseDocBody(`${CELL.repeat(100)}\n`);
  assert.deepEqual(wide, { blocks: [table(Array(63).fill(''))], isWhole: false });
  // One wide row would make all the others as wide.
  const [block] = parseDocBody(`${CELL.repeat(63)}\n${`${CELL}\n`.repeat(500_000)}`).blocks;
  assert.ok(block?.t === 'table' && block.rows.length < 16_000);
});

test('lines of other stories hold at most one blank line in a row', () => {
  assert.deepEqual(lines(`\n a \n\n\n\nb${CELL}c${H1}\n`), [' a', '', 'b\tc']);
  const blocks = parseDocBody(`a${PARA}b${CELL}c${CELL}\nd\n`).blocks;
  assert.deepEqual(blocksToParagraphs(blocks), ['a b\tc', 'd']);
});

const everyKind = readFileSync('test/files/every-kind-of-text.doc');

test('an old Word file is read with all that it says', () => {
  const { blocks, sections } = extractDocStructured(everyKind);
  assert.deepEqual(blocks, [
    p('Tiêu đề', 1),
    p('Mục năm', 3),
    p('giữ thêm'), // what a colleague has deleted between the two is not text any more
    p('thấy ẩn hết'),
    p('tab\tdòng\ndưới\u2011nối\u00admềm'),
    p('✓ đạt α'),
    p('SẮC LỆNH thường'), // typed for a font of the time before Unicode
    p('liên kết'),
    p('trước'),
    p('sau trang'),
    table(['A1\nA1b', 'đầu ô', ''], ['trước bảng\nx\ny\nsau bảng', 'C2', '']),
    p('chú[1][i] góp ý'),
    p(''),
    p('mục'),
    p('mục sau ngắt'),
  ]);
  assert.deepEqual(sections, {
    headers: ['Đầu trang'],
    footers: [],
    footnotes: ['[1] Nguồn'],
    endnotes: ['[i] Cuối'],
    comments: ['Xem lại'],
    textboxes: ['trong khung'],
  });
});

const numbered = readFileSync('test/files/numbered.doc');

test('lists and notes have the numbers that Word shows', () => {
  const { blocks, sections } = extractDocStructured(numbered);
  assert.deepEqual(blocks, [
    p('Điều 1. Phạm vi', 1), // its style has the number
    ...[p('1.1. Bên A'), p('a) giao hàng'), p('b) trả tiền'), p('1.2. Bên B'), p('a) nhận hàng')],
    p('Điều 2. Thời hạn[1]', 1),
    p('không số', 1),
    ...[p('I. Phần'), p('I.1 mục'), p('II. Phần nữa'), p('II.1 mục nữa')],
    table(['1', 'Bút'], ['2', 'Giấy']),
    p('5 từ năm'),
    ...[p('• chấm'), p('◦ tròn')],
    p('Xem[2][i] và hết.'),
  ]);
  assert.deepEqual(sections.footnotes, ['[1] Nguồn một', '[2] Nguồn hai']);
  assert.deepEqual(sections.endnotes, ['[i] Cuối bài']);

  // The same, typed in a font of the time before Unicode.
  const old = Buffer.from(numbered);
  for (const [text, by] of [
    ['Calibri', '.VnTime'],
    ['Điều \0', '§iÒu \0'],
  ] as const)
    old.write(by, old.indexOf(Buffer.from(text, 'utf16le')), 'utf16le');
  const [first] = extractDocStructured(old).blocks;
  assert.match(first?.t === 'p' ? first.text : '', /^Điều 1\. /);
});

test('a table of many columns is whole, and so is what follows it', () => {
  const { blocks } = extractDocStructured(readFileSync('test/files/wide-table.doc'));
  assert.deepEqual(blocks, [table(Array.from({ length: 40 }, (_, at) => `${at + 1}`)), p('sau')]);
});

/** The main stream of a document from before 97: one paragraph, in the first of the fonts. */
function oldDocument(text: string, font: string): Buffer {
  const main = Buffer.alloc(4096);
  const letters = Buffer.from(text, 'latin1');
  const [from, to] = [768, 768 + letters.length];
  letters.copy(main, from);
  main.writeUInt16LE(0xa5dc, 0);
  main.writeUInt32LE(from, 0x18);
  main.writeUInt32LE(to, 0x1c);
  main.writeUInt32LE(letters.length, 0x34);
  const put = (place: number, at: number, content: number[]) => {
    main.writeUInt32LE(at, place);
    main.writeUInt32LE(content.length, place + 4);
    main.set(content, at);
  };
  put(0x60, 1200, [14, 0, 0, 0, 8, ...Array(11).fill(0)]); // no styles
  const name = [...Buffer.from(`${font}\0`)];
  put(0xd0, 1300, [0, 0, name.length + 5, 0, 0, 0, 0, 0, ...name]);
  for (const [place, page, entry] of [
    [0xb8, 4, 0],
    [0xc0, 5, 0],
  ] as const) {
    put(place, 1400 + page * 10, [0, 0, 0, 0, 0, 0, 0, 0, page, 0]);
    main.writeUInt32LE(from, page * 512);
    main.writeUInt32LE(to, page * 512 + 4);
    main[page * 512 + 8] = entry;
    main[page * 512 + 511] = 1;
  }
  return main;
}

test('documents from before 97 are read too', () => {
  for (const [text, font, read] of [
    ['caf\xe9 \x96 5 \x80\r', 'Arial', 'café – 5 €'],
    ['S\xbeC L\xd6NH n\xad\xedc\r', '.VnTimeH', 'SẮC LỆNH NƯỚC'],
    ['n\xad\xedc\r', '.VnTime', 'nước'],
    ['Vie\xe4t Nam\r', 'VNI-Times', 'Việt Nam'],
    ['\xfc n\r', 'Wingdings', '✓ ■'],
  ] as const)
    assert.deepEqual(
      extractDocStructured(buildCompoundFile({ WordDocument: oldDocument(text, font) })).blocks,
      [p(read)],
    );
});

test('what is no readable document is refused with a word', () => {
  const encrypted = Buffer.from(everyKind);
  encrypted[encrypted.indexOf('eca5', 0, 'hex') + 11]! |= 1;
  const ring = Buffer.from(buildCompoundFile({ WordDocument: Buffer.alloc(5000) }));
  ring.writeUInt32LE(3, 512 + 4 * 4);
  for (const [file, message] of [
    [Buffer.alloc(512), /compound/],
    [Buffer.from('{\\rtf1 a}'.repeat(100)), /compound/],
    [encrypted, /encrypted/],
    [ring, /chain/],
    [buildCompoundFile({ Workbook: Buffer.alloc(1) }), /not a Word/],
  ] as const)
    assert.throws(() => extractDocStructured(file), message);
});

test('a stream is found on the top level only, and put together from its sectors', () => {
  const content = Buffer.from(Array.from({ length: 100_000 }, (_, at) => at & 255));
  const stream = openCompoundFile(buildCompoundFile({ a: Buffer.from('x'), b: content }));
  assert.deepEqual(stream('b')!.subarray(0, content.length), content);
  assert.equal(stream('c'), null);
});

test('a hostile file takes neither much time nor memory', () => {
  const { random } = createRandom(7);
  let opened = 0;
  for (let round = 0; round < 1000; round++) {
    const file = Buffer.from(round % 2 ? numbered : everyKind);
    for (let change = 0; change <= random(8); change++)
      if (random(2)) file[random(file.length)] = random(256);
      else
        file.writeUInt32LE(
          [0, 0xffff, 0x7fffffff, 0xfffffffa, random(64)][random(5)]!,
          random(file.length - 4),
        );
    const read = () => {
      try {
        extractDocStructured(file);
        opened++;
      } catch (error) {
        assert.ok(error instanceof Error && error.name !== 'TypeError', String(error));
      }
    };
    assert.ok(effort(read) < 5000);
  }
  assert.ok(opened > 500);
});
