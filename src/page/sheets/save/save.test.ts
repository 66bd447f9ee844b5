import assert from 'node:assert/strict';
import { test } from 'node:test';
import { NO_LIBRE_OFFICE, officeConverts } from '../../../../test/kit/libre-office.ts';
import { workbook } from '../../../../test/kit/workbook.ts';
import { relationships } from '../../../shared/office/package-parts.ts';
import { openZip } from '../../../shared/office/zip.ts';
import type { EditsBySheet } from '../edits/cell-edits.ts';
import { type CellEdit, parseInput } from '../edits/typed.ts';
import { CellError, type Scalar } from '../formula/values.ts';
import { HOURS, moneyFmt } from '../numbers/format-ids.ts';
import { openBook } from '../reader/book.ts';
import { cellKey, decodeCell } from '../reader/references.ts';
import { withFormat } from '../reader/styles.ts';
import { patchXlsx } from './patch.ts';

const SHEET = 'xl/worksheets/sheet1.xml';
type Typed = Record<string, string>;

const save = (bytes: Uint8Array, typed: Typed, names = ['Một']) => {
  const edits = Object.entries(typed).map(([ref, raw]) => {
    const { r, c } = decodeCell(ref);
    return [
      cellKey(r, c),
      parseInput(raw, { t: 'z', format: 'General' }, { date1904: false, locale: 'vi' }),
    ] as const;
  });
  return patchXlsx(bytes, new Map(edits.length ? [[0, new Map(edits)]] : []), names);
};
async function partOf(bytes: Uint8Array, name = SHEET) {
  const zip = openZip(bytes);
  const entry = zip.entry(name);
  return entry && zip.text(entry);
}
/** What becomes of the content of a worksheet. */
async function patched(sheet: string, typed: Typed): Promise<string> {
  const text = (await partOf(await save(await workbook({ sheet }), typed)))!;
  return text.slice(text.indexOf('>', text.indexOf('<worksheet')) + 1, text.indexOf('</worksheet>'));
}
const data = (rows: string) => `<sheetData>${rows}</sheetData>`;

test('what is typed in place of an old Vietnamese font has one with its letters', async () => {
  const font = { name: 'Times New Roman', sz: 12, b: true, color: '#FF0000', u: '"><' };
  const edits: EditsBySheet = new Map([[0, new Map([[0, { t: 's', v: 'Ống', font, raw: 'Ống' }]])]]);
  const bytes = await patchXlsx(await workbook({ sheet: data('') }), edits, ['Một']);
  assert.match(
    (await partOf(bytes))!,
    /<is><r><rPr><b\/><color rgb="FFFF0000"\/><sz val="12"\/><rFont val="Times New Roman"\/><\/rPr><t xml:space="preserve">Ống<\/t><\/r><\/is>/,
  );
});

