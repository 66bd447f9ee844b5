/** Why a typed text can't stay as it is in a cell. */
import { type Token, tokenTypes } from '@borgar/fx/xlsx';
import { LONGEST_TEXT } from '../../../shared/office/limits.ts';
import { formulaFault, hasWrongValues, readsItself } from '../formula/fault.ts';
import { tokensOf } from '../formula/parse.ts';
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
  if (hasGroups(tokensOf(stored))) return 'groups';
  const fault = formulaFault(stored);
  if (fault) return fault;
  if (hasWrongValues(stored)) return 'values';
  return cell && readsItself(stored, cell) ? 'self' : null;
}

/** Of 500.000 nobody means five hundred, or two values of 500,000; 7.000.000 falls into "7." and "000.000". */
const hasGroups = (tokens: Token[]): boolean =>
  tokens.some(
    ({ type, value }, i) =>
      (type === tokenTypes.NUMBER && /^(?:[1-9]\d{0,2}\.)?000$/.test(value)) ||
      (/^\d+\.$/.test(value) && /^\d{3}\.\d{3}$/.test(tokens[i + 1]?.value ?? '')),
  );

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
