import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workbook } from '../../../../test/kit/workbook.ts';
import type { ChartData } from '../../../shared/office/chart/data.ts';
import { openBook } from '../reader/book.ts';
import { ChartValues } from './chart-values.ts';

test('in a chart texts are zero, and what has no value is a gap', async () => {
  const cells = [
    '<v>4</v>',
    '',
    '<f>""</f><v></v>',
    '<f>IF(1,"chưa có","")</f><v>chưa có</v>',
    '<f>NA()</f><v>#N/A</v>',
  ];
  const types = ['', '', ' t="str"', ' t="str"', ' t="e"'];
  const rows = cells.map((cell, i) => `<row r="${i + 1}"><c r="A${i + 1}"${types[i]}>${cell}</c></row>`);
  const book = await openBook(await workbook({ sheet: `<sheetData>${rows.join('')}</sheetData>` }));
  await book.loadSheet(0);
  const series = { type: 'line', refs: { val: 'Một!$A$1:$A$5' }, val: [9, 9, 9, 9, 9], cat: [] };
  const chart = new ChartValues(book, () => new Map()).putInto({ series: [series] } as unknown as ChartData);
  assert.deepEqual(chart.series[0]!.val, [4, null, 0, 0, null]);
});
