import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withoutBrowser } from '../../../test/kit/browser.ts';
import { eventually } from '../../../test/kit/eventually.ts';
import { openSheet, ROWS, twoSheets } from '../../../test/kit/sheet.ts';
import { compose, interrupt, saved } from '../../../test/kit/viewer.ts';

const skip = { skip: withoutBrowser };

test('cells are edited by keyboard and input method, and only they are written', skip, async t => {
  const sheet = await openSheet(t, { sheet: ROWS });
  const { page, press, active, cells, part } = sheet;
  await page.locator('.xr-c', { hasText: 'Tên' }).click();
  assert.equal(await active(), 'A1: Tên');
  await press('x', 'F2', 'Delete');
  assert.equal(
    await page.evaluate(() => handle.isDirty()),
    false,
    'nothing is edited while it is only shown',
  );
  await page.evaluate(() => handle.setEditing(true));
  await page.evaluate(() =>
    addEventListener('contextmenu', event => {
      document.body.dataset.menu = event.defaultPrevented ? 'none' : 'of the browser'; // which loads the page anew
    }),
  );
  await press('ContextMenu');
  await page.locator('[data-menu="none"]').waitFor({ state: 'attached', timeout: 10_000 });

  // Looking at a text with two lines leaves it alone.
  await press('ArrowDown', 'F2', 'Enter');
  assert.equal(await active(), 'A3: Bình');
  assert.equal(await page.evaluate(() => handle.isDirty()), false);

  // An input method writes into the chosen cell from its first letter on.
  await compose(sheet, 'd', 'đ', 'đư', 'được');
  assert.equal(await active(), 'A3: được');
  await press('Alt+Enter', '!');
  assert.equal(await active(), 'A3: được ↵ !');
  await press('Tab');
  await page.keyboard.type('6/1/2024');
  await press('Enter');
  await page.locator('.xr-c', { hasText: 'Lương' }).dblclick();
  await page.keyboard.type(' (đ)');
  await press('Escape', 'ArrowDown');
  await page.keyboard.type('=SUM(1×2)');
  await page.evaluate(() => document.activeElement!.dispatchEvent(new FocusEvent('blur'))); // another window is used
  await press('Enter');
  await page.getByText("can't be read").waitFor();
  // Who hasn't seen it goes on in the next cells.
  await press('5', 'Enter');
  await page.locator('.xr-c', { hasText: '=SUM(1×2)' }).click();
  await page.getByText("can't be read").waitFor();
  await press('ArrowDown');
  assert.equal(await active(), 'C3: 5');
  await press('Control+z', 'ArrowUp', 'F2', 'End', 'ArrowLeft', 'ArrowLeft', 'Backspace');
  await page.keyboard.type(',');
  await press('Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).waitFor();
  await press('Control+s', 'Tab', 'Enter'); // without the first the Tab key would go on in the sheet
  await saved(page);
  await page.waitForFunction(() => !document.querySelector('.xr-ed')); // read again from the file
  assert.deepEqual(await cells(), [
    'Tên',
    'Ngày vào',
    'Lương',
    'Hai\ndòng',
    '05/01/2024',
    '3.00',
    'được !',
    '06/01/2024',
    '6.00',
  ]);
  assert.equal(await active(), 'C2: =SUM(1,2)');

  // Undo on a chosen cell leaves alone what was typed elsewhere in the window.
  await page.evaluate(() => document.querySelector('#viewer')!.prepend(document.createElement('input')));
  await page.locator('#viewer > input').fill('tìm');
  await page.locator('.xr-c').first().click();
  await press('Control+z', 'Control+z', 'F2', 'Control+z', 'Escape');
  assert.equal(await page.locator('#viewer > input').inputValue(), 'tìm');
  await page.evaluate(() => document.querySelector('#viewer > input')!.remove());
  const xml = await part('xl/worksheets/sheet1.xml');
  const kept = ROWS.split('\n').filter((_, i) => i === 1 || i === 2);
  assert.ok(xml.includes(kept[0]!.trim()), 'the first row is as it was');
  assert.ok(xml.includes('<c r="B3" s="1"><v>45297</v></c>'), 'a date lies where a date belongs');
  assert.ok(xml.includes('<c r="C2" s="2"><f>SUM(1,2)</f><v>3</v></c>'));
  assert.ok(xml.includes('<c r="C3" s="2"><f>C2*2</f><v>6</v></c>'), 'and what hangs on it');

  // A save ends a number that is being typed, and the next key begins anew. The arrows end what typing began.
  await press('Control+Home', 'ArrowRight', 'ArrowRight', 'ArrowDown', 'ArrowDown', 'ArrowDown');
  const written = () => page.waitForFunction(() => told.some(([news]) => news === 'saved'));
  await page.keyboard.type('1');
  await interrupt(page);
  await page.keyboard.type('1');
  await page.evaluate(() => told.splice(0));
  await press('Control+s');
  await written();
  await page.keyboard.type('7');
  await press('ArrowDown');
  for (const key of ['1', 'Tab', '2', 'Tab', '3', 'Enter', '4', 'ArrowRight', '6', 'F2', 'ArrowLeft', '5'])
    await press(key);
  await press('Enter', 'ArrowUp', 'ArrowUp');
  assert.equal(await active(), 'D5: 2');
  await press('Control+s');
  await saved(page);
  await page.waitForFunction(() => !document.querySelector('.xr-ed')); // the save ends when the file was read again
  const typed = [...(await part('xl/worksheets/sheet1.xml')).matchAll(/r="([C-E][4-6])"[^>]*><v>(\d+)/g)];
  assert.deepEqual(
    typed.map(([, ref, value]) => `${ref}=${value}`),
    ['C4=7', 'C5=1', 'D5=2', 'E5=3', 'C6=4', 'D6=56'],
  );

  // What is typed while a save is at work is neither lost nor taken for saved.
  await press('Control+Home');
  await page.keyboard.type('Họ tên');
  await press('Enter');
  await page.evaluate(() => {
    const { writeBinary } = api;
    api.writeBinary = async (...file) => {
      api.writeBinary = writeBinary;
      await new Promise(done => {
        Object.assign(globalThis, { goOn: done });
      });
      return writeBinary!(...file);
    };
    void handle.save();
  });
  await page.waitForFunction(() => 'goOn' in globalThis);
  await press('ArrowUp');
  await page.keyboard.type('Tên');
  await press('Enter');
  await page.keyboard.type('dở');
  await page.evaluate(() => {
    told.splice(0);
    (globalThis as any).goOn();
  });
  await written();
  await page.keyboard.type(' dang');
  await press('Enter');
  assert.ok((await cells()).includes('dở dang'));
  assert.match(await part('xl/worksheets/sheet1.xml'), /Họ tên/);
  await press('Control+s');
  await saved(page);
  assert.match(await part('xl/worksheets/sheet1.xml'), />Tên<.*>dở dang</s);

  // A cell that is still open after a save gets back what it held before.
  await press('Control+Home');
  await page.keyboard.type('Sai');
  await press('Control+s');
  await saved(page);
  await press('Control+z');
  await eventually(async () => assert.equal(await active(), 'A1: Tên'));

  // An amount keeps its groups, and the cell whatever else it looks like.
  await press('ArrowDown');
  await page.keyboard.type('1,500');
  await press('Enter');
  assert.ok((await cells()).includes('1,500'));
  await press('Control+s');
  await saved(page);
  await page.waitForFunction(() => !document.querySelector('.xr-ed'));
  assert.ok((await cells()).includes('1,500'));
  assert.match(
    await part('xl/styles.xml'),
    /<xf [^>]*numFmtId="3"[^>]*><alignment wrapText="1"\/><\/xf><\/cellXfs>/,
  );
});

test('what is typed into the bar goes into the cell', skip, async t => {
  const { page, press, active, cells } = await openSheet(t, { sheet: ROWS });
  const bar = page.locator('.xr-fval');
  const clickAt = (x: number) => page.locator('.xr-fbar').click({ position: { x, y: 18 } });
  await page.locator('.xr-c', { hasText: 'Bình' }).click();
  const { x } = (await bar.boundingBox())!;
  await clickAt(x + 300);
  await press('x');
  assert.equal(await active(), 'A3: Bình');
  await page.evaluate(() => handle.setEditing(true));
  await clickAt(x + 300);
  await page.keyboard.type(' An');
  await clickAt(x + 13); // before the first letter
  await page.keyboard.type('Lê ');
  assert.equal(await active(), 'A3: Lê Bình An');
  await bar.dblclick();
  await page.keyboard.type('!');
  await press('Enter');
  assert.ok((await cells()).some(text => /^Lê Bình.*!/.test(text)));
  assert.equal(await active(), 'A4: ');
  await clickAt(x + 300); // an empty one
  await page.keyboard.type('mới');
  await press('Enter');
  assert.ok((await cells()).includes('mới'));
});

test("what is typed on a cell's name goes into no cell", skip, async t => {
  const { page, put, show, press } = await openSheet(t, { sheet: ROWS });
  await put('a.csv', 'Tên\nBình\n');
  // Around a document, a click leads the keyboard back into it.
  await page.evaluate(() =>
    document.querySelector('#viewer')!.addEventListener('click', () => {
      if (document.activeElement === document.body) document.querySelector<HTMLElement>('.fv-root')!.focus();
    }),
  );
  for (const [cell, name] of [
    ['.xr-c', '.xr-name'],
    ['.fv-gc', '.fv-fref'],
  ] as const) {
    await page.evaluate(() => handle.setEditing(true));
    await page.locator(cell, { hasText: 'Bình' }).click();
    await page.locator(name).click();
    await press('M', '4', 'Enter');
    await page.getByText('which cell is chosen').last().waitFor();
    assert.equal(await page.evaluate(() => handle.isDirty()), false);
    await press('ArrowDown');
    await page.keyboard.type('An');
    await press('Enter');
    assert.equal(await page.evaluate(() => handle.isDirty()), true);
    await show('a.csv');
  }
});

test('what a cell refuses keeps the workbook from being saved', skip, async t => {
  const { page, press, active, cells, part } = await openSheet(t, {
    sheet:
      '<sheetData><row r="1"><c r="A1"><v>50</v></c></row><row r="2"><c r="A2"><v>250</v></c></row><row r="3"><c r="A3"><f>SUM(A1:A2)</f><v>300</v></c></row></sheetData>',
  });
  const banner = page.locator('.fv-root', { hasText: 'A2: ' });
  await page.evaluate(() => handle.setEditing(true));
  await press('Control+Home', 'ArrowDown');
  for (const [text, reason] of [
    ['=SUM(A1:A2)', 'counts its own cell'],
    ['+SUM(A1:A2)', 'counts its own cell'],
    ['=A1+500.000', 'not 500.000'],
  ] as const) {
    await page.keyboard.type(text);
    await press('Control+s');
    const save = page.getByRole('button', { name: 'Save anyway' });
    if (text === '=SUM(A1:A2)') await save.click();
    await banner.filter({ hasText: reason }).waitFor();
    assert.equal(await active(), `A2: ${text}`);
    assert.match(await part('xl/worksheets/sheet1.xml'), /<v>250</);
    await eventually(async () =>
      assert.deepEqual(await cells(), ['50', text, '#VALUE!'], 'no total leaves it out'),
    );
    await press('Enter', 'ArrowUp', 'Delete');
    assert.equal(await banner.count(), 0);
  }
  await page.keyboard.type('=SUM(A1:A1)');
  await press('Control+s');
  await saved(page);
  assert.match(await part('xl/worksheets/sheet1.xml'), /SUM\(A1:A1\)/);
  assert.deepEqual(await cells(), ['50', '50', '100']);
});

test('a faulty formula stays one where it is filled in, and a save leads to it', skip, async t => {
  const { page, press, active, cells } = await openSheet(t, {
    sheet: '<sheetData><row r="1"><c r="A1"><v>50</v></c></row></sheetData>',
    parts: twoSheets('<sheetData/>'),
  });
  await page.evaluate(() => handle.setEditing(true));
  await press('Control+Home', 'ArrowRight', 'Shift+ArrowDown');
  await page.keyboard.type('=A1*');
  await press('Control+Enter');
  assert.deepEqual(await cells(), ['50', '=A1*', '=A2*']);
  await press('Delete', 'Control+z', 'ArrowUp', 'Delete');
  await page.getByRole('tab', { name: 'Hai' }).click();
  await press('Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await page.locator('.fv-root', { hasText: "Một!B2: This formula can't be read" }).waitFor();
  await page.getByRole('button', { name: 'Go to cell' }).click();
  await eventually(async () => assert.equal(await active(), 'B2: =A2*'));
  await press('F2', '2', 'Control+s');
  await saved(page);
});

test('whoever closes a circle of formulas hears of it, and why there is no total', skip, async t => {
  const { page, press, cells, active } = await openSheet(t, {
    sheet:
      '<sheetData><row r="1"><c r="A1"><v>50</v></c></row><row r="2"><c r="A2"><v>1</v></c></row><row r="3"><c r="A3"><f>SUM(A1:A2)</f><v>51</v></c></row><row r="4"><c r="A4"><f>A3*2</f><v>102</v></c></row><row r="5"><c r="A5"><f>INDEX(A3:A4,1)</f><v>51</v></c></row></sheetData>',
  });
  const bar = page.locator('.xr-info');
  const blame = bar.filter({ hasText: 'in a circle' });
  await page.evaluate(() => handle.setEditing(true));
  await press('Control+Home', 'ArrowDown');
  await page.keyboard.type('=A3*2%');
  await press('Enter');
  await blame.waitFor();
  assert.deepEqual(await cells(), ['50', '…', '…', '…', '…']);
  await press('ArrowDown'); // what hangs on the circle
  await blame.waitFor();
  await press('ArrowUp', 'ArrowUp', '2', 'Enter');
  await blame.waitFor({ state: 'detached' });
  assert.equal(await active(), 'A3: =SUM(A1:A2)');
  await eventually(async () => assert.deepEqual(await cells(), ['50', '2', '52', '104', '52']));
  // Whoever numbers rows so counts no cell.
  await press('Control+Home', 'ArrowRight');
  await page.keyboard.type('=ROWS(B$1:B1)');
  await press('Enter', 'ArrowUp');
  await bar.filter({ hasText: 'another app' }).waitFor();
});

test('a circle that the workbook allows has a result in other programs', skip, async t => {
  const { page, press, active } = await openSheet(t, {
    workbook: '<calcPr iterate="1"/>',
    sheet:
      '<sheetData><row r="1"><c r="A1"><v>50</v></c></row><row r="2"><c r="A2"><f>A1*10%</f><v>5</v></c></row></sheetData>',
  });
  await page.evaluate(() => handle.setEditing(true));
  await press('Control+Home');
  await page.keyboard.type('=50-A2');
  await press('Enter');
  await page.locator('.xr-info', { hasText: 'another app' }).waitFor();
  await page.keyboard.type('=IF(A1,A2,NOW())'); // when that was entered
  await press('Enter');
  assert.match(await active(), /^A3/);
});

test(
  'a number that is completed keeps its decimal sign, and one that is typed anew brings its own',
  skip,
  async t => {
    const { page, press, cells } = await openSheet(t, { sheet: '<sheetData/>' });
    await page.evaluate(() => handle.setEditing(true));
    await press('Control+Home');
    await page.keyboard.type('24,5');
    await press('Enter', 'ArrowUp', 'F2', '2', '5', 'Enter');
    await page.keyboard.type('24,525');
    await press('Enter');
    assert.deepEqual(await cells(), ['24.525', '24,525']);
  },
);

test('whoever has marked the cells to be filled stays in them', skip, async t => {
  const { page, press, active } = await openSheet(t, {
    sheet:
      '<cols><col min="2" max="2" hidden="1"/></cols><sheetData><row r="4"><c r="A4"><v>9</v></c><c r="D4"><f>A4</f><v>9</v></c></row></sheetData><mergeCells><mergeCell ref="A2:C2"/></mergeCells>',
  });
  await page.evaluate(() => handle.setEditing(true));
  /** What each cell says in which the keys have led. */
  const fill = async (key: string, texts: string) => {
    await press('Control+Home', 'Shift+ArrowRight', 'Shift+ArrowDown', 'Shift+ArrowDown');
    for (const text of texts) await press(text, key);
    const filled: string[] = [];
    for (const _ of texts) {
      filled.push(await active());
      await press(key);
    }
    return filled;
  };
  // Past the hidden column and the merged cells, and from the end to the beginning.
  assert.deepEqual(await fill('Tab', '12345'), ['A1: 1', 'C1: 2', 'A2: 3', 'A3: 4', 'C3: 5']);
  assert.deepEqual(await fill('Enter', '12345'), ['A1: 1', 'A2: 2', 'A3: 3', 'C1: 4', 'C3: 5']);
  await press('Shift+Enter', 'Shift+Tab');
  assert.equal(await active(), 'A3: 3');
  // An arrow leaves them, and then Tab leads on along the row.
  await press('ArrowRight', 'Tab', 'Tab');
  assert.equal(await active(), 'E3: ');
});

test('whoever goes down a column through merged cells stays in it', skip, async t => {
  const merged = '<mergeCells><mergeCell ref="B2:C3"/></mergeCells>';
  const { page, press, active } = await openSheet(t, { sheet: `${ROWS}${merged}` });
  await page.locator('.xr-c', { hasText: 'Lương' }).click();
  for (const [key, cell] of [
    ['ArrowDown', 'B2'],
    ['Enter', 'C4'],
    ['ArrowUp', 'B2'],
    ['ArrowUp', 'C1'],
  ] as const) {
    await press(key);
    assert.match(await active(), new RegExp(`^${cell}:`), key);
  }
});

test('one text fills all chosen cells at once', skip, async t => {
  const { page, press, active, cells } = await openSheet(t, {
    sheet:
      '<sheetData><row r="1"><c r="A1"><v>10</v></c></row><row r="2"><c r="A2"><v>20</v></c></row><row r="3"><c r="A3"><v>30</v></c></row></sheetData>',
  });
  await page.evaluate(() => handle.setEditing(true));
  await press('Control+Home', 'ArrowRight', 'Shift+ArrowDown', 'Shift+ArrowDown', '8', '%', 'Control+Enter');
  assert.deepEqual(await cells(), ['10', '8%', '20', '8%', '30', '8%']);
  await press('Delete');
  await page.keyboard.type('=A1/2');
  await press('Control+Enter');
  await eventually(async () => assert.deepEqual(await cells(), ['10', '5', '20', '10', '30', '15']));
  assert.equal(await active(), 'B1: =A1/2');
  await press('Control+z');
  assert.deepEqual((await cells()).sort(), ['10', '20', '30']);
  // It means the same in all, whatever stands above them.
  await press('Control+Home', 'ArrowRight', 'ArrowRight');
  await page.keyboard.type('1500');
  await press('Enter', 'Shift+ArrowRight');
  await page.keyboard.type('2,500');
  await press('Control+Enter');
  assert.deepEqual(await cells(), ['10', '1500', '20', '2,500', '2,500', '30']);
});

test('a typed day is seen in a column of usual width', skip, async t => {
  const { page, press, cells } = await openSheet(t, {
    sheet: '<cols><col min="1" max="1" width="9.14" customWidth="1"/></cols><sheetData/>',
  });
  await page.evaluate(() => handle.setEditing(true));
  await press('Control+Home');
  for (const day of ['30/12/27', '29/12/2027']) {
    await page.keyboard.type(day);
    await press('Enter');
  }
  assert.deepEqual(await cells(), ['30/12/27', '29/12/27']);
});

test('what is taken back after a save looks as it did before', skip, async t => {
  const { page, press, cells } = await openSheet(t, {
    sheet: '<sheetData><row r="1"><c r="A1"><v>5</v></c></row></sheetData>',
  });
  await page.evaluate(() => handle.setEditing(true));
  await press('Control+Home', '8', '%', 'Enter', 'Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await saved(page);
  await page.waitForFunction(() => !document.querySelector('.xr-ed'));
  assert.deepEqual(await cells(), ['8%']);
  await press('Control+z');
  await eventually(async () => assert.deepEqual(await cells(), ['5']));
});

test('a typed day stays one where a workbook has no formats', skip, async t => {
  const { page, press, cells } = await openSheet(t, { styles: '' });
  await page.evaluate(() => handle.setEditing(true));
  await press('Control+Home');
  for (const text of ['15/6/2026', '8:30']) {
    await page.keyboard.type(text);
    await press('Enter');
  }
  await press('Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await saved(page);
  await page.waitForFunction(() => !document.querySelector('.xr-ed'));
  assert.deepEqual(await cells(), ['15/6/2026', '8:30']);
});

test('cells that are clicked on while a formula is typed become part of it', skip, async t => {
  const row = (r: number) => `<row r="${r}"><c r="A${r}"><v>${r}1</v></c><c r="B${r}"><v>${r}2</v></c></row>`;
  const total = '<row r="4"><c r="A4"><f>ROUND(A1,0)</f><v>11</v></c></row>';
  const { page, press, active } = await openSheet(t, {
    sheet: `<sheetData>${row(1)}${row(2)}${row(3)}${total}</sheetData>`,
  });
  await page.evaluate(() => handle.setEditing(true));
  const cell = (content: string) => page.locator('.xr-c', { hasText: content }).first();
  await cell('11').click();
  await press('Control+ArrowDown');
  await page.keyboard.type('=');
  await cell('12').click();
  await cell('22').click(); // that one was meant
  assert.equal(await active(), 'A4: =B2');
  await page.keyboard.type('*SUM(');
  await cell('11').hover();
  await page.mouse.down();
  await cell('32').hover();
  await page.mouse.up();
  await page.keyboard.type(',');
  await page.locator('.xr-h', { hasText: 'C' }).click();
  assert.equal(await active(), 'A4: =B2*SUM(A1:B3,C:C');
  // Where no cell can stand, it has ended.
  await page.keyboard.type('/2');
  await cell('11').click();
  assert.equal(await active(), 'A1: 11');
  await press('Control+ArrowDown');
  assert.equal(await active(), 'A4: =B2*SUM(A1:B3,C:C/2)');
  // The arrows choose cells, too.
  await press('=', 'ArrowUp', 'ArrowUp', '*', 'ArrowRight', 'Shift+ArrowUp', 'Enter');
  await press('ArrowUp');
  assert.equal(await active(), 'A4: =A2*B3:B4');

  // Shift goes on to this cell, and Ctrl adds it.
  await page.keyboard.type('=SUM(');
  await cell('12').click();
  await cell('32').click({ modifiers: ['Shift'] });
  await cell('31').click({ modifiers: ['Control'] });
  await cell('21').click({ modifiers: ['Shift'] });
  assert.equal(await active(), 'A4: =SUM(B1:B3,A2:A3');
  // F4 tells what stays the same in a copy.
  const fixed: string[] = [];
  for (let i = 0; i < 4; i++) {
    await press('F4');
    fixed.push((await active()).slice('A4: =SUM(B1:B3,'.length));
  }
  assert.deepEqual(fixed, ['$A$2:$A$3', 'A$2:A$3', '$A2:$A3', 'A2:A3']);
  await press('F4');
  await cell('11').click(); // that one was meant
  await press(')', 'F2', 'Home', 'ArrowRight', 'F4', 'End', 'ArrowLeft', 'F4', 'Enter', 'ArrowUp');
  assert.equal(await active(), 'A4: =SUM(B1:B3,$A$1)');
  // What was typed by hand stays, even if it was picked for the formula before.
  await page.keyboard.type('=SUM(B1:B3,$A$1');
  await cell('21').click();
  assert.equal(await active(), 'A2: 21');
});

test('a formula goes on with the cells of another sheet, and ends on its own', skip, async t => {
  const row = (r: number) => `<row r="${r}"><c r="A${r}"><v>${r}1</v></c><c r="B${r}"><v>${r}2</v></c></row>`;
  const debts = twoSheets(`<sheetData>${row(1)}${row(2)}${row(3)}</sheetData>`);
  const { page, press, active, cells } = await openSheet(t, {
    sheet: '<sheetData><row r="1"><c r="A1"><v>5</v></c><c r="B1"><v>7</v></c></row></sheetData>',
    parts: debts.map(([path, content]) => [path, String(content).replace('"Hai"', '"Công nợ"')]),
  });
  await page.evaluate(() => handle.setEditing(true));
  const cell = (content: string) => page.locator('.xr-c', { hasText: content }).first();
  const openTab = async (name: string, seen: string) => {
    await page.getByRole('tab', { name }).click();
    await cell(seen).waitFor();
  };
  const debtsNow = ['11', '12', '21', '22', '31', '32'];

  await cell('7').click();
  await press('ArrowDown');
  await page.keyboard.type('=SUM(');
  await openTab('Công nợ', '11');
  await cell('12').hover();
  await page.mouse.down();
  await cell('32').hover();
  await page.mouse.up();
  await page.keyboard.type(')+');
  await cell('21').click();
  await page.keyboard.type('*');
  await press('ArrowDown');
  assert.deepEqual(await cells(), debtsNow);
  // Enter leads on below the formula, and so does whatever is typed next.
  await press('Enter', '8', 'Enter', 'ArrowUp', 'ArrowUp');
  assert.equal(await active(), "B2: =SUM('Công nợ'!B1:B3)+'Công nợ'!A2*'Công nợ'!A2");
  await eventually(async () => assert.deepEqual(await cells(), ['5', '7', '507', '8']));

  // Back on its own sheet it goes on there.
  await press('Backspace', '=');
  await openTab('Công nợ', '11');
  await cell('22').click();
  await press('-');
  await openTab('Một', '5');
  await cell('5').click();
  await press('Tab', 'ArrowLeft');
  assert.equal(await active(), "B2: ='Công nợ'!B2-A1");

  // Given up there, or unfinished, it changes neither sheet.
  await press('=');
  await openTab('Công nợ', '11');
  await cell('22').click();
  await press('Escape');
  assert.equal(await active(), "B2: ='Công nợ'!B2-A1");
  await page.keyboard.type('="');
  await page.getByRole('tab', { name: 'Công nợ' }).click();
  await page.getByText('without its partner').waitFor();
  await press('Escape');
  await openTab('Công nợ', '11');
  assert.deepEqual(await cells(), debtsNow);

  // A save in the midst of it puts it where it belongs, however it has begun.
  await openTab('Một', '5');
  await press('Backspace', '+');
  await openTab('Công nợ', '11');
  await cell('22').click();
  await press('Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await saved(page);
  await press('Enter');
  await openTab('Một', '5');
  await eventually(async () => assert.deepEqual(await cells(), ['5', '7', '22', '8']));
  await openTab('Công nợ', '11');
  assert.deepEqual(await cells(), debtsNow);
});

test('what is typed while another sheet is being read goes into no cell', skip, async t => {
  const { page, press, active, cells } = await openSheet(t, {
    sheet: ROWS,
    parts: twoSheets(ROWS.replaceAll('Tên', 'Hai')),
  });
  await page.evaluate(() => handle.setEditing(true));
  await page.locator('.xr-c', { hasText: 'Tên' }).click();
  const before = await cells();
  await page.evaluate(() => {
    const key = { key: 'PageDown', ctrlKey: true, bubbles: true };
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', key));
    document.execCommand('insertText', false, 'lạc');
  });
  await page.locator('.xr-c', { hasText: /^Hai$/ }).waitFor();
  await press('Enter', 'Control+PageUp');
  await page.locator('.xr-c', { hasText: 'Tên' }).waitFor();
  assert.deepEqual(await cells(), before);
  assert.equal(await page.evaluate(() => handle.isDirty()), false);

  // After a click on a tab or on the zoom the keys go on in the cells, and a sheet in view stays where it is.
  await page.getByRole('tab', { name: 'Hai' }).click();
  await page.locator('.xr-c', { hasText: /^Hai$/ }).waitFor();
  await press('ArrowDown');
  await page.getByRole('tab', { name: 'Hai' }).click();
  await page.getByRole('button', { name: 'Zoom in' }).click();
  await press('ArrowRight');
  assert.equal(await active(), 'B3: ');

  // Whoever looks something up in another sheet goes on where this one was left.
  await press('Control+PageUp');
  await page.locator('.xr-c', { hasText: 'Tên' }).waitFor();
  await press('Control+PageDown');
  await page.locator('.xr-c', { hasText: /^Hai$/ }).waitFor();
  assert.equal(await active(), 'B3: ');
});

test(
  'what is taken back after a save has failed keeps the result that only others can find out',
  skip,
  async t => {
    const row =
      '<row r="1"><c r="A1"><f>WEBSERVICE("x")</f><v>42</v></c><c r="B1"><f>A1*2</f><v>84</v></c></row>';
    const { page, press, cells, part } = await openSheet(t, { sheet: `<sheetData>${row}</sheetData>` });
    await page.evaluate(() => {
      const { writeBinary } = api;
      api.writeBinary = async () => {
        api.writeBinary = writeBinary;
        return { ok: false, error: 'busy' };
      };
      handle.setEditing(true);
    });
    await press('Delete', 'Control+s');
    await page.getByRole('button', { name: 'Save anyway' }).click();
    await page.getByText('another app is using it').waitFor();
    await press('Control+z');
    await eventually(async () => assert.deepEqual(await cells(), ['42', '84']));
    assert.equal(await page.evaluate(() => handle.isDirty()), false);
    await press('ArrowDown');
    await page.keyboard.type('5');
    await press('Enter', 'Control+s');
    await saved(page);
    assert.ok((await part('xl/worksheets/sheet1.xml')).includes(row));
    assert.deepEqual(await cells(), ['42', '84', '5']);
  },
);

test('whoever types 45.200 is told that it is taken for 45.2, and 1.290.00 for no number', skip, async t => {
  const { page, press, paste } = await openSheet(t, {
    sheet: '<sheetData><row r="1"><c r="A1"><v>1</v></c></row></sheetData>',
  });
  await page.evaluate(() => handle.setEditing(true));
  await page.locator('.xr-c', { hasText: '1' }).click();
  const told = page.locator('.xr-info', { hasText: '45.200 has decimals here. For thousands, write 45200' });
  await page.keyboard.type('45.200');
  await press('Enter');
  await told.waitFor();
  await page.keyboard.type('45200');
  await press('Enter');
  await page.keyboard.type('1.250.000đ');
  await press('Enter');
  await eventually(async () =>
    assert.deepEqual(await page.locator('.xr-x').allTextContents(), ['45.2', '45200', '₫1,250,000']),
  );
  const isAmount = page.locator('.xr-info', { hasText: '12.500 is 12500 here. For decimals, write 12.5' });
  await press('ArrowRight');
  await paste('12.500\n3.250\n1.125');
  await isAmount.waitFor();
  await press('ArrowRight');
  await isAmount.waitFor({ state: 'hidden' });
  for (const [typed, told] of [
    ['2.375', '2.375 has decimals here. For thousands, write 2375'],
    ['1,250'],
    ['3,125', '3,125 is 3125 here. For decimals, write 3.1250'],
    ['350.000', '350.000 is 350000 here. For decimals, write 350'],
    ['7.125', '7.125 has decimals here. For thousands, write 7125'],
    ['10,500%', '10,500% is 10500% here. For decimals, write 10.5%'],
  ] as const) {
    await page.keyboard.type(typed);
    await press('Enter');
    await (told ? page.getByText(told, { exact: true }) : page.locator('.xr-info.flashed')).waitFor({
      state: told ? 'visible' : 'hidden',
    });
  }
  await page.keyboard.type('8h');
  await press('Enter');
  await page.getByText('To multiply hours by a rate, write 8').waitFor();
  for (const text of ['1.290.00', '1.290..000']) {
    await page.keyboard.type(text);
    await press('Enter');
    await page.getByText(`${text} isn't a number, so totals leave it out`).waitFor();
  }
});

test('whoever types days where the month comes first hears which ones they are', skip, async t => {
  const { page, press, cells } = await openSheet(t, {
    styles:
      '<numFmts><numFmt numFmtId="164" formatCode="mm/dd/yy"/></numFmts><cellXfs><xf/><xf numFmtId="164"/></cellXfs>',
    sheet: `<sheetData>${[1, 2, 3].map(r => `<row r="${r}"><c r="A${r}" s="1"><v>46481</v></c></row>`).join('')}</sheetData>`,
  });
  const info = page.locator('.xr-info');
  await page.evaluate(() => handle.setEditing(true));
  await press('Control+Home');
  await info.getByText('04/04/27').waitFor({ state: 'detached' }); // that is one day only
  await page.keyboard.type('12/01/2027');
  await press('Enter');
  await info.getByText('12/01/27 is 1 December: the month comes first here').waitFor();
  await page.keyboard.type('13/01/2027');
  await press('Enter');
  await page.getByText('Here the month comes first, as in 12/31').waitFor();
  await press('ArrowUp');
  await page.keyboard.type('01/13/2027');
  await press('Enter', 'ArrowUp', 'ArrowUp');
  await info.getByText('12/01/27 is 1 December').waitFor();
  // A new row goes on in the same way.
  await press('ArrowDown', 'ArrowDown', 'ArrowDown');
  await page.keyboard.type('13/01/2027');
  await press('Enter');
  await page.getByText('Here the month comes first').waitFor();
  await press('ArrowUp');
  await page.keyboard.type('02/01/2027');
  await press('Enter');
  await info.getByText('02/01/27 is 1 February').waitFor();
  assert.deepEqual(await cells(), ['12/01/27', '01/13/27', '04/04/27', '02/01/27']);
});
