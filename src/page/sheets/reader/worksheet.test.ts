import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workbook } from '../../../../test/kit/workbook.ts';
import { CELL, type Sheet } from '../types.ts';
import { openBook } from './book.ts';
import { cellInfo } from './cell-info.ts';
import { cellKey, refOf } from './references.ts';

type Content = Parameters<typeof workbook>[0];
const sheetOf = async (content: Content) => (await openBook(await workbook(content))).loadSheet(0);
const withRows = (rows: string, more: Content = {}) =>
  sheetOf({ ...more, sheet: `<sheetData>${rows}</sheetData>` });

/** All stored cells, as "B3=value". */
function cellsOf({ cells, maxR }: Sheet): string[] {
  const found: string[] = [];
  for (let r = 0; r <= maxR; r++)
    for (let at = cells.from(r, 0); at < cells.end(r); at++)
      found.push(`${refOf(r, cells.column(at))}=${cells.value(at) ?? ''}`);
  return found;
}

test('cells lie where their references say, or else behind the one before', async () => {
  const sheet = await withRows(
    '<c><v>0</v></c><row r="3"><c r="C3"><v>1</v></c><c><v>2</v></c></row><row><c><v>3</v></c><c r="XFE4"><v>9</v></c></row><row r="2"><c r="C2"><v>6</v></c><c r="A2"><v>4</v></c><c r="B2"><v>5</v></c><c r="A2"><v>7</v></c></row>',
  );
  assert.deepEqual(cellsOf(sheet), ['A1=0', 'A2=4', 'A2=7', 'B2=5', 'C2=6', 'C3=1', 'D3=2', 'A4=3']);
  assert.equal(sheet.cells.value(sheet.cells.find(1, 0)), 7);
  assert.equal(sheet.cells.find(1, 3), -1);
  assert.equal(sheet.cells.find(99, 0), -1);
  assert.deepEqual([sheet.maxR, sheet.maxC], [3, 3]);
});

test('each kind of value is read as its type says', async () => {
  const shared =
    '<si><t>Lương</t></si><si/><si><r><rPr><b/></rPr><t>đậm</t></r><r><t xml:space="preserve"> thường</t></r></si><si><t>東</t><rPh sb="0" eb="1"><t>ヒガシ</t></rPh></si><si><r><t>a_x000D_\nb</t></r></si>';
  const typed = (type: string, content: string) => `<c t="${type}">${content}</c>`;
  const sheet = await withRows(
    [
      ...['0', '1', '2', '3', '4', '5', '-1'].map(index => typed('s', `<v>${index}</v>`)),
      typed('inlineStr', '<is><t>a &lt; b</t></is>'),
      typed('str', '<f>1&amp;2</f><v>1_x0032_</v>'),
      typed('b', '<v> true </v>'),
      typed('b', '<v>TRUE</v>'),
      typed('e', '<v>#DIV/0!</v>'),
      typed('d', '<v>2024-03-01</v>'),
      typed('d', '<v>2024-03-01T12:00:00</v>'),
      typed('d', '<v>soon</v>'),
      ...['1.5', '-0.1', '1E-7', '12345678901234567', '0.30000000000000004', 'x', ''].map(
        v => `<c><v>${v}</v></c>`,
      ),
      '<c s="3"/>',
    ].join(''),
    { shared },
  );
  const values = cellsOf(sheet).map(cell => cell.slice(cell.indexOf('=') + 1));
  assert.deepEqual(values, [
    ...['Lương', '', 'đậm thường', '東', 'a\nb', '', '', 'a < b', '12', 'true', 'false', '#DIV/0!'],
    ...[
      '45352',
      '45352.5',
      'soon',
      '1.5',
      '-0.1',
      '1e-7',
      '12345678901234568',
      '0.30000000000000004',
      'x',
      '',
      '',
    ],
  ]);
  const { cells } = sheet;
  assert.deepEqual(
    cells.runs(2)!.map(({ t, f }) => [t, f?.b]),
    [
      ['đậm', true],
      [' thường', undefined],
    ],
  );
  assert.equal(cells.runs(4), null);
  assert.equal(cells.type(5), CELL.empty);
  assert.equal(cells.style(values.length - 1), 3);
  const formulas = ['<c><f>A9</f><v/></c>', '<c><f>A9</f><v></v></c>', typed('str', '<f>A9</f><v></v>')];
  assert.deepEqual(cellsOf(await withRows(formulas.join(''))), ['A1=…', 'B1=…', 'C1=']);
  const in1904 = await withRows('<c t="d"><v>2024-03-01</v></c>', { workbook: '<workbookPr date1904="1"/>' });
  assert.deepEqual(cellsOf(in1904), [`A1=${45_352 - 1462}`]);
});

