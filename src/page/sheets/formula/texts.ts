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

export interface Bracket {
  /** "(", "{" of a list like {1,2;3,4}, or nothing around a whole formula. */
  sign: string;
  /** The function whose values stand in it, if they do. */
  name: string;
  commas: number;
  semicolons: number;
}
/** Of each token, what it stands in. */
export function bracketsOf(tokens: Token[]): Bracket[] {
  const open: Bracket[] = [{ sign: '', name: '', commas: 0, semicolons: 0 }];
  let last: Token | undefined;
  return tokens.map(token => {
    const { value } = token;
    if (/^[)}]$/.test(value) && open.length > 1) open.pop();
    const around = open.at(-1)!;
    if (value === ',') around.commas++;
    if (value === ';') around.semicolons++;
    const isCalled = last?.type === tokenTypes.FUNCTION || last?.type === tokenTypes.REF_NAMED;
    const name = value === '(' && isCalled ? asWritten(last!.value).toUpperCase() : '';
    if (/^[({]$/.test(value)) open.push({ sign: value, name, commas: 0, semicolons: 0 });
    if (!isWhitespace(token)) last = token;
    return around;
  });
}

/** A formula with the names that files have. Its cell may lie in a table. */
export const asStored = (formula: string, table = ''): string =>
  tokenize(formula)
    .map((token, i, tokens) => {
      // People may leave a blank between a function and its bracket.
      const isCalled =
        token.type === tokenTypes.REF_NAMED && isWhitespace(tokens[i + 1]) && tokens[i + 2]?.value === '(';
      return isFunction(token) || isCalled ? storedName(token.value.toUpperCase()) : stored(token, table);
    })
    .join('');

/** The same with those that people know. */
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
