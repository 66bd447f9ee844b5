/*
 * Builds small .ods packages in memory, converts them with basicSheetToXlsx and reads the
 * resulting .xlsx back with the same library. One test compares the formulas that come out, the
 * other the text that the cells show. Both go through converted, which wraps the given styles and
 * rows in a single sheet.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildPackage, pack } from '../../../shared/office/zip.ts';
import { basicSheetToXlsx, loadSheetLibrary } from './basic-sheet.ts';

/** As office programs write them; those that others refer to come first. */
const FORMATS = {
  grouped:
    '<number:number number:decimal-places="0" number:min-integer-digits="1" number:grouping="true"/><number:text> ₫</number:text>',
  below:
    '<number:text>(</number:text><number:number number:decimal-places="1" number:min-integer-digits="1"/><number:text>)</number:text>',
  account:
    '<number:fill-character> </number:fill-character><number:text>-</number:text><style:map style:condition="value()&gt;0" style:apply-style-name="grouped"/><style:map style:condition="value()&lt;0" style:apply-style-name="below"/>',
  usual: '<number:number number:min-integer-digits="1"/>',
  day: '<number:day/><number:text>/</number:text><number:month number:style="long"/>',
  dayOrText:
    '<number:text-content/><style:map style:condition="value()&lt;=1.7976931348623157E+308" style:apply-style-name="day"/>',
};

/** The first sheet, in the words of the spreadsheet library. */
async function converted(styles: string, rows: string) {
  const content = `<office:document-content><office:automatic-styles>${styles}</office:automatic-styles><office:body><office:spreadsheet><table:table table:name="A">${rows}</table:table></office:spreadsheet></office:body></office:document-content>`;
  const parts = { 'META-INF/manifest.xml': '<a/>', 'styles.xml': '<a/>', 'content.xml': content };
  const ods = buildPackage(
    await Promise.all(Object.entries(parts).map(([name, text]) => pack({ name }, text))),
  );
  const library = await loadSheetLibrary();
  const xlsx = await basicSheetToXlsx(Buffer.from(ods), library, 'ods');
  return { library, sheet: library.read(xlsx, { type: 'buffer' }).Sheets.A! };
}

test('places in formulas of an .ods stay as fixed as they are', async () => {
  // The three differ in what is fixed: column and row, the row alone, and both on a sheet whose
  // name needs quotes.
  const formulas = ['SUM([.$G$2:.$G$38])', 'SUM([.G$2:.G38])', "SUM([$'Quý 1'.$A$1:.$B$2])"];
  const cells = formulas.map(
    formula =>
      `<table:table-cell table:formula="of:=${formula}" office:value-type="float" office:value="1"><text:p>1</text:p></table:table-cell>`,
  );
  const { sheet } = await converted('', `<table:table-row>${cells.join('')}</table:table-row>`);
  assert.deepEqual(
    ['A1', 'B1', 'C1'].map(ref => sheet[ref].f),
    ['SUM($G$2:$G$38)', 'SUM(G$2:G38)', "SUM('Quý 1'!$A$1:$B$2)"],
  );
});

test('numbers of an .ods look as they did', async () => {
  // A cell names a cell style, which in turn names the number format, so each format gets a "c-"
  // style of its own. Object.entries keeps the order of FORMATS, with grouped and below ahead of
  // account.
  const styles = Object.entries(FORMATS).map(
    ([name, content]) =>
      `<number:number-style style:name="${name}">${content}</number:number-style><style:style style:name="c-${name}" style:family="table-cell" style:data-style-name="${name}"/>`,
  );
  const cell = (value: number, style?: keyof typeof FORMATS, attributes = '') =>
    `<table:table-cell${style ? ` table:style-name="c-${style}"` : ''} office:value-type="float" office:value="${value}"${attributes}><text:p>${value}</text:p></table:table-cell>`;
  // 36 hours are 1.5 days: withSignedTimes makes this the number -1.5, which account then shows
  // through below as "(1.5)".
  const owed =
    '<table:table-cell table:style-name="c-account" office:value-type="time" office:time-value="-PT36H00M00S" calcext:value-type="time"><text:p>-36:00</text:p></table:table-cell>';
  // The first row's cells name no style and take their column's. The repeated 4500 fills the third
  // and fourth places, so the last 1500 stands in the fifth, for which no column is declared, and
  // stays plain.
  const rows = [
    [cell(1500), cell(2.5), cell(4500, undefined, ' table:number-columns-repeated="2"'), cell(1500)],
    [cell(1500, 'account'), cell(-2.5, 'account'), cell(0, 'account'), cell(45_296, 'dayOrText'), owed],
  ];
  const columns =
    '<table:table-column table:default-cell-style-name="c-grouped"/><table:table-column table:number-columns-repeated="2" table:default-cell-style-name="c-usual"/>';
  const table = `${columns}${rows.map(row => `<table:table-row>${row.join('')}</table:table-row>`).join('')}`;
  const { library, sheet } = await converted(styles.join(''), table);
  // As a day number 45,296 is 5 January 2024: a day without a style is made short, "5", and the
  // long month is "01".
  assert.deepEqual(library.utils.sheet_to_json(sheet, { header: 1, raw: false }), [
    ['1,500 ₫', '2.5', '4500', '4500', '1500'],
    ['1,500 ₫', '(2.5)', '-', '5/01', '(1.5)'],
  ]);
});
