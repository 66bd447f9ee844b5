import assert from 'node:assert/strict';
import { test } from 'node:test';
import { effort } from '../../../../test/kit/process-costs.ts';
import { workbook } from '../../../../test/kit/workbook.ts';
import { buildMinimalXlsx } from '../../../shared/office/write-xlsx.ts';
import { Changes } from '../../viewer/grid/changes.ts';
import { formulaFault, unclearComma } from '../formula/fault.ts';
import { placesIn } from '../formula/moved.ts';
import { asStored, asWritten } from '../formula/texts.ts';
import { UNKNOWN } from '../formula/values.ts';
import { formatNumber } from '../numbers/format.ts';
import { dateSerial } from '../numbers/serial.ts';
import { typedText } from '../numbers/typed.ts';
import { openBook } from '../reader/book.ts';
import { sourceOf } from '../reader/cell-info.ts';
import { cellKey } from '../reader/references.ts';
import { withFormat } from '../reader/styles.ts';
import type { CellSource } from '../types.ts';
import { CellEdits } from './cell-edits.ts';
import { pasted } from './pasted.ts';
import { type CellEdit, parseInput } from './typed.ts';
import { typedFault } from './typed-fault.ts';

const env = { date1904: false, locale: 'vi' };

test('a typed text means what the cell is made for', () => {
  const [general, date, american] = ['General', 'dd/mm/yyyy', 'm/d/yyyy'];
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
    ['007', 'z', general, '007'],
    ['-05', 'z', general, '-05'],
    ['50%', 'z', general, '50%'],
    ['8:30', 'z', general, '8:30'],
    ['500.000', 'z', general, 500_000],
    ['-12.500.000', 'z', general, -12_500_000],
    ['−250.000', 'z', general, -250_000],
    ['500.000 đ', 'z', general, 500_000],
    ['500 USD', 'z', general, '500 USD'],
    ['5đ3', 'z', general, '5đ3'],
    ['-$500', 'z', '"$"#,##0.00', -500],
    ['$500', 'z', '#,##0.00', '$500'],
    ['$500', 'z', '[$€-407] #,##0.00', '$500'],
    ['500.000 đ', 'z', '"CHF" #,##0', '500.000 đ'],
    ['(1)', 'z', general, '(1)'],
    ['(2.1)', 'z', general, '(2.1)'],
    ['(150)', 'z', general, -150],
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
    ['1250.000', 'z', general, 1_250_000], // the first point was missed
    ['12500.000', 'z', '#,##0', 12_500_000],
    ['1250.500', 'z', '0.000', 1250.5],
    ['1250.500', 'z', general, 1250.5], // on a scale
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
    ['1.500', 'z', '#,##0.000', 1.5],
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
    ['10.500%', 'z', '0.00%', 0.105],
    ['1.500,25', 'z', '#,##0.00', 1500.25],
    ['1,500.25', 'z', '#,##0.00', 1500.25],
    ['1,500', 'z', '#,##0.00', 1500],
    ['1,500', 'z', '0.000', 1.5],
    ['1.500', 'z', '0', 1500],
    ['12,5', 'z', '#,##0.0', 12.5],
    ['0,125', 'z', '0.000', 0.125],
    ['(1,234)', 'z', '#,##0;(#,##0)', -1234],
    ['8,000,000 ₫', 'z', '#,##0 "₫"', 8_000_000],
    ['8.000.000 đ', 'z', '#,##0 "₫"', 8_000_000],
    ['(8.000)', 'z', '#,##0', -8000],
    ['1e3', 'z', '0.00', 1000],
    ['007', 'z', '000', 7],
    ['007', 'z', '0', '007'],
    ['An', 'z', '#,##0', 'An'],
    ['12,34,5', 'z', '#,##0', '12,34,5'],
    ['19035678901234567', 'n', '0', '19035678901234567'],
    ['15%', 'z', '#,##0.00', 0.15],
    ['15', 'z', '0%', 0.15],
    ['12,5%', 'z', '0.0%', 0.125],
    ['0.15', 'z', '0%', 0.15],
    ['-15', 'n', '0.00%', -0.15],
    ['8:30', 'z', 'h:mm', 8.5 / 24],
    ['1:30 PM', 'z', 'h:mm', 13.5 / 24],
    ['30:00', 'z', '[h]:mm', 1.25],
    ['17.15', 'z', 'h:mm', 17.25 / 24],
    ['0.25', 'z', 'h:mm', 0.25],
    ['1:30', 'z', 'mm:ss', 90 / 86_400],
    ['8:75', 'z', 'h:mm', '8:75'],
    ['1 1/2', 'z', '# ?/?', 1.5],
    ['1/2', 'z', '#,##0', '1/2'],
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
    ['5/2', 'z', date, dateSerial(new Date().getFullYear(), 2, 5)!],
    ['5 Feb 2024', 'z', date, 45_327],
    ['February 5, 2024', 'z', american, 45_327],
    ['8h30', 'z', 'h:mm', 8.5 / 24],
    ['3 ngày', 'z', date, '3 ngày'],
  ] as const) {
    const edit = parseInput(raw, { t, format }, env);
    const value = edit.t === 'clear' ? 'clear' : edit.t === 'f' ? `=${edit.v}` : edit.v;
    assert.equal(value, expected, `${raw} in ${format}`);
    assert.equal(edit.raw, edit.t === 'f' && raw[0] === '=' ? expected : raw);
  }
  for (const [locale, raw, expected, format = general] of [
    ['en', '500,000', 500_000],
    ['en', '350.000', 350_000],
    ['en', '-1.250.000', -1_250_000],
    ['en', '1250,000', 1_250_000],
    ['th', '1250,500', 1_250_500], // no scale has commas there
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
    ['en', '1,500.-', 1500],
    ['en', '150.250,-', 150_250, '#,##0.00'],
    ['id', ',-', ',-'],
    ['pt', 'R$ 1.500,50', 1500.5],
    ['en', '500.000 đ', 500_000, '"₫"#,##0'],
    ['en', '500.000 đ', '500.000 đ'],
    ['th', 'Rp 500.000', 500_000, '"Rp"#,##0.00'],
    ['vi', '$500.000', 500_000, '"$"#,##0'],
    ['en', '5/1/2024', 45_296, 'yyyy-mm-dd'],
    ['en', '5/1/2024', 45_413, 'm/d/yyyy'],
  ] as const) {
    const edit = parseInput(raw, { t: 'z', format }, { date1904: false, locale });
    assert.equal('v' in edit && edit.v, expected, `${raw} in ${locale}`);
  }
  assert.equal(dateSerial(1900, 1, 1), 2);
  assert.equal(dateSerial(1904, 1, 1, true), 0);
  assert.equal(dateSerial(1899, 12, 31), null);
});

