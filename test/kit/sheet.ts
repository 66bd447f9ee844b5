import { type PackagePart, RELATIONSHIPS, relationships } from '../../src/shared/office/package-parts.ts';
import { openZip } from '../../src/shared/office/zip.ts';
import { openViewer } from './viewer.ts';
import { workbook } from './workbook.ts';

/** Dates follow the language, amounts have their own look, and one text has two lines. */
export const STYLES =
  '<fonts><font><sz val="11"/><name val="Calibri"/></font></fonts><cellXfs><xf/><xf numFmtId="14"/><xf numFmtId="4"/><xf><alignment wrapText="1"/></xf><xf numFmtId="3"/><xf numFmtId="7"/></cellXfs>';
export const text = (ref: string, content: string, more = '') =>
  `<c r="${ref}" t="inlineStr"${more}><is><t>${content}</t></is></c>`;
export const ROWS = `<sheetData>
  <row r="1">${text('A1', 'Tên')}${text('B1', 'Ngày vào')}${text('C1', 'Lương')}</row>
  <row r="2">${text('A2', 'Hai\ndòng', ' s="3"')}<c r="B2" s="1"><v>45296</v></c><c r="C2" s="2"><v>1500.5</v></c></row>
  <row r="3">${text('A3', 'Bình')}<c r="B3" s="1"/><c r="C3" s="2"><f>C2*2</f><v>3001</v></c></row>
</sheetData>`;

export const ROOT = `xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main" xmlns:r="${RELATIONSHIPS}"`;
/** The parts of a workbook with a second sheet, "Hai", that holds this. */
export function twoSheets(second: string): PackagePart[] {
  return [
    [
      'xl/workbook.xml',
      `<workbook ${ROOT}><sheets><sheet name="Một" r:id="r1"/><sheet name="Hai" r:id="r4"/></sheets></workbook>`,
    ],
    relationships('xl/_rels/workbook.xml.rels', [
      ['r1', 'worksheet', 'worksheets/sheet1.xml'],
      ['r2', 'styles', 'styles.xml'],
      ['r4', 'worksheet', 'worksheets/sheet2.xml'],
    ]),
    ['xl/worksheets/sheet2.xml', `<worksheet ${ROOT}>${second}</worksheet>`],
  ];
}

let files = 0;
/** The built page with a workbook of one sheet in its viewer. */
export async function openSheet(
  t: Parameters<typeof openViewer>[0],
  content: Parameters<typeof workbook>[0],
) {
  const viewer = await openViewer(t);
  const { page } = viewer;
  const name = `${++files}.xlsx`; // the page remembers of which file it has warned
  await viewer.put(name, await workbook({ styles: STYLES, ...content }));
  await viewer.show(name);
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  /** A text, and a table that comes with it. */
  const paste = (...copied: string[]) =>
    page.evaluate(copied => {
      const clipboardData = new DataTransfer();
      for (const [i, type] of ['text/plain', 'text/html'].entries())
        clipboardData.setData(type, copied[i] ?? '');
      document.activeElement!.dispatchEvent(
        new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
      );
    }, copied);
  return {
    ...viewer,
    /** Of the workbook. */
    name,
    press,
    paste,
    /** The active cell, and what the bar says of it. */
    active: () =>
      page.evaluate(() =>
        ['name', 'fval'].map(part => document.querySelector(`.xr-${part}`)!.textContent).join(': '),
      ),
    /** The texts in view, from above. Rows that had to wait for their turn are drawn last. */
    cells: () =>
      page.locator('.xr-x').evaluateAll(texts => {
        const rowOf = (text: Element) => text.closest('.xr-c')!.getBoundingClientRect().top;
        return texts.sort((a, b) => rowOf(a) - rowOf(b)).map(text => text.textContent);
      }),
    /** A part of the workbook as it's stored now. */
    async part(path: string) {
      const bytes = await page.evaluate(name => Array.from(shelf.get(name)!.data), name);
      const zip = openZip(Uint8Array.from(bytes));
      return zip.text(zip.entry(path)!);
    },
  };
}
