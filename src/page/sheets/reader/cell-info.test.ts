import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workbook } from '../../../../test/kit/workbook.ts';
import { shiftFormula } from '../formula/texts.ts';
import type { Table } from '../types.ts';
import { openBook } from './book.ts';
import { cellInfo, editText, sourceOf } from './cell-info.ts';
import { tableLayer } from './table-style.ts';

test('a formula moves with its cell, and nothing else in it does', () => {
  const [from, to] = [
    { r: 1, c: 1 },
    { r: 4, c: 3 },
  ];
  for (const [text, moved] of [
    ['A1+$B$1+C$1+$D1', 'C4+$B$1+E$1+$D4'],
    ['IF(A1<4,"Q1","say ""A1""")', 'IF(C4<4,"Q1","say ""A1""")'],
    ["'Q1'!C3+'Q1 A1'!C3+'Quý 1:Quý 2'!C3", "'Q1'!E6+'Q1 A1'!E6+'Quý 1:Quý 2'!E6"],
    ['LOG10(A1)+SIN1(2)+X.A1+_A1+Tổng1', 'LOG10(C4)+SIN1(2)+X.A1+_A1+Tổng1'],
    ['SUM(A:A,$B:C,2:$7)', 'SUM(C:C,$B:E,5:$7)'],
    ['Bảng1[Q1]+Bảng1[[#This Row],[A1]]+A1', 'Bảng1[Q1]+Bảng1[[#This Row],[A1]]+C4'],
  ] as const)
    assert.equal(shiftFormula(text, from, to), moved);
  assert.equal(shiftFormula('A1+C5+A:A', from, { r: 0, c: 0 }), '#REF!+B4+#REF!');
  assert.equal(shiftFormula('XFD1+A1048576', from, { r: 2, c: 2 }), '#REF!+#REF!');
});

test('texts in old Vietnamese fonts read as they were typed', async () => {
  const text = (s: number, t: string) => `<c s="${s}" t="inlineStr"><is>${t}</is></c>`;
  const cells = [
    text(1, '<t>C«ng ty TNHH §«ng §«</t>'),
    text(2, '<t>Coäng hoøa</t>'),
    text(0, '<r><t>Số </t></r><r><rPr><b/><rFont val=".VnTimeH"/></rPr><t>s¾c lÖnh</t></r>'),
    text(0, '<t>«</t>'),
    '<c s="1" t="str"><f>A1</f><v>C«ng ty</v></c>',
  ];
  const book = await openBook(
    await workbook({
      styles:
        '<fonts><font/><font><b/><sz val="12"/><name val=".VnTime"/></font><font><name val="VNI-Times"/></font></fonts><cellXfs><xf/><xf fontId="1"/><xf fontId="2"/></cellXfs>',
      sheet: `<sheetData><row>${cells.join('')}</row></sheetData>`,
    }),
  );
  const sheet = await book.loadSheet(0);
  const infos = cells.map((_, c) => cellInfo(book, sheet, 0, c));
  const read = ['Công ty TNHH Đông Đô', 'Cộng hòa', 'Số SẮC LỆNH', '«', 'Công ty'];
  assert.deepEqual(
    infos.map(({ text }) => text),
    read,
  );
  assert.equal(infos[0]!.style.font.name, 'Times New Roman');
  assert.equal(infos[2]!.rich![1]!.f!.name, 'Times New Roman');
  assert.equal(editText(book, sheet, 0, 0), read[0]);
  // Formulas compare what the file holds, and what is typed gets a font that has its letters.
  assert.equal(sheet.cells.value(0), 'C«ng ty TNHH §«ng §«');
  assert.equal(cellInfo(book, sheet, 0, 0, 'Công ty').text, 'Công ty');
  assert.equal(cellInfo(book, sheet, 0, 4, 'C«ng ty').text, 'Công ty');
  const { name, b, sz } = sourceOf(book, sheet).typedFont!(0, 0)!;
  assert.deepEqual([name, b, sz], ['Times New Roman', true, 12]);
  assert.equal(sourceOf(book, sheet).typedFont!(0, 3), undefined);
});

