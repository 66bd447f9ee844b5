import assert from 'node:assert/strict';
import { test } from 'node:test';
import { NO_LIBRE_OFFICE, officeConverts } from '../../../test/kit/libre-office.ts';
import { colName } from './column-name.ts';
import { buildMinimalXlsx, minimalXlsxParts, type SheetCell } from './write-xlsx.ts';

const ROWS: SheetCell[][] = [
  ['Tên', 'Số tiền', '\0'],
  [],
  ['"An" & Bình', 1_250_000.5, null, { f: 'B3*2', v: 2_500_001 }],
  ['dài', { f: 'IF(B3<1,1,2)' }, 'Tên'],
];

test('columns are counted in letters', () => {
  assert.deepEqual([0, 25, 26, 701, 702].map(colName), ['A', 'Z', 'AA', 'ZZ', 'AAA']);
});

test('cells say what they hold and how they look', () => {
  const parts = new Map(
    minimalXlsxParts(ROWS, { boldRows: [0], wrapCols: [0], numberCols: [1], colWidths: [20, 9] }),
  );
  const sheet = parts.get('xl/worksheets/sheet1.xml') as string;
  const rows = sheet.match(/<row .*?<\/row>/g)!;
  assert.deepEqual(rows, [
    '<row r="1"><c r="A1" s="1" t="s"><v>0</v></c><c r="B1" s="1" t="s"><v>1</v></c></row>',
    '<row r="2"></row>',
    '<row r="3"><c r="A3" s="4" t="s"><v>2</v></c><c r="B3" s="2"><v>1250000.5</v></c><c r="D3" s="2"><f>B3*2</f><v>2500001</v></c></row>',
    '<row r="4"><c r="A4" s="4" t="s"><v>3</v></c><c r="B4" s="2"><f>IF(B3&lt;1,1,2)</f><v>0</v></c><c r="C4" t="s"><v>0</v></c></row>',
  ]);
  assert.match(
    sheet,
    /<cols><col min="1" max="1" width="20" customWidth="1"\/><col min="2" max="2" width="9" customWidth="1" style="2"\/><\/cols><sheetData>/,
  );
});

test('a sheet gets a name that Excel takes', () => {
  for (const [name, written] of [
    ['', 'Sheet1'],
    ['Quý 1/2026: "thu"', 'Quý 1 2026  &quot;thu&quot;'],
    ['x'.repeat(40), 'x'.repeat(31)],
  ] as const) {
    const parts = new Map(minimalXlsxParts([], { sheetName: name }));
    assert.match(parts.get('xl/workbook.xml') as string, new RegExp(`<sheet name="${written}" `));
  }
});

test('LibreOffice reads what was written', { skip: NO_LIBRE_OFFICE }, async () => {
  const asShown = 'csv:Text - txt - csv (StarCalc):59,34,76';
  const [csv] = await officeConverts(asShown, { 'a.xlsx': await buildMinimalXlsx(ROWS) });
  assert.equal(`${csv}`, 'Tên;Số tiền;;\n;;;\n"""An"" & Bình";1,250,001;;2,500,001\ndài;0;Tên;\n');
});
