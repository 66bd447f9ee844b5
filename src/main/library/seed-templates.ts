/** The three templates that a new templates folder begins with, in Vietnamese or English. */
import { createHash } from 'node:crypto';
import { buildMinimalDocx, HALF_WIDTH } from '../../shared/office/write-docx.ts';
import { buildMinimalXlsx, type SheetCell } from '../../shared/office/write-xlsx.ts';
import { openZip } from '../../shared/office/zip.ts';
import { TEMPLATES_FOLDER } from '../../shared/templates-folder.ts';
import type { SeedTemplate } from './deps.ts';

type Language = keyof typeof MINUTES;

const languageOf = (locale: string): Language => (locale === 'vi' ? 'vi' : 'en');

export const templatesDirName = (locale: string): string => TEMPLATES_FOLDER[languageOf(locale)];

/** A variable carries its label where it is first used. Those without one are filled in by the program. */
const MINUTES = {
  vi: [
    'BIÊN BẢN HỌP',
    '{{tieu_de|Tiêu đề cuộc họp}}',
    '',
    'Thời gian: {{gio}}, ngày {{ngay}}',
    'Địa điểm: {{dia_diem|Địa điểm}}',
    'Chủ trì: {{chu_tri|Chủ trì}}',
    'Người ghi biên bản: {{nguoi_lap}}',
    'Thành phần tham dự: {{thanh_phan|Thành phần tham dự}}',
    '',
    'I. NỘI DUNG CUỘC HỌP',
    '{{noi_dung|Nội dung cuộc họp}}',
    '',
    'II. KẾT LUẬN VÀ PHÂN CÔNG CÔNG VIỆC',
    '{{ket_luan|Kết luận}}',
    '',
    'Cuộc họp kết thúc lúc ........ giờ ........ cùng ngày. Biên bản đã được đọc lại cho mọi người cùng nghe và thống nhất.',
    '',
    'CHỦ TRÌ\tNGƯỜI GHI BIÊN BẢN',
    '{{chu_tri}}\t{{nguoi_lap}}',
  ],
  en: [
    'MEETING MINUTES',
    '{{tieu_de|Meeting title}}',
    '',
    'Time: {{gio}} on {{ngay}}',
    'Location: {{dia_diem|Location}}',
    'Chair: {{chu_tri|Chair}}',
    'Minutes taken by: {{nguoi_lap}}',
    'Attendees: {{thanh_phan|Attendees}}',
    '',
    'I. DISCUSSION',
    '{{noi_dung|Discussion}}',
    '',
    'II. CONCLUSIONS AND ACTION ITEMS',
    '{{ket_luan|Conclusions}}',
    '',
    'The meeting closed at ................ on the same day.',
    '',
    'CHAIR\tMINUTE TAKER',
    '{{chu_tri}}\t{{nguoi_lap}}',
  ],
};

const LEAVE = {
  vi: [
    'CỘNG HÒA XÃ HỘI CHỦ NGHĨA VIỆT NAM',
    'Độc lập - Tự do - Hạnh phúc',
    '',
    'ĐƠN XIN NGHỈ PHÉP',
    '',
    'Kính gửi: {{kinh_gui|Kính gửi}}',
    '',
    'Tôi tên là: {{nguoi_lap|Họ và tên}}',
    'Chức vụ: {{chuc_vu|Chức vụ}}',
    'Bộ phận: {{bo_phan|Bộ phận}}',
    '',
    'Nay tôi làm đơn này xin được nghỉ phép {{so_ngay|Số ngày nghỉ}} ngày, từ ngày {{tu_ngay|Từ ngày}} đến hết ngày {{den_ngay|Đến ngày}}.',
    'Lý do: {{ly_do|Lý do}}',
    '',
    'Trong thời gian tôi nghỉ, công việc được bàn giao cho: {{ban_giao|Người nhận bàn giao}}.',
    'Kính mong Ban Giám đốc xem xét và chấp thuận. Tôi xin chân thành cảm ơn.',
    '',
    'Ngày {{ngay}}',
    'NGƯỜI LÀM ĐƠN',
    '{{nguoi_lap}}',
  ],
  en: [
    'LEAVE REQUEST',
    '',
    'To: {{kinh_gui|To}}',
    '',
    'Full name: {{nguoi_lap|Full name}}',
    'Position: {{chuc_vu|Position}}',
    'Department: {{bo_phan|Department}}',
    '',
    'I would like to request {{so_ngay|Number of days}} day(s) of leave, from {{tu_ngay|From date}} to {{den_ngay|To date}}.',
    'Reason: {{ly_do|Reason}}',
    '',
    'While I am away, my work will be covered by {{ban_giao|Covered by}}.',
    'Thank you for considering my request.',
    '',
    'Date: {{ngay}}',
    'Requested by',
    '{{nguoi_lap}}',
  ],
};

