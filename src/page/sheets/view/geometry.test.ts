import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workbook } from '../../../../test/kit/workbook.ts';
import { openBook } from '../reader/book.ts';
import { makeCtl } from '../reader/pace.ts';
import { autoRowHeights, colWidthPx, overflowSpan, sheetGeom } from './geometry.ts';

const open = async (sheet: string, styles = '') => {
  const book = await openBook(await workbook({ sheet, styles }));
  return { book, sheet: await book.loadSheet(0) };
};
const sizes = (edges: Float64Array, count: number) =>
  Array.from({ length: count }, (_, i) => edges[i + 1]! - edges[i]!);
const EXTENT = { mdw: 7, extraR: 40, extraC: 8 };

test('an empty sheet has usual rows and columns, as tall as its font needs', async () => {
  for (const [sz, height] of [
    [11, 20],
    [10, 18],
    [9, 17],
  ]) {
    const { book, sheet } = await open('<sheetData/>', `<fonts><font><sz val="${sz}"/></font></fonts>`);
    const { R, C, defRowPx, defColPx } = sheetGeom(sheet, book, EXTENT);
    assert.deepEqual([R, C, defRowPx, defColPx], [41, 9, height, 64]);
  }
  assert.deepEqual(
    [8.43, 0, 20.5].map(width => colWidthPx(width, 7)),
    [59, 0, 143],
  );
});

test('sizes of the file hold, and hidden rows and columns have none', async () => {
  const { book, sheet } = await open(`<sheetFormatPr defaultRowHeight="15" baseColWidth="10"/>
    <cols><col min="2" max="2" width="20"/><col min="3" max="4" hidden="1"/><col min="4" max="6" width="5"/></cols>
    <sheetData><row r="2" ht="30"/><row r="3" ht="30" hidden="1"/><row r="4" outlineLevel="1"/></sheetData>
    <mergeCells><mergeCell ref="A1:C90"/></mergeCells>`);
  const geometry = sheetGeom(sheet, book, {
    ...EXTENT,
    autoRowPt: new Map([
      [3, 60],
      [4, 60],
      [5, 1],
    ]),
  });
  assert.deepEqual(sizes(geometry.colX, 7), [78, 140, 0, 0, 35, 35, 78]);
  assert.deepEqual(sizes(geometry.rowY, 6), [20, 40, 0, 20, 80, 20]);
  assert.deepEqual([geometry.R, geometry.C], [130, 11]);
});

test('no size in a file moves cells out of reach', async () => {
  const { book, sheet } = await open(
    '<sheetFormatPr defaultRowHeight="1e308" baseColWidth="1e308"/><cols><col min="1" max="1" width="1e308"/><col min="2" max="2" width="-5"/></cols><sheetData><row r="1" ht="1e308"/><row r="2" ht="-5"/></sheetData>',
  );
  const { colX, rowY } = sheetGeom(sheet, book, EXTENT);
  assert.deepEqual(
    [sizes(colX, 2), sizes(rowY, 3)],
    [
      [1785, 0],
      [546, 546, 546],
    ],
  );
});

test('where unused rows are hidden, the written ones are seen', async () => {
  const { book, sheet } = await open(
    '<sheetFormatPr defaultRowHeight="15" zeroHeight="1"/><sheetData><row r="1"><c r="A1"><v>1</v></c></row><row r="2" hidden="1"/><row r="3"/></sheetData>',
  );
  assert.deepEqual(sizes(sheetGeom(sheet, book, EXTENT).rowY, 5), [20, 0, 20, 0, 0]);
});

test('rows grow with large letters, unless the file says how tall they are', async () => {
  const styles =
    '<fonts><font><sz val="11"/></font><font><sz val="20"/></font></fonts><cellXfs><xf/><xf fontId="1"/></cellXfs>';
  const rows =
    '<sheetData><row><c s="1"><v>1</v></c></row><row ht="15"><c s="1"><v>1</v></c></row><row><c s="1"/></row><row><c><v>1</v></c></row></sheetData>';
  const { book, sheet } = await open(rows, styles);
  assert.deepEqual([...(await autoRowHeights(sheet, book, makeCtl()))], [[0, 27.25]]);
  const fixed = await open(`<sheetFormatPr customHeight="1"/>${rows}`, styles);
  assert.equal((await autoRowHeights(fixed.sheet, fixed.book, makeCtl())).size, 0);
});

test('a text covers the empty cells beside it', () => {
  const row = (...taken: number[]) => ({
    width: () => 64,
    empty: (column: number) => !taken.includes(column),
    minC: 0,
    maxC: 99,
  });
  for (const [align, need, taken, l, r] of [
    ['left', 60, [], 0, 0],
    ['left', 300, [], 0, 256],
    ['left', 300, [7], 0, 64],
    ['right', 300, [3], 64, 0],
    ['center', 164, [], 64, 64],
    ['center', 164, [4], 0, 64],
  ] as const)
    assert.deepEqual(overflowSpan(5, align, need, row(...taken)), { l, r }, `${align} ${need} ${taken}`);
  assert.equal(overflowSpan(0, 'right', 300, row()).l, 0);
});
