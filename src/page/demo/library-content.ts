/** What stands in the documents of the demo. Loaded with the first one that is opened. */
import type { DocText } from '../../shared/bridge/library.ts';
import {
  buildZip,
  contentTypes,
  type PackagePart,
  RELATIONSHIPS,
  relationships,
  XML,
} from '../../shared/office/package-parts.ts';
import { xmlEsc } from '../../shared/office/text.ts';
import { buildDemo } from './workbook.ts';

const TEMPLATES: Record<string, string[] | string[][]> = {
  'Biên bản họp.docx': [
    'BIÊN BẢN HỌP',
    '{{tieu_de|Tiêu đề cuộc họp}}',
    'Thời gian: {{gio}} ngày {{ngay}}',
    'Địa điểm: {{dia_diem|Địa điểm}}',
    'Chủ trì: {{chu_tri|Chủ trì}}',
    'Thư ký: {{nguoi_lap}}',
    'Nội dung:',
    '{{noi_dung|Nội dung cuộc họp}}',
    'Kết luận:',
    '{{ket_luan|Kết luận}}',
  ],
  'Đơn xin nghỉ phép.docx': [
    'ĐƠN XIN NGHỈ PHÉP',
    'Kính gửi: {{kinh_gui|Kính gửi}}',
    'Tôi tên là: {{nguoi_lap|Họ và tên}}',
    'Xin nghỉ {{so_ngay|Số ngày nghỉ}} ngày, từ {{tu_ngay|Từ ngày}} đến {{den_ngay|Đến ngày}}.',
    'Lý do: {{ly_do|Lý do}}',
    'Ngày {{ngay}}',
  ],
  'Báo giá.xlsx': [
    ['BÁO GIÁ'],
    ['Khách hàng:', '{{khach_hang|Khách hàng}}'],
    ['Ngày:', '{{ngay}}', 'Người lập:', '{{nguoi_lap}}'],
    ['Hạng mục', 'Số lượng', 'Đơn giá'],
  ],
};

export function buildTemplate(id: string): Promise<Uint8Array> {
  const content = TEMPLATES[id]!;
  return typeof content[0] === 'string' ? buildDocx(content as string[]) : buildSheet(content as string[][]);
}

/** Word splits a text wherever somebody has paused, so variables often stand in several pieces. */
const inPieces = (text: string, length: number): string[] =>
  text.match(new RegExp(`.{1,${length}}`, 'gsu')) ?? [];
const preserved = (tag: string, text: string) => `<${tag} xml:space="preserve">${xmlEsc(text)}</${tag}>`;

const office = (main: string): PackagePart =>
  relationships('_rels/.rels', [['rId1', 'officeDocument', main]]);

export function buildDocx(paragraphs: readonly string[]): Promise<Uint8Array> {
  const runs = (text: string) => inPieces(text, 6).map(piece => `<w:r>${preserved('w:t', piece)}</w:r>`);
  const body = paragraphs.map(text => `<w:p>${runs(text).join('')}</w:p>`).join('');
  return buildZip([
    contentTypes([['word/document.xml', 'wordprocessingml.document.main']]),
    office('word/document.xml'),
    [
      'word/document.xml',
      `${XML}<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body>${body}</w:body></w:document>`,
    ],
  ]);
}

const SHEET = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';

function buildSheet(rows: readonly string[][]): Promise<Uint8Array> {
  const texts: string[] = [];
  const cell = (text: string, row: number, column: number) =>
    `<c r="${'ABCDEF'[column]}${row + 1}" t="s"><v>${texts.push(text) - 1}</v></c>`;
  const data = rows.map(
    (row, r) => `<row r="${r + 1}">${row.map((text, c) => cell(text, r, c)).join('')}</row>`,
  );
  const shared = texts.map(text =>
    text.includes('{{')
      ? `<si>${inPieces(text, 5)
          .map(piece => `<r>${preserved('t', piece)}</r>`)
          .join('')}</si>`
      : `<si>${preserved('t', text)}</si>`,
  );
  return buildZip([
    contentTypes([
      ['xl/workbook.xml', 'spreadsheetml.sheet.main'],
      ['xl/worksheets/sheet1.xml', 'spreadsheetml.worksheet'],
      ['xl/sharedStrings.xml', 'spreadsheetml.sharedStrings'],
    ]),
    office('xl/workbook.xml'),
    [
      'xl/workbook.xml',
      `${XML}<workbook xmlns="${SHEET}" xmlns:r="${RELATIONSHIPS}"><sheets><sheet name="Sheet1" sheetId="1" r:id="rId1"/></sheets></workbook>`,
    ],
    relationships('xl/_rels/workbook.xml.rels', [
      ['rId1', 'worksheet', 'worksheets/sheet1.xml'],
      ['rId2', 'sharedStrings', 'sharedStrings.xml'],
    ]),
    [
      'xl/worksheets/sheet1.xml',
      `${XML}<worksheet xmlns="${SHEET}"><sheetData>${data.join('')}</sheetData></worksheet>`,
    ],
    [
      'xl/sharedStrings.xml',
      `${XML}<sst xmlns="${SHEET}" count="${texts.length}" uniqueCount="${texts.length}">${shared.join('')}</sst>`,
    ],
  ]);
}

/** A payroll of old, as Excel 97 wrote it, or as a conversion makes it new. */
export async function readPayroll(format: 'xls' | 'xlsx'): Promise<Uint8Array> {
  const answer = await fetch(`assets/payroll.${format}`);
  return new Uint8Array(await answer.arrayBuffer());
}

/** Only workbooks hold something. */
export async function sampleOf(ext: string): Promise<Uint8Array | undefined> {
  if (ext === 'xls') return readPayroll('xls');
  if (ext === 'xlsx') return buildDemo({ rows: 2000 });
}

export const CONVERTED = [
  'VĂN BẢN ĐÃ CHUYỂN (BẢN DÙNG THỬ)',
  'Tệp này được tạo mẫu từ một tệp .doc.',
  'Trong ứng dụng, định dạng được giữ nguyên khi máy có LibreOffice hoặc Microsoft Office.',
];

const FIRST_LINE = 'Tài liệu của bản dùng thử';
export const TEXT = `${FIRST_LINE}\n\nNội dung này chỉ là mẫu: bản dùng thử không đọc tệp nào trên máy của bạn.`;
/** What stood there before. */
export const OLD_TEXT = `${FIRST_LINE}\n\nDòng này có trong phiên bản cũ.\nDòng này cũng vậy.`;

export const OLD_WORD: DocText = {
  paragraphs: [
    'THÔNG BÁO',
    '',
    'Kính gửi:\tToàn thể nhân viên',
    'Phòng ban\tNgười phụ trách',
    'Kinh doanh\tTrần Quốc Đạt',
  ],
  blocks: [
    { t: 'p', text: 'THÔNG BÁO', h: 1 },
    { t: 'p', text: '' },
    { t: 'p', text: 'Kính gửi:\tToàn thể nhân viên' },
    {
      t: 'table',
      rows: [
        ['Phòng ban', 'Người phụ trách'],
        ['Kinh doanh', 'Trần Quốc Đạt'],
        ['Kế toán\n(tầng 7)', 'Đặng Thuỳ Linh'],
      ],
    },
  ],
  sections: {
    headers: ['CÔNG TY DEMO'],
    footers: ['Trang 1'],
    footnotes: ['Áp dụng từ đầu tháng sau.'],
    endnotes: [],
    comments: [],
    textboxes: [],
  },
  truncated: false,
};
