/** Reads a workbook with the spreadsheet library, beside the page, which ends it when it takes too long. */
import { type CellObject, CFB, read, set_cptable, utils, type WorkSheet } from '@e965/xlsx';
import { UNPACKED } from '../../../shared/office/limits.ts';
import { isMisread, readWorkbook } from '../../../shared/office/read-workbook.ts';
import { isZip, openZip } from '../../../shared/office/zip.ts';
import { type LibraryCell, type LibraryNews, type LibrarySheet, MOST_COLUMNS, MOST_ROWS } from './library.ts';

export interface LibraryOrder {
  bytes: Uint8Array;
  ext: string;
}

// The library complains of each number format that it doesn't know, and goes on.
console.error = () => {};

/** So many cells the page takes in before anybody notices. */
const CELLS_AT_ONCE = 5000;

self.onmessage = async ({ data: { bytes, ext } }: MessageEvent<LibraryOrder>) => {
  const tell = (news: LibraryNews) => self.postMessage(news);
  try {
    const isPackage = isZip(bytes);
    // Programs save all kinds of tables as .xls; elsewhere the library would take any text for one.
    if (!isPackage && ext !== 'xls') throw new Error('no package');
    if (isPackage) await checkSizes(bytes);
    if (ext === 'xls') set_cptable(await import('@e965/xlsx/dist/cpexcel.full.mjs'));
    const book = readWorkbook({ read, utils, CFB }, bytes, {
      dense: true,
      cellFormula: true,
      cellNF: true,
      cellStyles: true,
      sheetRows: MOST_ROWS,
    });
    const sheets = book.SheetNames.map((name, index) =>
      aboutSheet(name, book.Sheets[name], !!book.Workbook?.Sheets?.[index]?.Hidden),
    );
    tell({
      sheets,
      date1904: !!book.Workbook?.WBProps?.date1904,
      isMisread: isMisread(bytes),
    });
    for (const [index, name] of book.SheetNames.entries()) {
      const rows = (book.Sheets[name]?.['!data'] ?? []) as (CellObject | undefined)[][];
      let block: LibraryCell[][] = [];
      let [from, count] = [0, 0];
      for (let r = 0; r < rows.length; r++) {
        const row = (rows[r] ?? []).map(toCell);
        block.push(row);
        count += row.length;
        if (count < CELLS_AT_ONCE && r < rows.length - 1) continue;
        tell({ sheet: index, from, rows: block });
        [block, from, count] = [[], r + 1, 0];
      }
    }
    tell({ isDone: true });
  } catch (error) {
    const { code, message } = error as Error & { code?: string };
    tell({ fault: code ?? message });
  }
};

/** The library knows no limits, and packages declare what they like. */
async function checkSizes(bytes: Uint8Array) {
  const zip = openZip(bytes, UNPACKED.total);
  for (const entry of zip.entries) {
    const isMain = /(?:^|\/)(?:content\.xml|sharedStrings\.xml|worksheets\/[^/]*)$/i.test(entry.name);
    for await (const _ of zip.pieces(entry, isMain ? UNPACKED.main : UNPACKED.part));
  }
}

function aboutSheet(name: string, sheet: WorkSheet | undefined, isHidden: boolean): LibrarySheet {
  const used = sheet?.['!ref'] ? utils.decode_range(sheet['!ref']).e : { r: -1, c: -1 };
  return {
    name,
    isHidden,
    isCells: !!sheet && !['chart', 'dialog', 'macro'].includes(sheet['!type'] ?? ''),
    maxR: used.r,
    maxC: Math.min(used.c, MOST_COLUMNS - 1),
    merges: (sheet?.['!merges'] ?? []).map(({ s, e }) => ({ r0: s.r, c0: s.c, r1: e.r, c1: e.c })),
    widths: (sheet?.['!cols'] ?? []).map(column => column && widthOf(column)),
    hiddenRows: (sheet?.['!rows'] ?? []).flatMap((row, r) => (row?.hidden ? r : [])),
  };
}

/** A width is told in digits. The library guesses how many pixels each has, and is often far out. */
const DIGIT = 7;

function widthOf({ hidden, width, wpx, wch }: NonNullable<WorkSheet['!cols']>[number]): number | undefined {
  if (hidden) return 0;
  const found = width ? width * DIGIT : (wpx ?? (wch === undefined ? undefined : wch * DIGIT + 10));
  return found ? Math.max(28, Math.min(640, Math.round(found))) : undefined;
}

const toCell = (cell: CellObject | undefined): LibraryCell =>
  cell && {
    t: cell.t === 'n' || cell.t === 'b' || cell.t === 'e' ? cell.t : 's',
    v: cell.t === 'e' ? (cell.w ?? '') : cell.v instanceof Date ? (cell.w ?? '') : (cell.v ?? null),
    w: cell.w,
    f: cell.f,
    array: cell.F,
    format: cell.z === undefined ? undefined : String(cell.z),
  };
