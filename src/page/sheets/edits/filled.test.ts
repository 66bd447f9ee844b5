import assert from 'node:assert/strict';
import { test } from 'node:test';
import { editsOf } from '../../../../test/kit/cell-edits.ts';
import '../../../../test/kit/page-texts.ts';
import { workbook } from '../../../../test/kit/workbook.ts';
import { fillZip } from '../../../shared/office/template.ts';
import { openZip } from '../../../shared/office/zip.ts';
import { openBook } from '../reader/book.ts';
import { sourceOf } from '../reader/cell-info.ts';
import { cellKey } from '../reader/references.ts';
import { patchXlsx } from '../save/patch.ts';
import { holdsSame } from './typed.ts';

const { numbersIn } = await import('./filled.ts');

test('formulas count with what is filled into a template', async () => {
  const cell = (ref: string, text: string, style = 0) =>
    `<c r="${ref}" s="${style}" t="inlineStr"><is><t>${text}</t></is></c>`;
  const cells = [
    cell('A1', '{{tien|Số tiền}}', 1),
    cell('A2', '{{tien}}'),
    cell('A3', '{{tien}} đồng', 1),
    cell('A4', '{{ten}}', 1),
    cell('A5', '{{ngay}}', 2),
    '<c r="A6"><f>SUM(A1:A4)</f><v>0</v></c>',
    '<c r="A7" t="str"><f>"Gửi "&amp;A4</f><v>Gửi {{ten}}</v></c>',
    cell('A8', '{{dt}}', 1),
    ...['{{จำนวน}}', '{{cân}}', '{{mã}}', '{{tài_khoản}}'].map((text, i) => cell(`A${i + 9}`, text)),
    cell('A13', '{{giá}}', 3),
    cell('A14', '{{tien}}'),
    cell('A15', '{{nợ}}'),
    cell('A16', '{{ngay}}'), // no room
    cell('A17', '{{ngay}}'),
    cell('A18', '{{mã}}', 2),
    cell('A19', '{{giờ}}'),
    cell('C20', '{{nợ}}'),
    cell('A21', '{{giảm|Giảm giá}}', 1),
    cell('C22', '{{số|Báo giá số}}'),
    cell('C23', '{{hạn_trả}}'),
    cell('C24', '{{giao|วันที่ส่ง}}'),
  ];
  const template = await workbook({
    styles:
      '<cellXfs count="4"><xf/><xf numFmtId="3"/><xf numFmtId="14"/><xf numFmtId="0" fontId="1"><alignment horizontal="center"/></xf></cellXfs>',
    sheet: `<cols><col min="1" max="1" width="9" customWidth="1"/></cols><sheetData>${cells.map((cell, i) => `<row r="${i + 1}">${cell}</row>`).join('')}</sheetData><mergeCells><mergeCell ref="A13:B13"/><mergeCell ref="A17:B17"/></mergeCells>`,
  });
  const values = new Map([
    ['tien', '1.500.000'],
    ['ten', '=An'],
    ['ngay', '03/04/2026'],
    ['dt', '+84912345678'],
    ['จำนวน', '10'],
    ['cân', '2,5'],
    ['mã', '0101234567'],
    ['tài_khoản', '190312345678'],
    ['giá', '1.250.000,5 đ'],
    ['nợ', '15.000.000'],
    ['giờ', '08:30'],
    ['số', '7/1/2027'],
    ['hạn_trả', '7/1/2027'],
    ['giao', '7/1/2027'],
    ['giảm', ' '],
  ]);
  const { edits, names, widths } = await numbersIn(template, values, 'vi');
  const english = await numbersIn(template, values, 'en');
  const day = english.edits.get(0)!.get(cellKey(4, 0))!;
  assert.equal('v' in day && day.v, 46_115);
  const zip = openZip(
    await patchXlsx(
      (await fillZip(template, values)).bytes,
      edits,
      names,
      null,
      undefined,
      undefined,
      widths,
    ),
  );
  const sheet = await zip.text(zip.entry('xl/worksheets/sheet1.xml')!);
  assert.deepEqual(sheet.match(/<c .*?<\/c>/g), [
    '<c r="A1" s="1"><v>1500000</v></c>',
    '<c r="A2" s="4"><v>1500000</v></c>',
    '<c r="A3" s="1" t="inlineStr"><is><t xml:space="preserve">1.500.000 đồng</t></is></c>',
    '<c r="A4" s="1" t="inlineStr"><is><t xml:space="preserve">=An</t></is></c>',
    '<c r="A5" s="2"><v>46115</v></c>', // 3 April, as in the form
    '<c r="A6"><f>SUM(A1:A4)</f></c>',
    '<c r="A7"><f>"Gửi "&amp;A4</f></c>',
    '<c r="A8" s="1" t="inlineStr"><is><t xml:space="preserve">+84912345678</t></is></c>',
    '<c r="A9" s="0"><v>10</v></c>',
    '<c r="A10" s="0"><v>2.5</v></c>',
    '<c r="A11" s="0" t="inlineStr"><is><t xml:space="preserve">0101234567</t></is></c>',
    '<c r="A12" s="0" t="inlineStr"><is><t xml:space="preserve">190312345678</t></is></c>',
    '<c r="A13" s="5"><v>1250000.5</v></c>',
    '<c r="A14" s="4"><v>1500000</v></c>',
    '<c r="A15" s="0"><v>15000000</v></c>', // the column has no room for its points
    '<c r="A16" s="0" t="inlineStr"><is><t xml:space="preserve">03/04/2026</t></is></c>',
    '<c r="A17" s="6"><v>46115</v></c>',
    '<c r="A18" s="2" t="inlineStr"><is><t xml:space="preserve">0101234567</t></is></c>',
    '<c r="A19" s="0" t="inlineStr"><is><t xml:space="preserve">08:30</t></is></c>', // with its 0
    '<c r="C20" s="4"><v>15000000</v></c>',
    '<c r="A21" s="1"></c>', // formulas can't count with an empty text
    '<c r="C22" s="0" t="inlineStr"><is><t xml:space="preserve">7/1/2027</t></is></c>',
    '<c r="C23" s="6"><v>46394</v></c>',
    '<c r="C24" s="6"><v>46394</v></c>',
  ]);
  assert.match(sheet, /<col (?=.*min="3")(?=.*width="1\d)[^>]*><\/cols>/, 'nobody has chosen this width');
  // They keep their groups, and all else that their cells look like.
  assert.match(
    await zip.text(zip.entry('xl/styles.xml')!),
    /<cellXfs count="7">.*<\/xf><xf (?=.*numFmtId="3")[^<>]*\/><xf (?=.*numFmtId="4")(?=.*fontId="1")[^<>]*><alignment horizontal="center"\/><\/xf><xf numFmtId="14"[^<>]*\/><\/cellXfs>/,
  );
});

test('a form reads amounts and days as a cell does', async () => {
  const amounts = ['350.-', '8,900.-', '฿350', '$35', '€35', 'USD 35', '12 500,00', '7,5%', '(500)'];
  const days = ['3/1/70', '3-1-2570', '3 ม.ค. 70'];
  const texts = [...days, '08:30', '0912345678', '+66 2 123 4567', '+66812345678', '=1+1'];
  const codes = ['3101234567890', '12E4']; // which a cell for amounts takes for such
  for (const [style, others] of [[...texts, ...codes], texts].entries()) {
    const fields = [
      ...amounts.map(text => ({ text, label: 'ค่าส่ง', isNumber: true })),
      ...days.map((text, i) => ({ text, label: ['วันที่', 'ใช้ได้ถึง', 'หมดอายุ'][i]!, isNumber: true })),
      ...others.map(text => ({ text, label: 'เลขที่', isNumber: false })),
    ].map((field, i) => ({ ...field, key: `v${i}`, r: 2 * i })); // with free rows between them, they are no list
    const rows = fields.map(
      ({ key, label, r }) =>
        `<row r="${r + 1}"><c r="A${r + 1}" s="${style}" t="inlineStr"><is><t>{{${key}|${label}}}</t></is></c></row>`,
    );
    const template = await workbook({
      styles: '<cellXfs count="2"><xf/><xf numFmtId="4"/></cellXfs>',
      sheet: `<sheetData>${rows.join('')}</sheetData>`,
    });
    const { edits } = await numbersIn(template, new Map(fields.map(({ key, text }) => [key, text])), 'th');
    const book = await openBook(template, { locale: 'th' });
    const source = sourceOf(book, await book.loadSheet(0));
    const cells = editsOf({
      locale: 'th',
      source: () => source,
    }).cellsOf(0);
    for (const { text, r, isNumber } of fields) {
      const edit = edits.get(0)!.get(cellKey(r, 0));
      assert.equal(edit?.t, isNumber ? 'n' : undefined, text);
      if (!edit) continue;
      cells.commit(r, 0, text);
      const typed = cells.at(r, 0)!;
      assert.ok(holdsSame(edit, typed), text);
      assert.equal(edit.style, typed.style, text);
    }
  }
});

test('1,250 bolts are no bolt and a quarter, where nobody is told how it was read', async () => {
  const template = await workbook({
    sheet: '<sheetData><row r="1"><c r="A1" t="inlineStr"><is><t>{{sl}}</t></is></c></row></sheetData>',
  });
  for (const [typed, locale, expected] of [
    ['1,250', 'vi', 1250],
    ['12,5', 'vi', 12.5],
    ['1.250', 'vi', 1250],
    ['1,250', 'en', 1250],
    ['1.125', 'en', 1.125],
  ] as const) {
    const { edits } = await numbersIn(template, new Map([['sl', typed]]), locale);
    const edit = edits.get(0)?.get(cellKey(0, 0));
    assert.equal(edit && 'v' in edit && edit.v, expected, `${typed} in ${locale}`);
  }
});