test('only edited cells are written anew', async () => {
  for (const [what, before, typed, after] of [
    [
      'an empty sheet gets its first row',
      '<sheetData/>',
      { A1: '5' },
      data('<row r="1"><c r="A1"><v>5</v></c></row>'),
    ],
    [
      'new rows and cells take their place',
      data('<row r="3"/><row r="7" spans="1:5"><c r="A7"/><c r="E7"><v>1</v></c><extLst/></row>'),
      { C7: 'x<&', B5: '=A1<2', F7: '0.1', A9: '' },
      data(
        '<row r="3"/><row r="5"><c r="B5"><f>A1&lt;2</f></c></row><row r="7"><c r="A7"/><c t="inlineStr" r="C7"><is><t xml:space="preserve">x&lt;&amp;</t></is></c><c r="E7"><v>1</v></c><c r="F7"><v>0.1</v></c><extLst/></row>',
      ),
    ],
    [
      'new cells look as their row, else as their column',
      `<cols><col min="2" max="3" style="4"/></cols>${data('<row r="1" s="7" customFormat="1"/><row r="2" s="7"><c r="A2"/></row>')}`,
      { B1: '1', B2: '2', D2: '3', C3: '4' },
      `<cols><col min="2" max="3" style="4"/></cols>${data('<row r="1" s="7" customFormat="1"><c r="B1" s="7"><v>1</v></c></row><row r="2" s="7"><c r="A2"/><c r="B2" s="4"><v>2</v></c><c r="D2"><v>3</v></c></row><row r="3"><c r="C3" s="4"><v>4</v></c></row>')}`,
    ],
    [
      'a cell keeps its look and loses its old value',
      data(
        '<row r="1"><c r="A1" s="3" t="s" vm="1"><v>0</v><extLst/></c><c r="B1" s="4" t="e"><v>#N/A</v></c></row>',
      ),
      { A1: '7', B1: '' },
      data('<row r="1"><c r="A1" s="3"><v>7</v><extLst/></c><c r="B1" s="4"></c></row>'),
    ],
    [
      'what only followed the cell before gets a number of its own',
      data('<row r="4"/><row><c><v>1</v></c><c r="D5"/><c/></row>'),
      { Z9: '' },
      data('<row r="4"/><row r="5"><c r="A5"><v>1</v></c><c r="D5"/><c r="E5"/></row>'),
    ],
    [
      'the used area grows, but never shrinks',
      '<dimension ref="A1:C3"/><sheetData/>',
      { E10: '1', Z99: '' },
      `<dimension ref="A1:E10"/>${data('<row r="10"><c r="E10"><v>1</v></c></row>')}`,
    ],
    [
      'prefixes are those of the sheet',
      '<x:sheetData xmlns:x="http://schemas.openxmlformats.org/spreadsheetml/2006/main"><x:row r="1"><x:c r="A1"/></x:row></x:sheetData>',
      { B1: '1' },
      '<x:sheetData xmlns:x="http://schemas.openxmlformats.org/spreadsheetml/2006/main"><x:row r="1"><x:c r="A1"/><x:c r="B1"><x:v>1</x:v></x:c></x:row></x:sheetData>',
    ],
    [
      'the cells of a shared formula get their own when its first one changes',
      data(
        '<row r="2"><c r="B2"><f t="shared" ref="B2:B4" si="0">IF(A2&lt;4,"Q1",Quý!C$3+SUM(A:A))</f><v>1</v></c></row><row r="3"><c r="B3"><f t="shared" si="0"/><v>2</v></c></row><row r="4"><c r="B4"><f t="shared" si="0"></f><v>3</v></c></row>',
      ),
      { B2: '9', B4: '8' },
      data(
        '<row r="2"><c r="B2"><v>9</v></c></row><row r="3"><c r="B3"><f>IF(A3&lt;4,"Q1",Quý!C$3+SUM(A:A))</f><v>2</v></c></row><row r="4"><c r="B4"><v>8</v></c></row>',
      ),
    ],
    [
      'another cell of it leaves the group as it is',
      data(
        '<row r="2"><c r="B2"><f t="shared" ref="B2:B3" si="0">A2</f></c><c r="C2"><f t="shared" si="0"/></c></row>',
      ),
      { C2: '1' },
      data('<row r="2"><c r="B2"><f t="shared" ref="B2:B3" si="0">A2</f></c><c r="C2"><v>1</v></c></row>'),
    ],
  ] as const)
    assert.equal(await patched(before, typed), after, what);
});