test('cells outside the sheet share no formula with those inside', async () => {
  const book = await openBook(
    await workbook({
      sheet:
        '<sheetData><c r="XFE1"><f t="shared" si="0" ref="A1:XFE1">B2+1</f></c><c r="A1"><f t="shared" si="0"/><v>5</v></c></sheetData>',
    }),
  );
  const { f, text } = cellInfo(book, await book.loadSheet(0), 0, 0);
  assert.deepEqual([f, text], ['', '5']);
});

test('prefixes, comments and CDATA are nothing special', async () => {
  const sheet = await sheetOf({
    parts: [
      [
        'xl/worksheets/sheet1.xml',
        '\ufeff<x:worksheet xmlns:x="main"><!-- <x:sheetData> --><x:sheetData><x:row r="2"><!-- <x:c r="A2"/> --><x:c r="B2" t="str"><x:v><![CDATA[a<b]]></x:v></x:c></x:row></x:sheetData><x:mergeCells><x:mergeCell ref="A1:B1"/></x:mergeCells></x:worksheet>',
      ],
    ],
  });
  assert.deepEqual(cellsOf(sheet), ['B2=a<b']);
  assert.equal(sheet.merges.all.length, 1);
});

test('cells of a group share the formula of the first that has its text', async () => {
  const bytes = await workbook({
    sheet:
      '<sheetData><row r="2"><c r="B2"><f t="shared" si="0"/><v>1</v></c><c r="C2"><f t="shared" ref="C2:C9" si="0">A1&amp;$B$1&amp;"A1"</f><v>2</v></c></row><row r="4"><c r="D4"><f t="shared" si="0"/></c><c r="E4"><f t="shared" si="7"/></c><c r="F4"><f t="array" ref="F4:G5">SUM(A1:A2)</f></c></row></sheetData>',
  });
  const book = await openBook(bytes);
  const sheet = await book.loadSheet(0);
  const formula = (r: number, c: number) => cellInfo(book, sheet, r, c).f;
  assert.deepEqual(
    [formula(1, 1), formula(1, 2), formula(3, 3), formula(3, 4), formula(3, 5), formula(0, 0)],
    ['#REF!&$B$1&"A1"', 'A1&$B$1&"A1"', 'B3&$B$1&"A1"', '', 'SUM(A1:A2)', undefined],
  );
  assert.deepEqual(sheet.cells.arrays.at(4, 6), { r0: 3, c0: 5, r1: 4, c1: 6 });
});

test('rows, columns and the view are read, within bounds', async () => {
  const { rowMeta, maxR, maxC, cols, view, fmtPr } = await sheetOf({
    sheet: `<sheetViews><sheetView showGridLines="0" zoomScale="900" topLeftCell="C4" rightToLeft="1"><pane xSplit="5000" ySplit="2" topLeftCell="D5" activePane="bottomRight" state="frozen"/><selection activeCell="A1"/><selection pane="bottomRight" activeCell="D6" sqref="D6:E7 G1"/></sheetView></sheetViews>
      <sheetFormatPr defaultRowHeight="18" zeroHeight="1"/>
      <cols><col min="5" max="99999" width="x" hidden="1"/><col min="1" max="2" width="12.5" style="3"/></cols>
      <sheetData><row r="1" ht="30.5"/><row r="2" hidden="1"/><row r="3" hidden="0"/><row r="4" outlineLevel="1"/><row r="5" s="2" customFormat="1"/><row r="6" s="2"/><row r="7" spans="1:3"/><row r="8"><c r="C8" s="0"/><c r="E8"/></row><row r="1048577"><c r="A1"><v>1</v></c></row></sheetData>`,
  });
  assert.deepEqual(
    [...rowMeta],
    [
      [0, { ht: 30.5 }],
      [1, { hidden: true }],
      [2, {}],
      [3, {}],
      [4, { s: 2 }],
      ...[5, 6, 7].map(r => [r, {}]), // written, so not hidden
    ],
  );
  assert.deepEqual([maxR, maxC], [7, 2]);
  assert.deepEqual(cols, [
    { min: 0, max: 1, width: 12.5, isFixed: false, hidden: false, style: 3 },
    { min: 4, max: 16_383, width: undefined, isFixed: true, hidden: true, style: 0 },
  ]);
  assert.deepEqual(view, {
    grid: false,
    headers: true,
    zeros: true,
    zoom: 100,
    fr: 2,
    fc: 1000,
    rightToLeft: true,
    top: { r: 3, c: 2 },
    paneTop: { r: 4, c: 3 },
    active: { r: 5, c: 3 },
    sqref: { r0: 5, c0: 3, r1: 6, c1: 4 },
  });
  assert.deepEqual([fmtPr.defaultRowHeight, fmtPr.zeroHeight, fmtPr.baseColWidth], [18, true, undefined]);
  const split = await sheetOf({
    sheet: '<sheetViews><sheetView><pane xSplit="9" state="split"/></sheetView></sheetViews>',
  });
  assert.equal(split.view.fc, 0);
});

