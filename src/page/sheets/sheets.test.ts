import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withoutBrowser } from '../../../test/kit/browser.ts';
import { compose, openViewer, saved } from '../../../test/kit/viewer.ts';
import { workbook } from '../../../test/kit/workbook.ts';
import { openZip } from '../../shared/office/zip.ts';

const skip = { skip: withoutBrowser };

/** Dates follow the language, amounts have their own look, and one text has two lines. */
const STYLES =
  '<fonts><font><sz val="11"/><name val="Calibri"/></font></fonts><cellXfs><xf/><xf numFmtId="14"/><xf numFmtId="4"/><xf><alignment wrapText="1"/></xf></cellXfs>';
const text = (ref: string, content: string, more = '') =>
  `<c r="${ref}" t="inlineStr"${more}><is><t>${content}</t></is></c>`;
const ROWS = `<sheetData>
  <row r="1">${text('A1', 'Tên')}${text('B1', 'Ngày vào')}${text('C1', 'Lương')}</row>
  <row r="2">${text('A2', 'Hai\ndòng', ' s="3"')}<c r="B2" s="1"><v>45296</v></c><c r="C2" s="2"><v>1500.5</v></c></row>
  <row r="3">${text('A3', 'Bình')}<c r="B3" s="1"/><c r="C3" s="2"><f>C2*2</f><v>3001</v></c></row>
</sheetData>`;

async function openSheet(t: Parameters<typeof openViewer>[0], content: Parameters<typeof workbook>[0]) {
  const viewer = await openViewer(t);
  const { page } = viewer;
  await viewer.put('a.xlsx', await workbook({ styles: STYLES, ...content }));
  await viewer.show('a.xlsx');
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  return {
    ...viewer,
    press,
    /** The active cell, and what the bar says of it. */
    active: () =>
      page.evaluate(() =>
        ['name', 'fval'].map(part => document.querySelector(`.xr-${part}`)!.textContent).join(': '),
      ),
    /** The texts in view. */
    cells: () => page.locator('.xr-x').allTextContents(),
    /** A part of the workbook as it's stored now. */
    async part(name: string) {
      const bytes = await page.evaluate(() => Array.from(shelf.get('a.xlsx')!.data));
      const zip = openZip(Uint8Array.from(bytes));
      return zip.text(zip.entry(name)!);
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

  // Looking at a text with two lines leaves it alone.
  await press('ArrowDown', 'F2', 'Enter');
  assert.equal(await active(), 'A3: Bình');
  assert.equal(await page.evaluate(() => handle.isDirty()), false);

  // An input method writes into the chosen cell from its first letter on.
  await compose(sheet, 'd', 'đ', 'đư', 'được');
  assert.equal(await active(), 'A3: được');
  await press('Tab');
  await page.keyboard.type('6/1/2024');
  await press('Enter');
  await page.locator('.xr-c', { hasText: 'Lương' }).dblclick();
  await page.keyboard.type(' (đ)');
  await press('Escape', 'ArrowDown');
  await page.keyboard.type('=SUM(1;2)');
  await press('Enter');
  await page.getByText('not a semicolon').waitFor();
  await press('ArrowLeft', 'ArrowLeft', 'Backspace');
  await page.keyboard.type(',');
  await press('Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await saved(page);
  assert.deepEqual(await cells(), [
    'Tên',
    'Ngày vào',
    'Lương',
    'Hai\ndòng',
    '1/5/2024',
    'được',
    '6/1/2024',
    '3,001.00',
  ]);
  assert.equal(await active(), 'C2: =SUM(1,2)');
  const xml = await part('xl/worksheets/sheet1.xml');
  const kept = ROWS.split('\n').filter((_, i) => i === 1 || i === 2);
  assert.ok(xml.includes(kept[0]!.trim()), 'the first row is as it was');
  assert.ok(xml.includes('<c r="B3" s="1"><v>45444</v></c>'), 'a date lies where a date belongs');
  assert.ok(xml.includes('<c r="C2" s="2"><f>SUM(1,2)</f></c>'));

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
  await page.evaluate(() => (globalThis as any).goOn());
  await page.getByText('Saved', { exact: true }).waitFor({ state: 'attached' });
  await page.keyboard.type(' dang');
  await press('Enter');
  assert.ok((await cells()).includes('dở dang'));
  assert.match(await part('xl/worksheets/sheet1.xml'), /Họ tên/);
  await press('Control+s');
  await saved(page);
  assert.match(await part('xl/worksheets/sheet1.xml'), />Tên<.*>dở dang</s);
});
