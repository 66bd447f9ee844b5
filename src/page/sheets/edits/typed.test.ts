/*
 * Tables of typed and copied texts are run through the parser for cell input and compared with the
 * value, formula or fault expected for a cell's type, number format and locale. Control mostly
 * goes one way: typedFault decides whether a text is refused, parseInput turns an accepted one
 * into an edit, and the `raw` of that edit is parsed again to prove that editing a cell a second
 * time changes nothing. Copied cells enter through pasted instead, and numbers that are already
 * stored through typedText, but both end in the same second parse. The remaining tests call the
 * helpers for stored formulas, serial days and mistyped amounts directly. No state is shared but a
 * constant environment, which some tests spread with another locale.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { effort } from '../../../../test/kit/process-costs.ts';
import { formulaFault } from '../formula/fault.ts';
import { asStored, asWritten } from '../formula/texts.ts';
import { isMistyped } from '../numbers/amounts.ts';
import { dateSerial } from '../numbers/serial.ts';
import { typedText } from '../numbers/typed.ts';
import { pasted } from './pasted.ts';
import { parseInput } from './typed.ts';
import { typedFault } from './typed-fault.ts';

/**
 * With `vi`, a point groups thousands and a comma starts decimals, so 500.000 is 500000 and 3,5 is
 * 3.5. Without the 1904 count, 5 January 2024 is day 45296. Tests that need other signs copy this
 * object and replace only the locale.
 */
const env = { date1904: false, locale: 'vi' };

