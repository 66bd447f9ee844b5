/** What the grid, the formula bar and the editor say about one cell. */

import { baseEditValue } from '../edits/typed.ts';
import { asWritten, formulaText } from '../formula/texts.ts';
import { CellError, type Scalar, toText } from '../formula/values.ts';
import { formatNumber, formatText } from '../numbers/format.ts';
import {
  type Book,
  CELL,
  type CellInfo,
  type CellSource,
  type CellStyle,
  type Cells,
  type Sheet,
  type TextRun,
} from '../types.ts';
import { LIM } from './limits.ts';
import { inRange } from './references.ts';

/** The cell's own style, else its row's, else its column's. */
function styleAt(sheet: Sheet, r: number, c: number, at = sheet.cells.find(r, c)): number {
  if (at >= 0) return sheet.cells.style(at);
  return sheet.rowMeta.get(r)?.s || (sheet.cols.find(({ min, max }) => min <= c && c <= max)?.style ?? 0);
}

/** What a text cell says. Old Vietnamese fonts show other letters than those in the file. */
export function textAt(
  cells: Cells,
  at: number,
  { font }: CellStyle,
): { text: string; runs: TextRun[] | null } {
  const [text, runs] = [String(cells.value(at)), cells.runs(at)];
  const oldOf = ({ f }: TextRun) => (f?.name ? f.old : font.old);
  if (!font.old && !runs?.some(oldOf)) return { text, runs };
  if (!runs) return { text: font.old!.decode(text), runs };
  const shown = runs.map(run => ({ ...run, t: oldOf(run)?.decode(run.t) ?? run.t }));
  return { text: shown.map(({ t }) => t).join(''), runs: shown };
}

const TYPES = {
  [CELL.empty]: 'z',
  [CELL.number]: 'n',
  [CELL.text]: 's',
  [CELL.boolean]: 'b',
  [CELL.error]: 'e',
} as const;
const NOTHING = { t: 'z', v: null, runs: null } as const;

/** What a cell holds. `changed` is what has taken the place of what was read. */
export function heldAt(
  cells: Cells,
  at: number,
  style: CellStyle,
  changed?: Scalar,
): Pick<CellInfo, 't' | 'v'> & { runs: TextRun[] | null } {
  if (changed === null || (changed === undefined && at < 0)) return NOTHING;
  if (changed instanceof CellError) return { t: 'e', v: changed.text, runs: null };
  if (typeof changed === 'number') return { t: 'n', v: changed, runs: null };
  if (typeof changed === 'boolean') return { t: 'b', v: changed, runs: null };
  if (changed !== undefined) {
    // What a formula gives has the letters of the file, and what was typed hasn't.
    const { old } = style.font;
    return { t: 's', v: old && at >= 0 && cells.hasFormula(at) ? old.decode(changed) : changed, runs: null };
  }
  const t = TYPES[cells.type(at)];
  if (t !== 's') return { t, v: cells.value(at), runs: null };
  const { text, runs } = textAt(cells, at, style);
  return { t, v: text, runs };
}

export function cellInfo(
  book: Book,
  sheet: Sheet,
  r: number,
  c: number,
  changed?: Scalar,
  style = book.xf(styleAt(sheet, r, c)),
): CellInfo {
  const { cells } = sheet;
  const at = cells.find(r, c);
  const { t, v, runs } = heldAt(cells, at, style, changed);
  const info: CellInfo = { t, v, text: toText(v), style };
  if (typeof v === 'number') info.text = formatNumber(v, style.fmt, book.env);
  if (t === 's') info.text = formatText(info.text, style.fmt, book.env);
  if (runs) info.rich = runs;
  const formula = at < 0 ? null : cells.formula(at);
  if (formula) info.f = formulaText(cells, r, c, formula);
  return info;
}

