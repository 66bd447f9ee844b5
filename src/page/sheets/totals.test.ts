import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withoutBrowser } from '../../../test/kit/browser.ts';
import { eventually } from '../../../test/kit/eventually.ts';
import { openSheet, STYLES, text, twoSheets } from '../../../test/kit/sheet.ts';
import { saved } from '../../../test/kit/viewer.ts';
import { relationships } from '../../shared/office/package-parts.ts';
import { MIB } from '../../shared/units.ts';

const skip = { skip: withoutBrowser };

test('a row that is typed above a total belongs to it', skip, async t => {
  const value = (r: number) => `<row r="${r}"><c r="A${r}"><v>${r}</v></c><c r="B${r}"><v>${r}</v></c></row>`;
  const { page, press, active, cells } = await openSheet(t, {
    sheet: `<sheetData>${[1, 2, 3].map(value).join('')}<row r="6"><c r="A6"><f>SUM(A$1:A3)*2</f><v>12</v></c><c r="B6"><f>SUM(B1:B3)</f><v>6</v></c></row></sheetData>`,
  });
  await page.evaluate(() => handle.setEditing(true));
  await press('Control+Home', 'ArrowDown', 'ArrowDown', 'ArrowDown', '4', 'Enter', '5', 'Enter');
  assert.equal(await active(), 'A6: =SUM(A$1:A5)*2');
  await eventually(async () => assert.ok((await cells()).includes('30')));
  await press('Control+z', 'ArrowDown');
  assert.equal(await active(), 'A6: =SUM(A$1:A4)*2');
  await press('ArrowUp', 'x', 'Enter');
  assert.equal(await active(), 'A6: =SUM(A$1:A4)*2', 'a text is no amount');
  await press('Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await saved(page);
  await page.waitForFunction(() => !document.querySelector('.xr-ed'));
  await press('ArrowUp', '5', 'Enter');
  assert.equal(await active(), 'A6: =SUM(A$1:A5)*2', 'but may become one');
  await press('ArrowRight', 'ArrowUp', 'ArrowUp', '?', 'Enter', '5', 'Enter');
  assert.equal(await active(), 'B6: =SUM(B1:B5)', 'also when the next one is known before');
});

test('rows belong to the totals below in whatever order they are typed', skip, async t => {
  const cells = (r: number, a: string, b: string) =>
    `<row r="${r}"><c r="A${r}">${a}</c><c r="B${r}">${b}</c></row>`;
  const { page, press, active } = await openSheet(t, {
    sheet: `<sheetData>${[1, 2].map(r => cells(r, '<v>1</v>', '<v>1</v>')).join('')}${cells(9, '<f>SUM(A1:A2)</f>', '<f>SUM(B1:B2)</f>')}</sheetData>`,
  });
  await page.evaluate(() => handle.setEditing(true));
  for (const [cell, last] of [
    ['A4', 2],
    ['A7', 2], // of something else
    ['B5', 2],
    ['A3', 5],
  ] as const) {
    const right = cell.startsWith('B') ? ['ArrowRight'] : [];
    await press('Control+Home', ...Array(Number(cell[1]) - 1).fill('ArrowDown'), ...right, '5', 'Enter');
    await press('Control+End');
    assert.equal(await active(), `B9: =SUM(B1:B${last})`, cell);
    await press('ArrowLeft');
    assert.equal(await active(), `A9: =SUM(A1:A${last})`, cell);
  }
});

test('a row of a cash book belongs to all its totals, however far below they stand', skip, async t => {
  const formulas = ['SUM(A1:A3)', 'SUM(B1:B3)', 'SUM(A1:A3)-SUM(B1:B3)', 'SUM(D1:D3)-D4'];
  const row = (r: number, column: string) => `<row r="${r}"><c r="${column}${r}"><v>1</v></c></row>`;
  const totals = formulas.map((formula, i) => `<c r="${'ABCD'[i]}9"><f>${formula}</f></c>`);
  const { page, press, paste, active } = await openSheet(t, {
    sheet: `<sheetData>${row(1, 'A')}${row(2, 'B')}${row(3, 'A')}<row r="9">${totals.join('')}</row></sheetData>`,
  });
  await page.evaluate(() => handle.setEditing(true));
  const reach = async (last: number) => {
    await press('Control+End', 'Home');
    for (const [i, formula] of formulas.entries()) {
      const grown = i < 3 ? formula.replaceAll('3)', `${last})`) : formula;
      assert.equal(await active(), `${'ABCD'[i]}9: =${grown}`);
      await press('ArrowRight');
    }
  };
  const at = async (down: number, right: number) => {
    await press('Control+Home', ...Array(down).fill('ArrowDown'), ...Array(right).fill('ArrowRight'));
  };
  await at(3, 0);
  await press('7', 'Enter');
  await reach(4);
  await at(4, 1);
  await press('7', 'Enter');
  await reach(5);
  await press('Control+z');
  await reach(4);
  await at(4, 0);
  await paste('\t5\n6\t\n\t7');
  await reach(7);
  await at(3, 3);
  await press('5', 'Enter'); // a discount
  await reach(7);
});

test('a total leaves out what replaces a heading or a number below its list', skip, async t => {
  const row = (r: number, ...cells: string[]) =>
    `<row r="${r}">${cells.map((cell, i) => `<c r="${'ABCDE'[i]}${r}"${cell}</c>`).join('')}</row>`;
  const [one, none] = ['><v>1</v>', '>'];
  const text = (content: string) => ` t="str"><v>${content}</v>`;
  const list = [1, 2, 3].map(r => row(r, one, one, none, one, r === 1 ? one : text('?')));
  const { page, press, active } = await openSheet(t, {
    sheet: `<sheetData>${list.join('')}${row(4, text('Khác'), one, none, text('?'), text('12,5tr'))}${row(5, ...[...'AB DE'].map(c => (c === ' ' ? none : `><f>SUM(${c}1:${c}3)</f>`)))}</sheetData>`,
  });
  await page.evaluate(() => handle.setEditing(true));
  await press('Control+Home', 'ArrowDown', 'ArrowDown', 'ArrowDown', '7', 'Enter');
  assert.equal(await active(), 'A5: =SUM(A1:A3)');
  await press('ArrowUp', 'ArrowRight', '7', 'Enter');
  assert.equal(await active(), 'B5: =SUM(B1:B3)');
  // The heading was there before the total.
  await press('ArrowRight', 'ArrowUp', 'ArrowUp', '1', 'Enter', 'x', 'Enter');
  await page.keyboard.type('=SUM(C1:C3)');
  await press('Enter', 'ArrowUp', 'ArrowUp', '7', 'Enter');
  assert.equal(await active(), 'C5: =SUM(C1:C3)');
  for (const column of ['D', 'E']) {
    await press('ArrowUp', 'ArrowRight', '7', 'Enter');
    assert.equal(await active(), `${column}5: =SUM(${column}1:${column}4)`, 'an amount that was missing');
  }
});

test('a row that is typed right below a table is its own, and looks and counts as such', skip, async t => {
  const row = (r: number) =>
    `<row r="${r}"><c r="A${r}" s="1"><v>${46_000 + r}</v></c><c r="B${r}" s="2"><v>1500</v></c><c r="C${r}"><f>Kho[[#This Row],[Tiền]]/10</f><v>150</v></c></row>`;
  const columns =
    '<tableColumn name="Ngày"/><tableColumn name="Tiền"/><tableColumn name="Thuế"><calculatedColumnFormula>Kho[[#This Row],[Tiền]]/10</calculatedColumnFormula></tableColumn>';
  const { page, press, cells, part } = await openSheet(t, {
    styles: '<cellXfs><xf/><xf numFmtId="14"/><xf numFmtId="3"/></cellXfs>',
    sheet: `<sheetData><row r="1">${text('A1', 'Ngày')}${text('B1', 'Tiền')}${text('C1', 'Thuế')}<c r="E1"><f>SUM(Kho[Tiền])</f><v>3000</v></c></row>${row(2)}${row(3)}</sheetData><mergeCells><mergeCell ref="A6:B6"/></mergeCells>`,
    rels: [['t1', 'table', '../table1.xml']],
    parts: [
      [
        'xl/table1.xml',
        `<table xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main" id="1" name="Kho" displayName="Kho" ref="A1:C3"><autoFilter ref="A1:C3"/><tableColumns>${columns}</tableColumns></table>`,
      ],
    ],
  });
  await page.evaluate(() => handle.setEditing(true));
  const has = (...texts: string[]) =>
    eventually(async () => {
      const found = await cells();
      for (const text of texts) assert.ok(found.includes(text), `${text} in ${found}`);
    });
  await page.locator('.xr-c', { hasText: '1,500' }).last().click();
  await press('ArrowDown');
  await page.keyboard.type('=SUM(B2:B3)');
  await press('Enter');
  await has('3,000', '3000'); // a total is no row
  await press('Control+z');
  await page.keyboard.type('2000');
  await press('Enter');
  await has('2,000', '200', '5000'); // with its tax
  await press('ArrowLeft', 'ArrowUp');
  await page.keyboard.type('15/1/2027');
  await press('ArrowDown');
  await page.keyboard.type('16/1/2027');
  await press('ArrowRight');
  await page.keyboard.type('500');
  await press('Enter');
  await has('16/01/2027', '5500');
  await press('Control+z');
  await has('5000');
  await press('ArrowDown');
  await page.keyboard.type('Người lập'); // in merged cells, which no table may have
  await press('Enter', 'Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await saved(page);
  assert.match(await part('xl/worksheets/sheet1.xml'), /<c s="1" r="A4"><v>46402<.*<c s="2" r="B4"><v>2000</);
  assert.match(
    await part('xl/worksheets/sheet1.xml'),
    /r="C4"><f>Kho\[\[#This Row\],\[Tiền\]\]\/10<\/f><v>200</,
  );
  assert.match(await part('xl/table1.xml'), / ref="A1:C5"><autoFilter ref="A1:C5"\/>/);
});

test('totals, colours and charts follow what is typed', skip, async t => {
  const values = (name: string, ref: string, ...cached: number[]) =>
    `<${name}><numRef><f>Một!${ref}</f><numCache><ptCount val="${cached.length}"/>${cached.map((value, i) => `<pt idx="${i}"><v>${value}</v></pt>`).join('')}</numCache></numRef></${name}>`;
  const large = ' '.repeat(2 * MIB); // read beside the page
  const { page, press, cells } = await openSheet(t, {
    styles: '<dxfs><dxf><fill><patternFill><bgColor rgb="FFFFC7CE"/></patternFill></fill></dxf></dxfs>',
    sheet: `<sheetData><row r="1"><c r="A1"><v>10</v></c></row><row r="2"><c r="A2"><v>20</v></c></row><row r="3"><c r="A3"><f>SUM(A1:A2)</f><v>30</v></c></row><row r="4"><c r="A4"><f>VLOOKUP(A1,A1:B2,1)</f><v>10</v></c></row><row r="5"><c r="A5"><f>A1*4</f></c></row></sheetData>${large}
      <conditionalFormatting sqref="A3"><cfRule type="cellIs" operator="greaterThan" dxfId="0" priority="1"><formula>100</formula></cfRule></conditionalFormatting><drawing r:id="d1"/>`,
    rels: [['d1', 'drawing', '../drawings/d.xml']],
    parts: [
      [
        'xl/drawings/d.xml',
        '<wsDr><absoluteAnchor><pos x="2000000" y="200000"/><ext cx="4000000" cy="3000000"/><graphicFrame><graphic><graphicData><chart id="c1"/></graphicData></graphic></graphicFrame></absoluteAnchor></wsDr>',
      ],
      relationships('xl/drawings/_rels/d.xml.rels', [['c1', 'chart', '../charts/c.xml']]),
      [
        'xl/charts/c.xml',
        `<chartSpace><chart><plotArea><barChart><ser>${values('val', '$A$1:$A$2', 10, 20)}</ser></barChart></plotArea></chart></chartSpace>`,
      ],
    ],
  });
  const look = () => page.locator('.xr-c', { hasText: /^(30|920)$/ }).getAttribute('style');
  await page.locator('.xr-chart text', { hasText: /^20$/ }).waitFor();
  await page.locator('.xr-c', { hasText: /^40$/ }).waitFor(); // its program has left it to others
  assert.doesNotMatch((await look())!, /background/);
  await page.locator('.xr-c', { hasText: /^10$/ }).first().click();
  await page.evaluate(() => handle.setEditing(true));
  await page.keyboard.type('900');
  await press('Enter');
  await page.locator('.xr-chart text', { hasText: /^1000$/ }).waitFor();
  assert.deepEqual(await cells(), ['900', '20', '920', '…', '3600']);
  assert.match((await look())!, /background/);

  // When nobody can calculate, memory having run out, no formula shows its old result.
  await page.evaluate(() => {
    const { postMessage } = Worker.prototype;
    Worker.prototype.postMessage = function () {
      Worker.prototype.postMessage = postMessage;
      this.dispatchEvent(new ErrorEvent('error'));
    };
  });
  await page.keyboard.type('5');
  await press('Enter');
  await eventually(async () => assert.deepEqual(await cells(), ['900', '5', '…', '…', '…']));
  await press('Control+a');
  await page.getByText('Sum: …').waitFor();
  await page.locator('.xr-c', { hasText: /^…$/ }).first().click();
  await page.getByText('Open with another app to see the result').waitFor();
});

test('a formula looks like the amounts it counts with, where that shows its result', skip, async t => {
  const { page, press, cells, part } = await openSheet(t, {
    sheet: `<sheetData><row r="1">${text('A1', 'Thu')}</row></sheetData>`,
  });
  await page.evaluate(() => handle.setEditing(true));
  await page.locator('.xr-c', { hasText: 'Thu' }).click();
  const type = async (...texts: string[]) => {
    for (const text of texts) {
      await page.keyboard.type(text);
      await press('Enter');
    }
  };
  await type('1.300.000', '9.500.000', '=A1/7', '=A1/A2', '=A1/800.1', '=SUM(A1:A2)', '$1,300', '=A7*2');
  await type('10%', '15%', '=AVERAGE(A9:A10)');
  const shown = [
    ...['1,300,000', '9,500,000', '185,714', '0.136842', '1,624.80'],
    ...['10,800,000', '$1,300', '2,600', '10%', '15%', '12.50%'],
  ];
  const seen = async () => (await cells()).map((text, i) => text.slice(0, shown[i]!.length));
  await eventually(async () => assert.deepEqual(await seen(), shown));
  await press('Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await saved(page);
  await eventually(async () => assert.deepEqual(await seen(), shown, 'read again'));
  assert.match(
    await part('xl/styles.xml'),
    /<numFmts[^>]*><numFmt [^>]*"&quot;\$&quot;#,##0"\/><\/numFmts><fonts>/,
  );
});

test('a total that was whole when it was saved shows the decimals that come later', skip, async t => {
  const { page, press, cells } = await openSheet(t, {
    sheet: `<sheetData><row r="1">${text('A1', 'Vít')}<c r="E1" s="4"><f>5/2</f></c></row></sheetData>`,
  });
  await eventually(async () => assert.deepEqual(await cells(), ['Vít', '3'], 'as its program shows it'));
  await page.evaluate(() => handle.setEditing(true));
  const type = async (row: number, ...texts: string[]) => {
    await press('Control+Home', ...Array<string>(row).fill('ArrowDown'));
    for (const text of texts) {
      if (text) await page.keyboard.type(text);
      await press('Tab');
    }
    await press('Enter');
  };
  const shows = (...shown: string[]) =>
    eventually(async () => assert.deepEqual((await cells()).slice(2), shown));
  await type(1, '4', '200', '5%');
  await type(1, '', '', '=A2/B2');
  await type(2, '1,000', '0.05', '=A3*B3');
  await shows('4', '200', '2%', '1,000', '0.05', '50');
  await press('Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await saved(page);
  await page.waitForFunction(() => !document.querySelector('.xr-ed'));
  await type(1, '5');
  await type(2, '', '0.0525');
  await type(3, '1,250', '0.0054', '=A4*B4');
  await shows('5', '200', '2.50%', '1,000', '0.0525', '52.50', '1,250', '0.0054', '6.75');
});

test('a list whose results are rounded stays so, also where one was whole', skip, async t => {
  const row = (r: number, v: number) =>
    `<row r="${r}"><c r="A${r}"><v>${v * 5}</v></c><c r="B${r}" s="4"><f>A${r}/5</f><v>${v}</v></c></row>`;
  const { page, press, cells } = await openSheet(t, {
    sheet: `<sheetData>${row(1, 10)}${row(2, 4)}${row(3, 2962.8)}</sheetData>`,
  });
  await page.evaluate(() => handle.setEditing(true));
  await press('Control+Home', '4', '9', 'Enter', '1', '7', 'Enter');
  await eventually(async () => assert.deepEqual(await cells(), ['49', '10', '17', '3', '14814', '2,963']));
  await press('ArrowDown', '6', 'Tab');
  await page.keyboard.type('=A4/5');
  await press('Enter');
  await eventually(async () => assert.deepEqual((await cells()).slice(-2), ['6', '1']));
});

test('euros and rupiah come to no sum of euros', skip, async t => {
  const { page, press, cells } = await openSheet(t, {
    sheet: `<cols><col min="1" max="1" width="7" customWidth="1"/></cols><sheetData><row r="1">${text('A1', 'Giá')}</row></sheetData>`,
  });
  await page.evaluate(() => handle.setEditing(true));
  await page.locator('.xr-c', { hasText: 'Giá' }).click();
  for (const typed of ['€20', 'Rp 5.000', 'Rp 125.000.000']) {
    await press('ArrowDown');
    await page.keyboard.type(typed);
    await press('Control+Enter');
  }
  const shown = ['Giá', '€20', 'Rp5000', '1.3E+08'];
  await eventually(async () => assert.deepEqual(await cells(), shown));
  const foot = page.locator('.xr-stat');
  await press('ArrowUp');
  await press('Shift+ArrowUp');
  await foot.getByText('Sum: 5,020.00').waitFor();
});

test('the sum of an amount and a quantity has groups', skip, async t => {
  const { page, press } = await openSheet(t, {
    sheet:
      '<sheetData><row r="1"><c r="A1"><v>14.2</v></c><c r="B1" s="4"><v>1150000</v></c></row></sheetData>',
  });
  await page.locator('.xr-c', { hasText: '14.2' }).click();
  await press('Shift+ArrowRight');
  const foot = page.locator('.xr-stat');
  await foot.getByText('Sum: 1,150,014.2').waitFor();
  await foot.getByText('Average: 575,007.1').waitFor();
});

test('the rows of a quotation in dollars add up to its total', skip, async t => {
  const row = (r: number) =>
    `<row r="${r}"><c r="B${r}" s="4"/><c r="C${r}" s="4"><f>A${r}*B${r}</f><v>0</v></c></row>`;
  const { page, press, cells } = await openSheet(t, {
    sheet: `<sheetData>${[1, 2, 3, 4, 5].map(row).join('')}<row r="6"><c r="C6" s="4"><f>SUM(C1:C5)</f><v>0</v></c></row><row r="7"><c r="A7" s="4"><f>COUNT(B1:B5)</f><v>0</v></c><c r="B7" s="4" t="e"><f>INDEX(B1:B5,MATCH(3,A1:A5,0))</f><v>#N/A</v></c><c r="C7" s="4"><f>IF(COUNT(B1:B5),B5,0)</f><v>0</v></c></row></sheetData>`,
  });
  await page.evaluate(() => handle.setEditing(true));
  await press('Control+Home');
  for (const text of [
    '1',
    '$4,520.75',
    '145',
    '1250.35 USD',
    '3',
    '=100/16',
    '2',
    '=B1*26150',
    '2',
    '$10.50',
  ]) {
    await page.keyboard.type(text);
    await press(/^\d+$/.test(text) ? 'Tab' : 'Enter');
  }
  await eventually(async () =>
    assert.deepEqual(await cells(), [
      ...['1', '$4,520.75', '4,520.75'],
      ...['145', '$1,250.35', '181,300.75'],
      ...['3', '6.25', '18.75'],
      ...['2', '118,217,613', '236,435,225'], // half a đồng is none
      ...['2', '$10.50', '21.00'], // three are 31.50
      ...['236,621,086.25', '5', '6.25', '10.50'],
    ]),
  );
});

test('a saved total shows the cents that come later, and so does the foot', skip, async t => {
  const sum = (ref: string, formula: string, value: number, style: number) =>
    `<c r="${ref}" s="${style}"><f>${formula}</f><v>${value}</v></c>`;
  const { page, press, cells, part } = await openSheet(t, {
    styles: STYLES.replace('</cellXfs>', '<xf numFmtId="9"/></cellXfs>'),
    parts: twoSheets(`<sheetData><row r="1">${sum('A1', 'Một!A3', 3000, 4)}</row></sheetData>`),
    sheet: `<sheetData>
      <row r="1"><c r="A1" s="4"><v>1000</v></c><c r="B1" s="6"><v>0.5</v></c><c r="C1" s="2"><v>10.25</v></c></row>
      <row r="2"><c r="A2" s="4"><v>2000</v></c><c r="B2" s="6"><v>0.25</v></c><c r="C2" s="2"><v>2</v></c></row>
      <row r="3">${sum('A3', 'SUM(A1:A2)', 3000, 4)}${sum('B3', 'SUM(B1:B2)', 0.75, 6)}${sum('C3', 'C1*2', 20.5, 4)}</row>
      <row r="4">${sum('A4', 'A2*8%', 160, 4)}${sum('B4', 'A1/A2', 0.5, 6)}${sum('C4', 'C1+C2', 12.25, 4)}</row>
      <row r="5"><c r="A5" s="4"><f>SUM(C1:C2)</f></c><c r="B5" s="4"><v>1234000</v></c>${sum('C5', 'B5*8%', 98_720, 4)}</row>
      <row r="6">${sum('A6', 'B5/4', 308_500, 4)}${sum('B6', 'AVERAGE(B5,1234000)', 1_234_000, 4)}${sum('C6', 'B5+C5', 1_332_720, 4)}</row>
      <row r="7"><c r="A7" s="4"><v>7</v></c>${sum('B7', 'A7*B5', 8_638_000, 4)}</row>
      <row r="8">${sum('A8', 'SUM(C$1:C$2)', 12.25, 4)}${sum('B8', 'SUM(D$1:D$2)', 0, 4)}</row>
    </sheetData>`,
  });
  await page.evaluate(() => handle.setEditing(true));
  const goTo = (row: number, column: number) =>
    press(
      'Control+Home',
      ...Array<string>(row).fill('ArrowDown'),
      ...Array<string>(column).fill('ArrowRight'),
    );
  const type = async (row: number, column: number, text: string) => {
    await goTo(row, column);
    await page.keyboard.type(text);
    await press('Enter');
  };
  const shows = (...shown: string[]) =>
    eventually(async () => assert.deepEqual((await cells()).slice(6), shown));
  await type(1, 0, '2,000.75');
  await type(1, 1, '12.5%');
  await type(0, 2, '10.75');
  await type(4, 1, '1,234,567');
  await type(6, 0, '7.5');
  // Somebody has chosen to round the product, quotients, đồng and the totals of each month.
  const chosen = ['1,234,567', '98,765', '308,642', '1,234,284', '1,333,332', '7.50', '9,259,253', '13', '0'];
  await shows('3,000.75', '62.50%', '22', '160.06', '50%', '12.75', '12.75', ...chosen);
  await type(3, 2, '5');
  const foot = page.locator('.xr-stat');
  await goTo(0, 0);
  await press('Shift+ArrowDown');
  await foot.getByText('Average: 1,500.38').waitFor();
  await foot.getByText('Sum: 3,000.75').waitFor();
  await goTo(2, 2);
  await press('Shift+ArrowDown');
  await foot.getByText('Sum: 27').waitFor();

  await press('Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await saved(page);
  await shows('3,000.75', '62.50%', '22', '160.06', '50%', '5', '12.75', ...chosen);
  const amount = (await part('xl/worksheets/sheet1.xml')).match(/r="A3" s="(\d+)"/)?.[1];
  assert.match(
    await part('xl/worksheets/sheet2.xml'),
    new RegExp(`r="A1" s="${amount}"`),
    'also where nobody has looked',
  );
  // A new formula there, too.
  await type(0, 2, '11.25');
  await type(2, 2, '=C1+C1+2');
  await shows('3,000.75', '62.50%', '24.50', '160.06', '50%', '5', '13.25', ...chosen);
});

test('an empty text that no formula can count with goes with Delete', skip, async t => {
  const { page, press, cells } = await openSheet(t, {
    sheet: `<sheetData><row r="1">${text('A1', '')}<c r="B1" t="e"><f>100*(1-A1)</f><v>#VALUE!</v></c></row></sheetData>`,
  });
  await page.evaluate(() => handle.setEditing(true));
  for (const [key, result] of [
    ['Delete', '100'],
    ['Control+z', '#VALUE!'],
  ] as const) {
    await press(key);
    await eventually(async () => assert.deepEqual(await cells(), [result]));
  }
});

test('chosen hours add up to hours, and days to nothing beside them', skip, async t => {
  const { page, press } = await openSheet(t, {
    styles: '<cellXfs><xf/><xf numFmtId="20"/><xf numFmtId="14"/></cellXfs>',
    sheet: `<sheetData>${[0.375, 0.5, 0.75]
      .map((hours, i) => `<row r="${i + 1}"><c s="1"><v>${hours}</v></c><c s="2"><v>46391</v></c></row>`)
      .join('')}</sheetData>`,
  });
  const foot = page.locator('.xr-stat');
  await page.locator('.xr-c', { hasText: '9:00' }).click();
  await press('Shift+ArrowDown', 'Shift+ArrowDown');
  await foot.getByText('Average: 13:00').waitFor();
  await foot.getByText('Sum: 39:00').waitFor();
  await press('ArrowRight', 'Shift+ArrowDown');
  await page.locator('.xr-stat', { hasText: /^Count: 2$/ }).waitFor();
  await press('ArrowLeft', 'Shift+ArrowRight', 'Shift+ArrowDown');
  await page.locator('.xr-stat', { hasText: 'Average: 10:30Count: 4Sum: 21:00' }).waitFor();
});
