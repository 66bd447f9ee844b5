/*
 * Checks how text that is typed, pasted or filled into cells becomes a value with a number format,
 * and how formulas take a look from the cells and results they count with. The tests build a cell
 * source, hand it to `editsOf`, send text through `commit`, `paste`, `hold` or `fillFrom`, then
 * read back `held`, `format` or `editValue`. Edits stay in the model, so earlier entries are the
 * surroundings for later ones, and the order of rows in the tables is part of what they test.
 * Formula results are not calculated here: the tests pass them to `fitResults` as maps by cell
 * key.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { editsOf } from '../../../../test/kit/cell-edits.ts';
import { workbook } from '../../../../test/kit/workbook.ts';
import { buildMinimalXlsx } from '../../../shared/office/write-xlsx.ts';
import { placesIn } from '../formula/moved.ts';
import { UNKNOWN } from '../formula/values.ts';
import { isDateFmt } from '../numbers/codes.ts';
import { formatNumber } from '../numbers/format.ts';
import { openBook } from '../reader/book.ts';
import { sourceOf } from '../reader/cell-info.ts';
import { cellKey } from '../reader/references.ts';
import { withFormat } from '../reader/styles.ts';
import type { CellSource } from '../types.ts';

/**
 * The base for hand-made sources: blank cells in General without formulas. A test spreads it and
 * overrides what it needs, so whatever it leaves out reads as an untouched sheet.
 */
const emptySheet: CellSource = {
  value: () => ({ t: 'z', v: null }),
  formula: () => '',
  format: () => 'General',
  arrayRange: () => null,
};

test('a new row of a list counts and looks as the one above', () => {
  // A style is an index into this array, so the numbers 0 to 7 in `list` and in the expected rows
  // point here: style 2 is '0%', style 4 is the text format '@'.
  const formats = ['General', 'dd/mm/yyyy', '0%', '#,##0', '@', 'General', 'h:mm', 'General'];
  /** By column: the style of the first two rows, and what they hold. The first of them is the head. */
  const list: [head: number, body: number, value: string | number][] = [
    [5, 1, 46_000],
    [5, 2, 0.1],
    [5, 3, 500_000],
    [4, 4, '0011'],
    [5, 5, 'Giấy'],
    [5, 6, 0.5],
    [0, 0, 7],
    [7, 7, 'Hai dòng đầu'],
  ];
  const model = editsOf({
    source: () => ({
      ...emptySheet,
      // Two rows have content: row 0 holds the same heading in the listed columns, row 1 the
      // sample value. From row 2 on, and beyond the last listed column, cells are blank, which
      // leaves rows 2 and below free for the test.
      value(r, c) {
        const v = r > 1 || !list[c] ? null : r ? list[c][2] : 'Đầu';
        return { t: v === null ? 'z' : typeof v === 'string' ? 's' : 'n', v };
      },
      // The row serves as index into the tuple: 0 picks the head style, 1 the body style. The
      // guard for `r > 1` has to come first, because index 2 is the sample value and no style.
      style: (r, c) => (r > 1 || !list[c] ? 0 : list[c][r as 0 | 1]),
      format: (_r, _c, style = 0) => formats[style]!,
      // Style 7 stands in both rows of the last column, so that column has two heads and no body.
      // That is why 'An' below it is expected to get no style.
      isHead: style => style === 7,
    }),
  });
  const cells = model.cellsOf(0);
  // Makes a row comparable as pairs of value and style. An edit without a `v`, such as a cleared
  // cell, gives false in place of the value.
  const rowOf = (r: number) =>
    list.map((_, c) => {
      const edit = cells.held(r, c);
      return ['v' in edit && edit.v, edit.style];
    });
  // Row 2 comes directly below the sample row. The same text ends differently by column:
  // '15/01/2026' becomes serial 46037 under the date in column 0, but stays text in column 6,
  // whose body style is General.
  for (const [c, text] of ['15/01/2026', '8%', '1.500', '0012', 'Mực', '8:30', '15/01/2026', 'An'].entries())
    cells.commit(2, c, text);
  // Percentages are held as shares and times as parts of a day: '8%' is 0.08 and '8:30' is 8.5 /
  // 24. '0012' keeps its zeros since the column above has the text format.
  assert.deepEqual(rowOf(2), [
    ...[
      [46_037, 1],
      [0.08, 2],
      [1500, 3],
      ['0012', 4],
      ['Mực', 5],
      [8.5 / 24, 6],
    ],
    ['15/01/2026', undefined],
    ['An', undefined],
  ]);
  // Now the text fits the column less well. '10' under percentages still means 0.1 and '13' under
  // codes stays text, but '12' under days and 'chiều' under times are kept without the column's
  // style. The two empty texts leave no value.
  for (const [c, text] of ['12', '10', '2,5', '13', '14', 'chiều', '', ''].entries())
    cells.commit(3, c, text);
  assert.deepEqual(rowOf(3), [
    ...[
      [12, undefined],
      [0.1, 2],
      [2.5, 3],
      ['13', 4],
      [14, undefined],
      ['chiều', undefined],
    ],
    [false, undefined],
    [false, undefined],
  ]);
  // Row 3 loses its percentage but keeps its neighbours, so row 4 still continues the list with
  // style 2. Row 5 is left wholly empty, which cuts row 6 off from it.
  for (const [r, text] of [
    [3, ''],
    [4, '7%'],
    [6, '7%'],
  ] as const)
    cells.commit(r, 1, text);
  assert.equal(
    cells.held(4, 1).style,
    2,
    'a row that left the column blank is none the less one of the list',
  );
  assert.equal(cells.held(6, 1).style, undefined, 'what stands apart is none');
});

