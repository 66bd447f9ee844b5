import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withoutBrowser } from '../../../test/kit/browser.ts';
import { eventually } from '../../../test/kit/eventually.ts';
import { openSheet, ROWS, text } from '../../../test/kit/sheet.ts';
import { openViewer, saved } from '../../../test/kit/viewer.ts';
import { workbook } from '../../../test/kit/workbook.ts';
import { type PackagePart, RELATIONSHIPS, relationships } from '../../shared/office/package-parts.ts';

const skip = { skip: withoutBrowser };

/** A red field as a Windows metafile. */
const EMF =
  'AQAAAFgAAAAAAAAAAAAAAMcAAABjAAAAAAAAAAAAAAAgTgAAECcAACBFTUYAAAEAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAyAAAAGQAAADIAAAAZAAAACcAAAAYAAAAAQAAAAAAAAD/AAAAAAAAACUAAAAMAAAAAQAAAFYAAAAsAAAAAAAAAAAAAAAAAAAAAAAAAAQAAAAAAAAAZAAAAGQAZAAAAGQADgAAAAgAAAA=';

/** Two frozen rows and a frozen column, merged cells, hidden rows, a link, a comment, a list and a picture. */
const WIDE = {
  workbook: '',
  sheet: `<sheetViews><sheetView workbookViewId="0"><pane xSplit="1" ySplit="2" topLeftCell="D40" state="frozen" activePane="bottomRight"/><selection pane="bottomRight" activeCell="D41" sqref="D41"/></sheetView></sheetViews>
    <sheetData><row r="1">${text('A1', 'Đầu')}</row><row r="2">${text('A2', 'Bảng lương của cả năm')}</row>${Array.from({ length: 60 }, (_, i) => `<row r="${i + 3}"${[42, 59].includes(i) ? ' hidden="1"' : ''}><c r="D${i + 3}"><v>${i + 3}</v></c>${i === 38 ? text('E41', 'a\tb') : ''}</row>`).join('')}</sheetData>
    <mergeCells count="1"><mergeCell ref="F41:G43"/></mergeCells>
    <dataValidations><dataValidation type="list" sqref="E42 B50:B99"><formula1>"Kinh doanh,Kế toán"</formula1></dataValidation></dataValidations>
    <hyperlinks><hyperlink ref="D42" location="Một!D60"/></hyperlinks><drawing r:id="d1"/>`,
  rels: [
    ['c1', 'comments', '../comments1.xml'],
    ['d1', 'drawing', '../drawings/d.xml'],
  ] as [string, string, string][],
  parts: [
    [
      'xl/drawings/d.xml',
      '<wsDr><oneCellAnchor><from><col>8</col><row>41</row></from><ext cx="952500" cy="476250"/><pic><blipFill><blip embed="p1"/></blipFill></pic></oneCellAnchor></wsDr>',
    ],
    relationships('xl/drawings/_rels/d.xml.rels', [['p1', 'image', '../media/a.emf']]),
    ['xl/media/a.emf', Buffer.from(EMF, 'base64')],
    [
      'xl/comments1.xml',
      '<comments><authors><author>Kế toán trưởng</author></authors><commentList><comment ref="F41" authorId="0"><text><t>Đã gồm phụ cấp.</t></text></comment></commentList></comments>',
    ],
  ] as PackagePart[],
};