test('a formula is stored with the names that other programs know', () => {
  const typed = 'sum(a1:$b$2)+Stdev.S(b:b)+sort(Tổng)+"sum(a1)"+\'a1 b\'!c1';
  const stored = 'SUM(A1:$B$2)+_xlfn.STDEV.S(B:B)+_xlfn._xlws.SORT(Tổng)+"sum(a1)"+\'a1 b\'!C1';
  assert.equal(asStored(typed), stored);
  assert.equal(asWritten(stored), 'SUM(A1:$B$2)+STDEV.S(B:B)+SORT(Tổng)+"sum(a1)"+\'a1 b\'!C1');
  assert.equal(
    asStored("[@Lương]*Bảng[@[Số công]]+sum([Lương])+[1]Một!a1+'[1]Hai ba'!b2", 'Phòng'),
    "Phòng[[#This Row],[Lương]]*Bảng[[#This Row],[Số công]]+SUM(Phòng[Lương])+[1]Một!A1+'[1]Hai ba'!B2",
  );
});

test('what other programs would not take is refused while it is typed', () => {
  for (const [raw, fault] of [
    ['=500.000+200.000', 'groups'],
    ['=12.500.000*2', 'groups'],
    ['=IF(D4>7.000.000;1;0)', 'groups'],
    ['=D4*0,105', null],
    ['=SUM(C4:C8)', 'self'],
    ['=SUM($C:$C)/C9', 'self'],
    ["=SUM(C4:C7)+'Hai'!C8+ROW(C8)", null],
    ['Phòng C8', null],
    ['+E4*1.250', 'groups'],
    ['=45.455 + 454.545', 'groups'],
    ['=45.455-E4', null],
    ['=E4*1.055+0.500', null],
    ['=TEXT(E4,"#,##0.000")', null],
    ['=SUM(E4', null], // what is missing is added
    ['=SUM("E4', 'open'],
    ['=500,000*2', 'decimal'],
    ['500.000', null],
    ['x'.repeat(32_767), null],
    ['x'.repeat(32_768), 'long'],
  ] as const)
    assert.equal(typedFault(raw, { format: 'General', cell: { r: 7, c: 2 } }, env), fault, raw);
  const english = (raw: string) => typedFault(raw, { format: 'General' }, { ...env, locale: 'en' });
  assert.deepEqual(['=500.000+200.000', '=1.125+2.375'].map(english), ['groups', null]);
});