/** A sheet where hardly any cell has a look of its own. */
async function plainSheet() {
  // The `s` of a cell in the row below is a position among these `xf` entries, counted from 0, not
  // a format id: `s="11"` means `numFmtId="3"`. Put new entries at the end, or the styles of the
  // cells and the expected `withFormat` values shift.
  const styles =
    '<numFmts><numFmt numFmtId="164" formatCode="#,##0 &quot;hộp&quot;"/><numFmt numFmtId="165" formatCode="m/d/yyyy"/></numFmts><fonts><font/><font/><font><b/></font></fonts><cellXfs><xf/><xf fontId="1"/><xf numFmtId="1"/><xf numFmtId="20"/><xf numFmtId="164"/><xf fontId="2"/><xf numFmtId="49"/><xf numFmtId="7"/><xf numFmtId="10"/><xf numFmtId="14"/><xf numFmtId="165"/><xf numFmtId="3"/></cellXfs>';
  // The tests address these cells by zero-based column: AZ is 51, BC 54, BE 56, BG 58, BH 59, CX
  // 101 and DE to DG 108 to 110. Their own formats decide several expectations, for instance that
  // '8%' in BC stays text.
  const row =
    '<row r="1"><c r="A1"/><c r="B1" s="1"/><c r="C1" s="2"/><c r="D1"/><c r="E1" s="3"/><c r="AZ1" s="4"/><c r="BB1" s="5"><v>2027</v></c><c r="BC1" s="6"/><c r="BE1" s="7"><v>5</v></c><c r="BG1" s="8"/><c r="BH1" s="9"/><c r="CX1" s="10"/><c r="DE1" s="11"/><c r="DF1" s="11"/><c r="DG1" s="11"/></row>';
  // Column A gets a width of its own because some cases depend on lack of room: 15,000,000 takes
  // ten characters and is expected without separators there, while 1,500,000 keeps them.
  const sheet = `<cols><col min="1" max="1" width="9" customWidth="1"/></cols><sheetData>${row}</sheetData>`;
  const book = await openBook(await workbook({ styles, sheet }), { locale: 'vi' });
  const source = sourceOf(book, await book.loadSheet(0));
  // Both sheet names stand for copies of the one real sheet, so a formula can refer to 'Công nợ'
  // although the workbook contains a single sheet.
  const sheets = ['Một', 'Công nợ'].map(name => ({ ...book.sheets[0]!, name }));
  // The dependencies are returned along with the model, so that a test can build further models on
  // the same source with another locale and without the edits made so far.
  const deps: Parameters<typeof editsOf>[0] = {
    source: () => source,
    placesIn: (formula, sheet) => placesIn(formula, sheet, { sheets, definedNames: [] }),
  };
  const model = editsOf(deps);
  const cells = model.cellsOf(0);
  // Gives what a reader would see, using the style of the edit. Whatever is not held as a number
  // gives false, so false in the tables below means that the text was not turned into an amount, a
  // day or a time.
  const shown = (r: number, c: number) => {
    const edit = cells.held(r, c);
    return edit.t === 'n' && formatNumber(edit.v, source.format(r, c, edit.style), { date1904: false });
  };
  return { source, deps, model, cells, shown };
}