// Type and format both steer the result: "true" is a boolean in a cell of type `b` but stays text
// in one of type `z`, and 15 becomes 0.15 where the format is 0%.
test('a typed text means what the cell is made for', () => {
  // The two date formats differ in order, so 05/01/2024 is 5 January (45296) in the first and 1
  // May (45413) in the second, 117 days later.
  const [general, date, american] = ['General', 'dd/mm/yyyy', 'm/d/yyyy'];
  // Each row holds the typed text, the type of the cell, its format and the expected value.
  // Neighbouring rows often differ in one thing only, to pin down where a reading tips over: in
  // h:mm, 17.15 is a quarter past five (17.25 / 24), while 0.5 stays the number 0.5. A day without
  // a year is expected in the current one, so that row computes its serial when the test runs. The
  // Thai year 2567 is 2024, as 543 is taken off.
  for (const [raw, t, format, expected] of [
    ['', 'n', general, 'clear'],
    ["'007", 'z', general, '007'],
    ["'", 'z', general, ''],
    ["'=A1", 'z', general, '=A1'],
    ['=A1+1', 'z', general, '=A1+1'],
    ['=', 'z', general, '='],
    ['=IF(A1,SUM(B1:B2', 'z', general, '=IF(A1,SUM(B1:B2))'],
    ['=1,5*A1', 'z', general, '=1.5*A1'],
    ['=A1*0,105', 'z', general, '=A1*0.105'],
    ['+E4*10.5%', 'z', general, '=+E4*10.5%'],
    ['+500000+200000', 'z', general, '=+500000+200000'],
    ['-D3+D4', 'z', general, '=-D3+D4'],
    ['+E4', 'z', '@', '+E4'],
    ['+R$5*2', 'z', general, '=+R$5*2'],
    ['-R$500', 'z', '"R$"#,##0', -500],
    ['+ Giao hàng A4', 'z', general, '+ Giao hàng A4'],
    ['+A4 giấy', 'z', general, '+A4 giấy'],
    ['- Giấy A4/A5', 'z', general, '- Giấy A4/A5'],
    ['+84-912-345-678', 'z', general, '+84-912-345-678'],
    ['+84903456789', 'z', general, '+84903456789'],
    ['+500000', 'z', general, 500_000],
    [' 42 ', 'z', general, 42],
    ['-0.5', 'z', general, -0.5],
    ['.5', 'z', general, 0.5],
    ['1e3', 'z', general, 1000],
    ['1e999', 'z', general, '1e999'],
    ['21E03', 'z', general, '21E03'],
    ['007', 'z', general, '007'],
    ['-05', 'z', general, '-05'],
    ['50%', 'z', general, '50%'],
    ['8:30', 'z', general, '8:30'],
    ['500.000', 'z', general, 500_000],
    ['-12.500.000', 'z', general, -12_500_000],
    ['−250.000', 'z', general, -250_000],
    ['+ 450.000 đ', 'z', general, 450_000],
    ['+ 84903456789', 'z', general, '+ 84903456789'],
    ['500.000 đ', 'z', general, 500_000],
    ['500 USD', 'z', general, '500 USD'],
    ['5đ3', 'z', general, '5đ3'],
    ['-$500', 'z', '"$"#,##0.00', -500],
    ['$500', 'z', '#,##0.00', '$500'],
    ['$500', 'z', '[$€-407] #,##0.00', '$500'],
    ['500.000 đ', 'z', '"CHF" #,##0', '500.000 đ'],
    ['(20)', 'z', general, -20],
    ['(99,5)', 'z', general, -99.5],
    ['(028)', 'z', general, '(028)'],
    ['(50000)', 'z', general, -50_000],
    ['(1.250.000,5)', 'z', general, -1_250_000.5],
    ['1.250,5', 'z', general, 1250.5],
    ['1,250.5', 'z', general, 1250.5],
    ['1,000', 'n', general, 1000],
    ['3.5', 'z', general, 3.5],
    ['3,5', 'z', general, 3.5],
    ['0.500', 'z', general, 0.5],
    ['12,', 'z', general, 12], // the 5 behind it was taken away
    ['1.250,', 'z', '#,##0.00', 1250],
    ['1250.000', 'z', general, 1_250_000], // the first point was missed
    ['12500.000', 'z', '#,##0', 12_500_000],
    ['1250.500', 'z', general, 1_250_500],
    ['12,34,5', 'z', general, '12,34,5'],
    ['192.168.1.10', 'z', general, '192.168.1.10'],
    ['19035678901234567', 'z', general, '19035678901234567'],
    ['0.1234567890123456', 'z', general, 0.1234567890123456],
    ['19035678901234567', 's', '@', '19035678901234567'],
    ['true', 'b', general, true],
    ['true', 'z', general, 'true'],
    ['05/01/2024', 'n', date, 45_296],
    ['05/01/2024', 'n', american, 45_413],
    ['15/6/2012', 'n', american, dateSerial(2012, 6, 15)!],
    ['15/13/2012', 'n', american, '15/13/2012'],
    ['05.01.2024', 'n', '[$-42A]d "tháng" m', 45_296],
    ['2024-02-29', 'z', date, 45_351],
    ['2024-02-30', 'n', date, '2024-02-30'],
    ['05/01/2024', 's', general, '05/01/2024'],
    ['45296', 'n', date, 45_296],
    // As the cell shows it, and as it's written in the language of the window.
    ['9,000,000', 'n', '#,##0', 9_000_000],
    ['9.000.000', 'z', '#,##0', 9_000_000],
    ['1.500', 'z', '#,##0', 1500],
    ['1.5', 'z', '#,##0', 1.5],
    ['1.500', 'z', '#,##0.000', 1500],
    ['500.000', 'z', '#,##0.00', 500_000],
    ['500.000 đ', 'z', '_(* #,##0.00_);_(* \\(#,##0.00\\);_(* "-"??_);_(@_)', 500_000],
    ['500.000', 'z', '$#,##0.00', 500_000],
    ['850.123', 'z', '#,##0.###', 850_123],
    ['500.000', 'z', '0".000"', 500],
    ['500.000', 'z', date, 500_000],
    ['12.500 kg', 'z', '#,##0.0 "kg"', 12_500],
    ['1,5 tr', 'z', '#,##0.0,,"tr"', 1_500_000],
    ['1.5tr', 'z', '#,##0.0,,"tr"', 1_500_000],
    ['1500000', 'z', '#,##0.0,,"tr"', 1_500_000],
    ['10,500%', 'z', '0.00%', 0.105],
    ['10.500%', 'z', '0.00%', 105],
    ['1.500,25', 'z', '#,##0.00', 1500.25],
    ['1,500.25', 'z', '#,##0.00', 1500.25],
    ['1,500', 'z', '#,##0.00', 1.5],
    ['1,500', 'z', '0.000', 1.5],
    ['1.500', 'z', '0', 1500],
    ['12,5', 'z', '#,##0.0', 12.5],
    ['36,5 °', 'z', '0.0" °"', 36.5],
    ['0,125', 'z', '0.000', 0.125],
    ['(1,234)', 'z', '#,##0;(#,##0)', -1234],
    ['8,000,000 ₫', 'z', '#,##0 "₫"', 8_000_000],
    ['8.000.000 đ', 'z', '#,##0 "₫"', 8_000_000],
    ['(8.000)', 'z', '#,##0', -8000],
    ['1e3', 'z', '0.00', 1000],
    ['3,50E+05', 'z', '0.00E+00', 350_000],
    ['007', 'z', '000', 7],
    ['-007', 'z', '000', -7],
    ['007', 'z', '0', '007'],
    ['An', 'z', '#,##0', 'An'],
    ['-', 'z', '#,##0;(#,##0);"-"', '-'],
    ['12,34,5', 'z', '#,##0', '12,34,5'],
    ['19035678901234567', 'n', '0', '19035678901234567'],
    ['15%', 'z', '#,##0.00', 0.15],
    ['15', 'z', '0%', 0.15],
    ['12,5%', 'z', '0.0%', 0.125],
    ['0.15', 'z', '0%', 0.15],
    ['17.15%', 'z', '0.00%', 0.1715],
    ['-15', 'n', '0.00%', -0.15],
    ['8:30', 'z', 'h:mm', 8.5 / 24],
    ['1:30 PM', 'z', 'h:mm', 13.5 / 24],
    ['30:00', 'z', '[h]:mm', 1.25],
    ['17.15', 'z', 'h:mm', 17.25 / 24],
    ['0.45', 'z', 'h:mm', 0.75 / 24],
    ['0.5', 'z', 'h:mm', 0.5],
    ['9am', 'z', 'h:mm', 9 / 24],
    ['30 am', 'z', 'h:mm', '30 am'],
    ['1:30', 'z', 'mm:ss', 90 / 86_400],
    ['8:75', 'z', 'h:mm', '8:75'],
    ['1 1/2', 'z', '# ?/?', 1.5],
    ['1/2', 'z', '#,##0', '1/2'],
    ['2 1/2', 'z', general, 2.5],
    ['-2 1/2', 'z', '#,##0.0', -2.5],
    ['7 1/2', 'z', '0.0%', 0.075],
    ['2 1/2', 'z', date, '2 1/2'],
    ['2 1/2', 'z', '[h]:mm', '2 1/2'],
    ['5 12/26', 'z', general, '5 12/26'],
    ['06/01/24', 'z', date, 45_297],
    ['6/1/2024 12:00', 'z', `${date} h:mm`, 45_297.5],
    ['5/2/2024', 'z', 'yyyy-mm-dd', 45_327],
    ['5/2/2024', 'z', 'mmm yyyy', 45_327],
    ['5/2/2024', 'z', 'd-mmm-yy', 45_327],
    ['5-Feb-24', 'z', 'd-mmm-yy', 45_327],
    ['ngày 05 tháng 02 năm 2024', 'z', '"ngày "dd" tháng "mm" năm "yyyy', 45_327],
    ['3/2024', 'z', 'mm/yyyy', 45_352],
    ['05/02/2567', 'z', '[$-D07041E]dd/mm/yyyy', 45_327],
    ['31/12/9999', 'z', date, 2_958_465],
    ['03/24', 'z', 'mm/yy', 45_352],
    ['3/24', 'z', 'mm/yy', 45_352],
    ['5 ก.พ. 67', 'z', '[$-D07041E]d mmm yy', 45_327],
    ['5/2', 'z', date, dateSerial(new Date().getFullYear(), 2, 5)!],
    ['5 Feb 2024', 'z', date, 45_327],
    ['February 5, 2024', 'z', american, 45_327],
    ['8h30', 'z', 'h:mm', 8.5 / 24],
    ['3 ngày', 'z', date, '3 ngày'],
  ] as const) {
    // Only type and format are handed over, without a table or a cell, so nothing here depends on
    // where the text was typed.
    const edit = parseInput(raw, { t, format }, env);
    // An emptied cell is compared by a word of its own. A formula is kept without its equals sign,
    // which is put back here: thus +E4*10.5% is expected as =+E4*10.5%, while +E4 in a text cell
    // has to come out bare.
    const value = edit.t === 'clear' ? 'clear' : edit.t === 'f' ? `=${edit.v}` : edit.v;
    assert.equal(value, expected, `${raw} in ${format}`);
    // What was typed is kept to the letter, even the spaces around 42 or the apostrophe before
    // 007. Formulas are left out because their `raw` is written anew with the signs of the locale:
    // +D4*1,5 becomes =+D4*1,5.
    if (edit.t !== 'f') assert.equal(edit.raw, raw);
  }
  // Here the locale comes first and the format may be left out, which means General. The rows show
  // which clue wins: under `en`, 385.125 is 385125 in #,##0, which has no decimals, but 385.125 in
  // #,##0.00. Yet 350.000 is 350000 even in the latter, as its three zeros speak for a group. The
  // Thai rows read both 67 and 24 as the year 2024.
  for (const [locale, raw, expected, format = general] of [
    ['en', '500,000', 500_000],
    ['en', '350.000', 350_000],
    ['en', '-1.250.000', -1_250_000],
    ['en', '1250,000', 1_250_000],
    ['th', '1250,500', 1_250_500],
    ['en', '1250.125', 1250.125],
    ['en', '1.125', 1.125],
    ['en', '2.250', 2.25],
    ['vi', '10,500', 10.5],
    ['en', '0.500', 0.5],
    ['en', '12,5', 12.5],
    ['en', '385.125', 385_125, '#,##0'],
    ['en', '385.125', 385.125, '#,##0.00'],
    ['en', '350.000', 350_000, '#,##0.00'],
    ['en', '1.500', 1.5, '0.000'],
    ['th', '12,34,5', '12,34,5'],
    ['en', '$500', '$500'],
    ['th', '1,500.5 บาท', 1500.5],
    ['id', 'Rp 500.000', 500_000],
    ['id', 'Rp 262.500,-', 262_500],
    ['id', '25.000.-', 25_000],
    ['id', '(42.500,-)', -42_500],
    ['id', '25.000 rupiah', 25_000],
    ['vi', '85.250,- đ', 85_250],
    ['vi', '12,500 đ', 12_500],
    ['pt', 'R$ 5,799', 5.799], // a litre of petrol
    ['en', '1,500.-', 1500],
    ['en', '150.250,-', 150_250, '#,##0.00'],
    ['id', ',-', ',-'],
    ['pt', 'R$ 1.500,50', 1500.5],
    ['en', '500.000 đ', 500_000, '"₫"#,##0'],
    ['en', '500.000 đ', '500.000 đ'],
    ['en', '12.500 đ', 12_500, '"₫"#,##0.00'],
    ['th', 'Rp 500.000', 500_000, '"Rp"#,##0.00'],
    ['vi', '$500.000', 500_000, '"$"#,##0'],
    ['en', '5/1/2024', 45_296, 'yyyy-mm-dd'],
    ['en', '5/1/2024', 45_413, 'm/d/yyyy'],
    ['th', '5/1/67', 45_296, 'dd/mm/yyyy'], // of 2567
    ['th', '5/1/24', 45_296, 'dd/mm/yyyy'],
  ] as const) {
    // The type is `z` throughout, so differences between these rows come from locale, format and
    // text alone.
    const edit = parseInput(raw, { t: 'z', format }, { date1904: false, locale });
    // An edit without a value gives false here, which equals no expected entry, so a text that
    // wrongly empties the cell fails the test.
    assert.equal('v' in edit && edit.v, expected, `${raw} in ${locale}`);
  }
  // Days are counted from 30 December 1899, which makes 1 January 1900 day 2. Excel shows 1 for it
  // because it also counts a 29 February 1900; from March 1900 on both agree.
  assert.equal(dateSerial(1900, 1, 1), 2);
  // In the 1904 count the first day is 0, not 1, so a result of zero is a valid day and must not
  // be taken for a failure.
  assert.equal(dateSerial(1904, 1, 1, true), 0);
  // By the count from 1900 this day would be 1, but days before 1900 give null.
  assert.equal(dateSerial(1899, 12, 31), null);
});

