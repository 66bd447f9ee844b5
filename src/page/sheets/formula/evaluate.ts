import type { CellRef } from '../types.ts';
import type { Counts } from './counts.ts';
import { ASKS_WHERE_TEXTS_ARE, exactCall, exactOperation, exactResult } from './exact.ts';
import { FN } from './functions.ts';
import type { Ast, Corner, Operator } from './parse.ts';
import { RangeValue, type SheetValues } from './sheet-values.ts';
import { CellError, cmpVals, type Scalar, toNumber, toText } from './values.ts';

const MOST_CELLS = 2_000_000;

/** Where a formula is read. */
export interface Context {
  sheet: SheetValues;
  /** How often values occur in ranges that were asked for again. */
  counts: Counts;
  cell: CellRef;
  /** The cell for which the formula was written: elsewhere its references move with the cell. */
  origin: CellRef;
  /** For results that stand in cells. */
  isExact?: boolean;
  /** What formulas read of other sheets. */
  sheetNamed?(name: string): SheetValues;
}
export type Value = Scalar | RangeValue;

export const unwrap = (value: Value): Scalar => (value instanceof RangeValue ? value.at(0) : value);

/** Values never make it fail unless they are to be exact; only a range with too many cells does. */
export const evalAst = (ast: Ast, context: Context): Value =>
  context.isExact ? exactResult(evaluate(ast, context)) : evaluate(ast, context);

function evaluate(ast: Ast, context: Context): Value {
  switch (ast.kind) {
    case 'value':
      return ast.value;
    case 'negative':
      return binary('*', evalAst(ast.of, context), -1, context);
    case 'percent':
      return binary('/', evalAst(ast.of, context), 100, context);
    case 'binary':
      return binary(ast.operator, evalAst(ast.left, context), evalAst(ast.right, context), context);
    case 'ref': {
      if (ast.to) return cellsOf(ast, context);
      const { r, c } = moved(ast.from, context);
      return r < 0 || c < 0 ? new CellError('#REF!') : sheetOf(ast, context).getV(r, c);
    }
    case 'call': {
      const asksWhere =
        ast.name === 'ROW' ||
        ast.name === 'COLUMN' ||
        (context.isExact && ASKS_WHERE_TEXTS_ARE.has(ast.name));
      const args = ast.args.map(arg =>
        asksWhere && arg.kind === 'ref' ? cellsOf(arg, context) : evalAst(arg, context),
      );
      const exact = context.isExact ? exactCall(ast.name, args) : undefined;
      if (exact !== undefined) return exact;
      return FN.get(ast.name)!(args, context);
    }
  }
}

const moved = (corner: Corner, { cell, origin }: Context): CellRef => ({
  r: corner.fixedRow ? corner.r : corner.r + cell.r - origin.r,
  c: corner.fixedColumn ? corner.c : corner.c + cell.c - origin.c,
});

type Reference = Extract<Ast, { kind: 'ref' }>;
const sheetOf = ({ sheet }: Reference, context: Context) =>
  sheet === undefined ? context.sheet : context.sheetNamed!(sheet);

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
  return new RangeValue(sheet, r, c, rows, columns, all - rows * columns);
}

function binary(operator: Operator, left: Value, right: Value, { isExact }: Context): Scalar {
  const exact = isExact ? exactOperation(operator, left, right) : undefined;
  return exact === undefined ? calculate(operator, unwrap(left), unwrap(right)) : exact;
}

function calculate(operator: Operator, left: Scalar, right: Scalar): Scalar {
  switch (operator) {
    case '+':
      return toNumber(left) + toNumber(right);
    case '-':
      return toNumber(left) - toNumber(right);
    case '*':
      return toNumber(left) * toNumber(right);
    case '/':
      return toNumber(right) === 0 ? new CellError('#DIV/0!') : toNumber(left) / toNumber(right);
    case '^':
      return toNumber(left) ** toNumber(right);
    case '&':
      return toText(left) + toText(right);
    default:
      return cmpVals(operator, left, right);
  }
}