test('what is typed into a plain cell is shown as it was typed', async () => {
  const { cells, deps, shown } = await plainSheet();
  // The cases share one model and run from top to bottom, so a row may depend on those before it.
  // '2000' in row 1 of column 0 gets its separator because '1.500' was entered above it. Adding,
  // moving or dropping a case can change the outcome of later ones in the same column or nearby.
  for (const [r, c, text, expected] of [
    [0, 0, '1500000', '1500000'],
    [0, 0, '1.500.000', '1,500,000'],
    [0, 0, '12,5', '12.50'],
    [0, 0, '1.234,5', '1,234.50'],
    [0, 0, '15.000.000', '15000000'], // the column has no room for more
    [0, 0, '1.500', '1,500'],
    [1, 0, '2000', '2,000'],
    [2, 0, '2,5', '2.50'],
    [3, 0, '20.000.000 đ', '20000000'],
    [0, 1, '500.000', '500,000'],
    [0, 1, '0700000', '700,000'], // no code stands in a cell of amounts
    [0, 2, '500.000', '500000'], // as somebody has chosen for it
    [0, 2, '8%', '8%'], // which shows no share
    [0, 5, '8%', '8%'],
    [1, 5, '1.000.000', '1,000,000'],
    [2, 5, '7,5%', '7.50%'],
    [0, 6, '(250.000)', '-250,000'],
    [0, 9, '(20)', '-20'],
    [1, 9, '50.000', '50,000'],
    [2, 9, '(50)', '-50'], // among amounts
    [0, 10, '50000', '50000'],
    [1, 10, '(50)', '-50'],
    // What was a share or a day doesn't make one of an amount.
    [0, 58, '12', '12.00%'],
    [0, 58, '2171400', '2,171,400'],
    [0, 58, '2.171.400', '2,171,400'],
    [0, 58, '12,5', '12.50%'], // but neither does a slip make it one
    [0, 59, '250000', '250,000'],
    // Other money keeps its sign, and gives it only to what follows a list of such.
    [0, 60, '$1,300', '$1,300'],
    [1, 60, '26.000', '26,000'],
    [0, 100, '1.250,500', '1,250.50'],
    [0, 61, '-$12.5', '-$12.50'],
    [1, 61, '500.50 USD', '$500.50'],
    [2, 61, '450', '$450.00'],
    [3, 61, '120 €', '€120'],
    [4, 61, '500.000 đ', '₫500,000'], // else it would be euros
    [4, 61, '$1.300', '$1,300'],
    [5, 61, '5€3', false],
    [5, 61, '20%', '20%'],
    [1, 51, '$500', '$500'], // among boxes
    [2, 51, '€20', '€20'],
    [0, 56, '1300000', '$1,300,000.00 '],
    [1, 56, '500.000 đ', '₫500,000'], // among dollars
    [0, 54, '8%', false], // in a cell for texts
    [0, 68, '$1,250,000', '$1,250,000'], // without its sign it would be đồng
    [1, 68, '฿500', '฿500'],
    [2, 68, 'HK$ 500', false],
    // In a quotation for somebody abroad, prices stand below each other with their cents.
    [0, 108, '$219.00', '$219.00'],
    [0, 108, '220', '$220.00'],
    [0, 108, '250.000 đ', '250,000'],
    [0, 109, '219,00', '219.00'],
    [0, 107, '1.250,00', '1,250.00'],
    [0, 111, '-Rp5000', '-Rp5,000'], // no cell of column RP
    [0, 112, '-R$ 500', '-R$500'],
    [0, 113, '- $500', '-$500'],
    [0, 114, '- 500.000', '-500,000'],
    [0, 115, '- 5 chai', false],
    [0, 7, '2/1/2026', '02/01/2026'],
    [1, 7, '30/2/2026', false],
    [0, 19, '15/1/27', '15/01/2027'],
    [0, 20, '1.2.2027', '01/02/2027'],
    [0, 21, '30/4', `30/04/${new Date().getFullYear()}`],
    [0, 22, '1.2.27', false], // a section
    [0, 23, '30/2', false],
    [0, 64, '2-Jan-27', '02/01/2027'],
    [1, 64, 'Jan 3', `03/01/${new Date().getFullYear()}`],
    [2, 64, '30 Feb', false],
    [0, 104, '06/01/2027 09:05', '06/01/2027 9:05'],
    [1, 104, '6/1/2027 14:32:10', '06/01/2027 14:32'],
    [2, 104, '2027-01-07 2:32 PM', '07/01/2027 14:32'],
    [3, 104, '7/1/2027 24:10', false],
    [4, 104, 'Jan 8, 2027 0:00', '08/01/2027 0:00'],
    [5, 104, '9/1/2027', '09/01/2027'], // not at midnight
    [6, 104, '9/1/2027, 14:32', '09/01/2027 14:32'],
    [7, 104, '9/1/2027 14h30', '09/01/2027 14:30'],
    [0, 105, '1.500.000', '1,500,000'],
    [1, 105, '06/01/2027 09:05', '06/01/2027 9:05'], // below an amount
    [0, 106, 'Phòng 5/1 14:32', false],
    [5, 0, '06/01/2027 09:05', '06/01/2027'], // the column has no room for more
    [2, 64, '3 mayo', false],
    // Some weigh with three decimals. The signs tell it, whatever stands above or stood there.
    [0, 8, '1.000', '1,000'],
    [1, 8, '12,500', '12.50'],
    [2, 8, '2,375', '2.375'],
    [2, 8, '2.500', '2,500'],
    [3, 8, '1,250', '1.25'],
    [0, 74, '350,000', '350,000'],
    // The same among amounts, but for whole ones.
    [0, 110, '1.234,567', '1234.567'],
    [0, 110, '', false],
    [0, 110, '6,125', '6,125'],
    [0, 110, '6,5', '6.50'],
    [0, 110, '6,375', '6.375'],
    [1, 110, '14,125', '14.125'],
    // A column goes on as it began only with what it can show.
    [0, 12, '8%', '8%'],
    [1, 12, '(50000)', '-50000'],
    [0, 13, '8%', '8%'],
    [1, 13, '10%', '10%'],
    [2, 13, '(150.000)', '-150,000'],
    [0, 14, '8%', '8%'],
    [1, 14, '10%', '10%'],
    [2, 14, '-50000', '-50000'],
    [0, 15, '8%', '8%'],
    [1, 15, '10%', '10%'],
    [2, 15, '26', '26'], // days of work
    [0, 130, '7:30', '7:30'],
    [0, 130, '7,5', '7.50'],
    [0, 131, '3/4/2027', '03/04/2027'],
    [0, 131, '03/28', '01/03/2028'], // on a box of pills
    [0, 131, '3,5', '3.50'],
    [0, 16, '8%', '8%'],
    [1, 16, '(5)', '-5'],
    [0, 17, '20/1/2027', '20/01/2027'],
    [1, 17, '(50000)', '-50000'],
    [0, 18, '20/1/2027', '20/01/2027'],
    [1, 18, '8:30', '8:30'],
    [0, 24, '7:30', '7:30'],
    [1, 24, '36:00', '36:00'],
    [2, 24, '7:75', false],
    [0, 65, '8:30 PM', '8:30 PM'],
    [0, 117, '8h', '8:00'],
    [1, 117, '4h30', '4:30'],
    [2, 117, '12H', '12:00'],
    [3, 117, '120h', '120:00'],
    [4, 117, '1,5h', '1:30'],
    [5, 117, '0.25 h', '0:15'],
    [6, 117, '17.30h', false],
    [0, 127, '36h', '36:00'],
    [0, 128, '12H', false], // a room
    [1, 128, '8h', false],
    [0, 129, '6g', false],
    [1, 129, '6h', false],
    [0, 130, 'Họp 2h', false],
    [0, 118, '17h45', '17:45'],
    [1, 118, '18h', '18:00'],
    [0, 122, '8h30', '8:30'],
    [0, 123, '17h', '17:00'],
    [0, 125, '5 PM', '5:00 PM'],
    [1, 125, '9am', '9:00 AM'],
    [2, 125, '5 tp', false],
    [0, 126, '15/1/2027 5 pm', '15/01/2027 17:00'],
    [0, 119, '15/1/2027 8h30', '15/01/2027 8:30'],
    // Some write hours with a point.
    [0, 103, '8:30', '8:30'],
    [1, 103, '2.25', '2.25'],
    [1, 103, '12:00', '12:00'],
    [2, 103, '13.30', '13:30'],
    [3, 103, '09.00', '9:00'],
    [4, 103, '1.5', '1.5'],
    [2, 24, '20/1/2027', '20/01/2027'], // below hours
    [3, 24, '36:00', '36:00'],
    [4, 24, '2 1/2', '2.5'],
    [0, 4, '8:30', '8:30'],
    [1, 4, '20/1/2027', '20/01/2027'],
    // Alone it may be a number of something.
    [0, 96, '31-12-26', false],
    [0, 97, '31/12/2026', '31/12/2026'],
    [1, 97, '30-12-26', '30/12/2026'],
    [2, 97, '1.2.27', '01/02/2027'],
    [3, 97, '0912-345-678', false],
    [4, 97, '1.5', '1.5'],
    // On paper, blanks part thousands. Nine digits alone may be a phone number.
    [0, 85, '2\u00a0500,00 €', '€2,500.00'],
    [0, 86, '1 250,50', '1,250.50'],
    [0, 87, '12\u202f000\u202f000 đ', '12,000,000'],
    [0, 88, '(12 500)', '-12500'],
    [0, 90, '1 250 500.5', '1,250,500.50'],
    [0, 89, '912 345 678 đ', '912,345,678'],
    [0, 91, '912 345 678', false],
    [0, 92, '+84 903 456 789', false],
    [0, 92, '+84 903 456 000', false],
    [0, 93, 'Phòng 12 500', false],
    [0, 101, '๑,๒๕๐ บาท', '฿1,250'],
    [0, 95, '๑๒๓', '123'],
    [1, 95, '๑,๒๕๐,๐๐๐', '1,250,000'],
    [0, 98, '๗/๑/๒๕๗๐', '07/01/2027'],
    [0, 99, 'ห้อง ๑๒', false],
    [0, 94, '8%', '8%'],
    [1, 94, '10%', '10%'],
    [2, 94, '12 000', '12000'],
  ] as const) {
    // The check follows at once, since a later case may overwrite this cell, as the first six do
    // with A1.
    cells.commit(r, c, text);
    assert.equal(shown(r, c), expected, text);
  }
  // Overwrites the start of column 130, used by earlier cases, with a heading and 149 percentages.
  // The '10' in row 150 must then still be read as 10%, however far away the heading is.
  for (let r = 0; r < 150; r++) cells.commit(r, 130, r ? '8%' : 'VAT');
  // Row 1 is left out on purpose: the blank between 'VAT' and the percentages must not keep row 4
  // from being read as one of them.
  for (const r of [0, 2, 3]) cells.commit(r, 131, r ? '8%' : 'VAT');
  for (const [r, c] of [
    [150, 130],
    [4, 131],
  ] as const) {
    cells.commit(r, c, '10');
    assert.equal(shown(r, c), '10%', 'far below the head, or the title of a part');
  }
  // The cell is emptied first so that its former decimals can't help. Typed alone after such a
  // clearing, '6,125' was taken for 6125 in the table above; with '24,5' passed along, '24,525'
  // must come out as 24.525.
  cells.commit(0, 110, '');
  cells.commit(0, 110, '24,525', '24,5');
  assert.equal(shown(0, 110), '24.525', 'whoever completes it sees its decimals');
  assert.equal(cells.editValue(0, 99), 'ห้อง ๑๒');
  // A leading apostrophe forces text and is not part of the value: the Thai digits, which would be
  // read as the number 12, are held as they stand.
  cells.commit(1, 99, "'๑๒");
  assert.equal((cells.held(1, 99) as { v: string }).v, '๑๒');
  // A fresh model in English, where point and comma swap roles: '2,375' is 2375 here, while the
  // Vietnamese model read it as 2.375. The value itself is compared, because the shown text could
  // hide a wrong reading.
  const english = editsOf({ ...deps, locale: 'en' }).cellsOf(0);
  for (const [r, c, text, expected] of [
    [0, 0, '$1.125', 1.125],
    [0, 82, '1,000', 1000],
    [1, 82, '2.375', 2.375],
    [1, 82, '2,375', 2375],
    [2, 82, '3.125', 3.125],
  ] as const) {
    english.commit(r, c, text);
    const edit = english.held(r, c);
    assert.equal(edit.t === 'n' && edit.v, expected, text);
  }
  // `withFormat(1, 3)` is style 1 of B1 with number format 3, '#,##0'. The amount changed the
  // number format and left the font of the cell alone.
  assert.equal(cells.held(0, 1).style, withFormat(1, 3), 'all else looks as before');
  cells.commit(0, 1, '0912 345 678');
  assert.equal(cells.editValue(0, 1), '0912 345 678', 'what is no amount there stays as it was typed');
});

