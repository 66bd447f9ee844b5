/*
 * Pins down what cells show: how codes are split, coloured and known as dates, and how numbers and
 * texts come out under them. `formatNumber` tries the project's own writers of digits and
 * fractions first, and only codes they decline, or general ones, go to the spreadsheet library. So
 * a change to what those writers accept can move a case to another path with other rounding and
 * signs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { asWrittenHere } from '../../../shared/office/number-signs.ts';
import { INDEXED } from '../reader/colors.ts';
import { fmtColor, isDateFmt, splitFmt } from './codes.ts';
import { formatNumber, formatText } from './format.ts';
import { builtinFmt } from './format-ids.ts';
import { fitGeneral, fmtGeneral } from './general.ts';

// Id 30 lies in the East Asian range from 27 to 36, which is filled with the same day format; 25
// has no entry and falls back to General.
test('a day without a code of its own stands before the month', () => {
  assert.deepEqual(
    [14, 22, 30, 25].map(id => builtinFmt(id)),
    ['dd/mm/yyyy', 'dd/mm/yyyy h:mm', 'dd/mm/yyyy', 'General'],
  );
});

test('a code is split at its semicolons alone', () => {
  assert.equal(splitFmt(builtinFmt(42)).length, 4);
  // Semicolons in quotes, behind a backslash or in brackets are text. The one at the end still
  // opens a section, an empty one, which hides a number.
  assert.deepEqual(splitFmt('0";"\\;[$;];-0;'), ['0";"\\;[$;]', '-0', '']);
  assert.deepEqual(splitFmt(''), ['']);
});

test('the section for a value gives it its colour', () => {
  // With two sections zero belongs to the first. Conditions are tried in order: 70 fails `>=100`
  // but meets `>= 50`, and 7 is left to the third section.
  for (const [code, value, color] of [
    ['[Red]0;[Blue]-0', -5, '#0000FF'],
    ['[Red]0;[Blue]-0', 0, '#FF0000'],
    ['[<0][Red]0;[Blue]0', -1, '#FF0000'],
    ['[<0][Red]0;[Blue]0', 5, '#0000FF'],
    ['[>=100][Green]0;[>= 50][Yellow]0;[Cyan]0', 70, '#FFFF00'],
    ['[>=100][Green]0;[>= 50][Yellow]0;[Cyan]0', 7, '#00FFFF'],
    ['[color 10]0', 1, '#008000'],
    ['[Color99]0', 1, null],
    ['0;[Red]-0', 'text', null],
    ['0;0;0;[Red]@', 'text', '#FF0000'],
    ['General', 1, null],
  ] as const)
    assert.equal(fmtColor(code, value, { indexed: INDEXED }), color, `${code} of ${value}`);
});

test('dates are known by their code', () => {
  for (const code of ['[$-409]mmmm d, yyyy', '[h]:mm:ss', '[mm]', 'h:mm AM/PM', 'dd/mm/yyyy'])
    assert.ok(isDateFmt(code), code);
  // Letters of dates don't count inside quotes, behind a backslash or behind an underscore.
  for (const code of ['[Red]0.00', '#,##0 ;(#,##0)', '0.00E+00', '0" m"', '0\\d', '_d0', 'General', '@', ''])
    assert.ok(!isDateFmt(code), code);
});

test('numbers have the signs of the language, and nothing else changes', () => {
  // Dates skip the exchange of signs, so their points stay. A negative time can't be shown as one,
  // so the number itself appears, with the decimal comma.
  for (const [value, code, text] of [
    [48_000_000, '#,##0', '48.000.000'],
    [-1234.5, '#,##0.00" v1.2";(#,##0.00)', '(1.234,50)'],
    [1234.5, '#,##0.00" v1.2"', '1.234,50 v1.2'],
    [1234.5, 'General', '1234,5'],
    [1234.5, 'General" km"', '1234,5 km'],
    [1.5e15, '0.0E+00', '1,5E+15'],
    [0.5, '0.0%', '50,0%'],
    [45_296.5, 'd.m.yy h.mm', '5.1.24 12.00'],
    [45_296.5, 'mm:ss.0', '00:00.0'],
    [-0.6875, 'h:mm', '-0,6875'],
  ] as const)
    for (const locale of ['vi', 'pt', 'id'])
      assert.equal(formatNumber(value, code, { date1904: false, locale }), text, code);
  for (const locale of ['en', 'th'])
    assert.equal(formatNumber(1234.5, '#,##0.00', { date1904: false, locale }), '1,234.50');
});

test('a number that another program has written gets the signs of the language', () => {
  // The value settles what a sign means: "1.250" is grouped for 1250 but has decimals for 1.25.
  for (const [value, text, there] of [
    [1250.5, '1,250.50 ₫', '1.250,50 ₫'],
    [1250, '1,250', '1.250'],
    [1.25, '1.250', '1,250'],
    [0.004, '0.0', '0,0'],
    [0.125, '12.5%', '12,5%'],
    [-2_000_000, 'Rp. (2,000,000)', 'Rp. (2.000.000)'],
  ] as const) {
    for (const written of [text, there]) {
      assert.equal(asWrittenHere(written, value, { locale: 'en' }), text);
      assert.equal(asWrittenHere(written, value, { locale: 'vi' }), there);
    }
  }
  for (const [value, text] of [
    [45_296, '05.01.2024'],
    [45_292, '1.2024'],
    [0.5, '12.00'],
  ] as const)
    assert.equal(asWrittenHere(text, value, { locale: 'vi' }), text);
});

test('numbers and texts look as their code says', () => {
  const env = { date1904: false };
  // 1.005 gives the digits 100500000000000; three are kept and the next is 5, so 100 becomes 101
  // and is shown as 1.01. In "[$-107041E]", 1E picks Thai and 07 its calendar, hence 2024 + 543 =
  // 2567, while "[$-41E]" keeps 24. "2" under "# ?/?" is padded to the five characters of "1 1/4".
  for (const [value, code, text] of [
    [0.5, '0.00%', '50.00%'],
    [1234567.891, '#,##0.00 "₫"', '1,234,567.89 ₫'],
    [-1234, '#,##0;[Red](#,##0)', '(1,234)'],
    [45_352.75, 'dd/mm/yyyy hh:mm', '01/03/2024 18:00'],
    [45_296, 'dd.mm.yyyy', '05.01.2024'],
    [45_296.5, 'd.m.yy h.mm', '5.1.24 12.00'],
    [45_296.5, 'mm:ss.0', '00:00.0'],
    [45_296, '[$-42A]dddd', 'Thứ Sáu'],
    [45_296, '[$-107041E]d mmmm yyyy', '5 มกราคม 2567'],
    [45_296, '[$-41E]mmm yy', 'ม.ค. 24'],
    [45_296, '[$-416]d "de" mmmm', '5 de janeiro'],
    [1.25, '[h]:mm', '30:00'],
    [1.25, '# ?/?', '1 1/4'],
    // Rounded as it's written.
    [1.005, '0.00', '1.01'],
    [-2.5, '0', '-3'],
    [-0.001, '0.00', '0.00'],
    [1.005, '0.00E+00', '1.01E+00'],
    [1_500_000, '[$-42A]#,##0', '1,500,000'],
    [1_500_000, '#,##0 [$₫-42A]', '1,500,000 ₫'],
    [1500, '#,##0.##', '1,500'],
    [1500.5, '#,##0.## "đ"', '1,500.5 đ'],
    [2.5, '00.0', '02.5'],
    [2.5, '.00', '2.50'],
    [0.15, '0 %', '15 %'],
    [1_500_000, '0.0,,"tr"', '1.5tr'],
    [123_456_789, '000-00-0000', '123-45-6789'],
    [1500, 'General" đ"', '1500 đ'],
    [0.5, '# #/#', '1/2'],
    [2.3, '# #/#', '2 2/7'],
    [2, '# #/#', '2'],
    [2, '# ?/?', '2    '],
    [-5, '[>=10]"nhiều "0;0', '-5'],
    [-5, '[<0]"âm "0;0', 'âm 5'],
    [-5, '0.0;0.0', '5.0'],
    [1.8744045912598e-8, '0.0000000000', '0.0000000187'],
    [0.1 + 0.2, 'General', '0.3'],
    [27_755_496_530.88, 'General', '27755496531'],
    [99_999_999_999.5, '', '1E+11'],
    [12_345_678_901.5, '@', '12345678902'],
    [5, '[Broken', '5'],
    [-5, 'dd/mm/yyyy', '-5'],
    [-5, '0;;', ''],
  ] as const)
    assert.equal(formatNumber(value, code, env), text, code);
  // Counting from 1904 puts a serial 1462 days later than the usual count does.
  assert.equal(formatNumber(41_573.875, 'd mmm yyyy', { date1904: true }), '27 Oct 2017');
  assert.equal(formatText('An', '"Chị "@', env), 'Chị An');
  assert.equal(formatText('An', '0;0;0;"…"', env), '…');
  // Without an "@" or a fourth section a code says nothing about texts, so they pass unchanged.
  assert.equal(formatText('An', '0.00', env), 'An');
});

test('plain numbers are shortened until they fit', () => {
  for (const [value, text] of [
    [123_456_789_012, '1.23457E+11'],
    [99_999_999_999, '99999999999'],
    [1e-9, '0.000000001'],
    [1e-10, '1E-10'],
    [1.5e100, '1.5E+100'],
    [-2.5, '-2.5'],
    [Math.PI, '3.141592654'],
    [-0, '0'],
    [Number.NaN, 'NaN'],
  ] as const)
    assert.equal(fmtGeneral(value), text);
  const within = (length: number) => (text: string) => text.length <= length;
  assert.equal(fitGeneral(Math.PI, within(5)), '3.142');
  // Two digits, "1.2E+11", would take seven characters.
  assert.equal(fitGeneral(123_456_789_012, within(6)), '1E+11');
  assert.equal(fitGeneral(1234.5, within(4)), '1235');
  // Even the shortest form, "1E+05", needs five characters.
  assert.equal(fitGeneral(123_456, within(2)), null);
});
