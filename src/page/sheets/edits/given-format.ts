import { isRange, tokenTypes } from '@borgar/fx/xlsx';
import { tokensOf } from '../formula/parse.ts';
import { isUnknown, type Scalar } from '../formula/values.ts';
import { isDateFmt, isTimeFmt } from '../numbers/codes.ts';
import { amountFmt, DAY, DURATION, PLAIN } from './typed.ts';

/** The number format of a cell, and its number; 0 for none. */
export interface NumberLook {
  format: string;
  id: number;
}

const GIVES_DAY = /\b(?:TODAY|NOW|DATE|EDATE|EOMONTH|WORKDAY)\((?:[^()]|\(\))*\)/g;
/** Among cells of several looks, nobody knows which one these find: a year of birth isn't 1,985. */
const FINDS = /\b(?:[VHX]?LOOKUP|INDEX|OFFSET|INDIRECT|CHOOSE)\(/;
/** Parts of a formula that only adds or chooses. */
const ADDS = /^(?:[-+(),\s]+|\d+|SUM|SUBTOTAL|MAX|MIN)$/;
const isSum = (formula: string): boolean =>
  tokensOf(formula).every(token => isRange(token) || ADDS.test(token.value));
/** Whether a formula adds only whole numbers and cells of other sheets. Below amounts that's one more. */
export const mayBeAlike = (formula: string): boolean =>
  isSum(formula) && tokensOf(formula).every(token => !isRange(token) || token.value.includes('!'));

/**
 * The number format that a formula brings into a plain cell, by its number: mostly that of the cells it counts with, as in
 * other programs. 0 for none.
 */
export function formatGivenBy(formula: string, looksIn: (formula: string) => NumberLook[]): number {
  if (isDay(formula, looksIn)) return DAY;
  const read = looksIn(formula);
  const looks = read.filter(({ id }) => id);
  if (!looks.length || (looks.length < read.length && FINDS.test(formula))) return 0;
  const isAdded = isSum(formula.replace(/^AVERAGE(?=\()/, 'SUM'));
  if (isAdded && looks.every(({ format }) => isTimeFmt(format))) return DURATION;
  const isExact = ({ format }: NumberLook) => /0\.0/.test(format);
  const { format, id } = looks.find(isExact) ?? looks[0]!;
  const isAlike = new Set(looks.map(({ format }) => kindOf(format))).size === 1;
  const isChosen = !isDateFmt(format) || /^(?:MAX|MIN)\([^()]*\)$/.test(formula);
  if (isAdded && isAlike && isChosen) return id;
  const grouped = looks.filter(({ format }) => /[#0],[#0]/.test(format));
  return grouped.length ? (grouped.some(isExact) ? 4 : 3) : 0;
}
const kindOf = (format: string) => amountFmt(format) ?? (format.includes('%') ? '%' : format);

/**
 * The formats that may show what a formula gives, by their numbers: the best one first, and last the one for all the rest. A
 * quotient without thousands may be a share one day, even if it's 0 or 1 now, and so may what only other programs find out.
 */
export function formatsFor(formula: string, v: Scalar, own: number, format: string): number[] {
  const isLarge = typeof v === 'number' && Math.abs(v) >= 1000;
  const mayBeShare = isUnknown(v) || (formula.includes('/') && !isLarge);
  const whole = amountFmt(format);
  if (!whole) return format !== '0%' ? [own] : mayBeShare ? [10] : [own, 10];
  if (mayBeShare) return [0, whole + 1, 0];
  return [own, whole, whole + 1, whole === PLAIN ? 0 : Number.isInteger(v) ? whole : whole + 1];
}

/** Whether a formula adds days to a day. */
function isDay(formula: string, looksIn: (formula: string) => NumberLook[]): boolean {
  let days = 0;
  const rest = formula.replace(GIVES_DAY, () => String(days++));
  const isShifted = tokensOf(rest).every(
    token => token.type === tokenTypes.NUMBER || /^[-+\s]+$/.test(token.value) || isCell(token.value),
  );
  if (!isShifted) return false;
  return days + looksIn(rest).filter(({ format }) => isDateFmt(format) && !isTimeFmt(format)).length === 1;
}
const isCell = (name: string) => /^(?:.*!)?\$?[a-z]+\$?\d+$/i.test(name);
