import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withoutBrowser } from '../../../test/kit/browser.ts';
import { eventually } from '../../../test/kit/eventually.ts';
import { compose, interrupt, openViewer, saved } from '../../../test/kit/viewer.ts';
import { workbook } from '../../../test/kit/workbook.ts';
import { type PackagePart, RELATIONSHIPS, relationships } from '../../shared/office/package-parts.ts';
import { openZip } from '../../shared/office/zip.ts';
import { MIB } from '../../shared/units.ts';

const skip = { skip: withoutBrowser };

/** Dates follow the language, amounts have their own look, and one text has two lines. */
const STYLES =
  '<fonts><font><sz val="11"/><name val="Calibri"/></font></fonts><cellXfs><xf/><xf numFmtId="14"/><xf numFmtId="4"/><xf><alignment wrapText="1"/></xf><xf numFmtId="3"/><xf numFmtId="7"/></cellXfs>';
const text = (ref: string, content: string, more = '') =>
  `<c r="${ref}" t="inlineStr"${more}><is><t>${content}</t></is></c>`;
const ROWS = `<sheetData>
  <row r="1">${text('A1', 'Tên')}${text('B1', 'Ngày vào')}${text('C1', 'Lương')}</row>
  <row r="2">${text('A2', 'Hai\ndòng', ' s="3"')}<c r="B2" s="1"><v>45296</v></c><c r="C2" s="2"><v>1500.5</v></c></row>
  <row r="3">${text('A3', 'Bình')}<c r="B3" s="1"/><c r="C3" s="2"><f>C2*2</f><v>3001</v></c></row>
</sheetData>`;

const ROOT = `xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main" xmlns:r="${RELATIONSHIPS}"`;
/** The parts of a workbook with a second sheet, "Hai", that holds this. */
function twoSheets(second: string): PackagePart[] {
  return [
    [
      'xl/workbook.xml',
      `<workbook ${ROOT}><sheets><sheet name="Một" r:id="r1"/><sheet name="Hai" r:id="r4"/></sheets></workbook>`,
    ],
    relationships('xl/_rels/workbook.xml.rels', [
      ['r1', 'worksheet', 'worksheets/sheet1.xml'],
      ['r2', 'styles', 'styles.xml'],
      ['r4', 'worksheet', 'worksheets/sheet2.xml'],
    ]),
    ['xl/worksheets/sheet2.xml', `<worksheet ${ROOT}>${second}</worksheet>`],
  ];
}

let files = 0;
async function openSheet(t: Parameters<typeof openViewer>[0], content: Parameters<typeof workbook>[0]) {
  const viewer = await openViewer(t);
  const { page } = viewer;
  const name = `${++files}.xlsx`; // the page remembers of which file it has warned
  await viewer.put(name, await workbook({ styles: STYLES, ...content }));
  await viewer.show(name);
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  /** A text, and a table that comes with it. */
  const paste = (...copied: string[]) =>
    page.evaluate(copied => {
      const clipboardData = new DataTransfer();
      for (const [i, type] of ['text/plain', 'text/html'].entries())
        clipboardData.setData(type, copied[i] ?? '');
      document.activeElement!.dispatchEvent(
        new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
      );
    }, copied);
  return {
    ...viewer,
    press,
    paste,
    /** The active cell, and what the bar says of it. */
    active: () =>
      page.evaluate(() =>
        ['name', 'fval'].map(part => document.querySelector(`.xr-${part}`)!.textContent).join(': '),
      ),
    /** The texts in view, from above. Rows that had to wait for their turn are drawn last. */
    cells: () =>
      page.locator('.xr-x').evaluateAll(texts => {
        const rowOf = (text: Element) => text.closest('.xr-c')!.getBoundingClientRect().top;
        return texts.sort((a, b) => rowOf(a) - rowOf(b)).map(text => text.textContent);
      }),
    /** A part of the workbook as it's stored now. */
    async part(path: string) {
      const bytes = await page.evaluate(name => Array.from(shelf.get(name)!.data), name);
      const zip = openZip(Uint8Array.from(bytes));
      return zip.text(zip.entry(path)!);
    },
  };
}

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
  assert.equal(await active(), 'C2: =SUM(1×2)');
  await press('ArrowLeft', 'ArrowLeft', 'Backspace');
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
  await press('Control+z');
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
  await page.getByText('Đã gồm phụ cấp.').waitFor();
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
  await press('Backspace', 'Backspace', 'Backspace', 'Backspace', 'Enter');
  assert.equal(await blame.count(), 0);
  await page.locator('.xr-x', { hasText: '880,500' }).waitFor();
});

