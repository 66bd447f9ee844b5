import assert from 'node:assert/strict';
import { test } from 'node:test';
import * as library from '@e965/xlsx';
import { readWorkbook } from './read-workbook.ts';

const ROW = ['Lương', '385.125', '0912', '31/02/2026', '05/01/2026', '7'];
const FIFTH_OF_JANUARY = 46_027;
const cellsOf = (bytes: Uint8Array) => {
  const book = readWorkbook(library, bytes, { dense: true });
  return book.Sheets[book.SheetNames[0]!]!['!data']![0]!.map(cell => cell.v);
};

for (const [what, text] of [
  ['web page', `<table><tr>${ROW.map(cell => `<td>${cell}</td>`).join('')}</tr></table>`],
  ['text', ROW.join('\t')],
] as const)
  test(`a ${what} that is called a workbook keeps what is written in it`, () =>
    assert.deepEqual(cellsOf(Buffer.from(text)), [...ROW.slice(0, 4), FIFTH_OF_JANUARY, 7]));

test('amounts and days of an exported table are numbers where they can be read in one way only', () => {
  const rows = [
    ['001', '22.000', '385.125', '1.10', '3/12/2026'],
    ['002', '75.500,50', '-1.250', '2.5', '04/12/2026 18:00:59'],
  ];
  const page = rows.map(row => `<tr><td>${row.join('</td><td>')}</td></tr>`).join('');
  const book = readWorkbook(library, Buffer.from(`<table>${page}</table>`), { dense: true });
  const { '!data': cells = [], '!cols': columns = [] } = book.Sheets[book.SheetNames[0]!]!;
  assert.deepEqual(
    cells.map(row => row.map(cell => [cell.v, library.utils.format_cell(cell)].join(' as '))),
    [
      ['001 as 001', '22000 as 22,000', '385125 as 385,125', '1.10 as 1.10', '46359 as 03/12/2026'],
      [
        '002 as 002',
        '75500.5 as 75,500.50',
        '-1250 as -1,250',
        '2.5 as 2.5',
        '46360.75068287037 as 04/12/2026 18:00',
      ],
    ],
  );
  const widths = columns.map(({ wch }) => wch);
  assert.deepEqual(widths, [8, 11, 9, 8, 18], 'with room for all');
});

test('the number of a document is no day, and says nothing of those', () =>
  assert.deepEqual(cellsOf(Buffer.from('01-25-0007\t05/01/2026')), ['01-25-0007', FIFTH_OF_JANUARY]));

test('an exported table is shown whole, as its program meant it', () => {
  const inner = '<table><tr><td>1</td><td>22.000</td></tr></table>';
  for (const [text, ...rows] of [
    ['Mã\tSố tiền\n\n="0912"\t22.000\n', 'Mã|Số tiền', '', '0912|22,000'],
    ['01\t\t12, Lê Lợi, Quận 1\t1,250,000\n', '01||12, Lê Lợi, Quận 1|1,250,000'],
    ['sep=\t\na\tb', 'a|b'],
    ['a\t19036185001234\t2026-01-05 08:30:00', 'a|19036185001234|2026-01-05 08:30'],
    ['1.250.000 đ\t-22.000đ\t5 VND\t0912 đ\tđ 5', '1,250,000 đ|-22,000đ|5 VND|0912 đ|đ 5'],
    ['R$ 1.250,50\tR$ 7,00\t$5', 'R$ 1,250.50|R$ 7.00|$5'],
    ['25/01/2026 12:05 AM\t05/01/2026 8:30:00 PM', '25/01/2026 00:05|05/01/2026 20:30'],
    ['05/01/2026 8:30 PM', '05/01/2026 8:30 PM'], // maybe in May
    ['-1.250\t+ 22.000\t(75.500)\t3.000,00-\t+84912345678', '-1,250|22,000|-75,500|-3,000.00|+84912345678'],
    ['(500)\t(1.250,5)\t(2)\t(028)', '-500|-1,250.5|(2)|(028)'],
    [
      '<table><tr><td>S&#7889; t&agrave;i kho&#x1EA3;n</td><td>&#39;A&amp;B&#39;</td><td>&#160;5</td></tr></table>',
      "Số tài khoản|'A&B'|5",
    ],
    [
      '<table><tr><td><b>Lê</b> An<div>Kế toán</div></td><td><p>05/01/2026</p><p>10:15</p></td></tr></table>',
      'Lê An Kế toán|05/01/2026 10:15',
    ],
    [
      `<?xml version="1.0"?><html><title>Trang 1</title><body>
        <h3>Sao <b>kê</b></h3><p>Đầu kỳ: 5.000<br>&nbsp;</p>${inner}<p>Cuối kỳ`,
      ...['Sao kê', 'Đầu kỳ: 5.000', '1|22,000', 'Cuối kỳ'],
    ],
    [
      `<table><tr><td rowspan="2"><div>${inner}</div></td></tr><tr><td>Tổng</td><td>&nbsp;22.000</td></tr>`,
      ...['1|22,000', 'Tổng|22,000'],
    ],
    [
      `<table><caption>Sổ quỹ</caption><tr><td>Đầu kỳ: 5.000${inner}Cuối kỳ: 27.000</td></tr></table>`,
      ...['Sổ quỹ', 'Đầu kỳ: 5.000', '1|22,000', 'Cuối kỳ: 27.000'],
    ],
    [
      '<table><tr><th rowspan="2">Mã</th><th rowspan="2">Tên</th></tr><tr></tr><tr><td>1</td><td>Mực</td></tr></table>',
      ...['Mã|Tên', '', '1|Mực'],
    ],
  ] as const) {
    const book = readWorkbook(library, Buffer.from(text), { dense: true });
    const found = Array.from(book.Sheets[book.SheetNames[0]!]!['!data']!, row =>
      Array.from(row ?? [], cell => library.utils.format_cell(cell)).join('|'),
    );
    assert.deepEqual(found, rows);
  }
});

test('a real workbook says by itself what its cells are', () => {
  const sheet = library.utils.aoa_to_sheet([['Ten', '7', 7]]);
  for (const bookType of ['biff8', 'biff2', 'xlml', 'ods'] as const) {
    const bytes = library.write({ SheetNames: ['A'], Sheets: { A: sheet } }, { type: 'buffer', bookType });
    assert.deepEqual(cellsOf(bytes), ['Ten', '7', 7], bookType);
  }
});

test('an old workbook in an old Vietnamese font reads as it was typed', () => {
  const sheet = library.utils.aoa_to_sheet([['C«ng ty TNHH §«ng §«', 7]]);
  const bytes = library.write(
    { SheetNames: ['A'], Sheets: { A: sheet } },
    { type: 'buffer', bookType: 'biff8' },
  );
  const wide = (text: string) => Buffer.from(text, 'utf16le');
  const at = bytes.indexOf(wide('Arial'));
  assert.ok(at > 0);
  wide('.VnAr').copy(bytes, at);
  assert.deepEqual(cellsOf(bytes), ['Công ty TNHH Đông Đô', 7]);
});
