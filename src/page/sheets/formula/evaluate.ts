import type { Language } from '../../../shared/office/number-signs.ts';
import { isComparison } from '../numbers/compare.ts';
import { added } from '../numbers/total.ts';
import type { CellRef } from '../types.ts';
import { apply, type Kind, kindAt, unwrap } from './arguments.ts';
import type { Counts } from './counts.ts';
import { exactOperation, fitting, refuse } from './exact.ts';
import type { Ast, Corner, Operator, Reference } from './parse.ts';
import { RangeValue, type SheetValues } from './sheet-values.ts';
import { CellError, cmpVals, type Scalar, toNumber, toText } from './values.ts';

const MOST_CELLS = 2_000_000;

/** Where a formula is read. */
export interface Context {
  sheet: SheetValues;
  /** How often values occur in ranges that conditions ask for again and again. */
  counts?: Counts;
  cell: CellRef;
  /** The cell for which the formula was written: elsewhere its references move with the cell. */
  origin: CellRef;
  /** Whose signs the numbers in texts have. */
  language?: Language;
  /** Whose signs the codes of TEXT have: that of the program that gave what the file holds. */
  codeLanguage?: Language;
  /** For results that stand in cells. */
  isExact?: boolean;
  /** The formula also gave what the file holds. */
  isProven?: boolean;
  /** Ranges are calculated value by value. */
  isEach?: boolean;
  /** What formulas read of other sheets. */
  sheetAt?(index: number): SheetValues;
  /** Whether a cell holds a total that others leave out. */
  isTotal?(sheet: SheetValues, r: number, c: number): boolean;
}
export type Value = Scalar | RangeValue;

/** Values never make it fail unless they are to be exact; only a range with too many cells does. */
export function evalAst(ast: Ast, context: Context): Value {
  switch (ast.kind) {
    case 'value':
      return ast.value;
    case 'binary':
      return binary(ast.operator, evalAst(ast.left, context), evalAst(ast.right, context), context);
    case 'list':
      return new RangeValue(ast.columns, ast.columns[0]!.length);
    case 'ref': {
      if (ast.to) return cellsOf(ast, context);
      const { r, c } = moved(ast.from, context);
      return r < 0 || c < 0 ? new CellError('#REF!') : sheetOf(ast, context).getV(r, c);
    }
    case 'call':
      return call(ast, context);
  }
}

/** Kinds of arguments for which a place is more than what it holds. */
const ARE_PLACES = new Set<Kind>(['numbers', 'answers', 'list', 'cells', 'each', 'values']);
/** Kinds for which ranges are calculated value by value. */
const ARE_EACH = new Set<Kind>(['each', 'values']);

const isRange = (value: unknown): value is RangeValue => value instanceof RangeValue;

function call({ fn, args }: Extract<Ast, { kind: 'call' }>, context: Context): Value {
  const kinds = args.map((_, i) => kindAt(fn, i)!);
  const given = args.map((arg, i): unknown => {
    if (kinds[i] === 'later' && !context.isEach) return () => oneOf(evalAst(arg, context), context);
    if (arg.kind === 'ref' && ARE_PLACES.has(kinds[i]!)) return cellsOf(arg, context);
    return evalAst(arg, ARE_EACH.has(kinds[i]!) ? { ...context, isEach: true } : context);
  });
  const calculate = (values: readonly unknown[]) => {
    const ready = values.map((value, i) =>
      kinds[i] === 'later' && typeof value !== 'function' ? () => value : value,
    );
    return apply(fn, ready, context);
  };
  const ranges = given.filter((value, i) => isRange(value) && !ARE_PLACES.has(kinds[i]!)) as RangeValue[];
  return ranges.length && context.isEach ? valueByValue(given, ranges, calculate) : calculate(given);
}

const moved = (corner: Corner, { cell, origin }: Context): CellRef => ({
  r: corner.fixedRow ? corner.r : corner.r + cell.r - origin.r,
  c: corner.fixedColumn ? corner.c : corner.c + cell.c - origin.c,
});

const sheetOf = ({ sheet }: Reference, context: Context) =>
  sheet === undefined ? context.sheet : context.sheetAt!(sheet);

function cellsOf(reference: Reference, context: Context): RangeValue {
  const sheet = sheetOf(reference, context);
  const { from, to = from } = reference;
  const [a, b] = [moved(from, context), moved(to, context)];
  const r = Math.max(0, Math.min(a.r, b.r));
  const c = Math.max(0, Math.min(a.c, b.c));
  const rows = Math.max(0, Math.min(Math.max(a.r, b.r), sheet.maxR) - r + 1);
  const columns = Math.max(0, Math.min(Math.max(a.c, b.c), sheet.maxC) - c + 1);
  if (rows * columns > MOST_CELLS) throw new Error('range too big');
  const all = (Math.abs(a.r - b.r) + 1) * (Math.abs(a.c - b.c) + 1);
  return sheet.area(r, c, rows, columns, all - rows * columns);
}

/** What is calculated of ranges of one size, with one value of each at a time. */
function valueByValue<T>(
  given: readonly T[],
  ranges: readonly RangeValue[],
  calculate: (values: readonly (T | Scalar)[]) => Scalar,
): RangeValue {
  const [first, ...others] = ranges;
  const { rows, width, countBehind } = first!;
  if (!others.every(other => other.isAlike(first!))) refuse();
  const places = given.flatMap((value, i) => (isRange(value) && ranges.includes(value) ? i : []));
  const values: (T | Scalar)[] = [...given]; // the same for all, since there may be millions
  const columns = Array.from({ length: width }, () => new Array<Scalar>(rows));
  for (let c = 0; c < width; c++)
    for (let r = 0; r < rows; r++) {
      for (let i = 0; i < places.length; i++) values[places[i]!] = ranges[i]!.cell(r, c);
      columns[c]![r] = calculate(values);
    }
  for (const [i, place] of places.entries()) values[place] = ranges[i]!.behind;
  return new RangeValue(columns, rows, undefined, countBehind, countBehind ? calculate(values) : null);
}

function binary(operator: Operator, left: Value, right: Value, context: Context): Value {
  const calculate = (a: Scalar, b: Scalar) => {
    const exact = context.isExact ? exactOperation(operator, a, b, context.language) : undefined;
    return exact === undefined ? fitting(operation(operator, a, b, context), context) : exact;
  };
  const ranges = [left, right].filter(isRange);
  // Lists that the formula itself holds are calculated value by value everywhere.
  return ranges.length && (context.isEach || ranges.every(range => !range.place.sheet))
    ? valueByValue([left, right], ranges, ([a, b]) => calculate(a as Scalar, b as Scalar))
    : calculate(oneOf(left, context), oneOf(right, context));
}
/** Where one value is asked for, programs differ in which one of a range it is. */
const oneOf = (value: Value, { isExact }: Context): Scalar =>
  isExact && isRange(value) ? refuse() : unwrap(value);

function operation(operator: Operator, left: Scalar, right: Scalar, { language }: Context): Scalar {
  if (operator === '&') return toText(left, language) + toText(right, language);
  if (isComparison(operator)) return cmpVals(operator, left, right);
  const a = toNumber(left, language);
  const b = toNumber(right, language);
  switch (operator) {
    case '+':
      return added(a, b);
    case '-':
      return added(a, -b);
    case '*':
      return a * b;
    case '/':
      return b === 0 ? new CellError('#DIV/0!') : a / b;
    case '^':
      return a ** b;
  }
}