test('what a cell refuses keeps the workbook from being saved', skip, async t => {
  const { page, press, active, cells, part } = await openSheet(t, {
    sheet:
      '<sheetData><row r="1"><c r="A1"><v>50</v></c></row><row r="2"><c r="A2"><v>250</v></c></row></sheetData>',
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
    await press('Escape');
  }
  await page.keyboard.type('=SUM(A1:A1)');
  await press('Control+s');
  await saved(page);
  assert.match(await part('xl/worksheets/sheet1.xml'), /SUM\(A1:A1\)/);
  assert.deepEqual(await cells(), ['50', '50']);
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
  await page.keyboard.type('2.500');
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
  ] as const) {
    const before = await cells();
    await paste(list);
    const isNew = (text: string) => /\d/.test(text) && !before.includes(text);
    assert.deepEqual((await cells()).filter(isNew).sort(), [...expected].sort(), list);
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
  const { page, put, show, press, paste } = await openSheet(t, { sheet: ROWS });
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
  await show(`${files}.xlsx`);
  await page.evaluate(() => handle.setEditing(true));
  await page.mouse.click(600, 400);
  await paste(...copied);
  // The days are added, too.
  await page.getByText('Sum: 12,614,718').waitFor();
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
  await press('ArrowUp', 'Control+c');
  const other = await openSheet(t, { sheet: '<sheetData/>' });
  await other.page.evaluate(() => handle.setEditing(true));
  await other.press('Control+Home', 'Control+v');
  assert.equal(await other.active(), 'A1: 14', 'another workbook knows the result alone');
  await other.page.getByText('not the formulas').waitFor();
});

test('what is cut moves, and what is taken back can be made again', skip, async t => {
  const { page, press, active, cells } = await openSheet(t, {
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
});

test('what is cut moves whole where a workbook shows its plain cells', skip, async t => {
  const { page, press } = await openSheet(t, {
    sheet:
      '<sheetData><row r="1"><c r="A1"><v>2.123456789012</v></c><c r="B1"><f>A1*2</f><v>4</v></c></row></sheetData>',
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
});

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
  // Where no cell can stand it stays open, and says why.
  await page.keyboard.type('/2"');
  await cell('11').click();
  await page.getByText('without its partner').waitFor();
  await page.getByRole('tab', { name: 'Một' }).click();
  await press('Backspace');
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

test('whoever types 45.200 is told that it is taken for 45.2', skip, async t => {
  const { page, press, paste } = await openSheet(t, {
    sheet: '<sheetData><row r="1"><c r="A1"><v>1</v></c></row></sheetData>',
  });
  await page.evaluate(() => handle.setEditing(true));
  await page.locator('.xr-c', { hasText: '1' }).click();
  const told = page.locator('.xr-info', { hasText: '45.200 is 45.2 here. For thousands, write 45200' });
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
  await page.keyboard.type('1000');
  await press('Enter');
  await page.keyboard.type('12.500');
  await press('Enter');
  await isAmount.waitFor();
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
  await info.getByText('Here the month comes first, as in 12/31').waitFor();
  await press('Escape');
  await page.keyboard.type('01/13/2027');
  await press('Enter', 'ArrowUp', 'ArrowUp');
  await info.getByText('12/01/27 is 1 December').waitFor();
  // A new row goes on in the same way.
  await press('ArrowDown', 'ArrowDown', 'ArrowDown');
  await page.keyboard.type('13/01/2027');
  await press('Enter');
  await info.getByText('Here the month comes first').waitFor();
  await press('Escape');
  await page.keyboard.type('02/01/2027');
  await press('Enter');
  await info.getByText('02/01/27 is 1 February').waitFor();
  assert.deepEqual(await cells(), ['12/01/27', '01/13/27', '04/04/27', '02/01/27']);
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
