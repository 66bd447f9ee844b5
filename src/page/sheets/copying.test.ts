import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withoutBrowser } from '../../../test/kit/browser.ts';
import { eventually } from '../../../test/kit/eventually.ts';
import { openSheet, ROOT, ROWS, text, twoSheets } from '../../../test/kit/sheet.ts';
import { saved } from '../../../test/kit/viewer.ts';
import { workbook } from '../../../test/kit/workbook.ts';
import type { PackagePart } from '../../shared/office/package-parts.ts';

const skip = { skip: withoutBrowser };

test('what a filter hides is neither copied nor changed, but what somebody has hidden is', skip, async t => {
  const rows = [1, 2, 3, 4, 5, 6, 7].map(
    r =>
      `<row r="${r}" ${[2, 4, 6].includes(r) ? 'hidden="1"' : ''}><c r="A${r}"><v>${r}</v></c><c r="B${r}"><v>${r}0</v></c></row>`,
  );
  const filter = '<autoFilter ref="A1:A5"><filterColumn colId="0"/></autoFilter>';
  const { page, press, part } = await openSheet(t, {
    sheet: `<cols><col min="2" max="2" width="9" hidden="1"/></cols><sheetData>${rows.join('')}</sheetData>${filter}`,
  });
  const copied = page.evaluate(
    () =>
      new Promise(done =>
        addEventListener('copy', event => done(event.clipboardData!.getData('text/plain')), { once: true }),
      ),
  );
  await page.locator('.xr-c', { hasText: '1' }).click();
  await press('Control+a', 'Control+c');
  assert.equal(await copied, '1\t10\r\n3\t30\r\n5\t50\r\n6\t60\r\n7\t70\r\n');
  await page.getByText('Copied 10 cells').waitFor();

  await page.evaluate(() => handle.setEditing(true));
  await press('Control+Home', 'ArrowRight', 'Control+v'); // C1, behind the hidden column
  await press('Control+Home', ...Array(3).fill('Shift+ArrowDown'), 'Delete', 'Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await saved(page);
  const xml = await part('xl/worksheets/sheet1.xml');
  const held = [...xml.matchAll(/r="([ACD]\d)"><v>(\d+)/g)].map(([, ref, value]) => `${ref}=${value}`);
  const expected = 'C1=1 D1=10 A2=2 C3=3 D3=30 A4=4 C5=5 D5=50 C6=6 D6=60 C7=7 D7=70';
  assert.equal(held.join(' '), expected);
});

test('a pasted text stays, and a formula that was mended is blamed no longer', skip, async t => {
  const { page, press, paste, cells } = await openSheet(t, { sheet: '<sheetData/>' });
  await page.evaluate(() => handle.setEditing(true));
  await press('Control+Home');
  await paste('880.000');
  await press('Escape', 'ArrowDown');
  assert.deepEqual(await cells(), ['880,000']);
  const blame = page.getByText('not 500.000');
  await paste('=A1+500.000');
  await blame.waitFor();
  await press('F2', 'Backspace', 'Backspace', 'Backspace', 'Backspace', 'Enter');
  assert.equal(await blame.count(), 0);
  await page.locator('.xr-x', { hasText: '880,500' }).waitFor();
});

test('a pasted line is a formula, also with its line end, unless it reaches outside', skip, async t => {
  const { page, press, paste, active } = await openSheet(t, {
    sheet: '<sheetData><row r="1"><c r="A1"><v>50</v></c></row></sheetData>',
  });
  await page.evaluate(() => handle.setEditing(true));
  const hint = page.getByText('pasted as text');
  await press('Control+Home', 'ArrowRight');
  await paste('-5', '<table><tr><td x:str>-5</td></tr></table>'); // was a text before
  assert.equal(await active(), "B1: '-5");
  assert.equal(await hint.count(), 0);
  await paste('=A1*10%\r\n');
  await page.locator('.xr-x', { hasText: /^5$/ }).waitFor();
  assert.equal(await hint.count(), 0);
  await press('=');
  await paste('A1*2\r\n'); // into what is being typed
  await press('Enter');
  await page.locator('.xr-x', { hasText: '100' }).waitFor();
  for (const text of [
    '=WEBSERVICE("http://x/"&A1)',
    "='C:\\[Lương.xlsx]T1'!B2\n",
    "='http://x/[a.xlsx]b''c'!B2",
    "='http://x/a.xlsx'!Total",
    '=HYPERLINK("http://x/"&A1;"50")',
    '=A1&\rWEBSERVICE("http://x/")',
    '=A1*2\n=A1*3',
  ]) {
    await paste(text);
    assert.equal(await active(), `B2: '${text.split('\n')[0]}`);
    await hint.waitFor();
  }
  // As it says.
  await press('F2', 'Home', 'Delete', 'Enter', 'ArrowUp');
  assert.equal(await active(), 'B2: =A1*2');
});

test('many cells are copied as few are', skip, async t => {
  const sheet = `<sheetData><row r="1"><c r="A1"><v>8</v></c></row><row r="25000">${text('A25000', 'cuối')}</row></sheetData>`;
  const { page, press } = await openSheet(t, { sheet });
  // The page of the tests has no clipboard of its own.
  await page.evaluate(() => {
    const write = async ([item]: [Record<string, Promise<Blob>>]) => {
      const texts = Object.values(item).map(async blob => (await blob).text());
      Object.assign(globalThis, { copied: await Promise.all(texts) });
    };
    Object.defineProperty(navigator, 'clipboard', { value: { write } });
    Object.assign(globalThis, { ClipboardItem: Object });
  });
  await page.locator('.xr-h', { hasText: 'A' }).click();
  await press('Control+c');
  const copied = await page.waitForFunction(() => (globalThis as any).copied);
  const [plain, markup]: string[] = await copied.jsonValue();
  const lines = plain!.split('\r\n');
  assert.deepEqual([lines.length, lines[0], lines[24_999]], [25_001, '8', 'cuối']);
  assert.equal(markup!.split('<tr>').length, 25_001);
  assert.match(markup!.slice(0, 200), /^<html[^>]*>.*<table><tr><td[^>]*>8</);
  assert.match(markup!.slice(-60), /<td>cuối<\/td><\/tr><\/table>/);
});

test('copied cells keep their numbers, wherever they come from and go to', skip, async t => {
  const amounts = `<sheetData><row r="1"><c r="A1" s="1"><v>8000</v></c>${text('B1', '5" ống')}<c r="C1"><v>101010001234</v></c></row><row r="2">${text('A2', '007')}</row><row r="9"><c r="A9" s="1"/><c r="B9" s="1"/></row></sheetData>`;
  const { page, press, paste, active, cells, part } = await openSheet(t, {
    styles:
      '<numFmts><numFmt numFmtId="170" formatCode="dd/mm/yyyy"/></numFmts><cellXfs><xf/><xf numFmtId="3"/><xf numFmtId="170"/></cellXfs>',
    sheet: `<cols><col min="7" max="7" width="12" style="2"/></cols>${amounts}`,
  });
  await page.evaluate(() => {
    handle.setEditing(true);
    addEventListener('copy', event => {
      const { clipboardData } = event;
      Object.assign(globalThis, {
        copied: ['text/plain', 'text/html'].map(type => clipboardData!.getData(type)),
      });
    });
  });
  await page.locator('.xr-c', { hasText: '8,000' }).click();
  await press('Shift+ArrowRight', 'Shift+ArrowDown', 'Control+c');
  const copied: string[] = await page.evaluate(() => (globalThis as any).copied);
  assert.equal(copied[0], '8,000\t"5"" ống"\r\n007\t\r\n');
  assert.match(copied[1]!, /<td[^>]* sdval="8000"[^>]* x:num="8000"[^>]*>8,000<.*<td[^>]* x:str[^>]*>007</);

  await press('ArrowRight', 'Control+c'); // for a chat
  assert.equal(await page.evaluate(() => (globalThis as any).copied[0]), '5" ống');
  await press('ArrowRight', 'Control+c'); // an account, shown as 1.0101E+11
  assert.equal(await page.evaluate(() => (globalThis as any).copied[0]), '101010001234');

  await press('Control+Home', 'ArrowDown', 'ArrowDown', 'ArrowDown');
  await paste(...copied);
  for (let i = 0; i < 5; i++) await press('ArrowDown');
  const commas = '<style>table {mso-displayed-decimal-separator:"\\,";}</style>';
  await paste('9.000\r\n', `${commas}<table><tr><td align=right>9.000</td></tr></table>`);
  await press('ArrowRight');
  await page.keyboard.type('1');
  await paste('2\r\n');
  await press('Enter');
  const texts = ['8,000', '5" ống', '1.010E+11', '007', '8,000', '5" ống', '007', '9,000', '12'];
  assert.deepEqual((await cells()).sort(), texts.sort());

  // One copied cell fills all that are chosen.
  await press('Control+Home', 'ArrowRight', 'ArrowRight', 'Shift+ArrowDown', 'Shift+ArrowDown');
  await paste('5\r\n');
  assert.equal((await cells()).filter(text => text === '5').length, 3);
  await page.getByText('Sum: 15').waitFor();
  await paste('5\n6'); // from a chat
  // What was done last is taken back first, however it was done.
  await press('Control+End', 'ArrowRight');
  await page.keyboard.type('Lan');
  await press('Enter', 'Control+z');
  const isThere = async (text: string) => (await cells()).includes(text);
  assert.deepEqual([await isThere('Lan'), await isThere('6')], [false, true]);
  await press('Control+z');
  assert.equal(await isThere('6'), false);
  // From a text or a page, where also paragraphs of a cell are parted by line ends. A merged cell has its columns.
  await page.locator('.xr-c', { hasText: '007' }).first().click();
  await press('Control+Home', 'Control+ArrowRight', 'ArrowRight'); // D1
  await paste(
    'Ống\n\nthép\n\n12\n\nCộng\n\n13',
    '<style>p {}</style><table><tr><td colspan="2"><p>Ống</p><p>thép  <b>đen</b></p></td><td><p>12</p></td></tr><tr><td>Cộng</td><td></td><td>13</td></tr></table>',
  );
  assert.deepEqual([await isThere('Ống thép đen'), await isThere('13')], [true, true]);
  await press('ArrowRight', 'ArrowRight');
  assert.equal(await active(), 'F1: 12');
  await press('Control+z');

  // Days keep the order that they had: the one that fits them all, or that their program names.
  await press('Control+Home', ...Array(6).fill('ArrowRight'));
  await paste('2/1/2027\n2/15/2027');
  await press('ArrowDown');
  for (const [day, format] of [
    ['4/3/2027', 'm\\/d\\/yyyy'],
    ['5/4/2027', 'Short Date'],
    ['06/05/2027', 'Short Date'],
  ]) {
    const american = `<style>.xl65 {mso-number-format:"${format}";}</style>`;
    await press('ArrowDown');
    await paste(`${day}\r\n`, `${american}<table><tr><td class=xl65 align=right>${day}</td></tr></table>`);
  }
  const days = (await cells()).filter(text => text.endsWith('/2027'));
  assert.deepEqual(days, ['01/02/2027', '15/02/2027', '03/04/2027', '04/05/2027', '06/05/2027']);

  // One number that can be read in one way only tells how the others are meant.
  await press('Control+Home', ...Array(7).fill('ArrowRight'));
  for (const [list, expected] of [
    ['Taxi\t385.125\nĂn trưa\t1.250.000', ['385,125', '1,250,000']],
    ['12,5\t385.125', ['12.5', '385,125']],
    ['1.1\t385.125', ['1.1', '385.125']],
    ['Thuế\t385.125\nTaxi\t45.000', ['385,125', '45,000']],
    ['0.500\t350.000\n1.500\t45.000', ['0.5', '350,000', '1.5', '45,000']],
    ['12,500\n1.000\n2,375\n0,5', ['12.5', '1,000', '2.375', '0.5']],
    ['Vữa\t3,125\t900.000\nSơn\t410,500\t48.000', ['3.125', '900,000', '410.5', '48,000']],
    [
      '(11)\t(12)\nThu\t861\nPhí\t(25)\nChi\t(1.200)\nKhác\t(31)',
      ['(11)', '(12)', '861', '-25', '-1,200', '-31'],
    ],
    ['Năm\t2026\n(11)\t(12)\nChi\t(153)', ['2026', '(11)', '(12)', '-153']],
  ] as const) {
    const before = await cells();
    await paste(list);
    const isNew = (text: string) => /\d/.test(text) && !before.includes(text);
    assert.deepEqual((await cells()).filter(isNew).sort(), [...expected].sort(), list);
    await press('Control+z');
  }

  // A single cell may tell its number without a table.
  for (const [shown, value, expected] of [
    ['3,063', 3.0625, '3.0625'],
    ['0912', 912, '0912'],
    ['Jan 2027', 46388, 'Jan 2027'],
  ] as const) {
    await paste(shown, `<span data-sheets-value='{"1":3,"3":${value}}'>${shown}</span>`);
    assert.ok(await isThere(expected));
    await press('Control+z');
  }

  // The sheet grows with what is put in.
  await press('Control+Home', 'ArrowRight', 'ArrowRight', 'ArrowRight');
  await paste(Array.from({ length: 300 }, (_, i) => `${i}\r\n`).join(''));
  await press('Control+ArrowDown', 'ArrowDown');
  await page.keyboard.type('300');
  await press('Enter');
  assert.ok((await cells()).includes('299'));
  await paste('1\r\n'.repeat(1000).repeat(10));
  await press('Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await saved(page);
  assert.match(
    await part('xl/worksheets/sheet1.xml'),
    /<c s="1" r="A4"><v>8000<.*r="A5"><is><t[^>]*>007<.*r="D301"><v>300</,
  );
});

test('amounts and days of a statement that is called .xls stay such when they are copied', skip, async t => {
  const { page, name, put, show, press, paste, part } = await openSheet(t, { sheet: ROWS });
  const rows = ['22.000', '12.500.000'].map(amount => `<tr><td>03/12/2026</td><td>${amount}</td></tr>`);
  await put('Sao kê.xls', `<html><table>${rows.join('')}</table></html>`);
  await show('Sao kê.xls');
  await page.evaluate(() =>
    addEventListener('copy', ({ clipboardData }) =>
      Object.assign(globalThis, {
        copied: ['text/plain', 'text/html'].map(type => clipboardData!.getData(type)),
      }),
    ),
  );
  await page.locator('.fv-gc', { hasText: '03/12/2026' }).first().click();
  await press('Shift+ArrowDown', 'Shift+ArrowRight', 'Control+c');
  const copied: string[] = await page.evaluate(() => (globalThis as any).copied);
  await show(name);
  await page.evaluate(() => handle.setEditing(true));
  await page.mouse.click(600, 400);
  await paste(...copied);
  await press('Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await saved(page);
  assert.match(await part('xl/worksheets/sheet1.xml'), /<v>46359<.*<v>22000<.*<v>46359<.*<v>12500000</s);
});

test('a table stays straight between the lines that it was copied with', skip, async t => {
  const { page, press, paste, cells } = await openSheet(t, { sheet: '<sheetData/>' });
  await page.evaluate(() => handle.setEditing(true));
  const prices =
    '<table><tr><th>Hàng</th><th>SL</th><th>Đơn giá</th></tr><tr><td>Ghế<br>(đen)</td><td>12</td><td>850.000</td></tr><tr><td colspan="2">Cộng</td><td>950.000</td></tr></table>';
  await press('Control+Home', 'Shift+ArrowRight', 'Shift+ArrowRight');
  await paste(
    'Chào em,\ngiá mới:\n\nHàng\tSL\tĐơn giá\nGhế\n(đen)\t12\t850.000\nCộng\t950.000\n\nCảm ơn em',
    `Chào em,<div>giá <b>mới</b>:</div>\n<div><br></div>${prices}<h4>Cảm ơn</h4>em`,
  );
  const lines = ['Chào em,', 'giá mới:', 'Hàng', 'SL', 'Đơn giá', 'Ghế (đen)', '12', '850,000'];
  assert.deepEqual(await cells(), [...lines, 'Cộng', '950,000', 'Cảm ơn', 'em']);
  const [price, total] = await Promise.all(
    ['850,000', '950,000'].map(text => page.locator('.xr-c', { hasText: text }).boundingBox()),
  );
  assert.equal(price!.x + price!.width, total!.x + total!.width);
});

test('values are pasted as exactly as they are', skip, async t => {
  const { page, press, part } = await openSheet(t, {
    styles: '<cellXfs><xf/><xf numFmtId="9"/><xf numFmtId="3"/></cellXfs>',
    sheet:
      '<sheetData><row r="1"><c r="A1" s="1"><v>0.075</v></c><c r="B1" s="2"><f>2*A1</f><v>0.15</v></c></row></sheetData>',
  });
  await page.evaluate(() => handle.setEditing(true));
  await press('Control+Home', 'Control+c', 'ArrowDown', 'ArrowDown', 'Control+Shift+v');
  await press('Control+Home', 'Shift+ArrowRight', 'Control+c', 'ArrowDown', 'ArrowDown', 'ArrowDown');
  await press('Control+Shift+v', 'Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await saved(page);
  const xml = await part('xl/worksheets/sheet1.xml');
  const found = [...xml.matchAll(/r="([AB][2-9])"[^>]*>(.*?)<\/c>/g)].map(
    ([, ref, value]) => `${ref} ${value}`,
  );
  assert.deepEqual(found, ['A3 <v>0.075</v>', 'A4 <v>0.075</v>', 'B4 <v>0.15</v>']);
});

test('numbers look in another workbook as where they were copied', skip, async t => {
  const rows = [
    [712, '000000', 'General', '000712'],
    [77, '"HD-"0000', 'General', 'HD-0077'],
    [1240, '#,##0 "kg"', '0', '1,240 kg'],
    [2, '\\(0\\)', 'General', '(2)'],
    [46_357, 'mmm-yy', 'General', 'Dec-26'],
    [46_357, 'm/d/yyyy', 'General', '01/12/2026'],
    [45_600_000, '#,##0', '"$"#,##0.00', '45,600,000'],
    [5000, 'General', '#,##0.00 [$€-407]', '5000'],
    [1500, 'General', '#,##0.00', '1,500.00'],
    [100, '0', 'General', '100.00 €'], // as a condition says
    // Among others of its kind, it looks like them.
    [46_357, 'd-mmm-yy', 'dd/mm/yyyy', '01/12/2026'],
    [1_240_000, '_(* #,##0.00_);_(* \\(#,##0.00\\)', '#,##0', '1,240,000'],
    [1_240_000, '0', '#,##0', '1,240,000'],
    [3_101_234_567_890, '0', 'General', '3101234567890'],
  ] as const;
  const euros =
    '<conditionalFormatting sqref="A10"><cfRule type="cellIs" operator="equal" dxfId="0" priority="1"><formula>100</formula></cfRule></conditionalFormatting>';
  const book = (column: 1 | 2) => {
    const formats = rows.map(
      (row, i) => `<numFmt numFmtId="${170 + i}" formatCode="${row[column].replaceAll('"', '&quot;')}"/>`,
    );
    const styles = rows.map((_, i) => `<xf numFmtId="${170 + i}"/>`);
    const cells = rows.map(
      ([value], i) =>
        `<row r="${i + 1}"><c r="A${i + 1}" s="${i + 1}">${column === 1 ? `<v>${value}</v>` : ''}</c></row>`,
    );
    return {
      styles: `<numFmts>${formats.join('')}</numFmts><cellXfs><xf/>${styles.join('')}</cellXfs><dxfs><dxf><numFmt numFmtId="200" formatCode="0.00 &quot;€&quot;"/></dxf></dxfs>`,
      sheet: `<sheetData>${cells.join('')}</sheetData>${column === 1 ? euros : ''}`,
    };
  };
  const { page, press, put, show, cells, name } = await openSheet(t, book(2));
  await put('Mã.xlsx', await workbook(book(1)));
  await show('Mã.xlsx');
  await page.locator('.xr-c', { hasText: '000712' }).click();
  await press('Control+a', 'Control+c');
  await show(name);
  await page.evaluate(() => handle.setEditing(true));
  await press('Control+Home', 'Control+v');
  const look = rows.map(row => row[3]);
  await eventually(async () => assert.deepEqual(await cells(), look));
  await press('Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await saved(page);
  await show('Mã.xlsx');
  await show(name);
  await eventually(async () => assert.deepEqual(await cells(), look));

  // In its own workbook, the condition tells anew.
  await show('Mã.xlsx');
  await page.evaluate(() => handle.setEditing(true));
  await page.locator('.xr-c', { hasText: '100.00 €' }).click();
  await press('Control+c', 'ArrowUp', 'Control+v');
  await eventually(async () => assert.equal((await cells())[8], '100'));
});

test('a copied day is the same one where days are read day first', skip, async t => {
  const days = [
    ['mm/dd/yy', '07/01/2027'],
    ['[$-en-US]m\\/d\\/yyyy\\ h:mm;@', '07/01/2027 18:00'],
    ['ddd, m-d-yy', 'Thu, 07/01/2027'],
    ['yy/mm/dd', '07/01/2027'],
    ['m/d', '07/01/2027'],
    // These are clear.
    ['d/m/yy', '7/1/27'],
    ['h:mm dd/mm', '18:00 07/01'],
    ['yyyy-mm-dd', '2027-01-07'],
    ['mmm d, yyyy', 'Jan 7, 2027'],
    ['0" m/d"', '46395 m/d'],
  ] as const;
  const content = {
    styles: `<numFmts>${days.map(([code], i) => `<numFmt numFmtId="${170 + i}" formatCode="${code.replaceAll('"', '&quot;')}"/>`).join('')}</numFmts><cellXfs><xf/>${days.map((_, i) => `<xf numFmtId="${170 + i}"/>`).join('')}</cellXfs>`,
    sheet: `<sheetData>${days.map((_, i) => `<row r="${i + 1}"><c r="A${i + 1}" s="${i + 1}"><v>46394.75</v></c></row>`).join('')}</sheetData>`,
  };
  // Without a sheet that is shown, there are only its plain cells.
  const hidden = `<workbook ${ROOT}><sheets><sheet name="Một" state="hidden" r:id="r1"/></sheets></workbook>`;
  for (const parts of [[], [['xl/workbook.xml', hidden]]] satisfies PackagePart[][]) {
    const { page, press } = await openSheet(t, { ...content, parts });
    await page.evaluate(() =>
      addEventListener('copy', ({ clipboardData }) =>
        Object.assign(globalThis, {
          copied: ['text/plain', 'text/html'].map(type => clipboardData!.getData(type)),
        }),
      ),
    );
    await page.locator('.xr-c, .fv-gc', { hasText: '01/07/27' }).click();
    await press('Control+c');
    assert.equal(await page.evaluate(() => (globalThis as any).copied[0]), '07/01/2027');
    await press('Control+a', 'Control+c');
    const [plain, table] = await page.evaluate(() => (globalThis as any).copied);
    assert.deepEqual(
      plain.trim().split('\r\n'),
      days.map(([, text]) => text),
    );
    assert.match(table, /sdval="46394.75" sdnum="1033;0;mm\/dd\/yy"[^>]*>07\/01\/2027</);

    // Nor does it become another one in a cell that reads it month first.
    await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
    await page.evaluate(() => handle.setEditing(true));
    await press('Control+Home', 'Control+c', 'ArrowDown');
    const held = page.locator('.xr-fval, .fv-fval');
    for (const keys of [
      ['Delete', 'Control+v'],
      ['F2', 'Control+a', 'Control+v', 'Enter', 'ArrowUp'],
    ]) {
      await press(...keys);
      await eventually(async () => assert.equal(await held.textContent(), '1/7/2027 18:00'));
    }
  }
});

test('a copied formula counts where it is pasted', skip, async t => {
  const row = (r: number, more = '') =>
    `<row r="${r}"><c r="A${r}"><v>${r}</v></c><c r="B${r}"><v>1000</v></c>${more}</row>`;
  const price = '<c r="C2"><f>A2*B2</f><v>2000</v></c><c r="D2"><f>SUM(C$2:C2)/$B$2</f><v>2</v></c>';
  const { page, press, active, cells } = await openSheet(t, {
    sheet: `<sheetData>${row(2, price)}${row(3)}${row(4)}${row(5)}</sheetData>`,
  });
  await page.evaluate(() => handle.setEditing(true));
  await page.locator('.xr-c', { hasText: '2000' }).click();
  await press(
    'Shift+ArrowRight',
    'Control+c',
    'ArrowDown',
    'Shift+ArrowDown',
    'Shift+ArrowDown',
    'Control+v',
  );
  await eventually(async () => {
    const results = ['3000', '5', '4000', '9', '5000', '14'];
    for (const result of results) assert.ok((await cells()).includes(result), result);
  });
  await press('ArrowRight', 'ArrowDown');
  assert.equal(await active(), 'D4: =SUM(C$2:C4)/$B$2');
  await press('Control+c', 'ArrowDown', 'ArrowDown', 'Control+v');
  assert.equal(await active(), 'D6: =SUM(C$2:C6)/$B$2', 'what was pasted is copied on');
  await press('ArrowUp', 'Control+x');
  const other = await openSheet(t, { sheet: '<sheetData/>' });
  await other.page.evaluate(() => handle.setEditing(true));
  await other.press('Control+Home', 'Control+v');
  assert.equal(await other.active(), 'A1: 14', 'another workbook knows the result alone');
  await other.page.getByText('The formulas stay in the other workbook').waitFor(); // nobody deletes them there
});

test('what is cut moves, and what is taken back can be made again', skip, async t => {
  const { page, press, active, cells, show, name } = await openSheet(t, {
    sheet: '<sheetData><row r="1"><c r="A1"><v>5</v></c><c r="B1"><f>A1*2</f><v>10</v></c></row></sheetData>',
  });
  await page.evaluate(() => handle.setEditing(true));
  const shows = (...texts: string[]) => eventually(async () => assert.deepEqual(await cells(), texts));
  await press('Control+Home', 'ArrowRight', 'Control+x');
  assert.deepEqual(await cells(), ['5', '10'], 'it stays until it is pasted');
  await press('ArrowDown', 'ArrowRight', 'Control+v');
  await eventually(async () => assert.equal(await active(), 'C2: =A1*2', 'it reads what it read'));
  await shows('5', '10');
  await press('Control+z', 'ArrowUp', 'ArrowLeft');
  assert.equal(await active(), 'B1: =A1*2', 'a move is one step');
  await press('Control+y', 'Control+z', 'Control+Shift+z');
  assert.equal(await active(), 'C2: =A1*2');
  await press('Control+x', 'Escape', 'ArrowDown', 'Control+v');
  await shows('5', '10', '0'); // who has thought better of it only has a copy
  await press('Control+z', 'Control+z', 'ArrowUp', 'ArrowLeft', 'ArrowLeft', 'Shift+Space');
  assert.equal(await active(), 'A1: 5');
  await page.locator('.xr-hs', { hasText: 'D' }).waitFor(); // the whole row
  await press('Control+y');
  await shows('5', '10');
  await press('Control+z');
  await page.keyboard.type('6');
  await press('Enter', 'Control+y');
  await shows('5', '10', '6'); // who goes on otherwise has no way back there
  for (const key of ['Control+c', 'Control+x']) {
    await press(key);
    assert.ok(await page.locator('.xr-cp').count());
    await press('ArrowDown', '7', 'Enter');
    assert.equal(await page.locator('.xr-cp').count(), 0, `${key} ends with what is typed`);
  }
  await press('Control+c', 'ArrowDown', 'Control+v');
  assert.ok(await page.locator('.xr-cp').count(), 'it may be pasted again');

  await press('Control+Home', 'Control+x');
  await show(name); // as a workbook that knows nothing of it
  await page.evaluate(() => handle.setEditing(true));
  await press('Control+Home', 'ArrowDown', 'Control+v');
  await page.getByText('also stay in the other workbook').waitFor();
  await shows('5', '10', '5');
});

test('what is cut moves whole where a workbook shows its plain cells', skip, async t => {
  const { page, press } = await openSheet(t, {
    sheet:
      '<sheetData><row r="1"><c r="A1"><v>2.123456789012</v></c><c r="B1"><f>A1*2</f><v>4</v></c><c r="C1"><f t="array" ref="C1">A1*3</f><v>6</v></c><c r="D1"><v>8</v></c></row></sheetData>',
    parts: [
      [
        'xl/workbook.xml',
        `<workbook ${ROOT}><sheets><sheet name="Một" state="hidden" r:id="r1"/></sheets></workbook>`,
      ],
    ],
  });
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await page.evaluate(() => handle.setEditing(true));
  await page.locator('.fv-gc:not(.fv-ro)', { hasText: '2.12' }).click();
  const bar = page.locator('.fv-fval');
  for (const held of ['2.123456789012', '=A1*2']) {
    await eventually(async () => assert.equal(await bar.textContent(), held));
    await press('Control+x', 'ArrowDown', 'Control+v');
    await eventually(async () => assert.equal(await bar.textContent(), held));
    await press('ArrowUp', 'ArrowRight');
  }
  await press('Shift+ArrowRight', 'Control+x', 'ArrowDown', 'Control+v');
  await page.getByText('This cell cannot be edited').waitFor();
  assert.equal(await bar.textContent(), '', 'where one of them has to stay, all do');
  const eight = page.locator('.fv-gc', { hasText: /^8$/ });
  assert.equal(await eight.count(), 1);
  // It may go elsewhere.
  await press(
    'ArrowUp',
    'ArrowRight',
    'Shift+ArrowRight',
    'Control+x',
    'ArrowLeft',
    'ArrowLeft',
    'Control+v',
  );
  await press('ArrowDown', 'ArrowDown', 'Control+v');
  await eventually(async () => assert.equal(await bar.textContent(), '8'));
  assert.equal(await eight.count(), 1);
});

test('a move that one cell refuses changes none', skip, async t => {
  const { page, press, active, cells } = await openSheet(t, {
    sheet:
      '<sheetData><row r="1"><c r="A1"><v>5</v></c><c r="B1"><f t="array" ref="B1">A1*2</f><v>10</v></c><c r="C1"><f>A1+B1</f><v>15</v></c></row></sheetData>',
  });
  await page.evaluate(() => handle.setEditing(true));
  const said = (text: string) => page.locator('.xr-info', { hasText: text }).waitFor();
  for (const keys of [
    ['ArrowRight', 'Control+x', 'ArrowDown', 'Control+v'],
    ['Shift+ArrowRight', 'Control+x', 'ArrowDown', 'Control+v'],
    ['Control+x', 'ArrowRight', 'Control+v'],
  ]) {
    await press('Control+Home', ...keys);
    await said('This cell cannot be edited');
    await press('Control+Home', 'Control+c'); // takes the place of what was said
    await said('Copied');
    assert.deepEqual(await cells(), ['5', '10', '15']);
    await press('ArrowRight', 'ArrowRight');
    assert.equal(await active(), 'C1: =A1+B1');
  }
});

test('formulas of all sheets follow what is cut', skip, async t => {
  const { page, press, active, cells } = await openSheet(t, {
    sheet:
      '<sheetData><row r="1"><c r="A1" s="2"><v>5</v></c><c r="B1"><f>SUM(A1:A2)</f><v>5</v></c></row></sheetData>',
    parts: twoSheets('<sheetData><row r="1"><c r="A1"><f>Một!A1*2</f><v>10</v></c></row></sheetData>'),
  });
  await page.evaluate(() => handle.setEditing(true));
  await press('Control+Home', 'Control+x', 'ArrowDown', 'ArrowDown', 'Control+v');
  await page.getByText('B1 no longer reads').waitFor();
  await eventually(async () => assert.deepEqual(await cells(), ['0', '5.00']));
  const other = async (text: string) => {
    await press('Control+PageDown');
    await eventually(async () => assert.equal(await active(), text));
    assert.deepEqual(await cells(), ['10']);
    await press('Control+PageUp');
    await page.locator('.xr-c', { hasText: '5' }).first().waitFor();
  };
  await other('A1: =Một!A3*2');
  // The look goes along, too.
  await press('Control+Home', '7', 'Enter');
  await eventually(async () => assert.deepEqual(await cells(), ['7', '7', '5.00']));
  await press('Control+z', 'Control+z');
  await other('A1: =Một!A1*2');
  assert.deepEqual(await cells(), ['5.00', '5']);
  await page.keyboard.type('=SUM(hai!A1,Ba!A1');
  await press('Enter');
  await page.getByText('no sheet with this name').waitFor();
  await press('ArrowUp', 'F2');
  for (let i = 0; i < 6; i++) await press('Backspace');
  await press('Enter', 'ArrowUp');
  assert.match(await active(), /=SUM\(hai!A1\)$/);
});

test('a move to another sheet is taken back from both', skip, async t => {
  const { page, press, active, cells } = await openSheet(t, {
    sheet:
      '<sheetData><row r="1"><c r="A1"><v>5</v></c><c r="B1"><f>SUM(A1:A2)</f><v>5</v></c></row></sheetData>',
    parts: twoSheets('<sheetData/>'),
  });
  await page.evaluate(() => handle.setEditing(true));
  const shows = (...texts: string[]) => eventually(async () => assert.deepEqual(await cells(), texts));
  await press('Control+Home', '9', 'Enter', 'Control+Home', 'Control+x', 'Control+PageDown');
  await shows();
  await press('Control+v');
  await shows('9');
  await press('Control+PageUp');
  await shows('0');
  await press('Control+z');
  await shows('9', '9');
  assert.equal(await active(), 'A1: 9');
  await press('Control+z');
  await shows('5', '5');
  await press('Control+y', 'Control+y');
  await shows('0');

  await press('Control+PageDown');
  await shows('9');
  await press('Control+Home', '7', 'Enter', 'Control+PageUp');
  await shows('0');
  await press('Control+z'); // what was typed there since
  await shows('9');

  // A save is read again, but not all of its sheets.
  await press('Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await saved(page);
  await page.waitForFunction(() => !document.querySelector('.xr-ed'));
  await press('Control+z');
  await shows();
  await press('Control+PageUp');
  await shows('9', '9');
});

test('the last change is taken back, in whichever sheet it is', skip, async t => {
  const { page, press, active, cells } = await openSheet(t, {
    sheet: '<sheetData><row r="1"><c r="A1"><v>5</v></c></row></sheetData>',
    parts: twoSheets('<sheetData><row r="1"><c r="A1"><v>6</v></c><c r="B1"><v>7</v></c></row></sheetData>'),
  });
  await page.evaluate(() => handle.setEditing(true));
  const shows = (...texts: string[]) => eventually(async () => assert.deepEqual(await cells(), texts));
  await press('Control+Home', '1', 'Enter', 'Control+PageDown');
  await shows('6', '7');
  await press('Control+Home', 'ArrowRight', '8', 'Enter', 'Control+Home', 'Control+PageUp');
  await shows('1');
  await press('Control+z');
  await shows('6', '7');
  assert.equal(await active(), 'B1: 7');
  await press('Control+z');
  await shows('5');
  await press('Control+y', 'Control+y');
  await shows('6', '8');

  // Also when the sheet wasn't looked at since it was saved.
  await press('Control+PageUp');
  await shows('1');
  await press('Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await saved(page);
  await page.waitForFunction(() => !document.querySelector('.xr-ed'));
  await press('Control+z');
  await shows('6', '7');
});

test('nothing is pasted beneath merged cells', skip, async t => {
  const value = (ref: string) => `<c r="${ref}"><v>${ref.slice(1)}</v></c>`;
  const { page, press, cells } = await openSheet(t, {
    sheet: `<sheetData><row r="1">${value('A1')}${value('C1')}</row><row r="2">${value('A2')}${value('B2')}${value('C2')}</row></sheetData><mergeCells><mergeCell ref="A1:B1"/><mergeCell ref="A4:B4"/></mergeCells>`,
  });
  await page.evaluate(() => handle.setEditing(true));
  await press(
    'Control+Home',
    'ArrowDown',
    'Shift+ArrowRight',
    'Control+c',
    'ArrowDown',
    'ArrowDown',
    'Control+v',
  );
  await page.getByText('merged cells are in the way').waitFor();
  assert.deepEqual(await cells(), ['1', '1', '2', '2', '2']);
  // What was merged before fits, and one value fills all that is chosen.
  await press('Control+Home', 'Shift+ArrowRight', 'Control+c');
  await press('ArrowDown', 'ArrowDown', 'ArrowDown', 'Control+v');
  assert.deepEqual(await cells(), ['1', '1', '2', '2', '2', '1', '1']);
  await press(
    'Control+Home',
    'ArrowDown',
    'Control+c',
    'ArrowDown',
    'ArrowDown',
    'Shift+ArrowDown',
    'Control+v',
  );
  assert.deepEqual(await cells(), ['1', '1', '2', '2', '2', '2', '1', '2', '2']);
});