test('cells are chosen, copied and found by mouse and keyboard', skip, async t => {
  const { page, press, active } = await openSheet(t, WIDE);
  await page.evaluate(() => {
    addEventListener('copy', event => {
      Object.assign(globalThis, { copied: event.clipboardData!.getData('text/plain') });
    });
  });
  const cell = (content: string) => page.locator('.xr-c', { hasText: new RegExp(`^${content}$`) }).first();
  const at = async (content: string) => (await cell(content).boundingBox())!;
  const selected = () => page.locator('.xr-hs').allTextContents();
  assert.equal(await active(), 'D41: 41');
  await page.locator('.xr-obj img[src^="data:image/png"]').waitFor();
  const [head, first] = [await at('Đầu'), await at('40')];
  assert.ok(
    first.y > head.y && first.y < head.y + 60,
    'the frozen rows stand right above the first one in view',
  );

  // From D41 over the merged cells, which are taken as a whole.
  await cell('41').click();
  await press('Shift+ArrowRight', 'Shift+ArrowRight');
  assert.deepEqual(await selected(), ['D', 'E', 'F', 'G', '41', '42', '43']);
  assert.match((await page.locator('.xr-stat').textContent())!, /Average: 42.*Count: 4.*Sum: 126/);
  await press('Control+c');
  assert.equal(await page.evaluate(() => (globalThis as any).copied), '41\t"a\tb"\r\n42\t\r\n43\t\r\n');
  assert.ok((await page.locator('.xr-cp').count()) > 0);
  await page.evaluate(() =>
    addEventListener('keydown', event => Object.assign(globalThis, { isTaken: event.defaultPrevented })),
  );
  for (const isTaken of [true, false]) {
    await press('Escape');
    assert.equal(
      await page.evaluate(() => (globalThis as any).isTaken),
      isTaken,
      'the first ends only the copy',
    );
  }
  assert.equal(await page.locator('.xr-cp').count(), 0);

  // Past hidden rows, to the ends of a block, and along a link.
  await cell('44').click();
  await press('ArrowDown');
  assert.equal(await active(), 'D46: 46');
  await press('Control+ArrowDown');
  assert.equal(await active(), 'D61: 61');
  await press('Control+ArrowUp');
  assert.equal(await active(), 'D3: 3');
  await press('Control+Home');
  assert.equal(await active(), 'B3: ');
  const titles = page.locator('.xr-q:not([hidden])', { hasText: 'Bảng lương' });
  assert.equal(await titles.count(), 2, 'a text runs on behind the frozen column');
  await press('PageDown', 'PageDown');
  await page.locator('.xr-dd').first().click();
  const list = (await page.getByRole('listbox').boundingBox())!;
  const room = (await page.locator('.xr-vp').boundingBox())!;
  assert.ok(list.y + list.height <= room.y + room.height, 'a list at the lower edge opens upwards');
  await cell('42').click({ modifiers: ['Control'] });
  assert.equal(await active(), 'D60: 60');

  // Whole columns go on with the next one.
  await page.locator('.xr-h', { hasText: 'D' }).click();
  await press('Shift+ArrowRight');
  const heads = await selected();
  assert.deepEqual(heads.slice(0, 2), ['D', 'E']);
  assert.ok(heads.includes('1') && heads.includes('60'), 'all rows, where they were');

  // What is selected counts as it's seen, but also what somebody has hidden between is cleared.
  await page.evaluate(() => handle.setEditing(true));
  await cell('44').click();
  await page.keyboard.type('10');
  await page.locator('.xr-vp').evaluate(window => window.scrollTo(0, 5000));
  await page.locator('.xr-h', { hasText: /^90$/ }).waitFor();
  await page.keyboard.type('0');
  const field = (await page.locator('.xr-edit').boundingBox())!;
  assert.ok(field.y > (await at('Đầu')).y, 'the cell that is typed into comes back into view');
  await press('Enter', 'Shift+ArrowUp');
  await page.locator('.xr-stat', { hasText: 'Count: 2Sum: 146' }).waitFor();
  await press('Delete', 'Control+c');
  assert.equal(await page.evaluate(() => (globalThis as any).copied), '\r\n\r\n\r\n');
  for (const typed of ['100', '44', '44']) {
    await press('Control+z');
    assert.equal(await active(), `D44: ${typed}`);
  }
  await page.evaluate(() => handle.setEditing(false));

  // The same in a page that is enlarged as a whole.
  await page.evaluate(() => {
    document.documentElement.style.zoom = '1.5';
  });
  await cell('47').click();
  assert.equal(await active(), 'D47: 47');
  await page.evaluate(() => {
    document.documentElement.style.zoom = '';
  });

  // A drag goes on while the pointer rests below the window.
  await press('Control+Home');
  const start = await at('3');
  await page.mouse.move(start.x + 5, start.y + 5);
  await page.mouse.down();
  await page.mouse.move(start.x + 90, 798);
  await page.waitForFunction(
    () => Number(document.querySelector('.xr-name')!.textContent!.split('R')[0]) > 60,
  );
  await page.mouse.up();
  assert.match(await active(), /^D3/);

  // The list of a cell tells what it may hold, the pointer what others wrote about it.
  await press('Control+Home');
  for (let i = 0; i < 2; i++) await press('PageDown');
  const place = await at('42');
  await page.mouse.click(place.x + place.width + 5, place.y + 5);
  await page.getByText('List: Kinh doanh, Kế toán').waitFor();
  await page.locator('.xr-dd').first().click();
  await page.getByRole('option', { name: 'Kế toán' }).waitFor();
  await press('Escape');
  assert.equal(await page.getByRole('option').count(), 0);
  await page.mouse.move(place.x + place.width * 2 + 20, place.y + 5);
  const comment = page.getByText('Đã gồm phụ cấp.');
  await comment.waitFor();
  await page.mouse.move(place.x, place.y + 5);
  await comment.waitFor({ state: 'detached' });
  await press('ArrowRight');
  const rowHead = page.locator('.xr-hs', { hasText: '41' });
  await rowHead.waitFor();
  await page.mouse.wheel(0, -3000);
  await rowHead.waitFor({ state: 'detached' });
  await press('Shift+F2');
  await comment.waitFor();
  await rowHead.waitFor();
  await press('ArrowRight');
  await comment.waitFor({ state: 'detached' });
});

