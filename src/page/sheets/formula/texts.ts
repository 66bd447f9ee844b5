/** Formulas as texts: as files have them, as people know them, and as they read in another cell. */
import {
  isFunction,
  isRange,
  isWhitespace,
  parseStructRef,
  stringifyStructRef,
  type Token,
  tokenize,
  tokenTypes,
  translateFormulaToA1,
  translateFormulaToR1C1,
} from '@borgar/fx/xlsx';
import { storedName } from '../../../shared/office/function-names.ts';
import { refOf } from '../reader/references.ts';
import type { CellRef, Cells, Formula } from '../types.ts';

/** As files have it: their programs know places by capital letters, and tables also inside of them by their names. */
function stored({ type, value }: Token, table: string): string {
  if (isRange({ type })) return value.replace(/[^!]*$/, place => place.toUpperCase());
  const columns = type === tokenTypes.REF_STRUCT && parseStructRef(value);
  return columns
    ? stringifyStructRef({ ...columns, table: columns.table || table }, { thisRow: true })
    : value;
}

/** Whether a list like {1,2;3,4} goes on behind these. */
export const isInList = (before: Token[]): boolean =>
  before.findLast(({ value }) => /^[{}]$/.test(value))?.value === '{';
/** So write the languages whose decimals have commas. */
export const hasSemicolons = (tokens: Token[]): boolean =>
  tokens.some(({ value }, i) => value === ';' && !isInList(tokens.slice(0, i)));
/** Files have commas between values, and points before decimals. Any other comma stands for nothing there. */
function storedSign(tokens: Token[], i: number): string {
  if (tokens[i]!.value === ';') return ',';
  return [tokens[i - 1], tokens[i + 1]].every(side => side?.type === tokenTypes.NUMBER) ? '.' : ';';
}

/** What was typed as a formula, for the file. Its cell may lie in a table. */
export function asStored(formula: string, table = ''): string {
  const tokens = tokenize(formula);
  const isLocal = hasSemicolons(tokens);
  return tokens
    .map((token, i) => {
      if (isLocal && /^[,;]$/.test(token.value) && !isInList(tokens.slice(0, i)))
        return storedSign(tokens, i);
      // People may leave a blank between a function and its bracket.
      const isCalled =
        token.type === tokenTypes.REF_NAMED && isWhitespace(tokens[i + 1]) && tokens[i + 2]?.value === '(';
      return isFunction(token) || isCalled ? storedName(token.value.toUpperCase()) : stored(token, table);
    })
    .join('');
}

/** The formula as people know it. */
export const asWritten = (formula: string): string => formula.replace(/_xlfn\.(?:_xlws\.)?|_xlpm\./gi, '');

/** The formula of one cell as it reads in another one. */
export const shiftFormula = (formula: string, from: CellRef, to: CellRef): string =>
  translateFormulaToA1(translateFormulaToR1C1(formula, refOf(from.r, from.c)), refOf(to.r, to.c), {
    wrapEdges: false,
  });

/** Of a cell with a formula: its own text, or that of its group, as it reads here. Without "=". */
export function formulaText(cells: Cells, r: number, c: number, formula: Formula | null): string {
  if (!formula || formula.f || formula.type !== 'shared') return formula?.f ?? '';
  const master = cells.sharedMaster(formula.si);
  return master ? shiftFormula(master.f, master, { r, c }) : '';
}