// For each locale come first the texts that must all mean 5 May 2019, then those that must stay
// text. Thai years may be counted in the Buddhist era, with 543 to take off: 2562 is 2019, and the
// short '62' means the same year.
test('a day is read with the name that its month has in the language of the window', async () => {
  const { deps } = await plainSheet();
  for (const [locale, days, texts] of [
    [
      'id',
      ['5 Mei 2019', '5-Mei-19', '5 mei 2019', '5 May 2019', '5/May/2019'],
      ['Mei 5', '5 Meja 2019', '5 mai 2019'],
    ],
    [
      'pt',
      ['5/mai/2019', '5 de maio de 2019', '5 mai. 2019', '05-mai-19'],
      ['Mai 5', '5 mais 2019', '31 de abril'],
    ],
    [
      'vi',
      ['5 tháng 5 năm 2019', '05 tháng 05, 2019', '5 thg 5 2019'.normalize('NFD')],
      ['5 tháng', '5 tháng 13', '5 tháng 5 ngày'],
    ],
    ['th', ['5 พฤษภาคม 2562', '5 พ.ค. 62', '5 พค 2019', '5 พฤษภาคม พ.ศ. 2562'], ['5 พัน']],
    ['en', ['5 May 2019', 'May 5, 2019', '5 May 19'], ['5 Mei 2019']],
  ] as const) {
    const cells = editsOf({ ...deps, locale }).cellsOf(0);
    // Enters the text by typing or by pasting, always into the same plain cell. Text that is not
    // recognised comes back raw, so a refused day can be compared with its own spelling.
    const shown = (text: string, isPasted = false) => {
      if (isPasted) cells.paste(0, 64, { text });
      else cells.commit(0, 64, text);
      const edit = cells.held(0, 64);
      return edit.t === 'n' ? formatNumber(edit.v, cells.format(0, 64), cells.env) : edit.raw;
    };
    // Typing and pasting must agree on the day. The expected text has the day first in all
    // locales, English included, because the sheet itself was opened with 'vi'.
    for (const text of days)
      for (const isPasted of [false, true])
        assert.equal(shown(text, isPasted), '05/05/2019', `${text} in ${locale}`);
    for (const text of texts) assert.equal(shown(text), text, `${text} in ${locale}`);
  }
});

test('hours have a point where they are written so', async () => {
  const { deps } = await plainSheet();
  // Six separate models, three locales by typed and pasted. Each of them goes through the whole
  // table below, so the columns fill up alike and a case can rely on what was entered above it in
  // its own model.
  const sheets = ['id', 'th', 'vi'].flatMap(locale =>
    [false, true].map(isPasted => ({
      locale,
      isPasted,
      cells: editsOf({ ...deps, locale }).cellsOf(0),
    })),
  );
  // The fourth item is the time that the cell should show. Without it the text must not become a
  // time: '17.30' below an amount stays a number, and so does '08.75', as no hour has 75 minutes.
  for (const [text, r, c, time] of [
    ['8.45', 0, 120], // which may come from the digits on the right of the keyboard
    ['17.30', 0, 121],
    ['08.30', 1, 120, '8:30'],
    ['17.30', 1, 121], // as the amount above
    ['9.15', 2, 120, '9:15'],
    ['08.75', 2, 121],
    ['09.15', 3, 121], // as the code above
    ['08.30', 0, 123, '8:30'],
    ['17.30', 0, 124, '17:30'],
    ['0.15', 0, 125, '0:15'],
    ['0.45', 1, 125, '0:45'],
    ['1.00', 2, 125, '1:00'],
    ['0.30', 3, 125, '0:30'],
    ['0.75', 4, 125],
    ['09.30', 0, 127, '9:30'],
    ['8.50', 0, 128], // so long it was, and wages are counted with it
    ['6/1/2027 14.30', 0, 119, '06/01/2027 14:30'],
  ] as const)
    for (const { locale, isPasted, cells } of sheets) {
      if (isPasted) cells.paste(r, c, { text });
      else cells.commit(r, c, text);
      // In Vietnamese a lone '17.30' is not expected to be a time. Next to a day it is one, so the
      // case with slashes counts for all three locales.
      const isTime = !!time && (locale !== 'vi' || text.includes('/'));
      const edit = cells.held(r, c);
      const shown = edit.t === 'n' && formatNumber(edit.v, cells.format(r, c), { date1904: false });
      // One assertion serves both outcomes. For a time, the shown text is compared with the
      // expected one; otherwise `isTime && time` is false, and the format of the cell must not be
      // one for dates or times.
      assert.equal(isTime ? shown : isDateFmt(cells.format(r, c)), isTime && time, `${text} in ${locale}`);
    }
  const { cells } = sheets[0]!;
  // The cell above shows 17:30, and the text '0.15' alone became 0:15 in column 125. The number
  // that comes with the paste settles it: 0.15 is meant.
  cells.paste(1, 124, { text: '0.15', number: 0.15 });
  assert.equal(cells.format(1, 124), 'General', 'a copied number stays one');
});