test('no cell that a filter hides is chosen', skip, async t => {
  const head = '<pane ySplit="1" topLeftCell="A2" state="frozen" activePane="bottomLeft"/>';
  const rows = [1, 2, 3, 4, 5].map(
    r => `<row r="${r}" ${r % 4 > 1 ? 'hidden="1"' : ''}><c r="A${r}"><v>${r}</v></c></row>`,
  );
  for (const selection of ['', '<selection pane="bottomLeft" activeCell="A3" sqref="A3"/>']) {
    const { press, active } = await openSheet(t, {
      sheet: `<sheetViews><sheetView workbookViewId="0">${head}${selection}</sheetView></sheetViews><sheetData>${rows.join('')}</sheetData>`,
    });
    assert.equal(await active(), 'A4: 4');
    await press('Tab', 'ArrowDown', 'Control+Home');
    assert.equal(await active(), 'A4: 4');
  }
});

test(
  'heads of tables are legible, merged cells are one, a wide line is seen once, and numbers are seen whole',
  skip,
  async t => {
    const black = '<color rgb="FF000000"/>';
    const { page, active } = await openSheet(t, {
      styles: `<fonts><font><sz val="11"/>${black}</font></fonts><borders><border/><border><top style="thick">${black}</top></border></borders><cellXfs><xf/><xf borderId="1"/></cellXfs>`,
      // The column is as wide as spreadsheet programs make it for this number.
      sheet: `<cols><col min="5" max="5" width="8.7109375" customWidth="1"/></cols><sheetData><row r="1">${text('A1', 'Tên')}<c r="E1"><v>12500000</v></c></row><row r="2"><c r="A2"><v>1</v></c></row><row r="4">${text('A4', 'Tổng')}</row><row r="5">${text('A5', 'Cộng', ' s="1"')}</row><row r="7">${text('A7', 'Gộp')}</row></sheetData><mergeCells><mergeCell ref="A7:C8"/></mergeCells>`,
      rels: [['t1', 'table', '../table1.xml']],
      parts: [
        [
          'xl/table1.xml',
          '<table ref="A1:A2"><tableStyleInfo name="TableStyleMedium2" showRowStripes="1"/></table>',
        ],
      ],
    });
    const look = (content: string, rule: string) =>
      page
        .locator('.xr-c', { hasText: content })
        .evaluate((cell, rule) => getComputedStyle(cell).getPropertyValue(rule), rule);
    assert.equal(await look('Tên', 'color'), 'rgb(255, 255, 255)');
    assert.match(await look('Gộp', 'background-image'), /255, 255, 255/, 'it covers the lines of the grid');
    assert.deepEqual(
      [await look('Tổng', 'border-bottom-width'), await look('Cộng', 'border-top-width')],
      ['0px', '3px'],
    );
    await page.locator('.xr-c', { hasText: 'Tên' }).click();
    await page.evaluate(() => {
      handle.setEditing(true);
      document.execCommand('insertText', false, 'x');
    });
    assert.equal(await active(), 'A1: Tên', 'the table has this name in a part of its own');
    for (const key of ['Control+x', 'Control+End', 'ArrowDown', 'Control+v']) await page.keyboard.press(key);
    await page.getByText('cannot be edited').waitFor();
    await page.keyboard.press('Control+z');
    await page.locator('.xr-c', { hasText: '12500000' }).click();
    await page.keyboard.type('98765432109');
    await page.keyboard.press('Enter');
    assert.match((await page.locator('.xr-ed').textContent())!, /E\+10$/, 'never cut');
  },
);