test('an amount with a slip between its groups is told from codes', () => {
  // Each of these has a group of the wrong length or a doubled sign: 1.290.00 ends in two digits,
  // 1.290.0000 in four, and (12.50.000) has two in the middle. Brackets and a currency sign around
  // the amount must not hide the slip.
  for (const text of ['1.290.00', '1.290..000', '1.290.0000', '1,250,000,00', '(12.50.000)', '1.290.00 đ'])
    assert.ok(isMistyped(text), text);
  // The length of groups alone can't decide: 555.123.4567 ends in four digits just as 1.290.0000
  // does, and 1.2.345 has a short group in the middle, but neither counts as a mistyped amount.
  for (const text of ['1.290.000', '1.2.345', '2.1.100', '192.168.1.100', '192.168.10.100', '555.123.4567'])
    assert.ok(!isMistyped(text), text);
});

test('a formula is stored with the names that other programs know', () => {
  // Functions, references and a whole column are typed in small letters here, next to a quoted
  // text and a quoted sheet name that look much the same but must keep their letters.
  const typed = 'sum(a1:$b$2)+Stdev.S(b:b)+sort(Tổng)+"sum(a1)"+\'a1 b\'!c1';
  // Newer functions carry a prefix in a file: STDEV.S takes one and SORT takes two. The name Tổng
  // is no function and stays as it is.
  const stored = 'SUM(A1:$B$2)+_xlfn.STDEV.S(B:B)+_xlfn._xlws.SORT(Tổng)+"sum(a1)"+\'a1 b\'!C1';
  assert.equal(asStored(typed), stored);
  // This is no exact way back to what was typed: the prefixes go, but the capitals stay.
  assert.equal(asWritten(stored), 'SUM(A1:$B$2)+STDEV.S(B:B)+SORT(Tổng)+"sum(a1)"+\'a1 b\'!C1');
  // The second argument names the table that the formula stands in. It is put before references
  // that name none, so [Lương] becomes Phòng[Lương], while Bảng keeps its own name. The sign @
  // turns into [#This Row]. The [1] before a sheet points to another workbook and must not be
  // taken for a column.
  assert.equal(
    asStored("[@Lương]*Bảng[@[Số công]]+sum([Lương])+[1]Một!a1+'[1]Hai ba'!b2", 'Phòng'),
    "Phòng[[#This Row],[Lương]]*Bảng[[#This Row],[Số công]]+SUM(Phòng[Lương])+[1]Một!A1+'[1]Hai ba'!B2",
  );
});