test('a cell says what it shows and what one would type for it', async () => {
  const styles = `<numFmts><numFmt numFmtId="170" formatCode="0.0%"/><numFmt numFmtId="171" formatCode="0&quot;%&quot;"/></numFmts>
    <cellXfs><xf/><xf numFmtId="170"/><xf numFmtId="171"/><xf numFmtId="14"/><xf quotePrefix="1"/><xf><protection hidden="1"/></xf></cellXfs>`;
  const cells = [
    '<c><f>0.1+0.2</f><v>0.30000000000000004</v></c>',
    '<c><v>0.30000000000000004</v></c>',
    '<c s="1"><v>0.125</v></c>',
    '<c s="2"><v>5</v></c>',
    '<c s="3"><v>45352</v></c>',
    '<c s="4" t="str"><v>007</v></c>',
    '<c s="5"><f>A1</f><v>1</v></c>',
    '<c t="b"><v>1</v></c>',
    '<c t="e"><v>#N/A</v></c>',
    '<c s="1"/>',
  ];
  const bytes = await workbook({
    styles,
    sheet: `<cols><col min="12" max="12" style="3"/></cols><sheetData><row>${cells.join('')}</row><row s="1" customFormat="1"/></sheetData>`,
  });
  const book = await openBook(bytes, { locale: 'vi' });
  const sheet = await book.loadSheet(0);
  const infos = cells.map((_, c) => cellInfo(book, sheet, 0, c));
  assert.deepEqual(
    infos.map(({ text }) => text),
    [...['0,3', '0,3', '12,5%', '5%', '01/03/2024', '007', '1', 'TRUE', '#N/A', '']],
  );
  assert.deepEqual(
    cells.map((_, c) => editText(book, sheet, 0, c)),
    [...['=0,1+0,2', '0,3', '12,5%', '5', '01/03/2024', "'007", '', 'TRUE', '#N/A', '']],
  );
  assert.deepEqual(infos.map(({ t }) => t).join(''), 'nnnnnsnbez');
  const source = sourceOf(book, sheet);
  assert.deepEqual(
    [source.format(0, 11), source.format(1, 11), source.formula(0, 0)],
    ['dd/mm/yyyy', '0.0%', '0.1+0.2'],
  );
  assert.deepEqual(source.value(0, 8), { t: 'e', v: '#N/A', isQuoted: false });
  const cut = sourceOf(book, { ...sheet, truncated: true });
  assert.deepEqual(
    [source.isLocked!(9, 0), cut.isLocked!(9, 0)],
    [false, true],
    'nobody knows what it holds',
  );
});

test('tables lay their style under the cells', async () => {
  const book = await openBook(
    await workbook({
      styles:
        '<dxfs><dxf><fill><patternFill><bgColor rgb="FF111111"/></patternFill></fill></dxf></dxfs><tableStyles><tableStyle name="Own"><tableStyleElement type="wholeTable" dxfId="0"/></tableStyle></tableStyles>',
    }),
  );
  const empty = await book.loadSheet(0);
  const layers = (style: string, more: Partial<Table> = {}) => {
    const table: Table = {
      g: { r0: 0, c0: 0, r1: 3, c1: 2 },
      end: 3,
      header: 1,
      totals: 1,
      style,
      filter: true,
      rowStripes: true,
      firstCol: true,
      lastCol: false,
      name: '',
      columns: [],
      calculated: [],
      ...more,
    };
    return [0, 1, 2, 3].map(r => tableLayer({ ...empty, tables: [table] }, r, 0, book.env));
  };
  const line = '#8EA9DB';
  assert.deepEqual(layers('TableStyleMedium2'), [
    { fill: '#4472C4', color: '#FFFFFF', bold: true, filterBtn: true },
    { fill: '#D9E1F2', bold: true, borderB: line, filterBtn: false },
    { bold: true, borderB: line, filterBtn: false },
    { bold: true, borderT: '#4472C4', filterBtn: false },
  ]);
  const black = '#000000';
  assert.deepEqual(layers('TableStyleLight1')[3], {
    bold: true,
    borderT: black,
    borderB: black,
    filterBtn: false,
  });
  assert.deepEqual(layers('Own', { firstCol: false }).slice(1, 3), [
    { fill: '#111111', filterBtn: false },
    { fill: '#111111', filterBtn: false },
  ]);
  assert.deepEqual(layers('constructor'), [{ filterBtn: true }, null, null, null]);
});