test('a column keeps the width that its numbers have given it', async () => {
  const edits: EditsBySheet = new Map([[0, new Map([[0, { t: 'n', v: 1, raw: '1' }]])]]);
  const widths = new Map([
    [
      0,
      new Map([
        [3, 11],
        [1, 13.5],
      ]),
    ],
  ]);
  const grown = (n: number, width: number, more = '') =>
    `<col min="${n}" max="${n}"${more} width="${width}" bestFit="1" customWidth="1"/>`;
  for (const [before, after] of [
    ['', `${grown(2, 13.5)}${grown(4, 11)}`],
    [
      '<cols><col min="1" max="3" style="2"/><col min="4" max="4" width="20"/><col min="9" max="9" hidden="1"/></cols>',
      `<col min="1" max="1" style="2"/>${grown(2, 13.5, ' style="2"')}<col min="3" max="3" style="2"/>${grown(4, 20)}<col min="9" max="9" hidden="1"/>`,
    ],
  ] as const) {
    const bytes = await workbook({ sheet: `<sheetFormatPr/>${before}${data('')}<pageMargins/>` });
    const sheet = (await partOf(
      await patchXlsx(bytes, edits, ['Một'], undefined, undefined, undefined, widths),
    ))!;
    const sorted = (text: string) => text.replace(/<col [^/]*/g, tag => tag.split(' ').sort().join(' '));
    const [, cols] = /<sheetFormatPr\/><cols>(.*)<\/cols><sheetData>.*<\/sheetData><pageMargins\/>/.exec(
      sheet,
    )!;
    assert.equal(sorted(cols!), sorted(after));
  }
});

test('of a formula whose result has changed, only the result is written anew', async () => {
  const before = data(
    '<row r="1" spans="1:9"><c r="A1" s="2"><f>B1</f><v>1</v></c><c r="B1" t="str" vm="1"><f>"a"</f><v>a</v></c><c r="C1"><f t="shared" si="0"/></c><c r="D1"><f>1/0</f><v/></c><c r="E1"><v>5</v></c><c r="AA1" t="e"><f>A1</f><v>#N/A</v><extLst/></c></row><row r="2"><c r="A2" t="b"><f>A1</f><v>1</v></c></row>',
  );
  const results = new Map<number, Scalar>();
  for (const [ref, value] of [
    ['A1', 'x< '],
    ['B1', 7],
    ['C1', true],
    ['D1', new CellError('#DIV/0!')],
    ['AA1', new CellError('…')],
    ['A2', 3],
  ] as const)
    results.set(cellKey(decodeCell(ref).r, decodeCell(ref).c), value);
  for (const typed of ['B9', 'F1']) {
    const { r, c } = decodeCell(typed);
    const edit: CellEdit = { t: 'n', v: 1, raw: '1' };
    const edits = new Map([[0, new Map([[cellKey(r, c), edit]])]]);
    const bytes = await patchXlsx(await workbook({ sheet: before }), edits, ['Một'], new Map([[0, results]]));
    const cells = new Map(
      [...(await partOf(bytes))!.matchAll(/<c [^>]*r="(\w+)".*?<\/c>/g)].map(([cell, ref]) => [ref, cell]),
    );
    const expected = {
      A1: /^<c (?=.*s="2")(?=.*t="str").*><f>B1<\/f><v xml:space="preserve">x&lt; <\/v><\/c>$/,
      B1: /^<c r="B1"><f>"a"<\/f><v>7<\/v><\/c>$/,
      C1: /^<c (?=.*t="b").*><f t="shared" si="0"\/><v>1<\/v><\/c>$/,
      D1: /^<c (?=.*t="e").*><f>1\/0<\/f><v>#DIV\/0!<\/v><\/c>$/,
      E1: /^<c r="E1"><v>5<\/v><\/c>$/,
      AA1: /^<c r="AA1"><f>A1<\/f><extLst\/><\/c>$/,
      A2: /^<c r="A2"><f>A1<\/f><v>3<\/v><\/c>$/,
    };
    for (const [ref, pattern] of Object.entries(expected)) assert.match(cells.get(ref)!, pattern, typed);
  }
});

