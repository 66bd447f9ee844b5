import type { ParsingOptions, read, WorkBook } from '@e965/xlsx';
import { decodeText } from '../encoding.ts';

/** Written alike everywhere, and no number of an account or a telephone. */
const PLAIN_NUMBER = /^-?(?:0|[1-9]\d{0,14})$/;

/**
 * Reads a workbook with the spreadsheet library. Many programs export a table as a web page or a text and call it .xls;
 * from those the library would take 05/01 for the first of May, and 12.500 for twelve and a half. So they keep what is
 * written.
 */
export function readWorkbook(library: typeof read, bytes: Uint8Array, options: ParsingOptions): WorkBook {
  if (!isText(bytes)) return library(bytes, options);
  const book = library(decodeText(bytes), { ...options, type: 'string', raw: true, dense: true });
  if (book.bookType === 'xlml') return book; // Excel's own, which says what each cell is
  for (const sheet of Object.values(book.Sheets))
    for (const cell of (sheet['!data'] ?? []).flat())
      if (cell?.t === 's' && PLAIN_NUMBER.test(String(cell.v)))
        Object.assign(cell, { t: 'n', v: Number(cell.v) });
  return book;
}

/** All other workbooks begin with a head that has zeros. */
const isText = (bytes: Uint8Array) =>
  bytes.length > 0 && ((bytes[0] === 0xff && bytes[1] === 0xfe) || !bytes.subarray(0, 512).includes(0));
