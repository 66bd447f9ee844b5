/** Why a typed text can't stay as it is in a cell. */
import { type Token, tokenTypes } from '@borgar/fx/xlsx';
import { LONGEST_TEXT } from '../../../shared/office/limits.ts';
import { hasDecimalCommas } from '../../../shared/office/number-signs.ts';
import { formulaFault, readsItself, unclearComma } from '../formula/fault.ts';
import { tokensOf } from '../formula/parse.ts';
import { isGrouped, withoutGroups } from '../numbers/amounts.ts';
import { dayOrder } from '../numbers/moments.ts';
import { type Env, readTyped } from '../numbers/typed.ts';
import type { CellRef } from '../types.ts';
import { type CellEdit, formulaIn, storedFormula, type TypedFault, type TypedInto } from './typed.ts';

export function typedFault(
  raw: string,
  { format, table, cell }: Omit<TypedInto, 't'> & { cell?: CellRef },
  env: Env,
): TypedFault | null {
  const formula = formulaIn(raw, format);
  if (!formula) return raw.length > LONGEST_TEXT ? 'long' : null;
  const stored = storedFormula(formula, table, env);
  if (hasGroups(tokensOf(stored), env)) return 'groups';
  return (
    formulaFault(stored) ??
    unclearComma(withoutGroups(formula, env), hasDecimalCommas(env)) ??
    (cell && readsItself(stored, cell) ? 'self' : null)
  );
}

/** Files have points before decimals, but nobody ends one and a half by a zero, or adds only thousandths. */
function hasGroups(tokens: Token[], { hasThousandths, ...env }: Env): boolean {
  const grouped = tokens.filter(
    ({ type, value }) => type === tokenTypes.NUMBER && isGrouped(value, 'General', env),
  );
  const isSumOfThem =
    !hasThousandths && tokens.every(token => grouped.includes(token) || /^[-+\s]+$/.test(token.value));
  // 7.000.000 falls into "7." and "000.000".
  const hasMillions = tokens.some(
    ({ value }, i) => /^\d+\.$/.test(value) && /^\d{3}\.\d{3}$/.test(tokens[i + 1]?.value ?? ''),
  );
  return grouped.some(({ value }) => value.endsWith('0')) || isSumOfThem || hasMillions;
}

/** Whether 13/01 was typed where 12/01 is a day of December: whoever does so means January by both. */
export const isAgainstOrder = (text: string, format: string, env: Env): boolean =>
  dayOrder(format) === false &&
  Number(/^(\d\d?)[/.-]\d\d?(?:[/.-]\d+)?(?!\S)/.exec(text)?.[1]) > 12 &&
  readTyped(text, 'General', env) === null && // 15.5 is a number there, too
  readTyped(text, format, env) !== null;

/** Why no workbook is written with this cell: other programs might take it for damaged, or totals would leave it out. */
export function editFault(edit: CellEdit): TypedFault | null {
  if (edit.t === 'f') return formulaFault(edit.v);
  if (edit.t !== 's') return null;
  return edit.fault ?? (edit.v.length > LONGEST_TEXT ? 'long' : null);
}