test('capitals keep their accents in a low row', skip, async t => {
  const { page } = await openSheet(t, {
    styles: '<fonts><font><sz val="10"/><name val="Arial"/></font></fonts><cellXfs><xf/></cellXfs>',
    sheet: `<sheetData><row r="1" ht="12.8">${text('A1', 'SỔ QUỸ')}</row></sheetData>`,
  });
  const below = await page.locator('.xr-c', { hasText: 'SỔ QUỸ' }).evaluate(cell => {
    const letters = document.createRange();
    letters.selectNodeContents(cell);
    return cell.getBoundingClientRect().bottom - letters.getBoundingClientRect().bottom;
  });
  assert.ok(below < -0.3, `${below}`);
});

test('a chosen cell shows the dots below its letters, too', skip, async t => {
  const { page, press, active } = await openSheet(t, {
    styles: '<fonts><font><sz val="10"/><name val="Arial"/></font></fonts><cellXfs><xf/></cellXfs>',
    sheet: `<sheetData><row r="2" ht="12.8">${text('B2', 'Hạng mục')}</row><row r="3" ht="12.8">${text('B3', 'SỔ QUỸ')}</row></sheetData>`,
  });
  await page.evaluate(() => handle.setEditing(true));
  const { x, y, width, height } = (await page.locator('.xr-c', { hasText: 'Hạng' }).boundingBox())!;
  // Without the lines around it.
  const clip = { x: x + 2, y: y + 1, width: width - 12, height: height - 2 };
  const before = await page.screenshot({ clip });
  await press('ArrowDown', 'ArrowRight');
  assert.equal(await active(), 'B2: Hạng mục');
  assert.ok(before.equals(await page.screenshot({ clip })));
});

test('a workbook that cannot be written is only shown', skip, async t => {
  const sheets = '<sheets><sheet name="Một" r:id="r1"/><sheet r:id="r1"/></sheets>'; // the second one has no name
  const { page, press } = await openSheet(t, {
    sheet: ROWS,
    parts: [['xl/workbook.xml', `<workbook xmlns:r="${RELATIONSHIPS}">${sheets}</workbook>`]],
  });
  const reason = page.getByText('sheet list mismatch');
  assert.equal(await reason.count(), 0, 'whoever only reads needs no word of it');
  await page.evaluate(() => handle.setEditing(true));
  await reason.waitFor();
  await press('x');
  await page.getByText('cannot be edited').waitFor();
  assert.equal(await page.evaluate(() => handle.isDirty()), false);
});

test('a sheet of a million rows is reached to its end at any size', skip, async t => {
  const last = '<sheetData><row r="1048576"><c r="A1048576"><v>7</v></c></row></sheetData>';
  const { page, press, active } = await openSheet(t, { sheet: last });
  await page.mouse.click(200, 200);
  for (let i = 0; i < 6; i++) await press('Control+=');
  await press('Control+End');
  assert.equal(await active(), 'A1048576: 7');
  const cell = (await page.locator('.xr-c').boundingBox())!;
  const mark = (await page.locator('.xr-ac').first().boundingBox())!;
  assert.ok(cell.y > 0 && cell.y + cell.height <= 800);
  assert.ok(Math.abs(cell.y - mark.y) <= 2, 'the mark lies on its cell');
});

test('rows for which a frame has no time follow in the next ones', skip, async t => {
  const rows = Array.from({ length: 200 }, (_, r) => `<row><c><v>${r + 1}</v></c></row>`);
  const { page, cells } = await openSheet(t, { sheet: `<sheetData>${rows.join('')}</sheetData>` });
  await page.mouse.click(200, 200);
  const heads = () => page.locator('[data-head="rows"] .xr-h').allTextContents();
  const inOrder = async () => (await cells()).sort((a, b) => Number(a) - Number(b));
  await page.evaluate(() => {
    let time = 0;
    performance.now = () => (time += 1000); // each look at the clock comes too late
  });
  for (const key of ['PageDown', 'PageDown', 'PageUp']) {
    await page.keyboard.press(key);
    await eventually(async () => assert.deepEqual(await inOrder(), await heads()));
  }
  await page.evaluate(() => delete (performance as Partial<Performance>).now);
});

