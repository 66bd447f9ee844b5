/*
 * Puts small workbooks through the calculation and compares the cells that come back with what is
 * expected. Each test hands `calculated` the typed texts, then the stored cells of the first
 * sheet, where a pair is a formula with the result that the file has, and often settings such as
 * names, a table, a second sheet or a locale. What comes back holds the typed cells and those
 * calculated because of them, so with `deepEqual` a cell left out of the expected object is a
 * claim that it was not touched. "…" stands for a result that nobody can be sure of, and it passes
 * on to the formulas that count with it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Cells, calculated } from '../../../../test/kit/calculated.ts';

// C2, B2 and Hai!A3 are missing from the expected cells on purpose: they read only A2, or the A9
// of their own sheet. Hai!A1 takes the whole column, with the typed A9 in it: 100 + 20 + 120 + 240
// = 480, and Hai!A2 adds the 200 of B1. The stored 45 of D2 can't be reproduced, but since it asks
// for today that is no reason to doubt its new result.
test('what hangs on an edited cell is calculated again, and nothing else', async () => {
  const shared = (group: string) => `<f t="shared" si="0"${group}`;
  const names = '<definedName name="Thuế">Một!$A$1</definedName>';
  assert.deepEqual(
    await calculated(
      { A1: '100', A9: '=SUM(A1:A3)' },
      {
        A1: 10,
        A2: 20,
        A3: ['SUM(A1:A2)', 30],
        B1: [shared(' ref="B1:B2">A1*2</f>'), 20],
        B2: [shared('/>'), 40],
        C1: ['IF(A3>50,"nhiều","ít")', 'ít'],
        C2: ['A2+1', 21],
        D1: ['Thuế/5', 2],
        D2: ['A1-TODAY()+TODAY()', 45], // of another day
      },
      { second: { A1: ["SUM('Một'!A:A)", 60], A2: ['A1+Một!B1', 80], A3: ['A9', 0] }, names },
    ),
    {
      ...{ A1: 100, A3: 120, A9: 240, B1: 200, C1: 'nhiều', D1: 20, D2: 100 },
      ...{ 'Hai!A1': 480, 'Hai!A2': 680 },
    },
  );
});

// A2 and A3 name each other, but A1 decides which of them counts with the other: with 2, A3 is 300
// and A2 is half of it. Order must therefore come from the branches that are taken, not from the
// references in the text. C1 and C2 do form a circle, which IFERROR in C3 must not turn into a
// number, while C4 never gets to its branch with C2.
test('formulas that name each other have results as long as they count in no circle', async () => {
  assert.deepEqual(
    await calculated(
      { A1: '2', C1: '=C2' },
      {
        A1: 1,
        A2: ['IF(A1=1,100,A3/2)', 100],
        A3: ['IF(A1=1,A2*2,300)', 200],
        A4: ['SUM(A2:A3)', 300],
        C1: 1,
        C2: ['C1+1', 2],
        C3: ['IFERROR(C2,0)+COUNT(C1:C2)', 4],
        C4: ['IF(A1=2,"",C2)', 2],
      },
    ),
    { A1: 2, A2: 150, A3: 300, A4: 450, C1: '…', C2: '…', C3: '…', C4: '' },
  );
});

// With A1 at 2, each B needs the C beside it, and that needs the B above, so B6001 hangs on a
// chain of some 12,000 cells. Each row adds 3 - 1 = 2 to the one above, which makes 6,000 * 2 =
// 12,000 at the end.
test('thousands of rows may each find their way only after the one above', async () => {
  const rows = Array.from({ length: 6_000 }, (_, i) => i + 2);
  const results = await calculated(
    { A1: '2' },
    {
      ...{ A1: 1, B1: 0 },
      ...Object.fromEntries(
        rows.flatMap(r => [
          [`B${r}`, [`IF($A$1=1,B${r - 1}+1,C${r}-1)`, r - 1]],
          [`C${r}`, [`IF($A$1=1,B${r}*2,B${r - 1}+3)`, 2 * r - 2]],
        ]),
      ),
    },
  );
  assert.deepEqual([results.B2, results.B6001], [2, 12_000]);
});

// Only an unknown name in a typed formula is an error, and B2 inherits it. Lãi is a defined name
// and BAHTTEXT a real function, so those are merely unknown, as is DocSo, which the file already
// had, with or without a stored result.
test('a misspelt function is none, but others may have some of their own', async () => {
  assert.deepEqual(
    await calculated(
      { A1: '2', B1: '=summ(A1:A2)', B2: '=B1+1', B3: '=Lãi(A1)', B4: '=BAHTTEXT(A1)' },
      { A1: 1, C1: ['DocSo(A1)', 'một'], C2: ['DocSo(A1)'] },
      { names: '<definedName name="Lãi">_xlfn.LAMBDA(_xlpm.x,_xlpm.x*2)</definedName>' },
    ),
    { A1: 2, B1: '#NAME?', B2: '#NAME?', B3: '…', B4: '…', C1: '…', C2: '…' },
  );
});

test('a formula that was copied to thousands of cells has all its results', async () => {
  const rows = Array.from({ length: 20_000 }, (_, i) => i + 1);
  const results = await calculated(
    Object.fromEntries(rows.map(r => [`B${r}`, `=A${r}*2+$A$1`])),
    Object.fromEntries(rows.map(r => [`A${r}`, r])),
  );
  // The relative row moves with each copy and $A$1 stays: 1 * 2 + 1 = 3 in the first row, and
  // 20,000 * 2 + 1 = 40,001 in the last.
  assert.deepEqual([results.B1, results.B20000], [3, 40_001]);
});

// Row 1 of the table is its head and row 4 its totals, so [Lương] alone means A2:A3. D1 is the
// total 120 and the taxes 10 + 2. C9 lies below the table, where "this row" means none of its
// cells.
test('formulas may name the columns of tables', async () => {
  const columns = '<tableColumns><tableColumn name="Lương"/><tableColumn name="Thuế (%)"/></tableColumns>';
  assert.deepEqual(
    await calculated(
      { A2: '100', C9: '=Nhân_viên[[#This Row],[Lương]]' },
      {
        ...{ A2: 10, A3: 20, B2: ['Nhân_viên[[#This Row],[Lương]]/10', 1], B3: ['[@Lương]/10', 2] },
        A4: ['SUM(Nhân_viên[Lương])', 30],
        D1: ['Nhân_viên[[#Totals],[Lương]]+SUM(Nhân_viên[Thuế (%)])', 33],
      },
      { table: `<table ref="A1:B4" displayName="Nhân_viên" totalsRowCount="1">${columns}</table>` },
    ),
    { A2: 100, B2: 10, A4: 120, C9: '…', D1: 132 },
  );
});

// A typed A1 has to reach formulas through a span of sheets, names of one sheet or of the book,
// and [0]. Where the cells that are read can't be told from the text, as with INDEX as the end of
// a range, a name with a loose row, a data table or a missing table, the result becomes "…" rather
// than staying as stored. A8, A9, B1, F1 and F2 are not expected, since they don't read A1.
test('a formula follows what it reads by other ways, or says that nobody knows', async () => {
  const names = ['<definedName name="Thuế" localSheetId="1">Hai!$B$1</definedName>'];
  names.push(
    '<definedName name="Cột">Một!$A1</definedName>',
    '<definedName name="Lương">Một!$A$1</definedName>',
  );
  assert.deepEqual(
    await calculated(
      { A1: '100' },
      {
        A1: 10,
        A2: ["SUM('Một:Hai'!A1)", 30],
        A3: ['Hai!Thuế*2', 10],
        A4: ['SUM(A1:INDEX(A1:A3,1))', 10],
        A5: ['<f t="dataTable" ref="A5:A6" dt2D="0" dtr="0" r1="A1"/>', 7],
        A6: 8,
        A7: ['Cột*2', 14],
        A8: ["Hai!#REF!+'Hai'!A1", '#REF!'], // hangs on nothing
        A9: ["[1]Một!A1+'[1]Một'!A1", 5], // of another workbook
        B1: ["COUNTIF('a1''b'!A1,1)", 0],
        B3: ['<f t="array" ref="B3">SUM(IF(A1:A2&gt;15,A1:A2))</f>', 30],
        B2: ['A1+#REF!A1', '#REF!'],
        B4: ['[0]!lương*2', 20], // the workbook itself
        C1: ['SUMIF(D1:D3,"x",E1)', 3], // sums as far as E3
        D3: 'x',
        E3: 3,
        B5: ['Nhân_viên[Lương]', 10], // a table that wasn't found
        // Names of their own values, and functions that are handed on, stand for no cells.
        F1: ['_xlfn.LET(_xlpm.x,D3,_xlpm.x&_xlpm.x)', 'xx'],
        F2: ['_xlfn.GROUPBY(D3,E3,_xleta.SUM)', 3],
        F3: ['_xlfn.LET(_xlpm.x,A1,_xlpm.x*2)', 20],
      },
      { second: { A1: 20, B1: ['Một!A1/2', 5] }, names: names.join('') },
    ),
    {
      ...{ A1: 100, A2: 120, A3: 100, A4: '…', A5: '…', A6: '…', A7: '…' },
      ...{ B2: '#REF!', B3: 220, B4: 200, B5: '…', C1: '…', F3: '…', 'Hai!B1': 50 },
    },
  );
});

test('the last row of a table follows its cells, unless it leaves some out', async () => {
  const table =
    '<table ref="A1:B4" displayName="Nhân_viên" totalsRowCount="1"><tableColumns><tableColumn name="Lương"/><tableColumn name="Thuế"/></tableColumns></table>';
  const totals: Cells = {
    A4: ['SUBTOTAL(109,Nhân_viên[Lương])', 30],
    B4: ['SUBTOTAL(101,Nhân_viên[Lương])', 15],
  };
  const cells: Cells = { A2: 10, A3: 20, ...totals };
  assert.deepEqual(await calculated({ A2: '100' }, cells, { table }), { A2: 100, A4: 120, B4: 60 });
  // A total that stands among them doesn't count.
  const nested: Cells = { A2: 30, A3: ['SUBTOTAL(109,Nhân_viên[Thuế])', 0], B2: 0, A4: totals.A4! };
  // A3 becomes 5, yet A4 stays 30 and not 35, because a SUBTOTAL skips the cells that hold another
  // one.
  assert.deepEqual(await calculated({ B2: '5' }, nested, { table }), { A3: 5, A4: 30, B2: 5 });
});

// Row 3 is hidden in both cases, and the same formula is stored with two results: 50 without that
// row and 70 with it. Only the one that agrees with the reading at hand gets a new result, 100 +
// 40 = 140 under a filter or 100 + 20 + 40 = 160 without one; the other is "…".
test('the total of a filtered list leaves out what the filter hides', async () => {
  const cells: Cells = {
    A2: 10,
    A3: 20,
    A4: 40,
    A6: ['SUBTOTAL(9,A2:A4)', 50],
    A7: ['SUBTOTAL(9,A2:A4)', 70],
  };
  const tableWith = (filter: string) =>
    `<table ref="A1:A4" displayName="Nợ"><autoFilter ref="A1:A4">${filter}</autoFilter><tableColumns><tableColumn name="Số"/></tableColumns></table>`;
  const found = (filter: string) => calculated({ A2: '100' }, cells, { table: tableWith(filter), hidden: 3 });
  assert.deepEqual(await found('<filterColumn colId="0"/>'), { A2: 100, A6: 140, A7: '…' });
  assert.deepEqual(await found(''), { A2: 100, A6: '…', A7: 160 }); // somebody has hidden the row
});

// B3 shows why stored results are compared: 1 + 1 isn't the 5 of the file, so its new result isn't
// given either. B8 has nothing to be compared with and gets one. B9 must not hide the doubt about
// B2 behind its 0, and C2 is left alone, since "Một!" is only part of a text there.
test('a result that cannot be sure is none', async () => {
  assert.deepEqual(
    await calculated(
      { A1: '2', E1: '=E2', E2: '=E1' },
      {
        A1: 1,
        B1: ['GAMMALN(A1)', 0], // isn't known here
        B2: ['B1+1', 8],
        B3: ['A1+1', 5], // the file says something else
        B4: ['INDIRECT("A"&1)', 1],
        B5: ['<f t="array" ref="B5:B6">A1:A2*2</f>', 2],
        B7: ['A1/0', '#DIV/0!'],
        B8: ['C9*2'], // has no result in the file
        B9: ['IFERROR(B2,0)', 8],
        C1: ['SUM(Gần_đây)', 1],
        C2: ['IF(D9=0,"Xem: Một!","")', 'Xem: Một!'], // doesn't hang on it
      },
      { names: '<definedName name="Gần_đây">OFFSET(Một!$A$1,0,0,1,1)</definedName>' },
    ),
    {
      ...{
        A1: 2,
        B1: '…',
        B2: '…',
        B3: '…',
        B4: '…',
        B5: '…',
        B6: '…',
        B7: '#DIV/0!',
        B8: 0,
        B9: '…',
        C1: '…',
      },
      ...{ E1: '…', E2: '…' },
    },
  );
});

// The array claims more than 17 billion cells, so it has to be refused by its size before anything
// is laid out for them.
test('a formula that says it fills a whole sheet ends the work, not the program', async () => {
  const filled = '<f t="array" ref="B1:XFD1048576">A1*2</f>';
  await assert.rejects(calculated({ A1: '2' }, { A1: 1, B1: [filled, 2] }), /too many cells/);
});

// Nothing is typed here, so only formulas stored without a result are calculated. B3 and C2 keep
// theirs, even though C2 reads C1, which turns out to be unknown.
test('a formula without a result gets one, and takes none from others', async () => {
  const cells: Cells = {
    A1: 1,
    B1: ['A1*2'],
    B2: ['B1+1'],
    B3: ['B1+2', 4],
    C1: ['GAMMALN(A1)'],
    C2: ['C1+1', 8],
  };
  assert.deepEqual(await calculated({}, cells), { B1: 2, B2: 3, C1: '…' });
});

test('a typed formula gives what other programs give, or nothing', async () => {
  const cells: Cells = { A1: 3, A2: 0.1, A3: 0.2, A4: -2.5, B1: 'An', B2: '007', B3: 'Bình' };
  // Each formula is typed into C1 of a fresh workbook, and its text is the message when it fails.
  // The known ones pin down habits of spreadsheets: 0.1 + 0.2 equals 0.3, ROUND goes away from
  // zero, and an argument left empty counts as 0, so that AVERAGE(A1,) is 3 / 2.
  for (const [formula, expected] of [
    ['A2+A3=0.3', true],
    ['A2+A3&""', '0.3'],
    ['ROUND(A4,0)', -3],
    ['A1/A5', '#DIV/0!'],
    ['IF(A1/A5>1,1,2)', '#DIV/0!'],
    ['IFERROR(A1/A5,0)', 0],
    ['SUM(A1:A4,A1/A5)', '#DIV/0!'],
    ['A5', 0],
    ['B1*2', '#VALUE!'],
    ['COUNTA(A1:B5)', 7],
    ['SUMIF(B1:B4,"an",A1:A4)', 3],
    ['IF(A1-3="","",A1-3)', 0],
    ['COUNTBLANK(B1:B30)', 27],
    ['SUM(A1,B1)', 3],
    ['AVERAGE(A1,)&SUBSTITUTE(B1,"n",)', '1.5A'],
    // Programs differ in these, or do more than what is known here.
    ['COUNTIF(A1:B3,"7")', '…'],
    ['COUNTIF(A1:B4,"*")', '…'],
    ['SUM(A1,"5")', '…'],
    ['MIN(VLOOKUP("Bình",B3:C3,2,0),1)', '…'],
    ['MID(B1,0,2)', '…'],
    ['B1<B3', '…'],
    ['SUBSTITUTE(REPT("a",99),"a",REPT("b",999))', '…'], // longer than a cell can be
    ['B2*2', 14],
    ['AND(A1>0,A5)', true],
    ['AND(A5)', '…'],
    ['A1:A3*2', '…'],
    ['MONTH(A5)', '…'],
    ['WORKDAY(45296,5,B1:B3)', '…'],
    ['EDATE(45296,1000000)', '…'],
    ['DAYS(45296.5,45290)', '…'],
    ['PERCENTILE(A1:A4,2)', '…'],
    ['LARGE(A1:A4,1.5)', '…'],
    ['PPMT(0.1,13,12,1000)', '…'],
    ['DDB(1000,100,5,6)', '…'],
    ['ROW(5)', '…'],
    ['Ba!A1', '…'],
  ] as const)
    assert.equal((await calculated({ C1: `=${formula}` }, cells)).C1, expected, formula);
});

// Under "vi" C4 is 2 + 2.5 + 3 = 7.5: two cells are above 1,5, one equals "2,5", and all three are
// below 1.000,5%, which is 10.005. Stored results tell which signs the file meant: "0,000" gave
// 1,125 in B6, so its comma groups, but "0,00" gave 1,13 in B7, so there it is the decimal sign.
// The stored 0 of B4 came from the branch that doesn't read A4, and tells nothing about "1.5".
test('numbers in texts have the signs of the window, whatever those of the file', async () => {
  const typed = {
    A1: '2,5',
    C1: '="Cân: "&A1&" kg"',
    C2: '=CONCATENATE(A1," kg")&LEN(A1/2)',
    C3: '=VALUE(A1&"")+("1,5"&"")*2',
    C4: '=COUNTIF(A1:A3,">"&A1-1)+SUMIF(A1:A3,A1&"")+COUNTIF(A1:A3,"<1.000,5%")',
    C5: '="1.5"*2', // a day to some programs
    C6: '=TEXT(1250,5;"#,##0.0")&TEXT(1250,5;"#.##0,00")&TEXT(12,5;"0,0")',
  };
  const cells: Cells = {
    ...{ A1: 1.125, A2: 1, A3: 3, A4: '1.5', B1: ['A1&" kg"', '1.125 kg'], B2: ['A1&" kg"', '1,125 kg'] },
    ...{ B3: ['A1*A4', 1.6875], B4: ['IF(A1>2,A4*2,0)', 0], B5: ['TEXT(A1*1000,"#,##0")', '1,125'] },
    ...{ B6: ['TEXT(A1*1000,"0,000")', '1,125'], B7: ['TEXT(A1,"0,00")', '1,13'] },
    ...{ B8: ['LEFT(A1,FIND(".",A1)-1)', '1'], B9: ['SUBSTITUTE(A1,",",".")', '1.125'] },
  };
  assert.deepEqual(await calculated(typed, cells, { locale: 'vi' }), {
    ...{ A1: 2.5, B1: '2,5 kg', B2: '2,5 kg', B3: 3.75, B4: '…', B5: '2.500' },
    ...{ B6: '2.500', B7: '2,50', B8: '2', B9: '2.5' },
    ...{ C1: 'Cân: 2,5 kg', C2: '2,5 kg4', C3: 5.5, C4: 7.5, C5: '…', C6: '1.250,51.250,5012,5' },
  });
  const english = await calculated({ A1: '2,5', C1: '=A1&" kg"' }, cells, { locale: 'th' });
  assert.deepEqual([english.B1, english.B2, english.C1], Array(3).fill('2.5 kg'));
});

// Shown with one decimal, 1.25 is 1.3, and 1.3 + 1.3 gives the stored 2.6 where the full numbers
// give 2.5. With this setting even B1 is unknown, though the cell it reads wasn't edited.
test('numbers that count as they are shown are left to other programs', async () => {
  const cells: Cells = { A1: 1.25, A2: 1.25, A3: ['A1+A2', 2.6] };
  const settings = '<calcPr fullPrecision="0"/>';
  assert.deepEqual(await calculated({ A1: '2', B1: '=A2*2' }, cells, { settings }), {
    A1: 2,
    A3: '…',
    B1: '…',
  });
});