test('a formula has commas before decimals where semicolons part its values', () => {
  /** What is stored, or why it's refused. */
  const typed = (formula: string, locale: string) => {
    const own = { ...env, locale };
    const edit = parseInput(`=${formula}`, { t: 'z', format: 'General' }, own);
    const read = parseInput(edit.raw, { t: 'z', format: 'General' }, own);
    assert.deepEqual(read, edit, 'edited again, it means the same');
    return typedFault(edit.raw, { format: 'General' }, own) ?? (edit.t === 'f' && edit.v);
  };
  for (const [formula, expected] of [
    ['ROUND(E15*1,08;0)', 'ROUND(E15*1.08,0)'],
    ['IF(A1=";";-0,5%;"0,5")+SUM({1,2;3,4};1,5', 'IF(A1=";",-0.5%,"0,5")+SUM({1,2;3,4},1.5)'],
    ["MAX('Lô 1,5;2'!A1;MAX(D7*0.95;B1))", "MAX('Lô 1,5;2'!A1,MAX(D7*0.95,B1))"],
    ['ROUND(D7*(1-0,05),-3)', 'ROUND(D7*(1-0.05),-3)'],
    ['MAX(D7*0.95,150000)', 'MAX(D7*0.95,150000)'],
    ['SUM({1,2;3,4})', 'SUM({1,2;3,4})'],
    ['ROUND(SUM(D2*1,05);0)+INT(A1*2,5)', 'ROUND(SUM(D2*1.05),0)+INT(A1*2.5)'],
    ['SUM(A1,B1;C1)', 'semicolon'],
    // Whoever goes on with semicolons where commas part the values hasn't changed those.
    ['ROUND(A1*10,0)+SUM(B1;B2)', 'semicolon'],
    ['MIN(A1*2,500000)+SUM(B1;B2)', 'semicolon'],
    ['SUM(A1;B1*)', 'signs'],
    ['A1;B1', 'signs'],
    ['MAX(D7;1,5,5)', 'signs'],
  ] as const)
    for (const locale of ['vi', 'en', 'id', 'pt', 'th'])
      assert.equal(typed(formula, locale), expected, `${formula} in ${locale}`);
  assert.equal(typed('MAX(D7;150,000)', 'vi'), 'groups');
  assert.deepEqual(parseInput('+ROUND(E4*1,5;0)', { t: 'z', format: 'General' }, env), {
    t: 'f',
    v: '+ROUND(E4*1.5,0)',
    raw: '+ROUND(E4*1,5;0)',
  });

  // Without them, a comma that may stand before decimals is not passed over.
  for (const formula of [
    'MAX(D7*0,95,150000)',
    'ROUND(D4*1,05)',
    'ROUND(E15*1,08,0)',
    'ROUND(E15*2,5,0)',
    'ROUND(C5*10,5%)',
    'IF(A1>0,5,B1,C1)',
  ])
    for (const locale of ['vi', 'th']) assert.equal(typed(formula, locale), 'semicolon', formula);
  for (const formula of ['SUM(D2*1,05)', 'SUM(1,05*D2)', 'SUM(D2 * 2,5)', 'INT(D2*2,5)'])
    assert.equal(typed(formula, 'vi'), 'decimal', 'a single value has nothing to be parted from');
  assert.equal(typed('SUM(D2 * 2,5)', 'en'), 'SUM(D2 * 2,5)');
  for (const formula of [
    'ROUND(A1/3,2)',
    'ROUND(A1*1,0)',
    'IF(A1>0,5,0)',
    'IF(A1>0,A1*10,5)',
    'MIN(A1*2,500000)',
    'MAX(A1*2, 5)',
    'MEDIAN(0,A1-5,10)',
    'PMT(8%/12,36,-B1)',
    'DATE(2024,01,05)',
    'SUM({1,2,3}*2)',
  ])
    assert.equal(typed(formula, 'vi'), formula);
  const long = Array.from({ length: 500 }, (_, i) => `ROUND(A${i}/3,2)`).join('+');
  const took = effort(() => assert.equal(unclearComma(long, true), null));
  assert.ok(took < 400); // looking through all of it again for each comma took twice that
});

test('a copied cell means the same in another one', () => {
  for (const [copied, format, expected] of [
    [{ text: '8,000', number: 8000 }, 'General', 8000],
    [{ text: '1.234', number: 1.234 }, '#,##0', 1.234],
    [{ text: '150%', number: 1.5 }, '0%', 1.5],
    [{ text: '8.000.000 ₫', isNumber: true }, 'General', 8_000_000],
    [{ text: '(1,234)', isNumber: true }, 'General', -1234],
    [{ text: '12,5', isNumber: true }, 'General', 12.5],
    [{ text: '1,234', isNumber: true, decimal: ',', hasThousandths: true }, 'General', 1.234],
    [{ text: '1.234,5', isNumber: true, decimal: ',', hasThousandths: true }, '#,##0', 1234.5],
    [{ text: '1.234', isNumber: true, decimal: '.', hasThousandths: true }, '#,##0', 1.234],
    [{ text: '1,234', isNumber: true, decimal: '.', hasThousandths: true }, '0.000', 1234],
    [{ text: '500.000' }, 'General', 500_000],
    [{ text: '1.234', decimal: '.', hasThousandths: true }, 'General', 1.234],
    // As other numbers of the list tell.
    [{ text: '1,125', decimal: '.' }, 'General', 1125],
    [{ text: '1.125', decimal: '.' }, 'General', 1.125],
    [{ text: '350.000', decimal: '.' }, 'General', 350_000],
    [{ text: '8000' }, 'General', 8000],
    [{ text: '007', format: '@' }, '0', '007'],
    [{ text: '8,000', number: 8000 }, '@', '8,000'],
    // Francs are no euros.
    [{ text: 'CHF 500', number: 500 }, '"€"#,##0', 'CHF 500'],
    [{ text: 'CHF 500', number: 500 }, '#,##0', 500],
    [{ text: '500', number: 500 }, '"€"#,##0', 500],
    // A day keeps its number only where it looks like one.
    [{ text: '05/01/2024', number: 45_296, format: 'dd/mm/yyyy' }, 'General', '05/01/2024'],
    [{ text: '05/01/2024', number: 45_296 }, 'm/d/yyyy', 45_296],
    [{ text: '1/5/2024', isDayFirst: false }, 'dd/mm/yyyy', 45_296],
    [{ text: '1/5/2024', format: 'm/d/yyyy' }, 'dd/mm/yyyy', 45_296],
    [{ text: '5/1/2024' }, 'dd/mm/yyyy', 45_296],
    [{ text: '=A1' }, 'General', '=A1'],
  ] as const) {
    const edit = pasted(copied, format, env);
    assert.equal('v' in edit && edit.v, expected, `${copied.text} in ${format}`);
    // Whoever edits it begins with a text that means the same.
    const again = parseInput(edit.raw, { t: 'z', format }, env);
    assert.equal('v' in again && again.v, expected, `${edit.raw} in ${format}`);
  }
});