test('a sheet that takes no results is no reason to lose what was typed into another one', async () => {
  const bytes = await workbook({
    sheet: data('<row r="1"><c r="A1"><v>1</v></c></row>'),
    parts: [
      [
        'xl/workbook.xml',
        '<workbook xmlns:r="r"><sheets><sheet name="Một" r:id="r1"/><sheet name="Hai" r:id="r4"/></sheets></workbook>',
      ],
      relationships('xl/_rels/workbook.xml.rels', [
        ['r1', 'worksheet', 'worksheets/sheet1.xml'],
        ['r4', 'worksheet', 'worksheets/sheet2.xml'],
      ]),
      ['xl/worksheets/sheet2.xml', '<worksheet><cols/></worksheet>'],
    ],
  });
  const edits: EditsBySheet = new Map([[0, new Map([[0, { t: 'n', v: 2, raw: '2' }]])]]);
  const results = new Map([[1, new Map([[0, 5]])]]);
  const saved = await patchXlsx(bytes, edits, ['Một', 'Hai'], results);
  assert.match((await partOf(saved))!, /<c r="A1"><v>2</);
});

test('without results, no formula keeps an old one', async () => {
  const before = data('<row r="1"><c r="A1"><v>1</v></c><c r="B1"><f>A1</f><v>1</v></c></row>');
  const edits: EditsBySheet = new Map([[0, new Map([[0, { t: 'n', v: 2, raw: '2' }]])]]);
  const bytes = await patchXlsx(await workbook({ sheet: before }), edits, ['Một'], null);
  assert.match((await partOf(bytes))!, /<c r="A1"><v>2<\/v><\/c><c r="B1"><f>A1<\/f><\/c>/);
});

test('every other part keeps its bytes, and formulas are calculated anew', async () => {
  const bytes = await workbook({
    workbook: '<workbookPr/>',
    parts: [
      ['xl/calcChain.xml', '<calcChain/>'],
      ['xl/media/image1.png', new Uint8Array([1, 2, 3])],
      relationships('xl/_rels/workbook.xml.rels', [
        ['r1', 'worksheet', 'worksheets/Sheet1.xml'],
        ['r2', 'styles', 'styles.xml'],
        ['r9', 'calcChain', 'calcChain.xml'],
      ]),
    ],
  });
  assert.equal(await save(bytes, {}), bytes);
  const result = await save(bytes, { A1: '1' });
  const [before, after] = [openZip(bytes), openZip(result)];
  const changed = [SHEET, 'xl/workbook.xml', 'xl/_rels/workbook.xml.rels'];
  assert.deepEqual(
    after.entries.map(({ name }) => name),
    before.entries.map(({ name }) => name).filter(name => name !== 'xl/calcChain.xml'),
  );
  for (const entry of after.entries)
    if (!changed.includes(entry.name)) assert.deepEqual(entry.packed, before.entry(entry.name)!.packed);
  assert.match(
    (await partOf(result, 'xl/workbook.xml'))!,
    /<\/sheets><calcPr fullCalcOnLoad="1"\/><\/workbook>/,
  );
  assert.doesNotMatch((await partOf(result, 'xl/_rels/workbook.xml.rels'))!, /calcChain/);
  const again = await save(result, { A2: '2' });
  assert.match((await partOf(again))!, /<row r="1">.*<row r="2">/);
});

test('what would damage the workbook is refused by the name of the cell', async () => {
  const array = await workbook({
    sheet: data('<row r="1"><c r="A1"><f t="array" ref="A1:A2">B1:B2</f></c></row>'),
  });
  const table = await workbook({
    rels: [['t1', 'table', '../tables/table1.xml']],
    parts: [['xl/tables/table1.xml', '<table ref="B2:C9" totalsRowCount="1"/>']],
  });
  for (const [bytes, typed, message] of [
    [array, { A1: '1' }, /^array formula A1$/],
    [table, { B2: 'x' }, /^locked B2$/],
    [table, { C9: 'x' }, /^locked C9$/],
    [table, { A1: 'x'.repeat(32_768) }, /^long A1$/],
    [await workbook({ sheet: data('<row r="1"><c r="A1">') }), { A1: '1' }, /^XML parse error$/],
    [await workbook({ sheet: '<cols/>' }), { A1: '1' }, /^sheetData missing$/],
  ] as const)
    await assert.rejects(save(bytes, typed), { message });
  await assert.rejects(save(array, { B1: '1' }, ['Hai']), { message: 'sheet list mismatch' });
  assert.match((await partOf(await save(table, { B3: 'x' })))!, /B3/);
});

