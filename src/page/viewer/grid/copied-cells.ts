import { type Notation, notationOf } from '../../../shared/office/notation.ts';
import { type Html, html } from '../../ui/html.ts';
import { parseCsv } from '../text/csv.ts';

/** A cell from the clipboard. */
export interface CopiedCell extends Notation {
  text: string;
  /** The number that its text stands for, and its format when that is known. */
  number?: number;
  format?: string;
  /** Its program takes the text for a number, but doesn't say for which one. */
  isNumber?: boolean;
  origin?: CellOrigin | undefined;
  /** A line that means what it would if it were typed. */
  isTyped?: boolean;
}
/** What only the workbook understands that a cell comes from. */
export interface CellOrigin {
  book: string;
  /** The name of the cell. */
  from: string;
  /** 0 for none. */
  style: number;
  formula?: string | undefined;
  isCut: boolean;
}

/** Browsers put an empty line between two paragraphs, which nobody sees where they stand. */
function plainOf(data: DataTransfer | null): string {
  const text = data?.getData('text/plain').replaceAll('\r\n', '\n') ?? '';
  const parts = text.trim().split(/\n\n+/);
  if (parts.length < 2) return text;
  const { body } = new DOMParser().parseFromString(data!.getData('text/html'), 'text/html');
  const paragraphs = [...body.querySelectorAll('p')].filter(({ textContent }) => textContent.trim());
  return paragraphs.length === parts.length ? text.replace(/\n\n+/g, '\n') : text;
}

/** What this window has copied last. */
let last = { text: '', markup: '' };
export function setCopy(data: DataTransfer, copy: Partial<Record<keyof typeof COPIED_ROW, string>>) {
  for (const [type, text] of Object.entries(copy)) data.setData(type, text);
  last = { text: plainOf(data), markup: copy['text/html'] ?? '' };
}

/**
 * From a message or a web page, nobody sees that such a formula fetches something, or sends cells away. The names of sheets have
 * no slash or bracket; those of other files do.
 */
