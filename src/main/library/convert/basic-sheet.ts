/** Spreadsheets without an office program: what they hold comes over, and most of their looks is lost. */
import { kindOfText, readWorkbook } from '../../../shared/office/read-workbook.ts';
import { isZip, openZip, type ZipPackage } from '../../../shared/office/zip.ts';
import { MIB } from '../../../shared/units.ts';
import { isCompoundFile } from '../documents/word/compound-file.ts';
import { turnCells } from './ods-cells.ts';
import { withPlainFormats } from './ods-formats.ts';

type SheetLibrary = typeof import('@e965/xlsx');
type BasicSheetExt = 'xls' | 'ods';

let library: Promise<SheetLibrary> | undefined;

/** Loaded when it is first needed. Old Excel files also need the code pages of their time. */
export const loadSheetLibrary = (): Promise<SheetLibrary> =>
  (library ??= (async () => {
    const [sheets, codePages] = await Promise.all([
      import('@e965/xlsx'),
      import('@e965/xlsx/dist/cpexcel.full.mjs'),
    ]);
    sheets.set_cptable(codePages);
    return sheets;
  })());

/** Of all parts of a package together. */
const MAX_UNPACKED = 512 * MIB;

/** Throws when the bytes are no such spreadsheet. The library itself would take anything for a table of text. */
export async function basicSheetToXlsx(
  bytes: Buffer,
  sheets: SheetLibrary,
  ext: BasicSheetExt,
): Promise<Uint8Array> {
  if (!(ext === 'ods' ? isZip(bytes) : isCompoundFile(bytes) || kindOfText(bytes)))
    throw new Error('not a spreadsheet');
  const options = { type: 'buffer', cellFormula: true, cellNF: true, cellStyles: true } as const;
  const workbook = readWorkbook(
    sheets,
    ext === 'ods' ? await withPlainFormats(openOds(bytes)) : bytes,
    options,
  );
  if (!workbook.SheetNames.length) throw new Error('empty');
  if (ext === 'ods') turnCells(workbook);
  return sheets.write(workbook, { type: 'buffer', bookType: 'xlsx', compression: true, cellStyles: true });
}

function openOds(bytes: Buffer): ZipPackage {
  const zip = openZip(bytes);
  const size = zip.entries.reduce((sum, entry) => sum + entry.size, 0);
  if (size > MAX_UNPACKED) throw new Error('too large when unpacked');
  return zip;
}
