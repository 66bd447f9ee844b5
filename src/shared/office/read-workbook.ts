import type { CellObject, ColInfo, ParsingOptions, WorkBook } from '@e965/xlsx';
import { decodeText } from '../encoding.ts';
import { amountIn, dayIn, notationOf } from './notation.ts';
import { type OldFonts, oldFontsOfXls } from './old-sheet-fonts.ts';
import { xmlEsc } from './text.ts';
import { unesc } from './xml-tree.ts';

type Library = Pick<typeof import('@e965/xlsx'), 'read' | 'utils' | 'CFB'>;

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
  const kind = kindOfText(bytes);
  // Else the library would rather take the commas of addresses and amounts for the ends of cells.
  const tabs = kind === 'tabs' && !text.startsWith('sep=') ? 'sep=\t\n' : '';
  const book = library.read(kind === 'page' ? asOneTable(text) : tabs + text, {
    ...options,
    type: 'string',
    raw: true,
    dense: true,
  });
  for (const sheet of Object.values(book.Sheets)) {
    // The library leaves out rows that are empty, and then can't write them.
    const rows = Array.from(sheet['!data'] ?? [], row => row ?? []);
    sheet['!data'] = rows;
    if (book.bookType !== 'xlml') readAmounts(rows, text);
    sheet['!cols'] ??= widthsFor(rows, library);
  }
  return book;
}

type Rows = (CellObject | undefined)[][];

function readAmounts(rows: Rows, markup: string) {
  const texts = rows.slice(0, TELLING).map(row => Array.from(row, cell => String(cell?.v ?? '')));
  const notation = notationOf(texts, markup);
  for (const row of rows)
    for (const [c, cell] of row.entries()) {
      if (cell?.t !== 's') continue;
      const text = String(cell.v).trim();
      // So programs keep others from taking 0912 for 912.
      const [, code] = /^="([^"]*)"$/.exec(text) ?? [];
      if (code !== undefined) Object.assign(cell, { v: code, w: code });
      const own = notation[c] ?? {};
      const number = amountIn(text, own) ?? dayIn(text, own);
      if (number) Object.assign(cell, { t: 'n', w: undefined, ...number });
    }
}

const [LEAST_WIDTH, MOST_WIDTH] = [8, 40];
/** Else texts and days are cut, and amounts without room lose their groups. A line with one cell is a title, which needs no room there. */
function widthsFor(rows: Rows, { utils }: Pick<Library, 'utils'>): ColInfo[] {
  const widths: number[] = [];
  for (const row of rows)
    if (row.filter(cell => cell?.v).length > 1)
      for (const [c, cell] of row.entries())
        widths[c] = Math.max(widths[c] ?? LEAST_WIDTH, cell ? utils.format_cell(cell).length + 2 : 0);
  return widths.map(wch => ({ wch: Math.min(wch, MOST_WIDTH) }));
}

const UNSEEN = /<(title|style|script|xml)\b.*?(?:<\/\1\s*>|$)|<!--.*?(?:-->|$)/gis;
const LINE_END = /<\/?(?:br|caption|center|d[dlt]|div|h[1-6r]|li|p|t[dhr])\b[^<>]*>/i;
const linesOf = (markup: string) =>
  markup
    .split(LINE_END)
    .map(line => withLetters(line.replace(/<[^<>]*>/g, '')).trim())
    .filter(Boolean);

const MARKS = new Map(Object.entries({ grave: '\u0300', acute: '\u0301', circ: '\u0302', tilde: '\u0303' }));
const SIGNS = new Map(
  Object.entries({
    nbsp: ' ',
    ccedil: 'ç',
    Ccedil: 'Ç',
    ordf: 'ª',
    ordm: 'º',
    deg: '°',
    ndash: '–',
    mdash: '—',
  }),
);
/** Many programs write Ng&#224;y or Ng&agrave;y, and the library knows only the names of a few signs. */
const withLetters = (text: string): string =>
  text
    .replace(/&#(?:x[\da-f]{1,6}|\d{1,7});/gi, letter => xmlEsc(unesc(letter)))
    .replace(/&((.)(\w+));/g, (found, name, letter, mark) =>
      MARKS.has(mark) ? (letter + MARKS.get(mark)).normalize() : (SIGNS.get(name) ?? found),
    )
    .replaceAll('\u00a0', ' ');

/**
 * A page as office programs show it: its lines, and the rows of all tables one below the other. The library reads no lines,
 * and ends a table where one inside it ends.
 */
function asOneTable(page: string): string {
  const rows: string[] = [];
  let row: string | undefined;
  let isInCell = false;
  const parts = `${page.replace(UNSEEN, '')}</tr>`.split(/(<\/?(?:table|t[rdh])\b[^<>]*>)/i);
  for (const [i, part] of parts.entries()) {
    if (i % 2 === 0) {
      if (isInCell) row += linesOf(part).join(' ');
      else rows.push(...linesOf(part).map(line => `<td>${line}`));
      continue;
    }
    if (isInCell) row += '</td>';
    isInCell = /^<t[dh]/i.test(part);
    if (isInCell) row = (row ?? '') + part;
    if (!/^<\/?t[ar]/i.test(part)) continue;
    // A cell with nothing but another table only lays out the page. A row with nothing may be filled by the one above.
    if (row !== undefined && (!/^<table/i.test(part) || linesOf(row).length)) rows.push(row);
    row = /^<tr/i.test(part) ? '' : undefined;
  }
  return `<html><table>${rows.map(cells => `<tr>${cells}</tr>`).join('')}</table></html>`;
}

/** All other workbooks begin with a head that has zeros. */
const isText = (bytes: Uint8Array) =>
  bytes.length > 0 && ((bytes[0] === 0xff && bytes[1] === 0xfe) || !bytes.subarray(0, 512).includes(0));

/** What a text is that is called a workbook. Only the markup of Excel says what each cell is. */
export function kindOfText(bytes: Uint8Array): 'excel' | 'page' | 'tabs' | undefined {
  if (!isText(bytes)) return;
  const start = decodeText(bytes.subarray(0, 1024)).trimStart();
  if (/^<[!?a-z]/i.test(start)) return /<(?:\w+:)?Workbook\b/i.test(start) ? 'excel' : 'page';
  // Some pages are packed like a mail, and only office programs unpack them.
  return start.includes('\t') && !start.startsWith('MIME-') ? 'tabs' : undefined;
}
/** Office programs take 12.500 in such a table for twelve and a half, and 0912 for 912. */
export const isMisread = (bytes: Uint8Array): boolean => ['page', 'tabs'].includes(kindOfText(bytes) ?? '');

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