test('an edit begins with a text that means the same again', () => {
  for (const [value, format, text] of [
    [45_352.5, 'dd/mm/yyyy', '01/03/2024 12:00'],
    [45_352, 'm/d/yyyy', '3/1/2024'],
    [45_352, 'yyyy-mm-dd', '01/03/2024'],
    [0.75, 'dd/mm/yyyy', '18:00'],
    [1.25, '[h]:mm', '30:00'],
    [90 / 86_400, 'mm:ss', '0:01:30'],
    [0.125, '0%', '12.5%'],
    [0.00352733686067019, '0%', '0.352733686067019%'],
    [0.01234, '0%', '1.234%'],
    [1.234, '0', '1.2340'],
    [0.1 + 0.2, 'General', '0.3'],
    [1.234, 'General', '1.2340'],
    [1.234, '#,##0', '1.2340'],
    [1234, '#,##0', '1234'],
  ] as const) {
    assert.equal(typedText(value, format, env), text);
    const edit = parseInput(text, { t: 'n', format }, env);
    assert.ok(edit.t === 'n' && Math.abs(edit.v - value) < 1e-9, text);
  }
});

test('a formula that other programs would take for damage is known', () => {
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

/** Row 1 holds 1, a date, =B1 and the text "007". */
const source: CellSource = {
  value: (r, c) =>
    (r === 0 &&
      (
        [
          { t: 'n', v: 1 },
          { t: 'n', v: 45_296 },
          { t: 'n', v: 45_296 },
          { t: 's', v: '007' },
        ] as const
      )[c]) || {
      t: 'z',
      v: null,
    },
  formula: (r, c) => (r === 0 && c === 2 ? 'B1' : ''),
  format: (r, c) => (r === 0 && c === 1 ? 'dd/mm/yyyy' : 'General'),
  arrayRange: r => (r === 5 ? { r0: 5, c0: 0, r1: 5, c1: 2 } : null),
  isLocked: r => r === 6,
};

function edits() {
  const dirty: boolean[] = [];
  const model: CellEdits = new CellEdits({
    date1904: () => false,
    locale: 'vi',
    source: sheet => (sheet === 0 ? source : null),
    locked: () => [{ r0: 7, c0: 0, r1: 7, c1: 3 }],
    changed: () => dirty.push(model.isDirty()),
  });
  return { model, cells: model.cellsOf(0), dirty };
}
const written = (found: ReturnType<CellEdits['beginWrite']>) =>
  [...(found.get(0) ?? [])].map(([key, edit]: [number, CellEdit]) => [key, edit.raw]);

test('an edit begins with what the cell holds, and typing that again takes it back', () => {
  const { model, cells, dirty } = edits();
  assert.deepEqual(
    [0, 1, 2, 3, 4].map(c => cells.editValue(0, c)),
    ['1', '05/01/2024', '=B1', '007', ''],
  );
  cells.commit(0, 2, '=B1');
  cells.commit(0, 4, '');
  cells.commit(0, 0, '12');
  assert.equal(cells.override(0, 0), '12');
  cells.commit(0, 0, '1');
  assert.deepEqual(dirty, [false, false, true, false]);
  for (const r of [5, 6, 7]) {
    assert.equal(cells.canEdit(r, 1), false);
    cells.commit(r, 1, 'x');
  }
  assert.equal(model.cellsOf(1).canEdit(0, 0), false);
  assert.equal(model.isDirty(), false);
});

test('what a cell holds tells what is typed over it', () => {
  const { cells } = edits();
  const typed = (...texts: string[]) => {
    for (const text of texts) cells.commit(1, 0, text);
    const edit = cells.held(1, 0);
    return 'v' in edit && edit.v;
  };
  assert.equal(typed('=12345/1000', '='), '12345/1000', 'a formula that has only begun replaces nothing');
  assert.equal(typed('12.3450', '12.355'), 12.355, 'thousandths stay such');
  assert.equal(typed('12', '12.355'), 12_355);
  assert.equal(typed('0', '0912345678'), '0912345678', 'a phone number that is typed over a 0');
  assert.equal(typed('', '0912345678'), '0912345678');
  for (const [before, text, expected] of [
    ['24.5', '24.525', 24.525],
    ['24,5', '24,500', 24.5],
    ['24.5', '24.500.000', 24_500_000],
    ['1.234,5', '1.234', 1234],
    ['24', '24.525', 24_525],
    ['0', '05000000', 5_000_000],
  ] as const) {
    cells.commit(1, 0, before);
    cells.commit(1, 0, text, before);
    const edit = cells.held(1, 0);
    assert.equal('v' in edit && edit.v, expected, `${before} is completed to ${text}`);
  }
  assert.equal(typed('24.5', '24.525'), 24_525, 'typed anew');
});

test('a new row of a list counts and looks as the one above', () => {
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
  const model = new CellEdits({
    date1904: () => false,
    locale: 'vi',
    source: () => ({
      ...source,
      formula: () => '',
      value(r, c) {
        const v = r > 1 || !list[c] ? null : r ? list[c][2] : 'Đầu';
        return { t: v === null ? 'z' : typeof v === 'string' ? 's' : 'n', v };
      },
      style: (r, c) => (r > 1 || !list[c] ? 0 : list[c][r as 0 | 1]),
      format: (_r, _c, style = 0) => formats[style]!,
      isHead: style => style === 7,
    }),
    locked: () => [],
    changed: () => {},
  });
  const cells = model.cellsOf(0);
  const rowOf = (r: number) =>
    list.map((_, c) => {
      const edit = cells.held(r, c);
      return ['v' in edit && edit.v, edit.style];
    });
  for (const [c, text] of ['15/01/2026', '8%', '1.500', '0012', 'Mực', '8:30', '15/01/2026', 'An'].entries())
    cells.commit(2, c, text);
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

test('what is typed into a plain cell is shown as it was typed', async () => {
  const styles =
    '<numFmts><numFmt numFmtId="164" formatCode="#,##0 &quot;hộp&quot;"/><numFmt numFmtId="165" formatCode="m/d/yyyy"/></numFmts><fonts><font/><font/><font><b/></font></fonts><cellXfs><xf/><xf fontId="1"/><xf numFmtId="1"/><xf numFmtId="20"/><xf numFmtId="164"/><xf fontId="2"/><xf numFmtId="49"/><xf numFmtId="7"/><xf numFmtId="10"/><xf numFmtId="14"/><xf numFmtId="165"/></cellXfs>';
  const row =
    '<row r="1"><c r="A1"/><c r="B1" s="1"/><c r="C1" s="2"/><c r="D1"/><c r="E1" s="3"/><c r="AZ1" s="4"/><c r="BB1" s="5"><v>2027</v></c><c r="BC1" s="6"/><c r="BE1" s="7"><v>5</v></c><c r="BG1" s="8"/><c r="BH1" s="9"/><c r="CX1" s="10"/></row>';
  const sheet = `<cols><col min="1" max="1" width="9" customWidth="1"/></cols><sheetData>${row}</sheetData>`;
  const book = await openBook(await workbook({ styles, sheet }), { locale: 'vi' });
  const source = sourceOf(book, await book.loadSheet(0));
  const sheets = ['Một', 'Công nợ'].map(name => ({ ...book.sheets[0]!, name }));
  const deps: ConstructorParameters<typeof CellEdits>[0] = {
    date1904: () => false,
    locale: 'vi',
    source: () => source,
    locked: () => [],
    placesIn: (formula, sheet) => placesIn(formula, sheet, { sheets, definedNames: [] }),
    changed: () => {},
  };
  const model = new CellEdits(deps);
  const cells = model.cellsOf(0);
  const shown = (r: number, c: number) => {
    const edit = cells.held(r, c);
    return edit.t === 'n' && formatNumber(edit.v, source.format(r, c, edit.style), book.env);
  };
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
    [0, 9, '(1)', false],
    [1, 9, '50.000', '50,000'],
    [2, 9, '(50)', '-50'], // among amounts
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
    [1, 56, '500.000 đ', '₫500,000'], // among dollars
    [0, 68, '$1,250,000', '$1,250,000'], // without its sign it would be đồng
    [1, 68, '฿500', '฿500'],
    [2, 68, 'US$ 500', false],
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
    [2, 64, '3 mayo', false],
    // Some weigh with three decimals. Where that isn't sure, at least it shows.
    [0, 8, '1,125', '1.125'],
    [1, 8, '2,250', '2.25'],
    [2, 8, '12,000', '12'],
    [0, 74, '12,000', '12000'],
    [1, 74, '2,250', '2250'], // below an amount
    [2, 74, '350,125', '350125'],
    [3, 74, '500', '500'],
    [4, 74, '2,250', '2250'],
    [0, 78, '1.000', '1,000'],
    [1, 78, '12,500', '12.50'], // not the sign between thousands
    [2, 78, '2,375', '2.375'],
    [1, 53, '1,125', '1.125'], // below 2027 in bold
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
    [2, 15, '2,5', '2.50%'],
    [0, 16, '8%', '8%'],
    [1, 16, '(5)', false],
    [0, 17, '20/1/2027', '20/01/2027'],
    [1, 17, '(50000)', '-50000'],
    [0, 18, '20/1/2027', '20/01/2027'],
    [1, 18, '8:30', '8:30'],
    [0, 24, '7:30', '7:30'],
    [1, 24, '36:00', '36:00:00'],
    [2, 24, '7:75', false],
    [0, 65, '8:30 PM', '8:30 PM'],
    // Some write hours with a point.
    [0, 103, '8:30', '8:30'],
    [1, 103, '2.25', '2.25'],
    [1, 103, '12:00', '12:00'],
    [2, 103, '13.30', '13:30'],
    [3, 103, '09.00', '9:00'],
    [4, 103, '1.5', '1.5'],
    [2, 24, '20/1/2027', '20/01/2027'], // below hours
    [3, 24, '36:00', '36:00:00'],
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
    [0, 85, '2\u00a0500,00 €', '€2,500'],
    [0, 86, '1 250,50', '1,250.50'],
    [0, 87, '12\u202f000\u202f000 đ', '12,000,000'],
    [0, 88, '(12 500)', '-12500'],
    [0, 90, '1 250 500.5', '1,250,500.50'],
    [0, 91, '912 345 678', false],
    [0, 92, '+84 903 456 789', false],
    [0, 92, '+84 903 456 000', false],
    [0, 93, 'Phòng 12 500', false],
    [0, 94, '8%', '8%'],
    [1, 94, '10%', '10%'],
    [2, 94, '12 000', '12000'],
  ] as const) {
    cells.commit(r, c, text);
    assert.equal(shown(r, c), expected, text);
  }
  const english = new CellEdits({ ...deps, locale: 'en' }).cellsOf(0);
  for (const [r, c, text, expected] of [
    [0, 0, '$1.125', 1.125],
    [0, 82, '1,000', 1000],
    [1, 82, '2.375', 2.375],
  ] as const) {
    english.commit(r, c, text);
    const edit = english.held(r, c);
    assert.equal(edit.t === 'n' && edit.v, expected, text);
  }
  assert.equal(cells.held(0, 1).style, withFormat(1, 3), 'all else looks as before');
  cells.commit(0, 1, '0912 345 678');
  assert.equal(cells.editValue(0, 1), '0912 345 678', 'what is no amount there stays as it was typed');
  cells.paste(0, 95, { text: '2 500,00' });
  assert.equal(shown(0, 95), '2,500');
  cells.paste(0, 95, { text: '12 500', format: '@' });
  assert.equal(cells.editValue(0, 95), '12 500', 'the number of a room stays one');
  cells.paste(0, 3, { text: '9,000,000', number: 9_000_000, format: '#,##0' });
  assert.equal(shown(0, 3), '9,000,000');
  cells.paste(0, 98, { text: '1,251', number: 1250.5, format: '#,##0' });
  assert.equal(shown(0, 98), '1,251', 'as where it comes from');
  for (const [r, text] of ['1.500.000', '10%', '(150.000)', '1.350.000', '$1,300'].entries())
    cells.paste(r, 25, { text, decimal: ',' });
  assert.deepEqual(
    [0, 1, 2, 3, 4].map(r => shown(r, 25)),
    ['1,500,000', '10%', '-150,000', '1,350,000', '$1,300'],
  );
  cells.commit(5, 72, '2.000');
  cells.commit(5, 73, '1985');
  for (const [r, c, formula, style] of [
    [0, 10, '=H1+30', withFormat(0, 14)], // a later day
    [0, 11, '=H1-H1', undefined],
    [3, 5, '=F2*F3', withFormat(0, 3)], // tax below its rate
    [4, 5, '=45000+5000', withFormat(0, 3)], // one more amount
    [0, 52, '=SUM(AZ1:AZ1)', withFormat(0, 164)], // boxes
    [0, 69, '=VLOOKUP(5,BT1:BU9,2,0)', withFormat(0, 3)],
    [0, 70, '=VLOOKUP(5,BT1:BV9,3,0)', undefined], // a price, or a year
    [0, 67, '=BC1', undefined], // in a cell for texts, other programs take it for one when it's changed
  ] as const) {
    cells.commit(r, c, formula);
    assert.equal(cells.held(r, c).style, style, formula);
  }
  for (const c of [101, 102]) cells.commit(0, c, '1/5/2027', '', { r: 0, c: 101 });
  assert.deepEqual([shown(0, 101), shown(0, 102)], ['1/5/2027', '05/01/2027'], 'one day fills both');
  assert.deepEqual(
    ['15/1/2027', '15.1.2027', '15.5', '15/33'].map(text => cells.faultOf(1, 101, text)),
    ['dayFirst', 'dayFirst', null, null],
    'below days with the month first, but a number is none',
  );
  cells.commit(0, 1, '=5+1');
  cells.fillFrom({ r: 0, c: 1 }, { r: 0, c: 99 });
  assert.deepEqual(
    [cells.editValue(0, 99), cells.styleAt(0, 99)],
    ['=5+1', 0],
    'not in the look of the other',
  );
  cells.hold(0, 27, { t: 'f', v: 'A1/2', raw: '=A1/2', style: withFormat(0, 9) });
  cells.commit(1, 27, '=A2/2');
  assert.equal(cells.held(1, 27).style, withFormat(0, 9), 'goes on with the formula above');
  cells.hold(0, 62, { t: 'n', v: 5_000_000, raw: '5000000', style: withFormat(5, 3) });
  cells.commit(1, 62, '400000');
  assert.equal(cells.held(1, 62).style, withFormat(0, 3), 'what follows a total is not in bold');
  cells.commit(0, 66, '2.000');
  for (const [formula, ...results] of [
    ['=BO1*2', ['', '#,##0'], [2.5, '#,##0.00'], [4000, '#,##0'], [98_765.36, '#,##0']],
    ['=BQ1+BQ1', [2_500_000, '"$"#,##0'], [12_345.67, '"$"#,##0.00']], // with or without room
    ['=XIRR(BO1:BO1,BO1:BO1)', [UNKNOWN, 'General']], // other programs may find a share
    // Saved as 1, and 0.85 one day, it isn't to be shown as 1 still.
    ['=BO1/2', [1, 'General'], [433.3333333, '#,##0.00'], [4000, '#,##0']],
  ] as const) {
    cells.hold(1, 66, { t: 'clear', raw: '', style: 0 });
    cells.commit(1, 66, formula);
    for (const [result, format] of results) {
      model.fitResults(() => new Map([[cellKey(1, 66), result]]));
      assert.equal(source.format(1, 66, cells.held(1, 66).style), format, `${formula} is ${result}`);
    }
  }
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
      [['7:30', '8:00', '=SUM(AL1:AL2)'], '[h]:mm:ss'],
      [['7:30', '8:00', '=SUM(AM1:AM2)*24'], 'General'],
      [['7:30', '17:00', 'An', '=AN2-AN1'], '[h]:mm:ss'],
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
    ] as const
  ).entries()) {
    const c = 28 + i;
    for (const [r, text] of texts.entries()) cells.commit(r, c, text);
    const r = texts.length - 1;
    assert.equal(source.format(r, c, cells.held(r, c).style), format, texts.join(' '));
  }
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
      const cells = new CellEdits({
        date1904: () => false,
        locale,
        source: () => source,
        locked: () => [],
        changed: () => {},
      }).cellsOf(0);
      for (const [r, text] of texts.entries()) cells.commit(r, c, text);
      const edit = cells.held(texts.length - 1, c);
      return edit.t === 'n' ? formatNumber(edit.v, cells.format(texts.length - 1, c), book.env) : edit.raw;
    };
    for (const [texts, expected, home] of [
      [['250.000 đ', '250.000 VND', 'VNĐ 250.000', '250.000 ₫'], '₫250,000', 'vi'],
      [['Rp 250.000', 'IDR 250.000', 'rp250.000', '250.000 rupiah'], 'Rp250,000', 'id'],
      [['R$ 250.000', 'BRL 250.000'], 'R$250,000', 'pt'],
      [['250,000 บาท', '฿250,000', 'THB 250,000'], '฿250,000', 'th'],
      [['$ 250,000', '250,000 USD'], '$250,000'],
      [['250,000 €', 'EUR 250,000'], '€250,000'],
      [['£250,000'], '£250,000'],
    ] as const)
      for (const text of texts) {
        const where = `${text} in ${locale}`;
        const plain = home === locale ? '250,000' : expected;
        assert.equal(shown(3, text), plain, where);
        assert.equal(shown(3, '1.500.000', text), plain, `${where} below a number`);
        for (const above of [['20 €'], ['20 €', '7,5'], ['Price (EUR)'], ['£5']])
          assert.equal(shown(3, ...above, text), expected, `${where} below ${above}`);
        assert.equal(shown(1, text), expected, `${where} among francs`);
        if (!expected.startsWith('€')) assert.equal(shown(0, text), expected, `${where} among euros`);
      }
    for (const text of ['CHF 500', 'US$ 500', '500 US$', 'Rp 500 €'])
      for (const above of ['', '12,50 €']) assert.equal(shown(3, above, text), text);
    assert.equal(shown(2, '500.000 đ'), '500,000 ₫', 'as the file writes it');
    assert.equal(shown(3, '12,50 €', '500.000 đ', '7,5'), '7.5');
  }
});

