import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Cells, calculated, rowsOf } from '../../../../test/kit/calculated.ts';
import { NO_LIBRE_OFFICE, officeConverts } from '../../../../test/kit/libre-office.ts';
import { workbook } from '../../../../test/kit/workbook.ts';
import { openBook } from '../reader/book.ts';
import { asStored } from './texts.ts';

/** Accounts, amounts, days, prices, the steps of a rate, and payments. */
const LEDGER: Cells = {
  ...{ A1: '111', A2: '131', A3: '111', A4: 'Kho', A5: 'kho', B1: 500, B2: 1250.5, B3: 300, B4: 70, B5: 30 },
  ...{ C1: 45_992, C2: 46_023, C3: 46_054, C4: 46_081, C5: 46_112 },
  ...{ D1: 'Bàn', D2: 'Ghế', D3: 'Tủ', E1: 1_200_000, E2: 850_000, E3: 3_400_000 },
  ...{ F1: 0, F2: 5_000_000, F3: 10_000_000, G1: 5, G2: 10, G3: 15, H1: -1000, H2: 300, H3: 400, H4: 500 },
};
type Case = readonly [formula: string, result: string | number | boolean];
const FORMULAS: readonly Case[] = [
  ['SUMIF(A1:A5,A1,B1:B5)', 800],
  ['SUMIF(A1:A5,"<>111",B1:B5)', 1350.5],
  ['SUMIF(A1:A5,J1,B1:B5)', 0],
  ['SUMIF(B1:B5,16.1+0.1+13.8)', 30],
  ['SUMIF(G1:G3,"1,000%",E1:E3)+SUMIF(E1:E3,">=1,200,000")+COUNTIF(G1:G3,"<> 500 %")', 5_450_002],
  ['SUMIFS(B1:B5,C1:C5,">="&C2,C1:C5,"<="&C4)', 1620.5],
  ['COUNTIFS(A1:A5,"k*",B1:B5,"<=70")', 2],
  ['COUNTIF(A1:A20,"")', 15],
  ['AVERAGEIFS(B1:B5,A1:A5,"kho")', 50],
  ['AVERAGEIF(A1:A5,"zz",B1:B5)', '#DIV/0!'],
  ['MAXIFS(B1:B5,A1:A5,"111")', 500],
  ['MINIFS(B1:B5,A1:A5,"111")', 300],
  ['SUBTOTAL(9,B1:B5)', 2150.5],
  ['SUBTOTAL(103,A1:A9)', 5],
  ['SUMPRODUCT(B1:B5,B1:B5)', 1_909_550.25],
  ['SUMPRODUCT((A1:A5="kho")*(B1:B5>50)*B1:B5)', 70],
  ['SUMPRODUCT((MONTH(C1:C5)=1)*B1:B5)', 1250.5],
  // Below the list no program knows the same month, and it matters to none.
  ['SUMPRODUCT((MONTH(C1:C99)=1)*B1:B99)', 1250.5],
  ['SUMPRODUCT(--(YEAR(C1:C99)=2026),--(MONTH(C1:C99)=1),B1:B99)', 1250.5],
  ['SUMPRODUCT(--(A1:A9=""))', 4],
  ['SUMPRODUCT(IF(A1:A5="kho",B1:B5))', 100],
  ['PRODUCT(G1:G3)', 750],
  ['B1*D1', '#VALUE!'],
  ['J1&""+1', '#VALUE!'],
  ['ROUND("12 cái",0)', '#VALUE!'],
  ['B1-"1500000+500000"', '#VALUE!'],
  ['B1-"-"', '#VALUE!'],
  ['B1+"1.290.00"', '#VALUE!'],
  ['B1+"1,2900,000"', '#VALUE!'],
  // Decimals that come to nothing.
  ['IF(1250.5-1200.3-50.2=0,B2-1200.3-50.2,"LỆCH")', 0],
  ['SUM(B2,-1200.3,-50.2)', 0],
  ['SUM(0.1,0.2,-0.3)+SUMPRODUCT({0.1;0.2;-0.3})', 0],
  ['10^15-(10^15-1)', 1],
  ['MAX(F3*{5;10;15}%-{0;250;750}*1000,0)', 750_000],

  ['VLOOKUP("ghế",D1:E3,2,FALSE)', 850_000],
  ['VLOOKUP("*"&"hế",D1:E3,2,0)+MATCH("t?",D1:D3,0)', 850_003],
  ['IFNA(VLOOKUP("bàn ?",D1:E3,2,0),0)', 0],
  ['VLOOKUP(7000000,F1:G3,2)', 10],
  ['IFERROR(VLOOKUP("Giường",D1:E3,2,0),0)', 0],
  ['IF(J1="","",VLOOKUP(J1,D1:E3,2,0))', ''],
  ['HLOOKUP(0,F1:G3,3,0)', 10_000_000],
  ['LOOKUP(6000000,F1:F3,G1:G3)', 10],
  // The last amount of a column, and the last one for an account, in whatever order they are.
  ['LOOKUP(9^9,B1:B20)+LOOKUP(9^9,B:B,C:C)', 46_142],
  ['INDEX(C:C,MATCH(9.99E307,B:B))+VLOOKUP(9^9,B1:C9,2)', 92_224],
  ['LOOKUP(2,1/(A1:A9="111"),B1:B9)&LOOKUP(2,1/(A1:A99<>""),A1:A99)', '300kho'],
  ['INDEX(E1:E3,MATCH("tủ",D1:D3,0))', 3_400_000],
  ['INDEX(D1:E3,2,2)', 850_000],
  ['MATCH(5000000,F1:F3,1)', 2],

  ['IF(AND(B1>100,B2>100,J1),"Đạt","Không")', 'Đạt'],
  ['IFS(B1>600,"cao",B1>400,"vừa",TRUE,"thấp")', 'vừa'],
  ['IFNA(VLOOKUP("zz",D1:E3,2,0),"?")', '?'],
  ['CHOOSE(2,"a","b","c")', 'b'],

  ['ROUNDUP(B2/3,0)', 417],
  ['ROUNDUP(4.35*100,0)', 435],
  ['ROUNDDOWN(B2/3,2)', 416.83],
  ['TRUNC(-B2/3)', -416],
  ['CEILING(B2,100)+FLOOR(B2,100)+MROUND(B2,100)', 3800],
  ['QUOTIENT(B2,7)+SIGN(-B1)+MOD(10.5,3)', 178.5],
  ['ROUND(POWER(1+1%,12)+SQRT(B1),2)', 23.49],

  ['ROUND(SIN(RADIANS(B5))+COS(PI())+TAN(1)+DEGREES(1)+LN(10)+EXP(1)+LOG10(B1),2)', 66.07],

  ['CONCATENATE("Số ",A1,"/",B4)', 'Số 111/70'],
  ['SUBSTITUTE("1.2.3",".","")&REPLACE("abcdef",2,3,"X")&REPT("-",3)', '123aXef---'],
  ['PROPER("NGUYỄN văn an")', 'Nguyễn Văn An'],
  ['TRIM("  Kho  "&D1&" ")', 'Kho Bàn '],
  ['TEXT(C1,"dd/mm/yyyy")&TEXT(7,"000")', '01/12/2025007'],
  ['TEXT(1234.5,"#,##0.0")&TEXT(0.125,"0.0%")&TEXT(1234,"0,0")', '1,234.512.5%1,234'],
  ['TEXT(17.5/24-8/24,"h:mm")&TEXT(1.5,"[h]:mm")', '9:3036:00'],

  ['DATE(2026,2,30)', 46_083],
  ['EDATE(DATE(2026,1,31),1)', 46_081],
  ['EOMONTH(C1,-1)+1', 45_992],
  ['DATEDIF(C1,C5,"m")&DATEDIF(C1,C5+400,"y")&DATEDIF(C1,C5,"d")', '31120'],
  ['NETWORKDAYS(C1,C5,C2:C3)', 86],
  ['WORKDAY(C1,-10,C1:C3)', 45_978],
  // Where only Sunday is free, or Sunday and Monday.
  ['NETWORKDAYS.INTL(C1,C5,11,C2:C3)&NETWORKDAYS.INTL(C1,C5,2)&NETWORKDAYS.INTL(C1,C5,"1000001")', '1038686'],
  ['WORKDAY.INTL(C1,30,11)', 46_027],
  ['ROUND(TIME(8,30,0)+DAYS(C2,C1),2)', 31.35],
  ['HOUR(B2)+MINUTE(0.51)', 26],

  ['LARGE(B1:B5,2)+SMALL(B1:B5,2)', 570],
  ['RANK(B1,B1:B5)*10+RANK.EQ(B1,B1:B5,1)', 24],
  ['MEDIAN(B1:B5)+PERCENTILE(B1:B5,0.3)+QUARTILE(B1:B5,1)', 486],
  ['ROUND(STDEV(B1:B5)+STDEVP(B1:B5),2)', 939.9],
  ['ROUND(VAR(B1:B5)+VARP(B1:B5),2)', 443079.09],
  ['ROUND(PMT(1%,12,-1000000,0,1),2)', 87969.1],
  ['ROUND(PV(1%,12,-100)+FV(1%,12,-100),2)', 2393.76],
  ['ROUND(NPER(1%,-100,1000)+RATE(12,-90,1000),2)', 10.6],
  ['ROUND(IPMT(1%,2,12,1000)*2+PPMT(1%,2,12,1000),2)', -98.06],
  ['ROUND(NPV(10%,B1:B5)+IRR(H1:H4),2)', 1779.94],
  ['SLN(1000,100,5)+SYD(1000,100,5,2)+DB(1000,100,5,2)+DDB(1000,100,5,2)', 892.839],
];