test('what other programs would not take is refused while it is typed', () => {
  // Rows and columns count from 0, so the cell with r 7 and c 2 is C8. A sum up to C8 or over the
  // whole column C reads itself, but C8 of another sheet doesn't, and ROW(C8) asks only for the
  // place. The limit of a text lies at 32767 characters: one more is too long.
  for (const [raw, fault] of [
    ['=D4*0,105', null],
    ['=SUM(C4:C8)', 'self'],
    ['=SUM($C:$C)/C9', 'self'],
    ["=SUM(C4:C7)+'Hai'!C8+ROW(C8)", null],
    ['=SUM(C$4:INDEX(C:C,ROW()-1))', null], // all above, also after a row was inserted there
    ['Phòng C8', null],
    ['-1,500,000*2', 'groups'],
    ['+84.912.345.678', null],
    ['=TEXT(E4,"#,##0.000")', null],
    ['=SUM(E4', null], // what is missing is added
    ['=SUM("E4', 'open'],
    ['=VLOOKUP(E4,A1:B9)', 'values'],
    ['=IF(TODAY()>E4;YEAR(E4;1);0)', 'values'],
    ['=IF(SUM()+MEDIAN(1,2,3)>PI(),MID(E4,2,3),LEFT(E4))', null],
    ['=500,000*2', 'groups'],
    ['500.000', null],
    ['x'.repeat(32_767), null],
    ['x'.repeat(32_768), 'long'],
  ] as const)
    assert.equal(typedFault(raw, { format: 'General', cell: { r: 7, c: 2 } }, env), fault, raw);
  // No cell is passed, so the check for formulas that read themselves is skipped.
  const english = (raw: string) => typedFault(raw, { format: 'General' }, { ...env, locale: 'en' });
  // In English a point starts decimals, yet nobody types three zeros behind it, so 500.000 is
  // refused, while 1.125 passes. The comma of 500,000 is the usual sign for groups there and
  // raises no doubt.
  assert.deepEqual(['=500.000+200.000', '=1.125+2.375', '=500,000*2'].map(english), ['groups', null, null]);
});

