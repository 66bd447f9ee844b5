/** The cells of a spreadsheet as they are shown, a line for each row. */
import type { CellObject } from '@e965/xlsx';
import { USUAL_DAYS } from '../../../shared/office/notation.ts';
import { asWrittenHere } from '../../../shared/office/number-signs.ts';
import { oldFontsOfXlsx } from '../../../shared/office/old-sheet-fonts.ts';
import { readWorkbook, toUnicode } from '../../../shared/office/read-workbook.ts';
import { buildPackage, isZip, type PackedPart, type ZipPackage } from '../../../shared/office/zip.ts';
import { loadSheetLibrary } from '../../library/convert/basic-sheet.ts';
import { isCompoundFile } from '../../library/documents/word/compound-file.ts';
import { openDocument, refuseEncrypted } from './packages.ts';
import { Unreadable } from './result.ts';
import type { TextCollector } from './text-collector.ts';

const MAX_ROWS = 20_000;
const MAX_SHEET_NAME = 80;
const SEPARATOR = ' | ';
/** Between two cells, however far one is from the other: a stray one in the last column is thousands away. */
const MOST_SEPARATORS = 20;
const STORED = 0;

export async function readSheets(
  bytes: Buffer,
  text: TextCollector,
  { ext, locale = '' }: { ext: string; locale?: string | undefined },
): Promise<void> {
  const library = await loadSheetLibrary();
  const isPackage = isZip(bytes);
  // The library takes anything for a table of text.
  if (!isPackage && !isCompoundFile(bytes) && ext !== 'xls') throw new Unreadable('corrupt');
  const zip = isPackage ? openDocument(bytes) : null;
  const source = zip ? await unpacked(zip) : bytes;
  const options = { cellFormula: false, cellHTML: false, cellNF: true, dense: true };
  const workbook = readWorkbook(library, source, { type: 'buffer', sheetRows: MAX_ROWS, ...options });

  if (zip) toUnicode(library, workbook, await oldFontsOfXlsx(zip));
  const date1904 = !!workbook.Workbook?.WBProps?.date1904;
  const shownText = (cell: CellObject) => {
    const { v, z } = cell;
    if (typeof v !== 'number') return library.utils.format_cell(cell);
    const day = USUAL_DAYS.get(String(z));
    return day
      ? library.SSF.format(day, v, { date1904 })
      : asWrittenHere(library.utils.format_cell(cell), v, { locale });
  };
  for (const [index, name] of workbook.SheetNames.entries()) {
    const rows = workbook.Sheets[name]?.['!data'] ?? [];
    const lines: string[] = [];
    for (const row of rows) {
      let line = '';
      let last = 0;
      row?.forEach((cell, column) => {
        const shown = cell && shownText(cell).replace(/\s+/g, ' ').trim();
        if (!shown) return;
        if (line) line += SEPARATOR.repeat(Math.min(column - last, MOST_SEPARATORS));
        line += shown;
        last = column;
      });
      if (line) lines.push(line);
    }
    text.add(lines.join('\n'), { k: 'sheet', n: index + 1, name: name.slice(0, MAX_SHEET_NAME) });
    if (text.truncated) return;
  }
}

/**
 * The same package without compression, as far as it holds cells: the library believes what a package declares of its
 * sizes, and would unpack pictures too.
 */
async function unpacked(zip: ZipPackage): Promise<Buffer> {
  await refuseEncrypted(zip);
  const parts: PackedPart[] = [];
  for (const entry of zip.entries) {
    if (entry.isFolder || !/(\.xml|\.rels|\.bin|mimetype)$/i.test(entry.name)) continue;
    const packed = await zip.bytes(entry);
    parts.push({ ...entry, method: STORED, size: packed.length, packed });
  }
  return Buffer.from(buildPackage(parts).buffer);
}