function assertSame(found: unknown, [formula, expected]: Case) {
  const isNear =
    typeof expected === 'number' && Math.abs(Number(found) - expected) <= 1e-9 * Math.abs(expected);
  if (!isNear) assert.equal(found ?? '', expected, formula);
}
const inColumnZ = <T>(make: (formula: string) => T) =>
  Object.fromEntries(FORMULAS.map(([formula], i) => [`Z${i + 1}`, make(formula)]));

test('the formulas of a ledger have results', async () => {
  const found = await calculated(
    inColumnZ(formula => `=${formula}`),
    LEDGER,
  );
  for (const [i, one] of FORMULAS.entries()) assertSame(found[`Z${i + 1}`], one);
  const newer = await calculated({ Z1: '=XLOOKUP("Tủ",D1:D3,E1:E3)+XLOOKUP("zz",D1:D3,E1:E3,1)' }, LEDGER);
  assert.equal(newer.Z1, 3_400_001);
});

test('LibreOffice finds the same', { skip: NO_LIBRE_OFFICE }, async () => {
  const formulas = inColumnZ((formula): Cells[string] => [asStored(formula)]);
  const bytes = await workbook({ sheet: rowsOf({ ...LEDGER, ...formulas }) });
  const [made] = await officeConverts('xlsx', { 'ledger.xlsx': bytes });
  const { cells } = await (await openBook(new Uint8Array(made!))).loadSheet(0);
  for (const [i, one] of FORMULAS.entries()) assertSame(cells.value(cells.find(i, 25)), one);
});

