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

test('what an .ods shows is seen in Excel, too, as far as a cell can hold it', () => {
  // As the library reads a cell that has the usual format, one without decimals, a long text, and an error.
  const cells = {
    A1: { t: 'n', v: 120.5, w: '120,5', z: '0' },
    A2: { t: 'n', v: 120.5, w: '121', z: '0' },
    A3: { t: 's', v: 'x'.repeat(40_000), w: '' },
    A4: { t: 'n', v: 0, w: 'Err:502', f: 'Unknown*2' },
  } as const;
  turnCells({ SheetNames: ['Một'], Sheets: { Một: cells } });
  assert.deepEqual(cells.A1, { t: 'n', v: 120.5, w: '120,5' });
  assert.equal(cells.A2.z, '0');
  assert.equal(cells.A3.v.length, 32_767);
  assert.deepEqual({ ...cells.A4 }, { t: 'e', v: 15, w: '#VALUE!' });
});
