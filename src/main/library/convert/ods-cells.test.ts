/*
 * Pins down what excelFormula and turnCells make of the formulas and cells read from an .ods. The
 * first test pairs formulas with their expected text, or null where Excel has no words; the second
 * changes a small workbook in place, so the same cell objects are looked at afterwards.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { excelFormula, turnCells } from './ods-cells.ts';

test('formulas of an .ods are said in Excel’s words, or not at all', () => {
  for (const [formula, expected] of [
    ['SUM([.A1:.B1])', 'SUM(A1:B1)'],
    ['oooc:=SUM([.$A$1:.B1])*10%', 'SUM($A$1:B1)*10%'],
    ["['Trang 2'.A1]+[$T1.$B2:.C9]", "'Trang 2'!A1+'T1'!$B2:C9"],
    ["['Quý ''1'''.A1]", "'Quý ''1'''!A1"],
    ['SUM([.A:.A],[.1:.3])', 'SUM(A:A,1:3)'],
    ['CONCAT(A1,"[.A1]")&DonGia', '_xlfn.CONCAT(A1,"[.A1]")&DonGia'],
    ['IF(TRUE,{1,2;3,4},1E5)', 'IF(TRUE,{1,2;3,4},1E5)'],
    ["['file:///c:/x.ods'#Sheet1.A1]", null],
    ['SUM([Sheet1.A1:Sheet3.A1])', null],
    ['Unknown*2', null],
    ['IF(A1,"x,y")', null],
    ['ORG.OPENOFFICE.EASTERSUNDAY(2027)', null],
  ] as const)
    assert.equal(excelFormula(formula, new Set(['TRUE', 'DonGia'])), expected, formula);
});

test('what a cell of an .ods holds is something that one in Excel can hold', () => {
  // As the library reads a long text, an error, and a number that has no room in its format.
  const cells = {
    A1: { t: 's', v: 'x'.repeat(40_000), w: '' },
    A2: { t: 'n', v: 0, w: 'Err:502', f: 'Unknown*2' },
    A3: { t: 'n', v: 123_456_789_012, w: '#FMT' },
  } as const;
  turnCells({ SheetNames: ['Một'], Sheets: { Một: cells } });
  assert.equal(cells.A1.v.length, 32_767);
  // "Unknown" is no name of this workbook, so excelFormula gives null and f is deleted, while
  // "Err:502" turns the 0 into an error.
  assert.deepEqual({ ...cells.A2 }, { t: 'e', v: 15, w: '#VALUE!' });
  assert.equal(cells.A3.t, 'n');
});
