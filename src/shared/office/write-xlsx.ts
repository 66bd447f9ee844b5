/** Writes new workbooks of one plain sheet. */
import { keptAt } from '../maps.ts';
import { colName } from './column-name.ts';
import {
  buildZip,
  contentTypes,
  type PackagePart,
  RELATIONSHIPS,
  relationships,
  XML,
} from './package-parts.ts';
import { cleanDocText, xmlEsc } from './text.ts';

/** A formula stands without its "=", beside the value that it has now. */
export type SheetCell = null | undefined | number | string | { f: string; v?: number };
export interface SheetOptions {
  sheetName?: string;
  /** Of the first columns, in the spreadsheet's character units. */
  colWidths?: number[];
  boldRows?: number[];
  wrapCols?: number[];
  /** What is typed into their empty cells looks like the numbers that are there. */
  numberCols?: number[];
  /** The numbers in them are shown with two decimals. */
  centCols?: number[];
  /** All columns are printed side by side, on A4. */
  isOnePageWide?: boolean;
}

const MAIN = 'xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"';

/** Positions in the list of cell formats below. */
const STYLE = { plain: 0, bold: 1, number: 2, boldNumber: 3, wrapped: 4, cents: 5, boldCents: 6 };
const STYLES = `${XML}<styleSheet ${MAIN}><numFmts count="1"><numFmt numFmtId="164" formatCode="#,##0"/></numFmts><fonts count="2"><font><sz val="11"/><name val="Calibri"/></font><font><b/><sz val="11"/><name val="Calibri"/></font></fonts><fills count="2"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills><borders count="1"><border><left/><right/><top/><bottom/><diagonal/></border></borders><cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs><cellXfs count="7"><xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/><xf numFmtId="0" fontId="1" fillId="0" borderId="0" xfId="0" applyFont="1"/><xf numFmtId="164" fontId="0" fillId="0" borderId="0" xfId="0" applyNumberFormat="1"/><xf numFmtId="164" fontId="1" fillId="0" borderId="0" xfId="0" applyNumberFormat="1" applyFont="1"/><xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0" applyAlignment="1"><alignment vertical="top" wrapText="1"/></xf><xf numFmtId="4" fontId="0" fillId="0" borderId="0" xfId="0" applyNumberFormat="1"/><xf numFmtId="4" fontId="1" fillId="0" borderId="0" xfId="0" applyNumberFormat="1" applyFont="1"/></cellXfs><cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles></styleSheet>`;

export function minimalXlsxParts(rows: SheetCell[][], options: SheetOptions = {}): PackagePart[] {
  const {
    colWidths = [],
    boldRows = [],
    wrapCols = [],
    numberCols = [],
    centCols = [],
    isOnePageWide,
  } = options;
  const strings = new Map<string, number>();
  const cellXml = (cell: SheetCell, row: number, column: number): string => {
    if (cell === null || cell === undefined) return '';
    const start = `<c r="${colName(column)}${row + 1}"`;
    const isBold = boldRows.includes(row);
    if (typeof cell !== 'string') {
      const content =
        typeof cell === 'number' ? `<v>${cell}</v>` : `<f>${xmlEsc(cell.f)}</f><v>${cell.v ?? 0}</v>`;
      const [style, bold] = centCols.includes(column)
        ? [STYLE.cents, STYLE.boldCents]
        : [STYLE.number, STYLE.boldNumber];
      return `${start} s="${isBold ? bold : style}">${content}</c>`;
    }
    const text = cleanDocText(cell);
    if (!text) return '';
    const index = keptAt(strings, text, () => strings.size);
    const style = isBold ? STYLE.bold : wrapCols.includes(column) ? STYLE.wrapped : STYLE.plain;
    return `${start}${style ? ` s="${style}"` : ''} t="s"><v>${index}</v></c>`;
  };
  const sheetData = rows
    .map(
      (cells, row) => `<row r="${row + 1}">${cells.map((cell, at) => cellXml(cell, row, at)).join('')}</row>`,
    )
    .join('');
  const columns = colWidths
    .map((width, at) => {
      const style = numberCols.includes(at) ? ` style="${STYLE.number}"` : '';
      return `<col min="${at + 1}" max="${at + 1}" width="${width}" customWidth="1"${style}/>`;
    })
    .join('');
  const [fits, page] = isOnePageWide
    ? ['<sheetPr><pageSetUpPr fitToPage="1"/></sheetPr>', '<pageSetup paperSize="9" fitToHeight="0"/>']
    : ['', ''];
  const shared = [...strings.keys()].map(text => `<si><t xml:space="preserve">${xmlEsc(text)}</t></si>`);
  const name = xmlEsc(nameOfSheet(options.sheetName)).replaceAll('"', '&quot;');
  return [
    contentTypes([
      ['xl/workbook.xml', 'spreadsheetml.sheet.main'],
      ['xl/worksheets/sheet1.xml', 'spreadsheetml.worksheet'],
      ['xl/styles.xml', 'spreadsheetml.styles'],
      ['xl/sharedStrings.xml', 'spreadsheetml.sharedStrings'],
    ]),
    relationships('_rels/.rels', [['rId1', 'officeDocument', 'xl/workbook.xml']]),
    [
      'xl/workbook.xml',
      `${XML}<workbook ${MAIN} xmlns:r="${RELATIONSHIPS}"><sheets><sheet name="${name}" sheetId="1" r:id="rId1"/></sheets></workbook>`,
    ],
    relationships('xl/_rels/workbook.xml.rels', [
      ['rId1', 'worksheet', 'worksheets/sheet1.xml'],
      ['rId2', 'styles', 'styles.xml'],
      ['rId3', 'sharedStrings', 'sharedStrings.xml'],
    ]),
    ['xl/styles.xml', STYLES],
    [
      'xl/sharedStrings.xml',
      `${XML}<sst ${MAIN} count="${shared.length}" uniqueCount="${shared.length}">${shared.join('')}</sst>`,
    ],
    [
      'xl/worksheets/sheet1.xml',
      `${XML}<worksheet ${MAIN}>${fits}${columns && `<cols>${columns}</cols>`}<sheetData>${sheetData}</sheetData>${page}</worksheet>`,
    ],
  ];
}

/** Excel refuses these characters and longer names. */
const nameOfSheet = (name: string | undefined): string =>
  cleanDocText((name || 'Sheet1').replace(/[\\/?*[\]:]/g, ' ').slice(0, 31));

export const buildMinimalXlsx = (rows: SheetCell[][], options?: SheetOptions): Promise<Uint8Array> =>
  buildZip(minimalXlsxParts(rows, options));