test('what is pasted into a plain cell is shown as where it comes from', async () => {
  const { cells, shown } = await plainSheet();
  cells.paste(0, 95, { text: '2 500,00' });
  assert.equal(shown(0, 95), '2,500.00');
  // DF has the format '#,##0' in the file, yet the format that comes with the paste wins, since
  // otherwise the dollar sign and the cents would be lost.
  cells.paste(0, 109, { text: '$219.00', number: 219, format: '"$"#,##0.00' });
  assert.equal(shown(0, 109), '$219.00');
  // No format comes along this time, just the decimal sign of the source. So '1.500.000,00' is
  // read as 1500000 and DG keeps its own format, which has no decimals.
  cells.paste(0, 110, { text: '1.500.000,00', decimal: ',' });
  assert.equal(shown(0, 110), '1,500,000', 'as somebody has chosen for amounts');
  // The text format of the source makes '12 500' stay text, though a blank between groups of
  // digits would otherwise make it 12500.
  cells.paste(0, 95, { text: '12 500', format: '@' });
  assert.equal(cells.editValue(0, 95), '12 500', 'the number of a room stays one');
  cells.paste(0, 3, { text: '9,000,000', number: 9_000_000, format: '#,##0' });
  assert.equal(shown(0, 3), '9,000,000');
  // The text is the rounded look of 1250.5. With the number and the format both given, the cell
  // must show '1,251' again, not widen to '1,250.50'.
  cells.paste(0, 98, { text: '1,251', number: 1250.5, format: '#,##0' });
  assert.equal(shown(0, 98), '1,251', 'as where it comes from');
  // Other programs tell the formats of their cells, too, some in their own language.
  for (const [c, text, number, format, expected = text] of [
    [111, '000712', 712, '000000'],
    [112, 'HD-0077', 77, '"HD-"0000'],
    [113, '12 kg', 12, '0" kg"'],
    [114, '1.240,50', 1240.5, '#.##0,00', '1,240.50'],
    [115, '01/12/2026', 46_357, 'DD/MM/AAAA'],
  ] as const) {
    // `expected` falls back to the copied text, so most of these must look as they did at the
    // source. '#.##0,00' has the separators swapped and 'AAAA' stands for the year; both must be
    // understood, or 1240.5 and day 46357 would be shown wrongly.
    cells.paste(0, c, { text, number, format });
    assert.equal(shown(0, c), expected);
  }
  // The share in row 1 must not spread: '(150.000)' right below it is an amount again, and the
  // dollars in the last row don't change the rows above.
  for (const [r, text] of ['1.500.000', '10%', '(150.000)', '1.350.000', '$1,300'].entries())
    cells.paste(r, 25, { text, decimal: ',' });
  assert.deepEqual(
    [0, 1, 2, 3, 4].map(r => shown(r, 25)),
    ['1,500,000', '10%', '-150,000', '1,350,000', '$1,300'],
  );
});

test('the number of an account is a text among others that are', async () => {
  const { cells } = await plainSheet();
  const typed = (r: number, c: number, text: string) => {
    cells.commit(r, c, text);
    return cells.held(r, c).t;
  };
  // The leading zero makes the first one text. The next has none but follows a text made of
  // digits, and the third replaces such a text, so both stay text as well. As numbers they would
  // lose digits or be shown in short form.
  assert.equal(typed(0, 120, '036185001234'), 's');
  assert.equal(typed(1, 120, '19036185001234'), 's');
  assert.equal(typed(0, 120, '136185001234'), 's', 'in place of one');
  // Nine digits in the same column still make a number, so the codes above don't claim whatever is
  // typed below them.
  assert.equal(typed(2, 120, '350000000'), 'n');
  // A heading in words is text too, but no code: the twelve digits below it remain a number.
  assert.equal(typed(0, 121, 'Doanh thu 2026'), 's');
  assert.equal(typed(1, 121, '350000000000'), 'n');
});