test('what belongs to cells is found by their place', async () => {
  const sheet = await sheetOf({
    sheet: `<mergeCells><mergeCell ref="A1:A1"/><mergeCell ref="A1:A100000"/><mergeCell ref="B1:B100001"/></mergeCells>
      <hyperlinks><hyperlink ref="A1:B2" r:id="r1" tooltip="Nhà"/><hyperlink ref="C1" r:id="r2"/><hyperlink ref="D1" location="'Một'!A9"/><hyperlink ref="E1:Z1000" location="A1"/></hyperlinks>
      <conditionalFormatting sqref="A1"><cfRule type="expression" priority="2"/><cfRule type="expression"/></conditionalFormatting><conditionalFormatting sqref="B1"><cfRule type="cellIs" priority="1"/></conditionalFormatting>
      <dataValidations><dataValidation type="list" sqref="A1 B2"><formula1> "a,b" </formula1></dataValidation><dataValidation/></dataValidations>
      <autoFilter ref="A1:C9"/>
      <extLst><ext><x14:dataValidations><x14:dataValidation type="list" showDropDown="1"><x14:formula1><xm:f>Hai!$A$1:$A$3</xm:f></x14:formula1><xm:sqref>C3</xm:sqref></x14:dataValidation></x14:dataValidations></ext></extLst>`,
    rels: [
      ['r1', 'hyperlink', 'https://example.test/', 'External'],
      ['r2', 'hyperlink', 'other.xml'],
      ['r3', 'comments', '../comments1.xml'],
      ['r4', 'table', '../table1.xml'],
      ['r5', 'table', '../missing.xml'],
    ],
    parts: [
      [
        'xl/comments1.xml',
        '<comments><authors><author>Lan</author><author/></authors><commentList><comment ref="B2"><text><t>Xem </t><r><t>lại_x000A_</t></r><rPh><t>no</t></rPh></text></comment><comment ref="?"/></commentList></comments>',
      ],
      [
        'xl/table1.xml',
        '<table ref="A1:C9" totalsRowCount="1"><autoFilter/><tableStyleInfo name="TableStyleMedium2" showRowStripes="1"/></table>',
      ],
    ],
  });
  assert.deepEqual(sheet.merges.all, [{ r0: 0, c0: 0, r1: 99_999, c1: 0 }]);
  assert.equal(sheet.links.size, 5);
  assert.deepEqual(sheet.links.get(cellKey(1, 1)), {
    target: 'https://example.test/',
    location: '',
    tooltip: 'Nhà',
  });
  assert.equal(sheet.links.get(cellKey(0, 3))?.location, "'Một'!A9");
  assert.deepEqual(
    sheet.cf.map(({ priority }) => priority),
    [1, 2, 100_000],
  );
  assert.deepEqual(
    sheet.dv.map(({ ranges, f1, noDrop }) => [ranges.length, f1, noDrop]),
    [
      [2, '"a,b"', false],
      [1, 'Hai!$A$1:$A$3', true],
    ],
  );
  assert.deepEqual(sheet.autoFilter, { r0: 0, c0: 0, r1: 8, c1: 2 });
  assert.deepEqual([...sheet.comments], [[cellKey(1, 1), { author: 'Lan', text: 'Xem lại\n' }]]);
  assert.deepEqual(sheet.tables, [
    {
      g: { r0: 0, c0: 0, r1: 8, c1: 2 },
      end: 8,
      header: 1,
      totals: 1,
      style: 'TableStyleMedium2',
      rowStripes: true,
      firstCol: false,
      lastCol: false,
      filter: true,
      name: '',
      columns: [],
      calculated: [],
    },
  ]);
});

test('a sheet with more cells than can be held keeps the first ones, and what stands behind them', async () => {
  const row = `<row>${'<c/>'.repeat(16_384)}</row>`;
  const sheet = await sheetOf({
    sheet: `<sheetData>${row.repeat(250)}</sheetData><mergeCells><mergeCell ref="A1:B1"/></mergeCells>`,
  });
  assert.deepEqual([sheet.cells.count, sheet.truncated, sheet.merges.all.length], [4_000_000, true, 1]);
});
