import { createRandom } from './random.ts';
import { workbook } from './workbook.ts';

const PEOPLE = ['Nguyễn Thị Phương Thảo', 'Trần Quốc Đạt', 'Lê Minh Khôi', 'Đặng Thuỳ Linh', 'Phạm Gia Bảo'];
export const COLUMNS = 20;

/** A list as offices keep them: names, dates, amounts and shares, without a formula. More may follow its cells. */
export function bigWorkbook(rows: number, behind = ''): Promise<Uint8Array> {
  const letters = Array.from({ length: COLUMNS }, (_, c) => String.fromCharCode(65 + c));
  const { random } = createRandom(7);
  const cell = (c: number) => {
    if (c % 5 === 0) return ['t="s"', random(1000)];
    if (c % 5 === 1) return ['s="1"', 44_000 + random(900)];
    return c % 5 === 2 ? ['s="3"', random(100_000) / 100_000] : ['s="2"', random(40_000) * 1250];
  };
  function* sheet() {
    yield '<worksheet xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"><sheetData>';
    for (let r = 1; r <= rows; r++) {
      const cells = letters.map((letter, c) => {
        const [look, value] = cell(c);
        return `<c r="${letter}${r}" ${look}><v>${value}</v></c>`;
      });
      yield `<row r="${r}" spans="1:${COLUMNS}">${cells.join('')}</row>`;
    }
    yield `</sheetData>${behind}</worksheet>`;
  }
  const texts = Array.from({ length: 1000 }, (_, i) => `<si><t>${PEOPLE[i % PEOPLE.length]} ${i}</t></si>`);
  return workbook({
    shared: texts.join(''),
    styles: `<fonts><font><sz val="11"/><name val="Calibri"/></font></fonts><cellXfs><xf/><xf numFmtId="14"/><xf numFmtId="3"/><xf numFmtId="10"/></cellXfs><dxfs><dxf><font><color rgb="FF9C0006"/></font></dxf></dxfs>`,
    parts: [['xl/worksheets/sheet1.xml', sheet()]],
  });
}