test('a formula counts in other programs as it was typed', { skip: NO_LIBRE_OFFICE }, async () => {
  const bytes = await save(await workbook({ sheet: data('<row r="1"><c r="A1"><v>185000</v></c></row>') }), {
    A2: '=A1*0,95',
    A3: '=MAX(A1*0,95;150000)',
    A4: '=ROUND(A1*(1+0,085);-3)',
    A5: '=ROUND(SUM(A1;{1,2;3,4})*1,08;0)',
  });
  const [csv] = await officeConverts('csv:Text - txt - csv (StarCalc):9,34,76', { 'a.xlsx': bytes });
  assert.equal(csv!.toString(), '185000\n175750\n175750\n201000\n199811\n');
});

test('any text comes back as it was typed', { skip: NO_LIBRE_OFFICE }, async () => {
  const texts = { A1: 'dòng một\ndòng hai', A2: '_x0041_', A3: 'a\u000bb', A4: '  Đặng & Trần <"x">  ' };
  const bytes = await save(await workbook({ sheet: data('<row r="5"><c r="A5"><v>5</v></c></row>') }), texts);
  const book = await openBook(bytes);
  const { cells } = await book.loadSheet(0);
  assert.deepEqual(
    [0, 1, 2, 3].map(r => cells.value(cells.find(r, 0))),
    Object.values(texts),
  );
  const [csv] = await officeConverts('csv:Text - txt - csv (StarCalc):9,34,76', { 'a.xlsx': bytes });
  assert.equal(csv!.toString(), '"dòng một\ndòng hai"\n_x0041_\na\u000bb\n"  Đặng & Trần <""x"">  "\n5\n');
});

test('other programs show money and hours, whatever numbers the formats of a workbook have', {
  skip: NO_LIBRE_OFFICE,
}, async () => {
  const own = `<numFmt numFmtId="371" formatCode="yyyy"/><numFmt numFmtId="400" formatCode="0"/>`;
  const styles = `<numFmts>${own}</numFmts><fonts><font/></fonts><fills><fill/></fills><borders><border/></borders><cellXfs><xf/><xf numFmtId="371"/></cellXfs>`;
  let bytes = await workbook({ styles, sheet: data('<row r="1"><c r="A1" s="1"><v>46023</v></c></row>') });
  const formats = ['$', '€', 'Rp', 'R$'].flatMap(sign =>
    [0, 1].map(more => withFormat(0, moneyFmt(sign) + more)),
  );
  formats.push(withFormat(0, HOURS));
  for (const times of [1, 2]) {
    const edits = formats.map(
      (style, i) => [cellKey(times, i), { t: 'n', v: 1300, raw: '', style }] as const,
    );
    bytes = await patchXlsx(bytes, new Map([[0, new Map(edits)]]), ['Một']);
  }
  const [csv] = await officeConverts('csv:Text - txt - csv (StarCalc):9,34,76', { 'a.xlsx': bytes });
  const row = '$1,300\t$1,300.00\t€1,300\t€1,300.00\tRp1,300\tRp1,300.00\tR$1,300\tR$1,300.00\t31200:00\n';
  assert.equal(csv!.toString(), `2026\t\t\t\t\t\t\t\t\n${row}${row}`);
  assert.equal((await partOf(bytes, 'xl/styles.xml'))!.match(/<numFmt /g)!.length, 2 + formats.length);
});
