import type { EditsBySheet } from '../../src/page/sheets/edits/cell-edits.ts';
import { parseInput } from '../../src/page/sheets/edits/typed.ts';
import { Calculator } from '../../src/page/sheets/formula/calculator.ts';
import { CellError } from '../../src/page/sheets/formula/values.ts';
import { openBook } from '../../src/page/sheets/reader/book.ts';
import { cellAt, cellKey, decodeCell, refOf } from '../../src/page/sheets/reader/references.ts';
import { relationships } from '../../src/shared/office/package-parts.ts';
import { xmlEsc } from '../../src/shared/office/text.ts';
import { workbook } from './workbook.ts';

const ROOT =
  'xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main" xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"';

/** By reference: values, and formulas with what the file says they gave; one that begins with "<" is the element itself. */
export type Cells = Record<string, string | number | [formula: string, result?: string | number]>;

export function rowsOf(cells: Cells): string {
  const all = Object.entries(cells).map(([ref, cell]) => {
    const [formula, result] = Array.isArray(cell) ? cell : [null, cell];
    const type = typeof result !== 'string' ? '' : result.startsWith('#') ? ' t="e"' : ' t="str"';
    const own = formula === null ? '' : formula.startsWith('<') ? formula : `<f>${xmlEsc(formula)}</f>`;
    const value = result === undefined ? '' : `<v>${xmlEsc(String(result))}</v>`;
    return `<row r="${decodeCell(ref).r + 1}"><c r="${ref}"${type}>${own}${value}</c></row>`;
  });
  return `<sheetData>${all.join('')}</sheetData>`;
}

interface Others {
  /** The cells of a second sheet, "Hai"; the first one is "Một". */
  second?: Cells;
  names?: string;
  /** How the workbook is calculated. */
  settings?: string;
  table?: string;
  /** The number of a row that isn't seen. */
  hidden?: number;
  /** The language of the window. */
  locale?: string;
}

/** What cells hold after some were typed into. */
export async function calculated(
  typed: Record<string, string>,
  first: Cells,
  { second = {}, names = '', settings = '', table = '', hidden = 0, locale = 'en' }: Others = {},
) {
  const sheets = `<sheets><sheet name="Một" r:id="r1"/><sheet name="Hai" r:id="r4"/></sheets>`;
  const bytes = await workbook({
    sheet: rowsOf(first).replaceAll(`<row r="${hidden}"`, '$& hidden="1"'),
    rels: table ? [['t1', 'table', '../table1.xml']] : [],
    parts: [
      [
        'xl/workbook.xml',
        `<workbook ${ROOT}>${sheets}<definedNames>${names}</definedNames>${settings}</workbook>`,
      ],
      relationships('xl/_rels/workbook.xml.rels', [
        ['r1', 'worksheet', 'worksheets/sheet1.xml'],
        ['r4', 'worksheet', 'worksheets/sheet2.xml'],
      ]),
      ['xl/table1.xml', table],
      ['xl/worksheets/sheet2.xml', `<worksheet ${ROOT}>${rowsOf(second)}</worksheet>`],
    ],
  });
  const cells = Object.entries(typed).map(([ref, raw]) => {
    const { r, c } = decodeCell(ref);
    return [
      cellKey(r, c),
      parseInput(raw, { t: 'z', format: 'General' }, { date1904: false, locale: 'vi' }),
    ] as const;
  });
  const edits: EditsBySheet = new Map(cells.length ? [[0, new Map(cells)]] : []);
  const results = await new Calculator(await openBook(bytes, { locale })).resultsOf(edits);
  return Object.fromEntries(
    [...results!].flatMap(([sheet, cells]) =>
      [...cells].map(([key, value]) => {
        const { r, c } = cellAt(key);
        return [`${sheet ? 'Hai!' : ''}${refOf(r, c)}`, value instanceof CellError ? value.text : value];
      }),
    ),
  );
}