test('what cannot be shown ends in a card, and the page stays alive', skip, async t => {
  const { page, put, show } = await openViewer(t);
  const blanks = (size: number) => new Uint8Array(size).fill(32);
  const MB = 1024 ** 2;
  await put('bom.xlsx', await workbook({ parts: [['xl/sharedStrings.xml', blanks(161 * MB)]] }));
  await put(
    'khoá.xlsx',
    Uint8Array.from([0xd0, 0xcf, 0x11, 0xe0, ...Buffer.from('EncryptedPackage', 'utf16le')]),
  );
  await put('hỏng.xlsx', 'PK không phải bảng tính');
  await put('hỏng.ods', 'không phải bảng tính');
  for (const [name, reason] of [
    ['bom.xlsx', 'too large to view'],
    ['khoá.xlsx', 'password-protected'],
    ['hỏng.xlsx', "can't be read in the app"],
    ['hỏng.ods', "can't be read in the app"],
  ] as const) {
    await show(name);
    await page.locator('.fv-card').getByText(reason).waitFor();
  }
});

test('a workbook that others have saved is read on where one was', skip, async t => {
  const rows = Array.from({ length: 300 }, (_, r) => `<row><c><v>${r + 1}</v></c></row>`);
  const { page, active } = await openSheet(t, { sheet: `<sheetData>${rows.join('')}</sheetData>` });
  await page.locator('.xr-vp').evaluate(window => window.scrollTo(0, 3000));
  await page.locator('.xr-c', { hasText: /^160$/ }).click();
  const around = page.locator('#viewer');
  await around.evaluate(viewer => {
    // As in a small window, which doesn't hold all of a document.
    viewer.style.overflow = 'auto';
    (viewer.firstElementChild as HTMLElement).style.height = '120vh';
    touch([...shelf.keys()].at(-1)!);
    return handle.checkChanged();
  });
  await page.locator('.xr-c', { hasText: /^160$/ }).waitFor();
  assert.equal(await active(), 'A160: 160');
  assert.equal(await page.locator('.xr-vp').evaluate(window => window.scrollTop), 3000);
  assert.equal(await around.evaluate(viewer => viewer.scrollTop), 0);
});

