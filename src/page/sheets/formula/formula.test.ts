import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workbook } from '../../../../test/kit/workbook.ts';
import { openBook } from '../reader/book.ts';
import { decodeCell } from '../reader/references.ts';
import { unwrap } from './arguments.ts';
import { Counts } from './counts.ts';
import { isLike } from './criteria.ts';
import { evalAst } from './evaluate.ts';
import { parseFormula } from './parse.ts';
import { SheetValues } from './sheet-values.ts';
import { CellError, truthy } from './values.ts';

/** Column A holds texts, B numbers, C an error, a yes and a blank. */
const CELLS = [
  ['apple', 3, new CellError('#N/A')],
  ['Apple', 50, true],
  ['banana', '7', null],
  ['', 10, null],
] as const;

async function sheetValues() {
  const cell = (value: (typeof CELLS)[number][number]) => {
    if (value === null || value === '') return '<c/>';
    if (value instanceof CellError) return `<c t="e"><v>${value.text}</v></c>`;
    if (typeof value === 'boolean') return '<c t="b"><v>1</v></c>';
    return typeof value === 'number' ? `<c><v>${value}</v></c>` : `<c t="str"><v>${value}</v></c>`;
  };
  const rows = CELLS.map(row => `<row>${row.map(cell).join('')}</row>`).join('');
  const sheet = await (await openBook(await workbook({ sheet: `<sheetData>${rows}</sheetData>` }))).loadSheet(
    0,
  );
  return new SheetValues(sheet);
}

test('formulas calculate as spreadsheets do', async () => {
  const sheet = await sheetValues();
  const counts = new Counts();
  const evaluate = (text: string, at = 'D1', from = 'D1') => {
    const value = unwrap(
      evalAst(parseFormula(text), { sheet, counts, cell: decodeCell(at), origin: decodeCell(from) }),
    );
    return value instanceof CellError ? value.text : value;
  };
  for (const [formula, expected] of [
    ['-2^2', 4],
    ['2^3^2', 64],
    ['=1+2*3-4/2', 5],
    ['50%', 0.5],
    ['"a"&"b""c"&1&TRUE', 'ab"c1TRUE'],
    ['1/0', '#DIV/0!'],
    ['ISERROR(1/0)', true],
    ['1/0+1', Number.NaN],
    ['A1="APPLE"', true],
    ['C3=C4', false],
    ['C3=0', true],
    ['C3=""', true],
    ['C3<>C4', true],
    ['"abc"<"ABD"', true],
    ['5<"5"', true],
    ['TRUE>"z"', true],
    ['AND(B1:B2)', true],
    ['AND(B1,C3)', false],
    ['AND()', true],
    ['AND(B1,B9)', false], // below all rows
    ['OR(C3,B1)', true],
    ['IF(FALSE,1)', false],
    ['IF(B1>2,"y","n")', 'y'],
    ['IFERROR(C1,5)', 5],
    ['ISNA(C1)', true],
    ['SUM(B:B)', 63],
    ['AVERAGE(A1:A3)', Number.NaN],
    ['MIN(A1:A3)+MAX(B1:B4)', 50],
    ['COUNT(B1:B4)', 3],
    ['COUNTA(A1:C4)', 9],
    ['COUNTBLANK(A1:C4)', 3],
    ['COUNTIF(A:A,"a*")', 2],
    ['COUNTIF(A1:A3,"<>apple")', 1],
    ['COUNTIF(A1:A3,"??n*a")', 1],
    ['COUNTIF(A1:A4,"")', 1],
    ['COUNTIF(B1:B4,">=10")', 2],
    ['COUNTIF(B1:B4,"7")', 0],
    ['SUMIF(A1:A3,"apple",B1:B3)', 53],
    ['SUMIF(B1:B4,">5")', 60],
    ['MOD(-3,2)', 1],
    ['MOD(3,0)', Number.NaN],
    ['ROUND(2.5)+2*ROUND(-2.5)', -3],
    ['ROUND(1.005,2)', 1.01],
    ['ROUND(1234,-2)', 1200],
    ['WEEKDAY(45000)', 4],
    ['WEEKDAY(45000,2)', 3],
    ['WEEKDAY(45000,3)', 2],
    ['YEAR(45352)*10000+MONTH(45352)*100+DAY(45352.9)', 20_240_301],
    ['ROW()+COLUMN()', 5],
    ['ROW(B3)+COLUMN(C1:D9)', 6],
    ['LEFT("abc",2)&RIGHT("abc")&MID("abcdef",2,3)&RIGHT("x",0)', 'abcbcd'],
    ['TRIM("  a   b ")', 'a b'],
    ['SEARCH("P",A1)&FIND("P","aPp")', '22'],
    ['FIND("P",A1)', '#VALUE!'],
    ['_xlfn.LEN(A1)', 5],
    ['ISODD(-3)', true],
    ['VALUE(" 0x10 ")', 16],
    ['LOG10', null], // a cell far to the right
  ] as const)
    assert.deepEqual(evaluate(formula), expected, formula);

  assert.equal(evaluate('$A2&B$1', 'D3', 'D2'), 'banana3');
  assert.equal(evaluate('A1', 'A1', 'A2'), '#REF!');
  // Asked again for another cell, a whole column is looked up instead of counted.
  assert.deepEqual(
    ['D1', 'D2', 'D3', 'D4'].map(at => evaluate('COUNTIF($A:$A,$A1)', at)),
    [2, 2, 1, 0], // for a blank cell, those that hold 0
  );
});

test('what lies outside the subset is refused', () => {
  for (const text of [
    ...[
      'Sheet2!A1>5',
      'IF(A1;1)',
      '"open',
      'VLOOKUP(A1,B:C,2)',
      'constructor(1)',
      'IF(A1,,1)',
      'LEN()',
      'Tổng*2',
    ],
    ...['(1', '1+', '1 2', '{1,2}', 'A1:INDEX(B:B,1)', '('.repeat(100_000)],
  ])
    assert.throws(() => parseFormula(text), text.slice(0, 50));
});

test('wildcards take no longer on hostile texts', () => {
  assert.ok(isLike('abcabd', 'a*b?'));
  assert.ok(!isLike('abc', '*d'));
  assert.ok(!isLike('a'.repeat(30_000), `${'*a'.repeat(20)}b`));
});

test('only numbers and yes mean yes', () => {
  assert.deepEqual([1, 0, Number.NaN, true, 'yes', '1', null, new CellError('#N/A')].map(truthy), [
    ...[true, false, false, true, false, false, false, false],
  ]);
});