test('a formula looks like the cells that it counts with', async () => {
  const { cells, model, source } = await plainSheet();
  // The cells that the formulas below refer to: H1 is a day, H2 a day with its time, F1 to F3 are
  // a share, an amount and a share, BU6 is an amount and BV6 a plain number that could be a year.
  for (const [r, c, text] of [
    [0, 7, '2/1/2026'],
    [1, 7, '5/1/2026 14:32'], // below a day
    [0, 5, '8%'],
    [1, 5, '1.000.000'],
    [2, 5, '7,5%'],
    [5, 72, '2.000'],
    [5, 73, '1985'],
  ] as const)
    cells.commit(r, c, text);
  // The expected style is the style of the cell itself with a built-in number format: 14 is a day,
  // 22 a day with its time, 3 and 4 amounts without and with decimals. Undefined means that the
  // edit brings no style. Column 108 is used twice, so the second case also checks that the date
  // format of the first is gone.
  for (const [r, c, formula, style] of [
    [0, 10, '=H1+30', withFormat(0, 14)], // a later day
    [0, 9, '=H2+7', withFormat(0, 22)],
    [0, 11, '=H1-H1', undefined],
    [0, 108, '=H1+30', withFormat(11, 14)], // also in a cell for amounts
    [0, 108, '=H1-H1', undefined],
    [3, 5, '=F2*F3', withFormat(0, 3)], // tax below its rate
    [4, 5, '=45000+5000', withFormat(0, 3)], // one more amount
    [0, 52, '=SUM(AZ1:AZ1)', withFormat(0, 164)], // boxes
    [0, 126, '=SUM(BE1,BV6)', withFormat(0, 4)], // dollars of the file, and a plain number
    [0, 69, '=VLOOKUP(5,BT1:BU9,2,0)', withFormat(0, 3)],
    [0, 70, '=VLOOKUP(5,BT1:BV9,3,0)', undefined], // a price, or a year
    [0, 67, '=BC1', undefined], // in a cell for texts, other programs take it for one when it's changed
  ] as const) {
    cells.commit(r, c, formula);
    assert.equal(cells.held(r, c).style, style, formula);
  }
  // Puts an amount into A2 of the second sheet, for the list below that sums 'Công nợ'!A1:A4.
  // Without it that sum would have nothing to take '#,##0' from.
  model.cellsOf(1).commit(1, 0, '2.000');
  // By column, what is typed one below the other, and the format that the last of it has.
  for (const [i, [texts, format]] of (
    [
      [['2.000', '=5/2'], 'General'],
      [['2.000', '=5/2', '=1/4'], 'General'],
      [['2.000', '3.000', '=SUM(AE1:AE2)'], '#,##0'],
      [['2.000', '=AF1*2', '=AF2*2'], '#,##0'],
      [['1/3/2027', '15/4/2027', '=AG2-AG1'], 'General'],
      [['1/3/2027', '15/4/2027', '=AH2-AH1', '=AH3*50000'], 'General'],
      [['1/3/2027', '=EDATE(AI1,1)'], 'dd/mm/yyyy'],
      [['1/3/2027', '2.000', '=AJ1+30'], 'dd/mm/yyyy'],
      [['8%', '10%', '=2000*AK2'], 'General'],
      [['7:30', '8:00', '=SUM(AL1:AL2)'], '[h]:mm'],
      [['7:30', '8:00', '=SUM(AM1:AM2)*24'], 'General'],
      [['7:30:20', '17:00', 'An', '=AN2-AN1'], '[h]:mm:ss'],
      [["=SUM('Công nợ'!A1:A4)"], '#,##0'],
      [['$1,300', '$450.50', '=SUM(AP1:AP2)'], '"$"#,##0.00'],
      [['$1,300', '26.000', '=AQ1*AQ2'], '#,##0'],
      [['8%', '7,5%', '=1-SUM(AR1:AR2)'], '0.00%'],
      [['8%', '12', '=AS1*AS2'], 'General'],
      [['=TODAY()'], 'dd/mm/yyyy'],
      [['=EDATE(TODAY(),1)-5'], 'dd/mm/yyyy'],
      [['1/3/2027', '5/3/2027', '=MAX(AV1:AV2)-MIN(AV1:AV2)'], 'General'],
      [['1/3/2027', '15/4/2027', '=MAX(AW1:AW2)'], 'dd/mm/yyyy'],
      [['Thu', '2.000', '500', '', '=SUM(AX1:AX4)'], '#,##0'],
      [['12.000.000', '=AY1*8%'], '#,##0'],
      [['$12,50', '$7,25', '=COUNT(AZ1:AZ2)'], 'General'],
      [['100', '200', '$35', '=SUM(BA1:BA3)'], '#,##0'],
      // Not as what only tells which of them.
      [['9:30', '8:45', '=SUMIF(H1:H2,H1,BB1:BB2)'], '[h]:mm'],
      [['9:30', '8:45', '=SUMIFS(BC1:BC2,H1:H2,">"&TODAY(),F1:F2,0.08)'], '[h]:mm'],
      [['9:30', '8:45', '=IF(H1<TODAY(),BD2-BD1,"")'], '[h]:mm'],
      [['5%', '8%', '=IFERROR(INDEX(BE1:BE2,MATCH(H1,H1:H2,0)),0)'], '0%'],
      [['1/3/2027', '5/3/2027', '=IF(F1>0,BF1,BF2)'], 'dd/mm/yyyy'],
      [['1/3/2027', '', '=IF(BG1="","",BG1+30)'], 'dd/mm/yyyy'],
      [['1/3/2027', '5/3/2027', '=IF(BH1="","",BH2-BH1)'], 'General'],
      [['1/3/2027', '5/3/2027', '=VLOOKUP(5,F1:H2,3,0)'], 'dd/mm/yyyy h:mm'],
      [['1/3/2027', '5/3/2027', '=VLOOKUP(5,F1:H1,1,0)'], '0%'],
      [['1/3/2027', '5/3/2027', '=INDEX(F1:H2,1,3)'], 'dd/mm/yyyy h:mm'],
      [['1/3/2027', '2.000', '=IF(F1>0,BL2,BL1)'], '#,##0'],
      [['22:00', '6:00', '=MOD(BM2-BM1,1)'], '[h]:mm'], // over midnight
      [['1/3/2027', '=MOD(BN1-2,7)'], 'General'],
    ] as const
  ).entries()) {
    // The lists fill consecutive columns from AC on, and their formulas name the column they land
    // in: the third list is in column 30, which is AE. A list put in anywhere but at the end
    // shifts the rest, and their formulas would refer to the wrong cells.
    const c = 28 + i;
    for (const [r, text] of texts.entries()) cells.commit(r, c, text);
    const r = texts.length - 1;
    // Just the last formula is judged. The looks follow the kind of result: a day plus 30 is a
    // day, a day minus a day is a plain count, and an amount times a share is an amount.
    assert.equal(source.format(r, c, cells.held(r, c).style), format, texts.join(' '));
  }
});

test('a formula that gets another result shows it', async () => {
  const { cells, model, source } = await plainSheet();
  cells.commit(0, 68, '$1,250,000');
  cells.commit(0, 66, '2.000');
  for (const [formula, ...results] of [
    ['=BO1*2', ['', '#,##0'], [2.5, '#,##0.00'], [4000, '#,##0'], [98_765.36, '#,##0']],
    ['=BQ1+BQ1', [2_500_000, '"$"#,##0'], [12_345.67, '"$"#,##0.00']], // with or without room
    ['=XIRR(BO1:BO1,BO1:BO1)', [UNKNOWN, 'General']], // other programs may find a share
    // Saved as 1, and 0.85 one day, it isn't to be shown as 1 still.
    ['=BO1/2', [1, 'General'], [433.3333333, '#,##0.00'], [4000, '#,##0']],
  ] as const) {
    // Resets the cell before the next formula, so that the format fitted to the results of the
    // previous one can't be taken over.
    cells.hold(1, 66, { t: 'clear', raw: '', style: 0 });
    cells.commit(1, 66, formula);
    for (const [result, format] of results) {
      // Results arrive one after the other for the same formula, as after recalculations. The
      // format has to follow in both directions: 2.5 brings decimals to '=BO1*2', and 4000 takes
      // them away again. An unknown result leaves General.
      model.fitResults(() => new Map([[cellKey(1, 66), result]]));
      assert.equal(source.format(1, 66, cells.held(1, 66).style), format, `${formula} is ${result}`);
    }
  }
});

test('a column has room for its longest result, which may not be the largest', async () => {
  const { cells, model, source } = await plainSheet();
  for (const [r, text] of ['350.000.000', '4.520,75', '=BO2*26150'].entries()) cells.commit(r, 66, text);
  // The third result is the smaller amount but the longer text: 118,217,612.50 has 14 characters,
  // 350,000,000 has 11. A column measured by its largest value would be too narrow.
  const results = [350_000_000, 4520.75, 118_217_612.5];
  model.fitResults(() => new Map(results.map((v, r) => [cellKey(r, 66), v])));
  // The expected width is measured with format 4, the one with two decimals, since that is how the
  // calculated amount is shown.
  assert.equal(cells.reach().widths.get(66), source.widthFor!(2, 66, results[2]!, withFormat(0, 4)));
});