/** What one would type to get the cell's content. */
export const editText = (book: Book, sheet: Sheet, r: number, c: number): string => {
  const source = sourceOf(book, sheet);
  const isHidden = book.xf(styleAt(sheet, r, c)).hiddenF && source.formula(r, c);
  return isHidden ? '' : baseEditValue(source, r, c, book.env);
};

const MARGINS = 0.7;
/** Letters are a little wider on some screens. */
const SPARE = 1;
const columnAt = ({ cols }: Sheet, c: number) => cols.find(({ min, max }) => min <= c && c <= max);
/** How many digits a cell has room for, with all that is merged with it. */
function roomIn(sheet: Sheet, r: number, c: number): number {
  const { c0, c1 } = sheet.merges.at(r, c) ?? { c0: c, c1: c };
  let room = -MARGINS;
  for (let k = c0; k <= c1; k++) room += columnAt(sheet, k)?.width ?? sheet.fmtPr.defaultColWidth ?? 9.14;
  return room;
}

/** A sheet as the edit model and saving see it. */
export function sourceOf(book: Book, sheet: Sheet): CellSource {
  const { cells, maxR } = sheet;
  /** Columns are measured in digits of the usual font, and points are half as wide. */
  const lengthOf = (value: number | string, style: number) => {
    const { fmt, font } = book.xf(style);
    const text = typeof value === 'number' ? formatNumber(value, fmt, book.env) : value;
    const width = text.replace(/[.,]/g, '').length + text.length;
    return (width / 2) * (font.sz / book.env.defaultFont.sz);
  };
  const grows = (r: number, c: number) => !columnAt(sheet, c)?.isFixed && !sheet.merges.at(r, c);
  // Without a format, decimals give way before a column grows.
  const fits: CellSource['fits'] = (r, c, value, style) =>
    (grows(r, c) && book.xf(style).fmt !== 'General') || lengthOf(value, style) <= roomIn(sheet, r, c);
  return {
    value(r, c) {
      const at = cells.find(r, c);
      const style = book.xf(styleAt(sheet, r, c, at));
      const { t, v } = heldAt(cells, at, style);
      return { t, v, isQuoted: t === 's' && style.quotePrefix };
    },
    formula(r, c) {
      const at = cells.find(r, c);
      return at < 0 ? '' : asWritten(formulaText(cells, r, c, cells.formula(at)));
    },
    *results() {
      for (let r = 0; cells.hasFormulas && r <= maxR; r++)
        for (let at = cells.from(r, 0); at < cells.end(r); at++) {
          const v = cells.hasFormula(at) && cells.value(at);
          if (typeof v === 'number')
            yield { r, c: cells.column(at), v, format: book.xf(cells.style(at)).fmt };
        }
    },
    style: (r, c) => styleAt(sheet, r, c),
    isHead: style => book.xf(style).font.b || !!book.xf(style).fill,
    format(r, c, style = styleAt(sheet, r, c)) {
      const { fmt, quotePrefix } = book.xf(style);
      return quotePrefix ? '@' : fmt;
    },
    formatId: (r, c, style = styleAt(sheet, r, c)) => book.xf(style).numFmtId,
    // Where a file has no formats, a save would drop the one that a typed day brings.
    ...(book.hasFormats && { fits }),
    widthFor(r, c, value, style) {
      const length = grows(r, c) ? lengthOf(value, style) : 0;
      return length > roomIn(sheet, r, c) ? Math.min(LIM.columnWidth, length + MARGINS + SPARE) : undefined;
    },
    typedFont(r, c, style = styleAt(sheet, r, c)) {
      const { old, ...font } = book.xf(style).font;
      return old && font;
    },
    tableAt: (r, c) => sheet.tables.find(({ g }) => inRange(g, r, c))?.name,
    isLocked: (r, c) =>
      (sheet.isProtected && book.xf(styleAt(sheet, r, c)).locked) || (sheet.truncated && r >= sheet.maxR), // cells that weren't read would be overwritten unseen
    arrayRange: (r, c) => cells.arrays.at(r, c) ?? null,
  };
}