test('without a sheet to show, the plain cells are there, and can be edited', skip, async t => {
  const hidden = `<workbook xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main" xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"><sheets><sheet name="Một" sheetId="1" state="hidden" r:id="r1"/></sheets></workbook>`;
  const far = '<row r="90"><c r="AZ90"><v>7</v></c></row></sheetData>';
  const sheet = `<cols><col min="2" max="2" width="10" customWidth="1"/></cols>${ROWS.replace('</sheetData>', far)}`;
  const { page, press, part } = await openSheet(t, { sheet, parts: [['xl/workbook.xml', hidden]] });
  await page.getByText('Quick preview').waitFor();
  const date = page.locator('.fv-gc', { hasText: '05/01/2024' });
  assert.ok(await date.evaluate(cell => cell.scrollWidth <= cell.clientWidth), 'seen whole');
  await date.click();
  await press('Control+End');
  const last = (await page.locator('.fv-gc', { hasText: /^7$/ }).boundingBox())!;
  assert.ok(last.x > 0 && last.x + last.width <= page.viewportSize()!.width, 'all columns can be reached');
  await press('Control+Home');
  await page.locator('.fv-gc', { hasText: '3,001.00' }).click();
  await page.evaluate(() =>
    addEventListener('copy', ({ clipboardData }) =>
      Object.assign(globalThis, { copied: clipboardData!.getData('text/html') }),
    ),
  );
  await press('Control+c');
  const copied: string = await page.evaluate(() => (globalThis as any).copied);
  assert.match(copied, / sdval="3001"/, 'the result of a formula, and not its text');
  await page.evaluate(() => handle.setEditing(true));
  await date.click();
  await page.keyboard.type('31/12/2024');
  for (const value of '12') {
    await press('Enter', 'Control+End'); // there is always room behind what was typed
    await page.keyboard.type(value);
  }
  await press('Enter', 'Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await saved(page);
  assert.match(
    await part('xl/worksheets/sheet1.xml'),
    /<c r="B2" s="1"><v>45657<\/v><\/c>.*<c r="BE120"><v>1<.*<c r="BJ150"><v>2</s,
  );
});

test('a view that cannot be opened again shows what was saved', skip, async t => {
  const { page, press, active, cells } = await openSheet(t, { sheet: ROWS });
  await page.evaluate(() => handle.setEditing(true));
  await page.locator('.xr-c', { hasText: 'Bình' }).click();
  await page.keyboard.type('Bảo');
  await press('Enter');
  await page.evaluate(() => {
    const { writeBinary } = api;
    // What arrives back in the view is no workbook any more.
    api.writeBinary = async (name, data, expected) => {
      const answer = await writeBinary!(name, data.slice(), expected);
      data.fill(0);
      return answer;
    };
  });
  await press('Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await saved(page);
  await page.waitForTimeout(100);
  assert.ok((await cells()).includes('Bảo'));
  await press('ArrowUp');
  assert.equal(await active(), 'A3: Bảo');
});

test('an amount that its column has no room for is told in full', skip, async t => {
  const row = (r: number, cell: string) => `<row r="${r}">${cell}</row>`;
  const cells = [
    '<c r="A1"><v>2730000000</v></c>',
    '<c r="A2"><f>A1/8</f><v>341250000.5</v></c>',
    '<c r="A3" s="2"><f>A1*1</f><v>2730000000</v></c>',
    '<c r="A4" s="4"><v>12730000</v></c>',
    '<c r="A5" s="5"><v>1250000</v></c>',
    '<c r="A6"><v>12</v></c>',
  ];
  const {
    page,
    press,
    cells: seen,
  } = await openSheet(t, {
    sheet: `<sheetData>${cells.map((cell, i) => row(i + 1, cell)).join('')}</sheetData>`,
  });
  await page.locator('.xr-x').first().click();
  for (const told of [
    '2,730,000,000',
    '341,250,000.5',
    '2,730,000,000.00',
    '12,730,000',
    '$1,250,000.00',
    '',
  ]) {
    await eventually(async () => assert.equal(await page.locator('.xr-info').innerText(), told));
    await press('ArrowDown');
  }
  assert.deepEqual((await seen()).slice(-3), ['12730000', '1250000', '12'], 'at least its digits are shown');
});

test('row numbers and column letters are whole however small a sheet is shown', skip, async t => {
  for (const zoom of [80, 67, 40]) {
    const { page } = await openSheet(t, {
      sheet: `<sheetViews><sheetView zoomScale="${zoom}"/></sheetViews><sheetData><row r="1000"><c r="A1000"><v>1</v></c></row></sheetData>`,
    });
    await page.locator('.xr-h', { hasText: /^1$/ }).waitFor();
    const cut = await page.locator('.xr-h').evaluateAll(heads =>
      heads
        .filter(head => {
          const text = document.createRange();
          text.selectNodeContents(head);
          const [inner, outer] = [text.getBoundingClientRect(), head.getBoundingClientRect()];
          const offCentre = inner.top + inner.bottom - outer.top - outer.bottom;
          return Math.abs(offCentre) > 2 || inner.width > outer.width;
        })
        .map(head => head.textContent),
    );
    assert.deepEqual(cut, [], `at ${zoom} %`);
  }
});

test('a column grows with its numbers until somebody chooses its width', skip, async t => {
  const { page, press, paste, cells, part } = await openSheet(t, {
    sheet:
      '<cols><col min="4" max="4" width="9" customWidth="1"/></cols><sheetData><row r="2"><c r="C2"><f>A1*10</f><v>0</v></c></row></sheetData>',
  });
  const widths = () =>
    page
      .locator('.xr-h', { hasText: /^[A-D]$/ })
      .evaluateAll(heads => heads.map(head => (head as HTMLElement).offsetWidth));
  const shows = (...texts: string[]) => eventually(async () => assert.deepEqual(await cells(), texts));
  await page.evaluate(() => handle.setEditing(true));
  await press('Control+Home');
  const before = await widths();
  await paste('350.000.000\t0071001234567\t\t350.000.000');
  const pasted = ['350,000,000', '0071001234567', '3.500E+08'];
  await shows(...pasted, '3500000000');
  assert.deepEqual(
    (await widths()).map((width, c) => width > before[c]!),
    [true, true, true, false],
  );
  await press('Control+z');
  await shows('0');
  assert.deepEqual(await widths(), before);
  await press('Control+y', 'Control+Home', 'ArrowRight', 'ArrowRight');
  await page.keyboard.type('=A1*100');
  await press('Enter');
  const typed = pasted.toSpliced(2, 0, '35,000,000,000');
  await shows(...typed, '3500000000');
  const grown = await widths();
  await press('Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await saved(page);
  await page.waitForFunction(() => !document.querySelector('.xr-ed')); // read again from the file
  await shows(...typed, '3500000000');
  assert.deepEqual(await widths(), grown);
  assert.match(
    await part('xl/worksheets/sheet1.xml'),
    /<cols>(?:<col [^>]*bestFit="1"[^>]*>){3}<col min="4" max="4" width="9" customWidth="1"\/><\/cols>/,
  );
});