test('a plain cell goes on with what stands above or beside it', async () => {
  const { cells, shown } = await plainSheet();
  // The last argument names column 101 for both cells, and its format has the month first. So
  // '1/5/2027' is 5 January in both, though column 102 writes it as 05/01/2027; read by itself
  // there, it would be 1 May.
  for (const c of [101, 102]) cells.commit(0, c, '1/5/2027', '', { r: 0, c: 101 });
  assert.deepEqual([shown(0, 101), shown(0, 102)], ['1/5/2027', '05/01/2027'], 'one day fills both');
  // Tells apart three outcomes below a day with the month first: a text with its fault, a text
  // without one, and the type of what was understood. '15/1/2027' gets 'dayFirst' since there is
  // no month 15, and '15/33' is no day in either order.
  const faultOf = (text: string) => {
    cells.commit(1, 101, text);
    const edit = cells.held(1, 101);
    return edit.t === 's' ? edit.fault : edit.t;
  };
  assert.deepEqual(
    ['15/1/2027', '15.1.2027', '15.5', '15/33'].map(faultOf),
    ['dayFirst', 'dayFirst', 'n', undefined],
    'below days with the month first, but a number is none',
  );
  // B1 has style 1 from the file. Filling from it must bring the formula to column 99 but leave
  // that cell in its own style 0.
  cells.commit(0, 1, '=5+1');
  cells.fillFrom({ r: 0, c: 1 }, { r: 0, c: 99 });
  assert.deepEqual(
    [cells.editValue(0, 99), cells.styleAt(0, 99)],
    ['=5+1', 0],
    'not in the look of the other',
  );
  // `hold` sets the edit together with its style, which gives the formula a percent format that
  // typing might not have chosen. The formula committed below it must then take over that format.
  cells.hold(0, 27, { t: 'f', v: 'A1/2', raw: '=A1/2', style: withFormat(0, 9) });
  cells.commit(1, 27, '=A2/2');
  assert.equal(cells.held(1, 27).style, withFormat(0, 9), 'goes on with the formula above');
  // Style 5 is the bold one. The next amount takes the number format 3 from it but the base style
  // 0, so a total doesn't make the rows after it bold.
  cells.hold(0, 62, { t: 'n', v: 5_000_000, raw: '5000000', style: withFormat(5, 3) });
  cells.commit(1, 62, '400000');
  assert.equal(cells.held(1, 62).style, withFormat(0, 3), 'what follows a total is not in bold');
});

test('an amount that is typed with its money never becomes other money', async () => {
  const styles =
    '<numFmts><numFmt numFmtId="164" formatCode="[$€-407] #,##0.00"/><numFmt numFmtId="165" formatCode="&quot;CHF&quot; #,##0"/><numFmt numFmtId="166" formatCode="#,##0 &quot;₫&quot;"/></numFmts><fonts><font/></fonts><cellXfs><xf/><xf numFmtId="164"/><xf numFmtId="165"/><xf numFmtId="166"/></cellXfs>';
  const row = '<row r="1"><c r="A1" s="1"/><c r="B1" s="2"/><c r="C1" s="3"/></row>';
  const book = await openBook(await workbook({ styles, sheet: `<sheetData>${row}</sheetData>` }));
  const source = sourceOf(book, await book.loadSheet(0));
  for (const locale of ['vi', 'en', 'id', 'pt', 'th']) {
    /** What a cell shows after these were typed, one below the other. */
    const shown = (c: number, ...texts: string[]) => {
      // A new model for each call, so that a case sees nothing but its own `texts`, entered from
      // row 0 down. Only row 0 has styles in the file: columns 0, 1 and 2 hold euros, francs and
      // đồng, column 3 is plain.
      const cells = editsOf({
        locale,
        source: () => source,
      }).cellsOf(0);
      for (const [r, text] of texts.entries()) cells.commit(r, c, text);
      const edit = cells.held(texts.length - 1, c);
      return edit.t === 'n' ? formatNumber(edit.v, cells.format(texts.length - 1, c), book.env) : edit.raw;
    };
    // Different spellings of one currency, the look that they share, and the locale where this
    // money is at home, if there is one in the list.
    for (const [texts, expected, home] of [
      [['250.000 đ', '250.000 VND', 'VNĐ 250.000', '250.000 VNÐ', '250.000 ₫'], '₫250,000', 'vi'],
      [['Rp 250.000', 'IDR 250.000', 'rp250.000', 'Rp. 250.000,-', '250.000 rupiah'], 'Rp250,000', 'id'],
      [['R$ 250.000', 'BRL 250.000', '250.000 reais'], 'R$250,000', 'pt'],
      [['250,000 บาท', '฿250,000', 'THB 250,000', '250,000 Baht'], '฿250,000', 'th'],
      [['$ 250,000', '250,000 USD', '$250,000 USD', '250,000 dollars', '250.000 đô la'], '$250,000'],
      [['US$ 250.000', 'US$250,000', '250.000 US$', 'U$ 250.000', '250.000 dólares'], '$250,000'],
      [['250,000 €', 'EUR 250,000', '250.000 euros'], '€250,000'],
      [['£250,000'], '£250,000'],
    ] as const)
      for (const text of texts) {
        const where = `${text} in ${locale}`;
        // Money at home needs no sign in a plain column: '250.000 đ' shows '250,000' in 'vi' and
        // '₫250,000' elsewhere.
        const plain = home === locale ? '250,000' : expected;
        assert.equal(shown(3, text), plain, where);
        assert.equal(shown(3, '1.500.000', text), plain, `${where} below a number`);
        // Once other money stands above, if only in a heading, the sign is needed at home too, or
        // the amount would be taken for euros or pounds.
        for (const above of [['20 €'], ['20 €', '7,5'], ['Price (EUR)'], ['£5']])
          assert.equal(shown(3, ...above, text), expected, `${where} below ${above}`);
        assert.equal(shown(1, text), expected, `${where} among francs`);
        // Amounts in euros are left out here, because column 0 already has a euro format with its
        // own spacing and decimals.
        if (!expected.startsWith('€')) assert.equal(shown(0, text), expected, `${where} among euros`);
      }
    // Money outside the known signs, or with two of them as in 'Rp 500 €', stays text as typed,
    // even below euros. Read as a number, it would pass for the money of the column.
    for (const text of ['CHF 500', 'HK$ 500', '500 HK$', 'Rp 500 €'])
      for (const above of ['', '12,50 €']) assert.equal(shown(3, above, text), text);
    assert.equal(shown(2, '500.000 đ'), '500,000 ₫', 'as the file writes it');
    // After two kinds of money a bare number gets neither sign, as there is no telling which one
    // is meant.
    assert.equal(shown(3, '12,50 €', '500.000 đ', '7,5'), '7.5');
  }
});

