// Makes the old workbook of the demo, as Excel 97 wrote it and as a conversion makes it new: the page's own library
// only reads such files.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { utils, write } from '@e965/xlsx';

const day = value => ({ t: 'n', v: value, z: 'dd/mm/yyyy' });
const money = value => ({ t: 'n', v: value, z: '#,##0' });

export function makePayroll(folder) {
  const sheet = utils.aoa_to_sheet([
    ['BẢNG LƯƠNG THÁNG 12/2019'],
    ['Họ tên', 'Ngày vào làm', 'Lương', 'Ghi chú nội bộ'],
    ['Nguyễn Thị Phương Thảo', day(43_466), money(12_500_000), 'x'],
    ['Trần Quốc Đạt', day(43_600), money(9_800_000), 'y'],
    ['Tổng', null, { ...money(22_300_000), f: 'SUM(C3:C4)' }],
  ]);
  sheet['!merges'] = [utils.decode_range('A1:D1')];
  sheet['!cols'] = [{ wch: 22 }, { wch: 14 }, { wch: 14 }, { wch: 12, hidden: true }];
  const book = utils.book_new();
  utils.book_append_sheet(book, sheet, 'Tháng 12');
  const notes = [['Ghi chú'], ['Số liệu mẫu, không phải số liệu thật.']];
  utils.book_append_sheet(book, utils.aoa_to_sheet(notes), 'Ghi chú');
  mkdirSync(folder, { recursive: true });
  for (const bookType of ['xls', 'xlsx'])
    writeFileSync(
      join(folder, `payroll.${bookType}`),
      write(book, { type: 'buffer', bookType, cellStyles: true }),
    );
}
