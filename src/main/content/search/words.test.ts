import assert from 'node:assert/strict';
import { test } from 'node:test';
import { wordsIn } from './words.ts';

test('what is written in several ways has the same words', () => {
  for (const [text, ...others] of [
    ['Đà Nẵng', 'da nang', 'ĐÀ NẴNG'.normalize('NFD')],
    ['143.500.000 đồng', '143,5 triệu đồng', '143500000 dong', '143 tr 5 đồng', '143tr5 đồng'],
    ['1.200.000.000', '1,2 tỷ', '1 tỉ 2'],
    ['0905 123 456', '0905.123.456', '0905123456'],
    ['Doanh thu T7.2024', 'doanh thu tháng 07 2024'],
    ['quý III', 'Q3', 'quy 3'],
    ['invoices', 'Invoice'],
    ['420m2', '420 m²', '420 mét vuông'],
    ['งบ ๑,๒๕๐ ปี๒๕๗๐', 'งบ 1250 ปี 2570'],
    ['Điện thoại anh Hậu', 'sđt anh Hậu', 'di động anh Hậu'],
  ])
    for (const other of others) assert.deepEqual(wordsIn(other), wordsIn(text!), other);
  assert.deepEqual(wordsIn('HĐ-2024/017, A4 | số 9999999'), [
    ...['hd', '2024', '017', '', 'a', '4', '', 'so', '999', '999', '9'],
  ]);
  assert.deepEqual(wordsIn('7,017/2026,3'), ['7', '017', '2026', '3'], 'cells of a table');
  assert.deepEqual(wordsIn('สัญญา'), [...'สัญญา']);
});
