/** Formulas as trees that can be calculated. */
import {
  type AstExpression,
  type CallExpression,
  isError,
  isReference,
  parse,
  parseA1Ref,
  type RangeA1,
  type ReferenceIdentifier,
  type Token,
  tokenize,
} from '@borgar/fx/xlsx';
import { type Comparison, isComparison } from '../numbers/compare.ts';
import { COLS, ROWS } from '../reader/references.ts';
import type { CellRef } from '../types.ts';
import { type Fn, type Functions, takesSoMany } from './arguments.ts';
import { FUNCTIONS } from './functions.ts';
import { asWritten } from './texts.ts';
import { CellError, NO_SUCH_NAME, type Scalar } from './values.ts';

/** One end of a reference, and which of its parts stay where they are when the formula is read elsewhere. */
export interface Corner extends CellRef {
  fixedRow: boolean;
  fixedColumn: boolean;
}
export type Operator = Comparison | '&' | '+' | '-' | '*' | '/' | '^';
export type Ast =
  | { kind: 'value'; value: Scalar }
  /** As in {1,2;3,4}. */
  | { kind: 'list'; columns: Scalar[][] }
  /** One cell, or a range. Without a sheet it's that of the formula. */
  | { kind: 'ref'; from: Corner; to?: Corner; sheet?: number }
  | { kind: 'binary'; operator: Operator; left: Ast; right: Ast }
  | { kind: 'call'; fn: Fn; args: Ast[] };
export type Reference = Extract<Ast, { kind: 'ref' }>;

const isOperator = (sign: string): sign is Operator => isComparison(sign) || /^[-+*/^&]$/.test(sign);

/** What a formula may be made of. */
export interface Language {
  functions: Functions;
  /**
   * What stands for a place, a name or columns of a table: nothing where that isn't known, and several places where
   * sheets are named from one to another.
   */
  refer(reference: ReferenceIdentifier): Ast[];
  /** Conditions know neither lists nor arguments that are left out between two commas. */
  isOfCells: boolean;
  /** Told of each function, also of those that nobody knows. */
  called?(name: string): void;
  /** Whether a function is misspelt rather than one that only other programs know. */
  isMisspelt?(name: string): boolean;
  /** Told when the formula may read any cell. */
  puzzled?(): void;
}

/** In files, "Một!#REF!" stands for cells that were deleted, and "#REF!A1" for those whose sheet was. */
export const tokensOf = (formula: string): Token[] =>
  tokenize(formula).filter((token, i, tokens) => {
    const [before, next, last] = [tokens[i - 1], tokens[i + 1], tokens[i + 2]];
    const isSheet = (token.value === '!' && isError(next)) || (next?.value === '!' && isError(last));
    return !isSheet && !(isError(before) && (isReference(token) || isError(token)));
  });

/** Null when a part of the formula isn't understood. All others are still looked at. */
export function treeOf(formula: string, language: Language): Ast | null {
  try {
    return read(parse(tokensOf(formula)), language);
  } catch {
    language.puzzled?.(); // it isn't a formula, or one that is nested too deeply
    return null;
  }
}

const constant = (node: AstExpression): Scalar =>
  node.type === 'Literal' ? node.value : node.type === 'ErrorLiteral' ? new CellError(node.value) : null;

function read(node: AstExpression, language: Language): Ast | null {
  switch (node.type) {
    case 'Literal':
    case 'ErrorLiteral':
      return { kind: 'value', value: constant(node) };
    case 'ReferenceIdentifier': {
      const places = language.refer(node);
      return places.length === 1 ? places[0]! : null;
    }
    case 'UnaryExpression': {
      const left = read(node.arguments[0]!, language);
      if (!left || node.operator === '+') return left;
      if (node.operator === '-')
        return { kind: 'binary', operator: '*', left, right: { kind: 'value', value: -1 } };
      return node.operator === '%'
        ? { kind: 'binary', operator: '/', left, right: { kind: 'value', value: 100 } }
        : null;
    }
    case 'BinaryExpression': {
      const [left, right] = node.arguments.map(side => read(side, language));
      if (node.operator === ':') language.puzzled?.(); // its ends are calculated
      return left && right && isOperator(node.operator)
        ? { kind: 'binary', operator: node.operator, left, right }
        : null;
    }
    case 'CallExpression':
      return call(node, language);
    case 'ArrayExpression': {
      const rows = node.elements.map(row => row.map(constant));
      const columns = rows[0]!.map((_, c) => rows.map(row => row[c]!));
      return language.isOfCells ? { kind: 'list', columns } : null;
    }
    default:
      language.puzzled?.(); // it has names of its own
      return null;
  }
}

function call({ callee, arguments: given }: CallExpression, language: Language): Ast | null {
  const name = asWritten(callee.name).toUpperCase();
  language.called?.(name);
  const fn = language.functions.get(name);
  // A function that takes any number of ranges takes those of several sheets, too. What is left out counts as 0 there.
  const takesSheets = fn?.repeats === 1 && /^(?:numbers|list)$/.test(fn.takes.join());
  const args = (given as (AstExpression | undefined | null)[]).flatMap((arg): (Ast | null) | Ast[] => {
    if (!arg) return language.isOfCells ? { kind: 'value', value: takesSheets ? 0 : null } : null;
    const places = takesSheets && arg.type === 'ReferenceIdentifier' ? language.refer(arg) : [];
    return places.length ? places : read(arg, language);
  });
  if (!fn && language.isMisspelt?.(name)) return { kind: 'value', value: NO_SUCH_NAME };
  if (fn?.readsMore?.(args)) language.puzzled?.();
  return fn && takesSoMany(fn, args.length) && args.every(arg => arg !== null)
    ? { kind: 'call', fn, args }
    : null;
}

/** Whole rows and columns have ends that stay where they are. */
export function placeOf(range: RangeA1): Reference {
  const { top, left, bottom, right, $top, $left, $bottom, $right } = range;
  const corner = (
    r: number | null | undefined,
    isRowFixed: unknown,
    c: number | null | undefined,
    isColumnFixed: unknown,
    last: CellRef,
  ): Corner => ({
    r: r ?? last.r,
    c: c ?? last.c,
    fixedRow: r == null || !!isRowFixed,
    fixedColumn: c == null || !!isColumnFixed,
  });
  const from = corner(top, $top, left, $left, { r: 0, c: 0 });
  const to = corner(bottom, $bottom, right, $right, { r: ROWS - 1, c: COLS - 1 });
  const isCell = (Object.keys(from) as (keyof Corner)[]).every(part => from[part] === to[part]);
  return isCell ? { kind: 'ref', from } : { kind: 'ref', from, to };
}

/** Conditional formats know only places of their own sheet. */
const CONDITIONS: Language = {
  functions: FUNCTIONS,
  isOfCells: false,
  refer({ value }) {
    const place = parseA1Ref(value);
    return place && 'range' in place && !place.sheetName ? [placeOf(place.range)] : [];
  },
};

/** A rule with a formula that isn't understood is left out rather than applied wrongly. */
export function parseFormula(formula: string): Ast {
  const tree = treeOf(formula, CONDITIONS);
  if (!tree) throw new Error('formula');
  return tree;
}
