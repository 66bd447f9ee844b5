import type { CellObject, ParsingOptions, WorkBook } from '@e965/xlsx';
import { decodeText } from '../encoding.ts';
import { amountIn, dayIn, notationOf } from './notation.ts';
import { type OldFonts, oldFontsOfXls } from './old-sheet-fonts.ts';

type Library = Pick<typeof import('@e965/xlsx'), 'read' | 'utils' | 'CFB'>;

/** Written alike everywhere, and no number of an account or a telephone. */
const PLAIN_NUMBER = /^-?(?:0|[1-9]\d{0,14})$/;

/** Rows that tell how all are written. */
const TELLING = 2_000;

/**
 * Reads a workbook with the spreadsheet library. Many programs export a table as a web page or a text and call it .xls;
 * from those the library would take 05/01 for the first of May, and 12.500 for twelve and a half. So they keep what is
 * written, but for days, and amounts that can be read in one way only.
 */
export function readWorkbook(library: Library, bytes: Uint8Array, options: ParsingOptions): WorkBook {
  if (!isText(bytes)) {
    const book = library.read(bytes, options);
    if (bytes[0] === COMPOUND) toUnicode(library, book, fontsIn(library, bytes));
    return book;
  }
  const text = decodeText(bytes);
  const book = library.read(text, { ...options, type: 'string', raw: true, dense: true });
  if (book.bookType === 'xlml') return book; // Excel's own, which says what each cell is
  for (const sheet of Object.values(book.Sheets)) readAmounts(sheet['!data'] ?? [], text);
  return book;
}

function readAmounts(rows: (CellObject | undefined)[][], markup: string) {
  const texts = rows.slice(0, TELLING).map(row => Array.from(row ?? [], cell => String(cell?.v ?? '')));
  const notation = notationOf(texts, markup);
  for (const row of rows)
    for (const [c, cell] of (row ?? []).entries()) {
      if (cell?.t !== 's') continue;
      const text = String(cell.v);
      const own = notation[c] ?? {};
      const number = PLAIN_NUMBER.test(text)
        ? { v: Number(text) }
        : (amountIn(text, own) ?? dayIn(text, own));
      if (number) Object.assign(cell, { t: 'n', w: undefined, ...number });
    }
}

/** All other workbooks begin with a head that has zeros. */
export const isText = (bytes: Uint8Array) =>
  bytes.length > 0 && ((bytes[0] === 0xff && bytes[1] === 0xfe) || !bytes.subarray(0, 512).includes(0));

/** Old workbooks are compound files, which hold their sheets in one stream. */
const COMPOUND = 0xd0;
function fontsIn({ CFB, utils }: Library, bytes: Uint8Array): OldFonts {
  const file = CFB.read(bytes, { type: 'array' });
  const stream = CFB.find(file, '/Workbook') ?? CFB.find(file, '/Book');
  return stream ? oldFontsOfXls(Uint8Array.from(stream.content), utils.encode_cell) : new Map();
}

/** Texts in old Vietnamese fonts with the letters that these show. */
export function toUnicode({ utils }: Pick<Library, 'utils'>, book: WorkBook, fonts: OldFonts) {
  for (const [index, places] of fonts) {
    const sheet = book.Sheets[book.SheetNames[index] ?? ''];
    for (const [place, font] of places) {
      const { r, c } = utils.decode_cell(place);
      const cell: CellObject | undefined = sheet?.['!data'] ? sheet['!data'][r]?.[c] : sheet?.[place];
      if (cell?.t !== 's') continue;
      const v = font.decode(String(cell.v));
      Object.assign(cell, { v, w: v });
      for (const copy of ['r', 'h'] as const) delete cell[copy];
    }
  }
}
