/**
 * Formulas as a tree. Conditional formats need only a part of the language; text outside of it is refused, so that a
 * rule is left out rather than applied wrongly.
 */

import { columnOf, decodeCell, ROWS } from '../reader/references.ts';
import type { CellRef } from '../types.ts';
import { type Fn, type Functions, takesSoMany } from './arguments.ts';
import { FUNCTIONS } from './functions.ts';
import type { Comparison, Scalar } from './values.ts';

/** One end of a reference, and which of its parts stay where they are when the formula is read elsewhere. */
export interface Corner extends CellRef {
  fixedRow: boolean;
  fixedColumn: boolean;
}
export type Operator = Comparison | '&' | '+' | '-' | '*' | '/' | '^';
export type Ast =
  | { kind: 'value'; value: Scalar }
  | { kind: 'negative' | 'percent'; of: Ast }
  /** Without a sheet it's that of the formula. */
  | { kind: 'ref'; from: Corner; to?: Corner; sheet?: string }
  | { kind: 'binary'; operator: Operator; left: Ast; right: Ast }
  | { kind: 'call'; fn: Fn; args: Ast[] };

type Token =
  | { kind: 'value'; value: Scalar }
  | { kind: 'ref'; from: string; to?: string; isColumns?: boolean }
  | { kind: 'sheet'; name: string }
  | { kind: 'function'; name: string }
  | { kind: 'sign'; sign: string };

/** The first that matches counts, so "LOG10(" is a function and "LOG10" a cell. */
const TOKENS: [pattern: RegExp, read: (found: RegExpExecArray) => Token][] = [
  [/"([^"]*(?:""[^"]*)*)"/y, ([, text]) => ({ kind: 'value', value: text!.replaceAll('""', '"') })],
  [
    /(\$?[a-z]{1,3}\$?\d{1,7})(?::(\$?[a-z]{1,3}\$?\d{1,7}))?(?![\w(])/iy,
    ([, from, to]) => ({ kind: 'ref', from: from!, to }),
  ],
  [
    /(\$?[a-z]{1,3}):(\$?[a-z]{1,3})(?![\w(])/iy,
    ([, from, to]) => ({ kind: 'ref', from: from!, to, isColumns: true }),
  ],
  [/(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?/iy, ([number]) => ({ kind: 'value', value: Number(number) })],
  [/(?:_xlfn\.)?([a-z_][\w.]*)\s*\(/iy, ([, name]) => ({ kind: 'function', name: name!.toUpperCase() })],
  [/(true|false)(?![\w(])/iy, ([word]) => ({ kind: 'value', value: word.toLowerCase() === 'true' })],
  [/<=|>=|<>|[-+*/^&=<>%(),]/y, ([sign]) => ({ kind: 'sign', sign })],
];
const WHITE = /\s*/y;
const SHEET: (typeof TOKENS)[number] = [
  /(?:'((?:[^']|'')+)'|([\p{L}_][\p{L}\p{N}_.]*))!/uy,
  ([, quoted, plain]) => ({ kind: 'sheet', name: plain ?? quoted!.replaceAll("''", "'") }),
];

function tokenize(text: string, hasSheets: boolean): Token[] {
  const patterns = hasSheets ? [SHEET, ...TOKENS] : TOKENS;
  const tokens: Token[] = [];
  let at = text.startsWith('=') ? 1 : 0;
  const match = (pattern: RegExp) => {
    pattern.lastIndex = at;
    const found = pattern.exec(text);
    if (found) at = pattern.lastIndex;
    return found;
  };
  const next = () => {
    for (const [pattern, read] of patterns) {
      const found = match(pattern);
      if (found) return read(found);
    }
    throw new Error(text[at] === '"' ? 'str' : 'tok');
  };
  for (match(WHITE); at < text.length; match(WHITE)) tokens.push(next());
  return tokens;
}

/** From the loosest to the tightest. All group to the left, "^" too. */
const LEVELS = [['=', '<>', '<', '>', '<=', '>='], ['&'], ['+', '-'], ['*', '/'], ['^']];

interface Language {
  /** Conditional formats can't ask for other sheets; cells can. */
  hasSheets?: boolean;
  functions?: Functions;
}
export function parseFormula(text: string, { hasSheets = false, functions = FUNCTIONS }: Language = {}): Ast {
  const tokens = tokenize(text, hasSheets);
  let at = 0;
  const isSign = (...signs: string[]) => {
    const token = tokens[at];
    return token?.kind === 'sign' && signs.includes(token.sign) ? token.sign : null;
  };
  const takeSign = (...signs: string[]) => {
    const sign = isSign(...signs);
    if (sign) at++;
    return sign;
  };
  const close = () => {
    if (!takeSign(')')) throw new Error(')');
  };

  function binary(level: number): Ast {
    if (level === LEVELS.length) return unary();
    let left = binary(level + 1);
    for (let sign = takeSign(...LEVELS[level]!); sign; sign = takeSign(...LEVELS[level]!))
      left = { kind: 'binary', operator: sign as Operator, left, right: binary(level + 1) };
    return left;
  }

  // A minus binds tighter than "^", as in spreadsheets: -2^2 is 4.
  function unary(): Ast {
    if (takeSign('-')) return { kind: 'negative', of: unary() };
    if (takeSign('+')) return unary();
    let node = primary();
    while (takeSign('%')) node = { kind: 'percent', of: node };
    return node;
  }

  function primary(): Ast {
    const token = tokens[at++];
    if (!token) throw new Error('eof');
    if (token.kind === 'value') return token;
    if (token.kind === 'ref') return reference(token.from, token.to, token.isColumns);
    if (token.kind === 'function') return call(token.name);
    if (token.kind === 'sheet') {
      const place = primary();
      if (place.kind !== 'ref' || place.sheet !== undefined) throw new Error('syntax');
      return { ...place, sheet: token.name };
    }
    if (token.sign !== '(') throw new Error('syntax');
    const inner = binary(0);
    close();
    return inner;
  }

  function call(name: string): Ast {
    const fn = functions.get(name);
    if (!fn) throw new Error(`fn ${name}`);
    const args: Ast[] = [];
    if (!isSign(')'))
      do args.push(binary(0));
      while (takeSign(','));
    close();
    if (!takesSoMany(fn, args.length)) throw new Error('args');
    return { kind: 'call', fn, args };
  }

  const tree = binary(0);
  if (at < tokens.length) throw new Error('trailing');
  return tree;
}

export type Reference = Extract<Ast, { kind: 'ref' }>;
export function reference(from: string, to: string | undefined, isColumns = false): Reference {
  if (!isColumns) return { kind: 'ref', from: cornerOf(from), to: to === undefined ? to : cornerOf(to) };
  const edge = (text: string, r: number): Corner => ({
    r,
    c: columnOf(text.replace('$', '')),
    fixedRow: true,
    fixedColumn: text.startsWith('$'),
  });
  return { kind: 'ref', from: edge(from, 0), to: edge(to!, ROWS - 1) };
}
const cornerOf = (text: string): Corner => ({
  ...decodeCell(text),
  fixedRow: /\$\d/.test(text),
  fixedColumn: text.startsWith('$'),
});
