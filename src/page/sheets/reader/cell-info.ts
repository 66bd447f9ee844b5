/** What the grid, the formula bar and the editor say about one cell. */

import { baseEditValue } from '../edits/typed.ts';
import { asWritten } from '../formula/function-names.ts';
import { formulaText } from '../formula/shift.ts';
import { CellError, type Scalar } from '../formula/values.ts';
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
import { inRange, refOf } from './references.ts';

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
/** The same for what has taken its place: what a formula gives has the letters of the file, and what was typed hasn't. */
export const textNow = (text: string, cells: Cells, at: number, { font }: CellStyle): string =>
  font.old && at >= 0 && cells.hasFormula(at) ? font.old.decode(text) : text;

const TYPES = {
  [CELL.empty]: 'z',
  [CELL.number]: 'n',
  [CELL.text]: 's',
  [CELL.boolean]: 'b',
  [CELL.error]: 'e',
} as const;

/** `changed` is what the cell holds in place of what was read. */
export function cellInfo(book: Book, sheet: Sheet, r: number, c: number, changed?: Scalar): CellInfo {
  const { cells } = sheet;
  const at = cells.find(r, c);
  const s = styleAt(sheet, r, c, at);
  const style = book.xf(s);
  const isStored = changed === undefined;
  const stored = isStored && at >= 0 && cells.type(at) === CELL.text ? textAt(cells, at, style) : null;
  const v = isStored
    ? (stored?.text ?? (at < 0 ? null : cells.value(at)))
    : changed instanceof CellError
      ? changed.text
      : typeof changed === 'string'
        ? textNow(changed, cells, at, style)
        : changed;
  const info: CellInfo = {
    r,
    c,
    ref: refOf(r, c),
    t: isStored ? (at < 0 ? 'z' : TYPES[cells.type(at)]) : typeOf(changed),
    v,
    text: '',
    style,
    s,
  };
  if (typeof v === 'number') info.text = formatNumber(v, style.fmt, book.env);
  else if (info.t === 's') info.text = formatText(String(v), style.fmt, book.env);
  else info.text = plainText(v);
  if (stored?.runs) info.rich = stored.runs;
  const formula = at < 0 ? null : cells.formula(at);
  if (formula) info.f = formulaText(cells, r, c, formula);
  return info;
}

const typeOf = (value: Scalar): CellInfo['t'] =>
  typeof value === 'number'
    ? 'n'
    : typeof value === 'string'
      ? 's'
      : typeof value === 'boolean'
        ? 'b'
        : value
          ? 'e'
          : 'z';
const plainText = (value: CellInfo['v']) =>
  typeof value === 'boolean' ? (value ? 'TRUE' : 'FALSE') : String(value ?? '');

/** What one would type to get the cell's content. */
export const editText = (book: Book, sheet: Sheet, r: number, c: number): string => {
  const source = sourceOf(book, sheet);
  const isHidden = book.xf(styleAt(sheet, r, c)).hiddenF && source.formula(r, c);
  return isHidden ? '' : baseEditValue(source, r, c, book.env);
};

/** A sheet as the edit model and saving see it. */
export function sourceOf(book: Book, sheet: Sheet): CellSource {
  const { cells } = sheet;
  return {
    maxR: sheet.maxR,
    maxC: sheet.maxC,
    value(r, c) {
      const at = cells.find(r, c);
      if (at < 0) return { t: 'z', v: null };
      const [t, style] = [TYPES[cells.type(at)], book.xf(cells.style(at))];
      const isText = t === 's';
      return {
        t,
        v: isText ? textAt(cells, at, style).text : cells.value(at),
        isQuoted: isText && style.quotePrefix,
      };
    },
    formula(r, c) {
      const at = cells.find(r, c);
      return at < 0 ? '' : asWritten(formulaText(cells, r, c, cells.formula(at)));
    },
    format(r, c) {
      const { fmt, quotePrefix } = book.xf(styleAt(sheet, r, c));
      return quotePrefix ? '@' : fmt;
    },
    typedFont(r, c) {
      const { old, ...font } = book.xf(styleAt(sheet, r, c)).font;
      return old && font;
    },
    tableAt: (r, c) => sheet.tables.find(({ g }) => inRange(g, r, c))?.name,
    isLocked: (r, c) =>
      (sheet.isProtected && book.xf(styleAt(sheet, r, c)).locked) || (sheet.truncated && r >= sheet.maxR), // cells that weren't read would be overwritten unseen
    arrayRange: (r, c) => cells.arrays.at(r, c) ?? null,
  };
}