test('numbers in a formula have the signs of the window, as in a cell', () => {
  // The columns are the typed text, the stored formula, the text shown when it's edited, the
  // locale and the number whose sign could mean either thing. In the first row, 16.825 is read as
  // 16825 and reported as unclear; in =D7*2,5+150.000 nothing is.
  for (const [raw, v, shown, locale = 'vi', unclear] of [
    ['=120*16.825', '120*16825', '=120*16825', 'vi', '16.825'],
    ['=SUM(F5:F13) - 9.375', 'SUM(F5:F13) - 9375', '=SUM(F5:F13) - 9375', 'id', '9.375'],
    ['=D7*2,5+150.000', 'D7*2.5+150000', '=D7*2,5+150000'],
    ['=1.250.000,5*2', '1250000.5*2', '=1250000,5*2'],
    ['=1250.000*2', '1250000*2', '=1250000*2'],
    ['=E6*1,125-12,500', 'E6*1.125-12.500', '=E6*1,125-12,500', 'pt', '12,500'],
    ['=IF(D4>7.000.000;0,5;0)', 'IF(D4>7000000,0.5,0)', '=IF(D4>7000000;0,5;0)'],
    ['=SUM(D2*1,05)+ABS(D2-2,5)', 'SUM(D2*1.05)+ABS(D2-2.5)', '=SUM(D2*1,05)+ABS(D2-2,5)'],
    ['+1.500.000+500.000', '+1500000+500000', '=+1500000+500000'],
    ['+D4*1,5', '+D4*1.5', '=+D4*1,5'],
    ['=1,5E+3%', '1.5E+3%', '=1,5E+3%'],
    // What a file has is the same in texts, names and lists.
    ['=TEXT(1.500.000;"#.000")&"1.500"', 'TEXT(1500000,"#.000")&"1.500"', '=TEXT(1500000;"#.000")&"1.500"'],
    [
      "='Lô 1.250,5'!A1*SUM({1.125,2;3,4})",
      "'Lô 1.250,5'!A1*SUM({1.125,2;3,4})",
      "='Lô 1.250,5'!A1*SUM({1.125,2;3,4})",
    ],
    ['=SUM((A1;B1))*0,5', 'SUM((A1,B1))*0.5', '=SUM((A1;B1))*0,5'],
    // Whoever types as files write is understood where that can mean only one thing.
    ['=D4*1.08', 'D4*1.08', '=D4*1,08'],
    ['=ROUND(A1/3,0)', 'ROUND(A1/3,0)', '=ROUND(A1/3;0)'],
    ['=MIN(A1*0.1,500000)', 'MIN(A1*0.1,500000)', '=MIN(A1*0,1;500000)'],
    ['=MAX(D4*5,100)', 'MAX(D4*5,100)', '=MAX(D4*5;100)'],
    ['=D4*1.055', 'D4*1.055', '=D4*1.055', 'en'],
    ['=D4*24.500', 'D4*24.500', '=D4*24.500', 'en', '24.500'],
    ['=D7*2.5+1,150,000.5', 'D7*2.5+1150000.5', '=D7*2.5+1150000.5', 'en'],
    ['=D7*2,5+0,105', 'D7*2.5+0.105', '=D7*2.5+0.105', 'en'],
    ['=ROUND(D7*2,5;0)', 'ROUND(D7*2.5,0)', '=ROUND(D7*2.5,0)', 'th'],
  ] as const) {
    const own = { ...env, locale };
    // A fault would stop the text before it is parsed, so these readings count only if there is
    // none.
    assert.equal(typedFault(raw, { format: 'General' }, own), null, raw);
    const edit = parseInput(raw, { t: 'z', format: 'General' }, own);
    // The strict comparison wants the key `unclear` to be there even when it is undefined; leaving
    // it out of the edit would fail the rows that name no such number.
    assert.deepEqual(edit, { t: 'f', v, raw: shown, unclear });
    const again = parseInput(shown, { t: 'z', format: 'General' }, own);
    // The doubt may be gone in the shown text, as 16.825 is now written 16825. Therefore `unclear`
    // is set to the first value before the rest is compared.
    assert.deepEqual({ ...again, unclear }, edit, 'edited again');
  }
});