test('what programs find differently has no result', async () => {
  const cells: Cells = { A1: '5', A2: 5, A3: '5.0', B1: 1, B2: 2, B3: 4, C1: 3, C2: 1, C3: 2, D1: 0 };
  for (const formula of [
    'SUMIF(A1:A3,5,B1:B3)', // the text 5 counts only for some
    '"8:30"*2',
    'IFERROR(MONTH(J1),0)',
    'SUMPRODUCT((MONTH(J1:J3)=1)*B1:B3)',
    '"5%"*2',
    '"Feb 2026"+1',
    'VLOOKUP("5",A2:B3,2,0)',
    'VLOOKUP("5*",A1:B3,2,0)',
    'VLOOKUP(J1,D1:D3,1,0)',
    'VLOOKUP(2,C1:C3,1)', // isn't sorted
    'INDEX(B1:B3,9)',
    'COUNTIF(A1:A3,"1/2/2026")',
    'TEXT(1234.5,"0.000")',
    'TEXT(1234,"#,#")',
    'ROUNDUP(2.3-2.2,1)',
    'RANK(9,B1:B3)',
    'SUMPRODUCT(A1:A3,B1:B2)',
    'TEXT(A1,"000")', // 005, though it's a text
    'TEXT(10^7,"dd/mm/yyyy")',
    'DAY(10^7)',
    'STDEV(J1:J3)',
    'VLOOKUP(9,B1:C3,3,0)',
    'INT(100-10^-12)',
    'MOD(1234567.1,3)',
    'QUOTIENT(0.3,0.1)',
    'HOUR(0.999999)',
    'LEFT("🙂",1)',
  ])
    assert.equal((await calculated({ Z1: `=${formula}` }, cells)).Z1, '…', formula);
});
