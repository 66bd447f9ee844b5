/*
 * Checks conditional formats from whole workbooks built in memory, and the periods of dates
 * directly. `looks` writes values into column A with some rules, and `drawn` opens the result and
 * asks for the look of each row. Since the formats may do their work in parts, a look counts only
 * once `isUnfinished` is false.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workbook } from '../../../../../test/kit/workbook.ts';
import { openBook } from '../book.ts';
import { ConditionalFormats } from './formats.ts';
import { periodMatch } from './periods.ts';

/**
 * Rules name these by index: 0 is bold and red, 1 is italic and blue on green. Both set a font
 * colour, so a test can tell which rule won.
 */
const DXFS = `<dxfs>
  <dxf><font><b/><color rgb="FFFF0000"/></font></dxf>
  <dxf><font><i/><color rgb="FF0000FF"/></font><fill><patternFill><bgColor rgb="FF00FF00"/></patternFill></fill></dxf></dxfs>`;

/** The look of each cell of column A, which holds these values. */
async function looks(values: (number | string)[], rules: string, sqref = `A1:A${values.length}`) {
  // An empty text becomes a row without cells, so the rows after it keep their places. No cell has
  // a reference; each lies where the count of rows puts it.
  const cells = values.map(value =>
    value === ''
      ? '<row/>'
      : `<row><c t="${typeof value === 'number' ? 'n' : 'str'}"><v>${value}</v></c></row>`,
  );
  const bytes = await workbook({
    styles: DXFS,
    sheet: `<sheetData>${cells.join('')}</sheetData><conditionalFormatting sqref="${sqref}">${rules}</conditionalFormatting>`,
  });
  return drawn(bytes, values.length);
}

/** The looks of the first cells of column A; a busy machine may need several redraws for them. */
async function drawn(bytes: Uint8Array, rows: number) {
  const formats = new ConditionalFormats(await (await openBook(bytes)).loadSheet(0));
  const draw = () => {
    formats.look({ r0: 0, c0: 0, r1: rows, c1: 5 });
    return Array.from({ length: rows }, (_, r) => formats.at(r, 0));
  };
  let looks = draw();
  // Each call of `look` carries the work on, so the loop has to draw again instead of just
  // waiting.
  while (formats.isUnfinished) looks = draw();
  return looks;
}

test('the first rule decides each part of the look, and may be the last', async () => {
  // The rule with priority 1 is written second, so the order in the file can't be what decides.
  const rules = (stop: string) =>
    `<cfRule type="expression" dxfId="1" priority="2"><formula>A1&gt;0</formula></cfRule><cfRule type="expression" dxfId="0" priority="1" ${stop}><formula>TRUE</formula></cfRule>`;
  // For 1 both rules hold: the colour comes from priority 1, while italic and the fill are added
  // by priority 2. For −1 only the rule that is `TRUE` holds.
  const font = { b: true, color: '#FF0000' };
  assert.deepEqual(await looks([1, -1], rules('')), [
    { font: { ...font, i: true }, fill: { bg: '#00FF00' } },
    { font },
  ]);
  assert.deepEqual(await looks([1], rules('stopIfTrue="1"')), [{ font }]);
});

test('rules hold for the values that they name', async () => {
  const rule = (type: string, attributes: string, ...formulas: string[]) =>
    `<cfRule type="${type}" dxfId="0" priority="1" ${attributes}>${formulas.map(text => `<formula>${text}</formula>`).join('')}</cfRule>`;
  // The average is 3. The empty sixth row takes part in "equal to 0" and in blanks, but not in
  // ranks or averages.
  const numbers = [1, 2, 3, 4, 5, ''];
  // The two apples differ only in case and still count as duplicates. The single space counts as
  // blank.
  const words = ['Apple', 'apple', 'pear', 5, ' '];
  // The last item lists the rows that get a look, from 1. Limits of "between" may come in either
  // order, and 10 percent of five numbers still marks one. The formula of `containsText` searches
  // from the second letter and would miss "Apple", so the result shows that the `text` attribute
  // decides.
  for (const [values, rules, expected] of [
    [numbers, rule('cellIs', 'operator="between"', '4', '2'), '234'],
    [numbers, rule('cellIs', 'operator="notBetween"', '2', '4'), '156'],
    [numbers, rule('cellIs', 'operator="equal"', '0'), '6'],
    [numbers, rule('cellIs', 'operator="lessThan"', 'VLOOKUP(1,A:B,1)'), ''],
    [numbers, rule('expression', '', 'MOD(ROW(),2)=0'), '246'],
    [numbers, rule('top10', 'rank="2"'), '45'],
    [numbers, rule('top10', 'rank="10" percent="1" bottom="1"'), '1'],
    [numbers, rule('aboveAverage', ''), '45'],
    [numbers, rule('aboveAverage', 'aboveAverage="0" equalAverage="1"'), '123'],
    [numbers, rule('aboveAverage', 'aboveAverage="0" stdDev="1"'), '1'],
    [numbers, rule('containsBlanks', ''), '6'],
    [words, rule('duplicateValues', ''), '12'],
    [words, rule('uniqueValues', ''), '345'],
    [words, rule('containsText', 'text="AP"', 'NOT(ISERROR(SEARCH("AP",A1,2)))'), '12'],
    [words, rule('notContainsText', 'text="p"'), '45'],
    [words, rule('beginsWith', 'text="P"'), '3'],
    [words, rule('notContainsBlanks', ''), '1234'],
    [words, rule('unheardOf', ''), ''],
  ] as const) {
    const found = (await looks([...values], rules)).map((look, i) => (look ? i + 1 : '')).join('');
    assert.equal(found, expected, rules);
  }
});