const READS_OUTSIDE =
  /^[-+=].*(?:[\]/\\](?:[^']|''){0,300}'!|\][^\s"'()[\]*/&<>=,;^+-]*!|\|[^|]*!|\b(?:WEBSERVICE|HYPERLINK|IMAGE|RTD|CALL|REGISTER\.ID)\s*\()/is;

const LOSS = /^\s*\([\d.,]*\d{3}\)\s*$/;
/** But for years, which stand above amounts. */
const AMOUNT = /^\s*(?!20\d\d\s*$)\(?\d[\d.,]*\)?\s*$/;

/**
 * Copied cells, row by row; null for none. Spreadsheet programs put a line end behind each row, and mostly add a table that
 * also tells the numbers. Lines from anywhere else are rows, too.
 */
export function copiedCells(data: DataTransfer | null): CopiedCell[][] | null {
  const text = plainOf(data);
  const brought = data?.getData('text/html') ?? '';
  // Where only values are pasted, the browser holds back the table. The text has its numbers as they're shown.
  const areValues = !brought && !!text && text === last.text;
  const markup = areValues ? last.markup : brought;
  const table = tableIn(markup);
  const line = text.replace(/\n$/, '');
  // A formula is often copied with the end of its line.
  if (!table && !/[\t\n]/.test(line) && (line === text || line.startsWith('=')))
    return line ? [[{ text: line, isTyped: !READS_OUTSIDE.test(line) }]] : null;
  const texts = table ? textsIn(table, text) : rowsIn(text);
  const cells = texts.map(row => row.map((text): CopiedCell => ({ text })));
  const notation = notationOf(texts, markup);
  const formats = formatsIn(markup);
  const losses = new Set(texts.flatMap(row => row.flatMap((text, c) => (LOSS.test(text) ? c : []))));
  /** Columns whose amounts have begun. */
  const begun = new Set<number>();
  for (const [r, row] of cells.entries())
    for (const [c, cell] of row.entries()) {
      const own = table?.[r]?.[c];
      Object.assign(cell, notation[c], own && numberIn(own));
      cell.format ??= own ? formats.get(own.className) : undefined;
      const { book, from, style, formula, cut } = own?.dataset ?? {};
      if (book && from && !areValues)
        cell.origin = { book, from, style: Number(style ?? 0), formula, isCut: cut !== undefined };
      // Forms number their columns as (2), but among amounts such as (150) it's one, too.
      const isItem = /^\s*\(\d\d?\)\s*$/.test(cell.text);
      if (isItem && losses.has(c) && begun.has(c)) cell.isNumber = true;
      else if (!isItem && AMOUNT.test(cell.text)) begun.add(c);
    }
  return cells.length ? cells : null;
}

/**
 * What was copied as lines, with tabs between the cells of a table. Browsers leave out that behind an empty first cell, and give
 * each paragraph a line of its own, which it has only where no other cell stands beside it.
 */
export function copiedLines(data: DataTransfer | null): string {
  const text = plainOf(data).replaceAll('\r', '\n');
  const table = tableIn(data?.getData('text/html') ?? '');
  if (!table) return text;
  const lines = table.flatMap(row => {
    const cells = row.map(cell => (cell ? linesOf(cell).split('\n').map(bare) : ['']));
    return cells.length > 1 ? cells.map(lines => lines.join('\v')).join('\t') : cells.flat();
  });
  const told = new Set(text.split('\n').map(line => line.split('\t').map(bare).join('\t')));
  return lines.every(line => told.has(line)) ? text : `${lines.join('\n')}\n`;
}

const bare = (text: string) => text.replace(/\s+/g, ' ').trim();
const rowsIn = (text: string): string[][] => parseCsv(text, '\t').rows.map(row => row.map(({ v }) => v));

/** What the cells of a table say: the copied text is nearer to it, as long as it has the same cells. */
function textsIn(table: TableCell[][], text: string): string[][] {
  const [first, ...others] = table.flat();
  const plain = text.replace(/\n$/, '');
  // A single cell may come without quotation marks around its lines.
  if (first && !others.length && bare(plain) === bare(linesOf(first))) return [[plain]];
  const rows = rowsIn(text);
  const isAlike = table.length === rows.length && table.every((row, r) => row.length === rows[r]!.length);
  // Between the paragraphs of a cell stands what also parts rows.
  return isAlike ? rows : table.map(row => row.map(cell => (cell ? linesOf(cell) : '')));
}

/** By class, the number formats that a program's style sheet spells out. For some it has only a name. */
function formatsIn(markup: string): Map<string, string> {
  const rules = markup.matchAll(/\.([\w-]+)\s*\{[^{}]*mso-number-format:"((?:\\.|[^"\\])*)"/g);
  const unescaped = (code: string) =>
    code.replace(/\\(?:00(\d\d)|(.))/g, (_, hex, sign) => sign ?? String.fromCharCode(Number(`0x${hex}`)));
  const formats = [...rules].map(([, name, code]): [string, string] => [name!, unescaped(code!)]);
  return new Map(formats.filter(([, code]) => !/^[A-Z][a-z]/.test(code)));
}

/** Elsewhere each line would get a row of its own. */
const LINE_END = html`<br style="mso-data-placement:same-cell">`;

/**
 * A cell for the clipboard's table, which tells the numbers themselves: 8,000 is 8 where decimals have a comma. Two
 * programs each have their own names for that. Texts that look like numbers are said to be texts.
 */
function copiedCell({ text, number, format, origin }: CopiedCell): Html {
  const lines = text.split(/\r?\n/).map((line, i) => html`${i > 0 && LINE_END}${line}`);
  const own = origin && originOf(origin);
  if (number !== undefined)
    return html`<td align="right" sdval="${number}" sdnum="1033;0;${format}" x:num="${number}"${own}>${lines}</td>`;
  return /^[-+=(\d]/.test(text)
    ? html`<td sdnum="1033;0;@" x:str style="mso-number-format:'\\@'"${own}>${lines}</td>`
    : html`<td${own}>${lines}</td>`;
}
/** How spreadsheets exchange a row: with tabs between its cells, and in a table. */
export const COPIED_ROW = {
  'text/plain'(cells: CopiedCell[]): string {
    const texts = cells.map(({ text }) =>
      /[\t\n\r"]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text,
    );
    return `${texts.join('\t')}\r\n`;
  },
  'text/html': (cells: CopiedCell[]): string => html`<tr>${cells.map(copiedCell)}</tr>`.text,
};
const originOf = ({ book, from, style, formula, isCut }: CellOrigin): Html =>
  html` data-book="${book}" data-from="${from}"${!!style && html` data-style="${style}"`}${!!formula && html` data-formula="${formula}"`}${isCut && html` data-cut`}`;
export const copiedTable = (rows: string): string =>
  `<html xmlns:x="urn:schemas-microsoft-com:office:excel"><meta charset="utf-8"><table>${rows}</table></html>`;

/** Nothing where a merged cell goes on. */
type TableCell = HTMLTableCellElement | null;

/** Stands for a table among the lines around it. */
const TABLE = '\0';

/**
 * The cells of tables, each in its column; the lines around them are rows of one cell. Null for tables within others, which
 * only lay out a page.
 */
function tableIn(markup: string): TableCell[][] | null {
  if (!/<table|data-sheets-value/i.test(markup)) return null;
  const { body } = new DOMParser().parseFromString(markup, 'text/html');
  for (const unseen of body.querySelectorAll('style, [style*="display:none"]')) unseen.remove();
  const tables = [...body.querySelectorAll('table')];
  if (!tables.length) return loneNumber(body);
  if (body.querySelector('table table')) return null;
  for (const table of tables) {
    const place = document.createElement('p');
    place.textContent = TABLE;
    table.replaceWith(place);
  }
  for (const block of body.querySelectorAll('p, div, ul, ol, h1, h2, h3, h4, h5, h6')) {
    block.before(document.createElement('br'));
    block.after(document.createElement('br'));
  }
  const lines = linesOf(body).split('\n').filter(Boolean);
  return lines.flatMap(line => (line === TABLE ? cellsOf(tables.shift()!) : [[cellOf(line)]]));
}
function cellOf(line: string): HTMLTableCellElement {
  const cell = document.createElement('td');
  cell.textContent = line;
  return cell;
}
/** Some programs copy a single cell without a table. */
function loneNumber(body: HTMLElement): TableCell[][] | null {
  const [found, ...others] = body.querySelectorAll<HTMLElement>('[data-sheets-value]');
  if (!found || others.length || !sheetsNumber(found)) return null;
  const cell = cellOf(found.textContent);
  cell.dataset.sheetsValue = found.dataset.sheetsValue;
  return [[cell]];
}
/** Of a number it says {"1":3,"3":3.125}. But 0912, 12 kg and Jan 2027 would lose what only their texts tell. */
const sheetsNumber = ({ dataset, textContent }: HTMLElement): string | undefined =>
  /^(?!0\d)[-(]?[\d.,]+\)?$/.test(textContent.trim())
    ? /^\{"1":3,"3":([^,}]+)/.exec(dataset.sheetsValue ?? '')?.[1]
    : undefined;
function cellsOf(table: HTMLTableElement): TableCell[][] {
  const rows = [...table.rows].map((): TableCell[] => []);
  for (const [r, { cells }] of [...table.rows].entries())
    for (const cell of cells) {
      let c = 0;
      while (rows[r]![c] !== undefined) c++;
      for (const row of rows.slice(r, r + cell.rowSpan))
        for (let k = 0; k < cell.colSpan; k++) row[c + k] = null;
      rows[r]![c] = cell;
    }
  return rows.map(row => Array.from(row, cell => cell ?? null));
}

/** With a line for each paragraph. */
function linesOf(cell: HTMLElement): string {
  const copy = cell.cloneNode(true) as HTMLElement;
  const texts = document.createTreeWalker(copy, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) texts.currentNode.nodeValue = texts.currentNode.nodeValue!.replace(/\s+/g, ' ');
  for (const end of copy.querySelectorAll('br, p, div, li')) end.after('\n');
  return copy.textContent.replace(/ *\n */g, '\n').trim();
}

function numberIn(cell: HTMLTableCellElement): Partial<CopiedCell> {
  const text = cell.textContent.trim();
  const value = cell.getAttribute('sdval') ?? cell.getAttribute('x:num') ?? sheetsNumber(cell) ?? null;
  const format = cell.getAttribute('sdnum')?.split(';').slice(2).join(';') || undefined;
  if (format === '@' || cell.hasAttribute('x:str')) return { format: '@' };
  if (value === null) return cell.align === 'right' && /\d/.test(text) ? { isNumber: true } : {};
  const number = Number(value || text);
  return Number.isFinite(number) && (value || text) ? { number, format } : {};
}