test('a formula has commas before decimals where semicolons part its values', () => {
  /** What is stored, or why it's refused. */
  const typed = (formula: string, locale: string) => {
    // The locale must be the same for the check, the first reading and the second one, since `raw`
    // is written with its signs.
    const own = { ...env, locale };
    const fault = typedFault(`=${formula}`, { format: 'General' }, own);
    // Faults and stored formulas come back as plain strings, so one table can expect either.
    if (fault) return fault;
    const edit = parseInput(`=${formula}`, { t: 'z', format: 'General' }, own);
    const read = parseInput(edit.raw, { t: 'z', format: 'General' }, own);
    // The whole edits are compared, so the shown text must survive a second round as well as the
    // formula.
    assert.deepEqual(read, edit, 'edited again, it means the same');
    // An edit that is no formula gives false and matches no expected string.
    return edit.t === 'f' && edit.v;
  };
  // Semicolons settle the meaning of commas in any of the five locales: in ROUND(E15*1,08;0) the
  // comma turns into a point and the semicolon into a comma. Braces are an exception, as {1,2;3,4}
  // is already two rows of two values. Where both signs part values at the same level, as in
  // SUM(A1,B1;C1), the formula is refused.
  for (const [formula, expected] of [
    ['ROUND(E15*1,08;0)', 'ROUND(E15*1.08,0)'],
    ['IF(A1=";";-0,5%;"0,5")+SUM({1,2;3,4};1,5', 'IF(A1=";",-0.5%,"0,5")+SUM({1,2;3,4},1.5)'],
    ["MAX('Lô 1,5;2'!A1;MAX(D7*0.95;B1))", "MAX('Lô 1,5;2'!A1,MAX(D7*0.95,B1))"],
    ['ROUND(D7*(1-0,05),-3)', 'ROUND(D7*(1-0.05),-3)'],
    ['MAX(D7*0.95,150000)', 'MAX(D7*0.95,150000)'],
    ['SUM({1,2;3,4})', 'SUM({1,2;3,4})'],
    ['ROUNDUP((A1+B1)/3)+ROUND(RAND())', 'ROUNDUP((A1+B1)/3,0)+ROUND(RAND(),0)'], // so other programs want it
    ['ROUND(SUM(D2*1,05);0)+INT(A1*2,5)', 'ROUND(SUM(D2*1.05),0)+INT(A1*2.5)'],
    ['SUM(A1,B1;C1)', 'semicolon'],
    // Some go on with the other sign.
    ['ROUND(A1*10,0)+SUM(B1;B2)', 'ROUND(A1*10,0)+SUM(B1,B2)'],
    ['MIN(A1*2,500000)+SUM(B1;B2)', 'MIN(A1*2,500000)+SUM(B1,B2)'],
    ['SUM(A1;B1*)', 'signs'],
    ['A1;B1', 'signs'],
    ['MAX(D7;1,5,5)', 'signs'],
  ] as const)
    for (const locale of ['vi', 'en', 'id', 'pt', 'th'])
      assert.equal(typed(formula, locale), expected, `${formula} in ${locale}`);
  // The semicolon makes the comma a decimal sign, but 150,000 with three zeros was hardly meant as
  // 150.
  assert.equal(typed('MAX(D7;150,000)', 'vi'), 'groups');
  // A leading plus also starts a formula, and it stays a part of what is stored.
  assert.equal(typed('+ROUND(E4*1,5;0)', 'vi'), '+ROUND(E4*1.5,0)');

  // Without them, commas may stand for both.
  for (const [formula, expected] of [
    ['MAX(D7*0,95,150000)', 'MAX(D7*0.95,150000)'],
    ['ROUND(E15*1,08,0)', 'ROUND(E15*1.08,0)'],
    ['ROUND(E15*2,5,0)', 'ROUND(E15*2.5,0)'],
    ['IF(A1>0,5,B1,C1)', 'IF(A1>0.5,B1,C1)'],
    ['IF(A1>0,5,B1*1,2,C1)', 'IF(A1>0.5,B1*1.2,C1)'],
    ['AND(A1>=6,5,B1>=5)', 'AND(A1>=6.5,B1>=5)'],
    ['SUM(D2*1,05)', 'SUM(D2*1.05)'],
    ['SUM(1,05*D2)', 'SUM(1.05*D2)'],
    ['INT(D2*2,5)+ABS(-7,5)', 'INT(D2*2.5)+ABS(-7.5)'],
    ['ROUND(D4*1,05)', 'ROUND(D4*1.05,0)'],
    ['ROUND(C5*10,5%)', 'ROUND(C5*10.5%,0)'],
    ['MOD(A1*1,5)', 'semicolon'],
    ['IF(A1>100,A1*1,1000)', 'semicolon'],
  ] as const)
    for (const locale of ['vi', 'th']) assert.equal(typed(formula, locale), expected, formula);
  assert.equal(typed('SUM(D2 * 2,5)', 'vi'), 'SUM(D2 * 2.5)');
  // The same text as above has two values in English, where the comma is no decimal sign.
  assert.equal(typed('SUM(D2 * 2,5)', 'en'), 'SUM(D2 * 2,5)');
  // The points group the digits here, so each comma is left to part the three values of IF.
  assert.equal(typed('IF(A1>5.000.000,250.000,16.000)', 'vi'), 'IF(A1>5000000,250000,16000)');
  // The comma in 500,000 could group digits or part two values, and the three zeros give the slip
  // away.
  assert.equal(typed('MIN(A1*10%,500,000)', 'en'), 'groups');
  // These must pass unchanged although a comma may start decimals in this locale, because they are
  // complete as they stand: ROUND(A1/3,2) already has its two values. By contrast,
  // ROUND(E15*2,5,0) would have three, one too many, which is why it is read as 2.5 above.
  for (const formula of [
    'ROUND(A1/3,2)',
    'ROUND(A1*1,0)',
    'IF(A1>0,5,0)',
    'IF(A1>0,A1*10,5)',
    'MIN(A1*2,500000)',
    'MAX(A1*2,5)',
    'MAX(A1*2, 5)',
    'MEDIAN(0,A1-5,10)',
    'AVERAGE(8,9)',
    'SUM(150000,200000)',
    'RANDBETWEEN(1,10)',
    'PMT(8%/12,36,-B1)',
    'DATE(2024,01,05)',
    'SUM({1,2,3}*2)',
  ])
    assert.equal(typed(formula, 'vi'), formula);
  // Each of the 480 calls brings one semicolon, so the number of signs to settle grows with the
  // length of the formula.
  const long = Array.from({ length: 480 }, (_, i) => `ROUND(A${i}/3;2)`).join('+');
  // The measured part covers the check for faults and both readings, since all of them happen
  // within `typed`.
  const took = effort(() => assert.equal(typed(long, 'vi'), long.replaceAll(';', ',')));
  assert.ok(took < 150); // looking through all of it again for each sign took ten times as long
});