test('scales, bars and icons follow the number and never end the search', async () => {
  const cfvo = (...all: [string, string?][]) =>
    all.map(([type, val]) => `<cfvo type="${type}" ${val === undefined ? '' : `val="${val}"`}/>`).join('');
  // `stopIfTrue` stands here on purpose: the bar and the icons below must still appear.
  const scale = `<cfRule type="colorScale" priority="1" stopIfTrue="1"><colorScale>${cfvo(['min'], ['percentile', '50'], ['max'])}<color rgb="FFFF0000"/><color rgb="FFFFFFFF"/><color rgb="FF0000FF"/></colorScale></cfRule>`;
  // The bar runs from 1 to 4 + 5 = 9, so 5 lies at (5 − 1) / (9 − 1) = 0.5.
  const bar = `<cfRule type="dataBar" priority="2"><dataBar showValue="0">${cfvo(['num', '1'], ['formula', '4+5'])}<color rgb="FF638EC6"/></dataBar></cfRule>`;
  // Between 1 and 9 the limits are about 3.6 and 6.4, so 1, 5 and 9 get icons 0, 1 and 2, which
  // `reverse` turns into 2, 1 and 0. The text "x" gets none.
  const icons = `<cfRule type="iconSet" priority="3"><iconSet iconSet="3Arrows" reverse="1">${cfvo(['percent', '0'], ['percent', '33'], ['percent', '67'])}</iconSet></cfRule>`;
  const found = await looks([1, 5, 9, 'x'], scale + bar + icons);
  assert.deepEqual(
    found.map(look => look?.scale),
    ['#FF0000', '#FFFFFF', '#0000FF', undefined],
  );
  assert.deepEqual(found[1]!.bar, { pct: 0.5, color: '#638EC6', showValue: false });
  assert.deepEqual(
    found.map(look => look?.icon?.idx),
    [2, 1, 0, undefined],
  );
  // The set has five icons but only two limits: `n` follows the name of the set, `idx` the limits
  // reached.
  const five = `<cfRule type="iconSet" priority="1"><iconSet iconSet="5Rating">${cfvo(['num', '0'], ['num', '2'])}</iconSet></cfRule>`;
  assert.deepEqual(
    (await looks([1, 2], five)).map(look => [look!.icon!.idx, look!.icon!.n]),
    [
      [0, 5],
      [1, 5],
    ],
  );
});

// The table's first row, A2, is its header, so `Thu` sums 40 and 80. The bar of 30 then reaches 30
// / 120 = 0.25. The `id` joins the rule to its extension, whose lengths of 0 and 100 keep the
// share unchanged.
test('a bar that newer programs described reaches from end to end, up to what a name stands for', async () => {
  const bytes = await workbook({
    workbook: '<definedNames><definedName name="Thu">SUM(tblThu[Tiền])</definedName></definedNames>',
    sheet: `<sheetData><row><c><v>30</v></c></row><row/><row><c><v>40</v></c></row><row><c><v>80</v></c></row></sheetData>
      <conditionalFormatting sqref="A1"><cfRule type="dataBar" priority="1"><dataBar><cfvo type="num" val="0"/><cfvo type="num" val="Thu"/></dataBar><extLst><ext><id>{1}</id></ext></extLst></cfRule></conditionalFormatting>
      <extLst><ext><cfRule type="dataBar" id="{1}"><dataBar minLength="0" maxLength="100"/></cfRule></ext></extLst>`,
    rels: [['t1', 'table', '../tables/table1.xml']],
    parts: [
      [
        'xl/tables/table1.xml',
        '<table ref="A2:A4" displayName="tblThu"><tableColumns><tableColumn name="Tiền"/></tableColumns></table>',
      ],
    ],
  });
  assert.deepEqual((await drawn(bytes, 1))[0]?.bar, { pct: 0.25, color: '#638EC6', showValue: true });
});