/** What stands in the first column has eight characters' room. */
const QUOTATION = {
  vi: {
    sheetName: 'Báo giá',
    title: 'BÁO GIÁ',
    customer: ['Khách', '{{khach_hang|Khách hàng}}'],
    number: ['Số', '{{so_bao_gia|Số báo giá}}'],
    date: 'Ngày',
    preparedBy: 'Người lập',
    columns: ['STT', 'Hạng mục', 'Số lượng', 'Đơn giá', 'Thành tiền'],
    total: 'Tổng cộng',
    note: 'Báo giá có hiệu lực trong vòng 30 ngày.',
  },
  en: {
    sheetName: 'Quotation',
    title: 'QUOTATION',
    customer: ['Client', '{{khach_hang|Customer}}'],
    number: ['No.', '{{so_bao_gia|Quote no.}}'],
    date: 'Date',
    preparedBy: 'Prepared by',
    columns: ['No.', 'Item', 'Quantity', 'Unit price', 'Amount'],
    total: 'Total',
    note: 'This quotation is valid for 30 days.',
  },
};

/** Nobody pays a part of a đồng or a rupiah. */
const hasCents = (locale: string) => !['vi', 'id'].includes(locale);

function buildQuotation(locale: string): Promise<Uint8Array> {
  const texts = QUOTATION[languageOf(locale)];
  const items = Array.from({ length: 8 }, (_, at): SheetCell[] => {
    return [at + 1, null, null, null, { f: `C${at + 7}*D${at + 7}` }];
  });
  const rows = [
    [texts.title],
    texts.customer,
    texts.number,
    [texts.date, '{{ngay}}', null, texts.preparedBy, '{{nguoi_lap}}'],
    [],
    texts.columns,
    ...items,
    [null, null, null, texts.total, { f: 'SUM(E7:E14)' }],
    [],
    [texts.note],
  ];
  const { sheetName } = texts;
  return buildMinimalXlsx(rows, {
    sheetName,
    colWidths: [8, 36, 12, 16, 18],
    boldRows: [0, 5, 14],
    numberCols: [3], // with two decimals, a price of 12.500 would be taken for twelve and a half
    centCols: hasCents(locale) ? [4] : [],
    isOnePageWide: true,
  });
}

/** The English quotations that were written before, which hide the cents. Their parts may be compressed otherwise. */
const WITHOUT_CENTS = [
  '2e989e953754847030e7cc44d1810481a2ca907bc17a3f77c2b5a9c44daae6bd',
  '25a4922b7b02560f9543183e7b13f28e6953d1acd5db432425e1aaa035ee7950',
  'ab9693629be3b38449a1fd258bab07823cee4d9491bace4056c6259f19f66459',
  'd9d9fd7d5c078f2b2d9c899ac62131053e058974760b6f1677e2ff223a20b225',
];
function isWithoutCents(data: Uint8Array): boolean {
  const checksums = openZip(data).entries.map(({ crc }) => crc);
  return WITHOUT_CENTS.includes(createHash('sha256').update(String(checksums)).digest('hex'));
}

const NAMES = {
  vi: ['Biên bản họp.docx', 'Báo giá.xlsx', 'Đơn xin nghỉ phép.docx'],
  en: ['Meeting minutes.docx', 'Quotation.xlsx', 'Leave request.docx'],
};

export async function defaultTemplates(locale: string): Promise<SeedTemplate[]> {
  const language = languageOf(locale);
  const contents = await Promise.all([
    buildMinimalDocx(MINUTES[language], HALF_WIDTH),
    buildQuotation(locale),
    buildMinimalDocx(LEAVE[language]),
  ]);
  const seeds: SeedTemplate[] = contents.map((data, at) => ({
    name: NAMES[language][at]!.normalize('NFC'),
    data,
  }));
  if (hasCents(locale)) seeds[1]!.replaces = isWithoutCents;
  return seeds;
}