test('a copied cell means the same in another one', () => {
  // What comes along with a copied text outranks the signs of the locale: 1.234 with the decimal
  // sign "." stays 1.234, though typed it would mean 1234 here. A known number is still dropped
  // where it would change its meaning, as for 500 francs in a cell for euros or a day in a General
  // cell.
  for (const [copied, format, expected] of [
    [{ text: '8,000', number: 8000 }, 'General', 8000],
    [{ text: '1.234', number: 1.234 }, '#,##0', 1.234],
    [{ text: '150%', number: 1.5 }, '0%', 1.5],
    [{ text: '8.000.000 ₫', isNumber: true }, 'General', 8_000_000],
    [{ text: '(1,234)', isNumber: true }, 'General', -1234],
    [{ text: '12,5', isNumber: true }, 'General', 12.5],
    [{ text: '1,234', isNumber: true, decimal: ',' }, 'General', 1.234],
    [{ text: '1.234,5', isNumber: true, decimal: ',' }, '#,##0', 1234.5],
    [{ text: '1.234', isNumber: true, decimal: '.' }, '#,##0', 1.234],
    [{ text: '1,234', isNumber: true, decimal: '.' }, '0.000', 1234],
    [{ text: '1.234', isNumber: true, decimal: ',' }, '0.000', 1234],
    [{ text: '500.000' }, 'General', 500_000],
    [{ text: '1.234', decimal: '.' }, 'General', 1.234],
    // As other numbers of the list tell.
    [{ text: '1,125', decimal: '.' }, 'General', 1125],
    [{ text: '1.125', decimal: '.' }, 'General', 1.125],
    [{ text: '410.500', decimal: '.' }, 'General', 410.5],
    [{ text: '8000' }, 'General', 8000],
    [{ text: '(2)' }, 'General', '(2)'], // the number of a column
    [{ text: '007', format: '@' }, '0', '007'],
    [{ text: '8,000', number: 8000 }, '@', '8,000'],
    // Francs are no euros.
    [{ text: 'CHF 500', number: 500 }, '"€"#,##0', 'CHF 500'],
    [{ text: 'CHF 500', number: 500 }, '#,##0', 500],
    [{ text: '500', number: 500 }, '"€"#,##0', 500],
    // A day keeps its number only where it looks like one.
    [{ text: '05/01/2024', number: 45_296, format: 'dd/mm/yyyy' }, 'General', '05/01/2024'],
    [{ text: '05/01/2024', number: 45_296 }, 'General', '05/01/2024'],
    [{ text: '05/01/2024', number: 45_296 }, 'm/d/yyyy', 45_296],
    [{ text: '1/5/2024', isDayFirst: false }, 'dd/mm/yyyy', 45_296],
    [{ text: '1/5/2024', format: 'm/d/yyyy' }, 'dd/mm/yyyy', 45_296],
    [{ text: '5/1/2024' }, 'dd/mm/yyyy', 45_296],
    [{ text: '=A1' }, 'General', '=A1'],
  ] as const) {
    // The environment stays Vietnamese for all rows, so a different reading of the same signs
    // comes from the copied cell or the target format.
    const edit = pasted(copied, format, env);
    assert.equal('v' in edit && edit.v, expected, `${copied.text} in ${format}`);
    // Whoever edits it begins with a text that means the same.
    const again = parseInput(edit.raw, { t: 'z', format }, env);
    // For this, `raw` can't just repeat the copied text: 1.234 in #,##0 would be read as 1234 the
    // second time, and the text =A1 would become a formula, whose value is A1 without the sign.
    assert.equal('v' in again && again.v, expected, `${edit.raw} in ${format}`);
  }
});