// From −10 to 30 there are 40 steps, so 0 lies at 10 / 40 = 0.25. The bar of −5 begins at 5 / 40 =
// 0.125 and ends there.
test('bars of negative numbers lead from 0 to the other side', async () => {
  const bars = async (more: string) => {
    const bytes = await workbook({
      sheet: `<sheetData>${[-10, -5, 0, 30].map(value => `<row><c><v>${value}</v></c></row>`).join('')}</sheetData>
        <conditionalFormatting sqref="A1:A4"><cfRule type="dataBar" priority="1"><dataBar><cfvo type="min"/><cfvo type="max"/></dataBar><extLst><ext><id>{1}</id></ext></extLst></cfRule></conditionalFormatting>
        <extLst><ext><cfRule type="dataBar" id="{1}"><dataBar minLength="0" maxLength="100" ${more}><cfvo type="autoMin"/><cfvo type="autoMax"/><negativeFillColor rgb="FF112233"/></dataBar></cfRule></ext></extLst>`,
    });
    return (await drawn(bytes, 4)).map(look => {
      // A bar without `start` begins at 0. The tests compare both ends instead of start and
      // length.
      const { start = 0, pct, color } = look!.bar!;
      return [start, start + pct, color];
    });
  };
  const [positive, negative] = ['#638EC6', '#112233'];
  assert.deepEqual(await bars(''), [
    [0, 0.25, negative],
    [0.125, 0.25, negative],
    [0.25, 0.25, positive],
    [0.25, 1, positive],
  ]);
  // With the axis at 0.5, −10 fills the left half and −5 half of that.
  assert.deepEqual((await bars('axisPosition="middle"'))[1], [0.25, 0.5, negative]);
  // Without an axis −5 is a plain bar from the left end, in the colour of positive numbers.
  assert.deepEqual((await bars('axisPosition="none"'))[1], [0, 0.125, positive]);
});

test('periods are counted in days, months and weeks from Sunday', () => {
  const friday = 45_352; // 1 March 2024
  for (const [period, first, last] of [
    ['today', 0, 0],
    ['yesterday', -1, -1],
    ['last7Days', -6, 0],
    ['thisWeek', -5, 1],
    ['lastWeek', -12, -6],
    ['nextWeek', 2, 8],
    ['thisMonth', 0, 30],
    ['lastMonth', -29, -1],
    ['nextMonth', 31, 60],
  ] as const) {
    // The times of day differ, 0.5 and 0.9, so only whole days may count. The 140 days reach
    // beyond both ends of the periods below.
    const days = Array.from({ length: 140 }, (_, i) => i - 70).filter(day =>
      periodMatch(period, friday + day + 0.5, friday + 0.9),
    );
    // First and last day alone wouldn't show a gap; the number of days does. February 2024 has 29
    // days, hence −29 for the last month.
    assert.deepEqual([days[0], days.at(-1), days.length], [first, last, last - first + 1], period);
  }
  assert.ok(periodMatch('lastMonth', 45_291, 45_300)); // December, seen from January
  assert.ok(!periodMatch('someday', 1, 1));
});

test('duplicates in a long column are marked without holding up the page', async () => {
  // The remainder starts again at 0 for the last ten rows, so the values 0 to 9 occur twice. Their
  // first places are the ten marked rows within the area.
  const rows = Array.from({ length: 100_000 }, (_, i) => `<row><c><v>${i % 99_990}</v></c></row>`).join('');
  const rule = `<cfRule type="expression" dxfId="0" priority="1"><formula>COUNTIF($A:$A,$A1)&gt;1</formula></cfRule>`;
  const bytes = await workbook({
    styles: DXFS,
    sheet: `<sheetData>${rows}</sheetData><conditionalFormatting sqref="A1:A100000">${rule}</conditionalFormatting>`,
  });
  const formats = new ConditionalFormats(await (await openBook(bytes)).loadSheet(0));
  const area = { r0: 0, c0: 0, r1: 999, c1: 0 };
  let marked = 0;
  let redraws = 0;
  do {
    formats.look(area);
    // Counted anew for each redraw, since an unfinished one may have marked only some of the rows.
    marked = 0;
    for (let r = 0; r <= area.r1; r++) if (formats.at(r, 0)) marked++;
  } while (formats.isUnfinished && ++redraws < 500);
  assert.equal(marked, 10);
  // The limit ends the loop even if the formats never finish, and this line then makes the test
  // fail.
  assert.ok(redraws < 500);
});
