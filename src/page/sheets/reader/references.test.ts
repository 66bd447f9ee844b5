import assert from 'node:assert/strict';
import { test } from 'node:test';
import { effort } from '../../../../test/kit/process-costs.ts';
import { dirOf, resolvePart } from '../../../shared/office/relationships.ts';
import { DisjointRanges } from './range-index.ts';
import { COLS, decodeCell, decodeRange, ROWS, refOf, sqrefRanges } from './references.ts';

test('references name cells, ranges, whole columns and whole rows', () => {
  for (const [text, r, c] of [
    ['$B$3', 2, 1],
    ['b3', 2, 1],
    ['A0', -1, 0],
    ['12', 11, -1],
    ['XFD1048576', ROWS - 1, COLS - 1],
  ] as const)
    assert.deepEqual(decodeCell(text), { r, c }, text);
  assert.equal(refOf(8, 702), 'AAA9');
  for (const [text, ...expected] of [
    [" 'Bảng ! lương'!$A$1:$C$3", 0, 0, 2, 2],
    ['C3:A1', 0, 0, 2, 2],
    ['C:$A', 0, 0, ROWS - 1, 2],
    ['B', 0, 1, ROWS - 1, 1],
    ['5:2', 1, 0, 4, COLS - 1],
    ['7', 6, 0, 6, COLS - 1],
    ['A1:C'],
    ['#REF!'],
    [''],
  ] as const) {
    const range = decodeRange(text);
    assert.deepEqual(range ? [range.r0, range.c0, range.r1, range.c1] : [], expected, text);
  }
  assert.equal(sqrefRanges(' A1  B2:C3 ?? ').length, 2);
});

test('targets are paths inside the package', () => {
  for (const [base, target, path] of [
    ['xl/drawings/drawing1.xml', '../media/image1.png', 'xl/media/image1.png'],
    ['xl/workbook.xml', '/xl/styles.xml', 'xl/styles.xml'],
    ['xl/workbook.xml', 'worksheets\\sheet1.xml', 'xl/worksheets/sheet1.xml'],
    ['', '../../x.xml', 'x.xml'],
  ] as const)
    assert.equal(resolvePart(dirOf(base), target), path);
});

test('the range of a cell is found among many, however tall they are', () => {
  const ranges = new DisjointRanges<{ r0: number; c0: number; r1: number; c1: number }>();
  for (let i = 0; i < 16_000; i++) ranges.add({ r0: i % 7, c0: i, r1: 90_000 + i, c1: i });
  for (let i = 0; i < 100_000; i++) ranges.add({ r0: 200_000 + i, c0: 3, r1: 200_000 + i, c1: 7 });
  const took = effort(() => {
    for (let i = 0; i < 200_000; i++) ranges.at(i, i % 16_000);
  });
  assert.ok(took < 20_000); // one after the other would take minutes
  assert.equal(ranges.at(90_003, 3)?.c0, 3);
  assert.equal(ranges.at(90_004, 3), undefined);
  assert.equal(ranges.at(299_999, 7)?.r0, 299_999);
  assert.equal(ranges.touching({ r0: 200_000, c0: 0, r1: 200_010, c1: 5 }).length, 11);
});