test('an edit begins with a text that means the same again', () => {
  // The zero added in 1,2340 keeps 1.234 from looking like a group of three digits in a format for
  // whole numbers; General needs none. For mm:ss the hours are written, too, so that 0:01:30 can
  // only mean 90 seconds. Days follow the order of the format where it has slashes, but 2024-03-01
  // begins as 01/03/2024.
  for (const [value, format, text] of [
    [45_352.5, 'dd/mm/yyyy', '01/03/2024 12:00'],
    [45_352, 'm/d/yyyy', '3/1/2024'],
    [45_352, 'yyyy-mm-dd', '01/03/2024'],
    [0.75, 'dd/mm/yyyy', '18:00'],
    [1.25, '[h]:mm', '30:00'],
    [90 / 86_400, 'mm:ss', '0:01:30'],
    [0.125, '0%', '12,5%'],
    [0.00352733686067019, '0%', '0,352733686067019%'],
    [0.01234, '0%', '1,234%'],
    [1.234, '0', '1,2340'],
    [0.1 + 0.2, 'General', '0,3'],
    [1.234, 'General', '1,234'],
    [1.234, '#,##0', '1,2340'],
    [1234, '#,##0', '1234'],
  ] as const) {
    assert.equal(typedText(value, format, env), text);
    const edit = parseInput(text, { t: 'n', format }, env);
    // A small difference is allowed because the text may be rounded: 0.1 + 0.2 is slightly more
    // than 0.3 in binary, but is written as 0,3.
    assert.ok(edit.t === 'n' && Math.abs(edit.v - value) < 1e-9, text);
  }
});

test('a formula that other programs would take for damage is known', () => {
  // These formulas are in their stored form, without an equals sign and with commas between
  // values. So SUM(A1;B1) is a fault here, although typing it is fine, because parsing replaces
  // the semicolon first; likewise, the bracket missing in SUM(A1 would have been added. Signs
  // inside quotes, braces or column names don't count. A comma outside a call, as in A1*1,1, can
  // only be a wrong decimal sign, while SUM((A1,B1)) joins two ranges.
  for (const [formula, fault] of [
    ['SUM(A1,B1)', null],
    ['IF(A1="(",\'Quý (1)\'!B2,"say ""no""")', null],
    ['SUM({1,2;3,4})', null],
    ['Bảng[[#Headers],[Cột (a;b)]]', null],
    ['#REF!', null],
    [' ', 'blank'],
    ['====', 'blank'],
    ['SUM(A1', 'open'],
    ['SUM(A1))', 'open'],
    ['"abc', 'open'],
    ['SUM(A1;B1)', 'semicolon'],
    ['IF(A1,,-1%)+SUM((A1,B1),C:C D1:D2,$1:$3)', null],
    ["'Quý (1)'!A1+[1]Một!B2+'[1]Hai ba'!B2+Tổng.2", null],
    ['A1*1,1', 'decimal'],
    ['SUM(A1*(1,1))', 'decimal'],
    ['Quý 2!A1', 'sheet'],
    ['2024!A1', 'sheet'],
    ['SOMA(A1:A2)', 'function'],
    ['MÉDIA(A1:A2)', 'function'],
    ['Một!#REF!+#REF!A1', null],
    ["SUM('Tháng 1:Tháng 3'!B5)+Lương!Thuế", null],
    ['1+', 'signs'],
    ['A1×2', 'signs'],
    ['“a”&A1', 'signs'],
    ['A1=>2', 'signs'],
    ['SUM(A1*)', 'signs'],
    // Programs show these, but write something else.
    ['@A1', 'signs'],
    ['SUM(A1#)', 'signs'],
    ['[Cột]*2', 'signs'],
  ] as const)
    assert.equal(formulaFault(formula), fault, formula);
});