test('a price that is calculated in a quotation shows its cents', async () => {
  for (const [centCols, formula, result, expected] of [
    [[2], '=8*1,05', 8.4, '8.40'],
    [[2], '=9,92*0,95', 9.424, '9.42'],
    [[2], '=100/8', 12.5, '12.50'],
    [[2], '=4*2', 8, '8'],
    [[], '=12500*0,95/2', 5937.5, '5,938'], // nobody pays half a đồng
  ] as const) {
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
    const model = new CellEdits({
      date1904: () => false,
      locale: 'pt',
      source: () => source,
      locked: () => [],
      placesIn: (formula, sheet) => placesIn(formula, sheet, { sheets: book.sheets, definedNames: [] }),
      changed: () => {},
    });
    const cells = model.cellsOf(0);
    const shown = (r: number) => {
      cells.commit(r, 1, formula);
      model.fitResults(() => new Map([[cellKey(r, 1), result]]));
      return formatNumber(result, cells.format(r, 1), book.env);
    };
    assert.equal(shown(0), expected, formula);
    assert.equal(shown(1), formatNumber(result, '#,##0', book.env), 'no amount counts with it');
  }
});

test('a day without its year belongs to the list, as long as it has not come', t => {
  t.mock.timers.enable({ apis: ['Date'], now: new Date(2027, 0, 2, 9) });
  const days: CellSource = {
    ...source,
    value: () => ({ t: 'z', v: null }),
    formula: () => '',
    format: (_, c) => (c ? 'm/d/yyyy' : 'dd/mm/yyyy'),
  };
  const model = new CellEdits({
    date1904: () => false,
    locale: 'vi',
    source: () => days,
    locked: () => [],
    changed: () => {},
  });
  const cells = model.cellsOf(0);
  for (const [above, text, expected, c = 0] of [
    ['20/12/2026', '31/12', '31/12/2026'],
    ['12/20/2026', '12/1', '12/1/2026', 1],
    ['20/12/2026', '1/7', '1/7/2027'], // a deadline
    ['15/1/2027', '20/12', '20/12/2027'], // of a plan for the year
    ['20/12/2026', '2/1', '2/1/2027'],
    ['20/12/2026', '15/1', '15/1/2027'],
    ['20/11/2025', '2/1', '2/1/2027'],
    ['20/12/2026', '31/12/2027', '31/12/2027'],
  ] as const) {
    for (const [r, typed] of [above, text, expected].entries()) cells.commit(r, c, typed);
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
  const formula = (r: number, c: number) => {
    read++;
    return stored.formula(r, c);
  };
  const total = cellKey(0, 1);
  const results = new Map([[total, 1005.75]]);
  const model = new CellEdits({
    date1904: () => false,
    locale: 'vi',
    source: () => ({ ...stored, formula }),
    locked: () => [],
    placesIn: (formula, sheet) => placesIn(formula, sheet, book),
    results: () => results,
    changed: () => {},
  });
  model.cellsOf(0).commit(0, 0, '1.000,75');
  model.fitResults(() => results);
  const before = read;
  assert.deepEqual([...(await model.resultStyles()).get(0)!], [[total, withFormat(1, 4)]]);
  assert.equal(read, before, 'there may be 100,000');
});

test('what is typed while a save is at work is neither lost nor taken for saved', () => {
  const { model, cells } = edits();
  cells.commit(0, 0, '2');
  cells.commit(1, 0, 'mới');
  assert.deepEqual(written(model.beginWrite()), [
    [cellKey(0, 0), '2'],
    [cellKey(1, 0), 'mới'],
  ]);
  cells.commit(0, 0, '1');
  model.endWrite();
  assert.equal(model.isDirty(), true);
  assert.equal(cells.override(0, 0), '1');
  assert.equal(cells.override(1, 0), 'mới'); // until it's read again

  // This one fails: its edits come with the next save, but for those that were taken back.
  assert.deepEqual(written(model.beginWrite()), [[cellKey(0, 0), '1']]);
  cells.commit(0, 0, '2');
  cells.commit(0, 1, '06/01/2024');
  assert.equal(model.isDirty(), true);
  assert.deepEqual(written(model.beginWrite()), [[cellKey(0, 1), '06/01/2024']]);
  model.endWrite();
  model.forgetWritten();
  assert.equal(model.isDirty(), false);
  assert.equal(cells.override(0, 1), undefined);
});

test('a cell gets back what it held, also when a save has been read again since', () => {
  const formats = ['General', '@', 'dd/mm/yyyy', 'General'];
  const before = ['111', 5, 20, 1e15];
  let stored: (string | number)[] = before;
  const typeOf = (value: unknown) => (typeof value === 'number' ? 'n' : 's');
  const model = new CellEdits({
    date1904: () => false,
    locale: 'vi',
    source: () => ({
      ...source,
      value: (_, c) => ({ t: typeOf(stored[c]), v: stored[c]! }),
      formula: () => '',
      format: (_, c) => formats[c]!,
    }),
    locked: () => [],
    changed: () => {},
  });
  const cells = model.cellsOf(0);
  const changes = new Changes();
  const type = () =>
    changes.make(
      cells,
      formats.map((_, c) => ({ r: 0, c })),
      ({ r, c }) => cells.commit(r, c, '500.000'),
    );
  type();
  changes.takeBack();
  assert.equal(model.isDirty(), false);
  type();
  const values = () => [...model.beginWrite().get(0)!.values()].map(edit => edit.t !== 'clear' && edit.v);
  stored = values() as typeof stored;
  assert.deepEqual(stored, [500_000, '500.000', 500_000, 500_000]);
  model.endWrite();
  model.forgetWritten();
  changes.takeBack();
  assert.deepEqual(values(), before);
});