test('a price that is calculated in a quotation shows its cents', async () => {
  // The columns with cents, the formula, its result, the look in a row whose amount counts with
  // the cell, and the look in a row where nothing does. The last falls back to the one before, so
  // it is given just where they differ: 4,294.71 against 4,295.
  for (const [centCols, formula, result, expected, alone = expected] of [
    [[2], '=8*1,05', 8.4, '8.40'],
    [[2], '=9,92*0,95', 9.424, '9.42'],
    [[2], '=100/8', 12.5, '12.50'],
    [[2], '=4*2', 8, '8'],
    [[], '=100/8', 12.5, '12.50'],
    [[], '=12500*0,95/2', 5937.5, '5,938'], // nobody pays half a đồng
    [[2], '=4520,75*0,95', 4294.7125, '4,294.71', '4,295'],
  ] as const) {
    // The first row has the formula A1*B1 in its third column and the second a fixed 5, so B1
    // feeds an amount and B2 feeds none. Column B is left blank for the formulas under test.
    const rows = [
      [100, null, { f: 'A1*B1' }],
      [100, null, 5],
    ];
    const file = await buildMinimalXlsx(rows, {
      colWidths: [9, 9, 9],
      numberCols: [1],
      centCols: [...centCols],
    });
    const book = await openBook(file);
    const source = sourceOf(book, await book.loadSheet(0));
    const model = editsOf({
      locale: 'pt',
      source: () => source,
      placesIn: (formula, sheet) => placesIn(formula, sheet, { sheets: book.sheets, definedNames: [] }),
    });
    const cells = model.cellsOf(0);
    // The result is handed over, not calculated, so it must agree with the formula in the table.
    // The look is fitted by `fitResults`, which therefore comes between the commit and the reading
    // of the format.
    const shown = (r: number) => {
      cells.commit(r, 1, formula);
      model.fitResults(() => new Map([[cellKey(r, 1), result]]));
      return formatNumber(result, cells.format(r, 1), book.env);
    };
    assert.equal(shown(0), expected, formula);
    assert.equal(shown(1), alone, `${formula} where no amount counts with it`);
  }
});

test('a day without its year belongs to the list around the turn of the year', t => {
  // Just the clock is replaced; timers run as usual. The year chosen for a day without one depends
  // on today, so the cases would otherwise change their outcome with the date of the run.
  t.mock.timers.enable({ apis: ['Date'] });
  const days: CellSource = {
    ...emptySheet,
    // Column 0 has the day first, the others the month first, so that '12/1' in column 1 is 1
    // December.
    format: (_, c) => (c ? 'm/d/yyyy' : 'dd/mm/yyyy'),
  };
  const model = editsOf({
    source: () => days,
  });
  const cells = model.cellsOf(0);
  // The defaults are a cell that was empty before and a clock at 2 January 2027; months of `Date`
  // count from 0. Where the row above is '=1', it offers no day, and the former content of the
  // cell is the hint: '2/12' in place of 1/12/2026 means 2026.
  for (const [above, text, expected, c = 0, before = '', today = new Date(2027, 0, 2, 9)] of [
    ['20/12/2026', '31/12', '31/12/2026'],
    ['12/20/2026', '12/1', '12/1/2026', 1],
    ['20/12/2026', '1/7', '1/7/2027'], // a deadline
    ['15/1/2027', '20/12', '20/12/2027'], // of a plan for the year
    ['20/12/2026', '2/1', '2/1/2027'],
    ['20/12/2026', '15/1', '15/1/2027'],
    ['20/11/2025', '2/1', '2/1/2027'],
    ['20/12/2026', '31/12/2027', '31/12/2027'],
    ['2/1/2027', '30/12', '30/12/2026'], // a letter that was entered late
    ['=1', '2/12', '2/12/2026', 0, '1/12/2026'],
    ['30/12/2026', '5/1', '5/1/2027', 0, '', new Date(2026, 11, 28)],
    ['20/12/2026', '5/1', '5/1/2026', 0, '', new Date(2026, 11, 28)], // receipts of the year in no order
    ['10/1/2027', '20/12', '20/12/2027', 0, '', new Date(2027, 4, 3)], // the first and the last day of a contract
    ['=1', '15/11', '15/11/2027', 0, '15/1/2027', new Date(2027, 4, 3)],
    ['=1', '20/3', '20/3/2027', 0, '15/3/2026'], // last year's plan is filled in anew
    ['10/12/2027', '10/1', '10/1/2028', 0, '', new Date(2027, 8, 3)], // instalments
    ['20/12/2026', '31/12', '31/12/2026', 0, '', new Date(2027, 4, 3)], // the year before is closed
  ] as const) {
    t.mock.timers.setTime(+today);
    // Row 1 first gets its former content, and row 2 the expected day with its year written out.
    // The short text then replaces row 1, so both days are read by the same rules and their
    // serials can be compared, whatever the format shows.
    for (const [r, typed] of [above, before, expected].entries()) cells.commit(r, c, typed);
    cells.commit(1, c, text);
    const [typed, meant] = [1, 2].map(r => cells.held(r, c));
    assert.ok(typed!.t === 'n' && meant!.t === 'n' && typed!.v === meant!.v, `${text} below ${above}`);
  }
});

test('a save finds the cents of formulas ready', async () => {
  const book = await openBook(
    await workbook({
      styles: '<cellXfs><xf/><xf numFmtId="3"/></cellXfs>',
      sheet:
        '<sheetData><row r="1"><c r="A1" s="1"><v>1000</v></c><c r="B1" s="1"><f>A1+5</f><v>1005</v></c></row></sheetData>',
    }),
    { locale: 'vi' },
  );
  const stored = sourceOf(book, await book.loadSheet(0));
  let read = 0;
  // Counts how often formulas are read from the source, which is what the test measures further
  // down.
  const formula = (r: number, c: number) => {
    read++;
    return stored.formula(r, c);
  };
  const total = cellKey(0, 1);
  // The result that A1+5 has once A1 is 12,500,000.75. Its cents are what the format '#,##0' of B1
  // would hide.
  const results = new Map([[total, 12_500_005.75]]);
  const model = editsOf({
    source: () => ({ ...stored, formula }),
    placesIn: (formula, sheet) => placesIn(formula, sheet, book),
    results: () => results,
  });
  const cells = model.cellsOf(0);
  cells.commit(0, 0, '12.500.000,75');
  model.fitResults(() => results);
  // Taken after `fitResults`, so the count covers just the call that follows. Reading formulas
  // again while saving would raise it.
  const before = read;
  // The map has one entry per sheet index, with pairs of cell key and style. B1 isn't edited
  // itself, yet it must be listed with two decimals, or its stored look would round the cents
  // away.
  assert.deepEqual([...(await model.resultStyles()).get(0)!], [[total, withFormat(1, 4)]]);
  assert.equal(read, before, 'there may be 100,000');
  // A typed number replaces the formula, so the decimals fitted to its result must go as well and
  // the format of the file returns.
  cells.commit(0, 1, '12');
  assert.equal(cells.format(0, 1), '#,##0', 'what replaces a total has nothing to do with its cents');
});
