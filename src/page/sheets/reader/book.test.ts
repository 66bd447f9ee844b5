import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workbook } from '../../../../test/kit/workbook.ts';
import { buildPackage, openZip, pack } from '../../../shared/office/zip.ts';
import { buildDemo } from '../../demo/workbook.ts';
import { openBook } from './book.ts';
import { cellInfo, editText } from './cell-info.ts';
import { LIM } from './limits.ts';

test('a workbook is found by its relationships, else in its usual place', async () => {
  const content = `<workbook xmlns:q="r"><workbookPr date1904="1"/><bookViews><workbookView activeTab="1"/></bookViews>
    <sheets><sheet name="A" q:id="r1"/><sheet name="B" state="hidden" q:id="r9"/><sheet q:id="r7"/></sheets>
    <definedNames><definedName name="N" localSheetId="2"> Sheet3!$A$1:$B$9 </definedName></definedNames></workbook>`;
  const rels = `<Relationships><Relationship Id="r1" Type="x/worksheet" Target="\\xl\\a.xml"/><Relationship Id="r9" Type="x/chartsheet" Target="/xl/c.xml"/></Relationships>`;
  for (const [path, root] of [
    ['xl/workbook.xml', 'broken'],
    [
      'xl/workbook2.xml',
      '<Relationships><Relationship Type="x/officeDocument" Target="XL/Workbook2.xml"/></Relationships>',
    ],
  ] as const) {
    const name = path.slice(path.lastIndexOf('/'));
    const book = await openBook(
      await workbook({
        parts: [
          ['_rels/.rels', root],
          [path, content],
          [`xl/_rels${name}.rels`, rels],
        ],
      }),
    );
    assert.deepEqual(book.sheets, [
      { name: 'A', state: 'visible', type: 'sheet', path: 'xl/a.xml' },
      { name: 'B', state: 'hidden', type: 'chart', path: 'xl/c.xml' },
      { name: 'Sheet3', state: 'visible', type: 'missing', path: undefined },
    ]);
    assert.deepEqual([book.activeTab, book.env.date1904], [1, true]);
    assert.deepEqual(book.definedNames, [{ name: 'N', local: 2, ref: 'Sheet3!$A$1:$B$9' }]);
    assert.equal((await book.loadSheet(2)).cells.count, 0);
    await assert.rejects(book.loadSheet(0), { code: 'noSheet' });
    await assert.rejects(book.loadSheet(3), { code: 'noSheet' });
    assert.equal(book.loaded(0), undefined);
  }
});

test('what is no workbook is refused with a word', async () => {
  const part = (name: string, content: string) => workbook({ parts: [[name, content]] });
  await assert.rejects(openBook(await part('xl/workbook.xml', '')), { code: 'notXlsx' });
  await assert.rejects(openBook(await part('xl/workbook.xml', '<workbook/>')), { code: 'noSheets' });
  await assert.rejects(openBook(new Uint8Array(100)), { code: 'damaged' });
  const locked = Buffer.concat([
    Buffer.from('d0cf11e0', 'hex'),
    Buffer.from('..EncryptedPackage', 'utf16le'),
  ]);
  await assert.rejects(openBook(locked), { code: 'encrypted' });
});

test('parts that are too large are refused, whatever the package says about them', async () => {
  const zip = openZip(await workbook());
  const large = await pack({ name: 'xl/styles.xml' }, new Uint8Array(LIM.small + 1));
  const openWith = (part: typeof large) =>
    openBook(buildPackage(zip.entries.map(entry => (entry.name === part.name ? part : entry))));
  await assert.rejects(openWith(large), { code: 'tooBig' });
  await assert.rejects(openWith({ ...large, size: 9 }), { code: 'zipLimit' });
});

test('sheets are read once, by all who ask', async () => {
  const book = await openBook(await workbook());
  const first = book.loadSheet(0);
  assert.equal(book.loadSheet(0), first);
  assert.equal(await book.loadSheet(0), await first);
});

test('the demo shows what it was made for', async () => {
  const book = await openBook(await buildDemo({ rows: 20 }), { locale: 'vi' });
  assert.deepEqual(
    book.sheets.map(({ name, state }) => `${name} ${state}`),
    ['Bảng lương visible', 'Tổng hợp visible', 'Ẩn hidden'],
  );
  const sheet = await book.loadSheet(0);
  const texts = (r: number) => Array.from({ length: 8 }, (_, c) => cellInfo(book, sheet, r, c).text);
  assert.deepEqual(texts(3), [
    ...['1', 'Nguyễn Thị Phương Thảo', 'Kinh doanh', '8.000.000 ₫', '18/06/2020', '0,00%', '-12.345,00'],
    'Ghi chú dài được xuống dòng trong ô (wrap text) để thử chiều cao hàng',
  ]);
  assert.deepEqual(
    [editText(book, sheet, 3, 4), editText(book, sheet, 4, 5), editText(book, sheet, 23, 3)],
    ['18/06/2020', '13%', '=SUM(D4:D23)'],
  );
  assert.equal(cellInfo(book, sheet, 1, 0).rich?.length, 3);
  assert.deepEqual(
    sheet.drawings.map(({ kind }) => kind),
    ['pic', 'chart'],
  );
  assert.deepEqual([sheet.view.fr, sheet.view.fc, sheet.merges.all.length, sheet.cf.length], [3, 2, 2, 5]);
});
