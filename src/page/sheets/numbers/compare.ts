/**
 * Finds the comparison for an operator's text. Unknown text has to pass `isComparison` first,
 * since `compare` calls the table's entry without a check.
 */
export type Comparison = '=' | '<>' | '<' | '>' | '<=' | '>=';

const COMPARE: { [op in Comparison]: (a: number | string, b: number | string) => boolean } = {
  '=': (a, b) => a === b,
  '<>': (a, b) => a !== b,
  '<': (a, b) => a < b,
  '>': (a, b) => a > b,
  '<=': (a, b) => a <= b,
  '>=': (a, b) => a >= b,
};
export const isComparison = (op: string): op is Comparison => Object.hasOwn(COMPARE, op);
export const compare = (op: Comparison, a: number | string, b: number | string) => COMPARE[op](a, b);
