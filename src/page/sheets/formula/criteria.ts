import { fromLanguage, type Language } from '../../../shared/office/number-signs.ts';
import { type Comparison, compare } from '../numbers/compare.ts';
import { asKept } from '../numbers/rounded.ts';
import type { Context } from './evaluate.ts';
import { isUnclear, refuse } from './exact.ts';
import type { RangeValue } from './sheet-values.ts';
import { CellError, isBlank, type Scalar, toNumber, toText } from './values.ts';

type Test = (value: Scalar) => boolean;

const partsOf = (criterion: string) => {
  const [, operator = '=', rest = ''] = /^(<=|>=|<>|<|>|=)?(.*)$/s.exec(criterion)!;
  return { operator: operator as Comparison, rest, asksForEqual: operator === '=' || operator === '<>' };
};
const textTest = (wanted: string): Test =>
  /[*?]/.test(wanted)
    ? value => isLike(toText(value).toLowerCase(), wanted)
    : value => hasText(toText(value), wanted);

/** What COUNTIF and SUMIF look for: a number, a text, or one with an operator before it, such as ">5" or "<>An*". */
function critMatch(criterion: Scalar): Test {
  if (typeof criterion === 'number') return value => value === criterion;
  const { operator, rest, asksForEqual } = partsOf(toText(criterion));
  const number = rest.trim() ? toNumber(rest) : Number.NaN;
  if (!Number.isNaN(number)) return value => typeof value === 'number' && compare(operator, value, number);
  const wanted = rest.toLowerCase();
  if (!asksForEqual) return value => compare(operator, toText(value).toLowerCase(), wanted);
  const isEqual = rest ? textTest(wanted) : isBlank;
  return operator === '=' ? isEqual : value => !isEqual(value);
}

const TYPED = /^\s*([-+]?(?:\d+|\d{1,3}(?:,\d{3})+)(?:\.\d+)?)\s*(%?)\s*$/;
/** A number as it is typed, also 10% or 1,000,000; NaN for any other text. */
function typedNumber(text: string, language: Language = {}): number {
  // Each formula may ask a whole column, which mostly holds names, or numbers of accounts.
  if (/^\d{1,15}$/.test(text)) return Number(text);
  if (!/^[\s\d.,+-]+%?\s*$/.test(text)) return Number.NaN;
  const [, digits = 'none', share] = TYPED.exec(fromLanguage(text, language)) ?? [];
  return asKept(Number(digits.replaceAll(',', '')) / (share ? 100 : 1));
}

/** The same, as far as all programs agree on it. */
function exactTest(criterion: Scalar, language?: Language): Test {
  if (typeof criterion === 'boolean' || criterion instanceof CellError) return refuse();
  const text = toText(criterion, language);
  const { operator, rest, asksForEqual } = partsOf(text);
  const number = typedNumber(rest, language);
  const isNumber = !Number.isNaN(number);
  if (!asksForEqual)
    return isNumber
      ? value =>
          typeof value === 'boolean'
            ? refuse()
            : typeof value === 'number' && compare(operator, asKept(value), number)
      : refuse();
  const isEqual = isNumber
    ? (value: Scalar) => {
        if (typeof value === 'number') return asKept(value) === number;
        if (typeof value !== 'string') return typeof value === 'boolean' && refuse();
        if (typedNumber(value, language) !== number) return false;
        // Numbers of accounts are often texts. Whether 05 is 5, too, depends on the program.
        return (value === rest && typeof criterion === 'string') || refuse();
      }
    : rest
      ? equalText(rest.toLowerCase())
      : text
        ? (value: Scalar) => value === null
        : isBlank;
  return operator === '=' ? isEqual : value => !isEqual(value);
}
/** Whether a value is such a text, which may hold "*" and "?". */
export function equalText(wanted: string): Test {
  if (wanted.includes('~') || isUnclear(wanted)) return refuse();
  const test = textTest(wanted);
  // Some programs find the text of a number by "1*".
  return value => value !== null && test(value) && (typeof value === 'string' || refuse());
}

/** Ranges, each followed by what is wanted of it: at how many places all have it, and at which. */
function findAll(pairs: readonly unknown[], { isExact, language }: Context) {
  const wanted = Array.from({ length: pairs.length / 2 }, (_, i) => ({
    range: pairs[2 * i] as RangeValue,
    test: (isExact ? exactTest : critMatch)((pairs[2 * i + 1] as Scalar) ?? 0, language), // a blank cell asks for 0
  }));
  const [{ range, test }, ...others] = wanted as [(typeof wanted)[0], ...typeof wanted];
  if (isExact && !others.every(other => other.range.isAlike(range))) refuse();
  const places: number[] = [];
  range.each((value, index) => {
    if (test(value) && others.every(other => other.test(other.range.at(index)))) places.push(index);
  });
  const isBehind = range.countBehind > 0 && wanted.every(({ test }) => test(null));
  return { range, places, count: places.length + (isBehind ? range.countBehind : 0) };
}

export const countWhere = (pairs: readonly unknown[], context: Context): number =>
  findAll(pairs, context).count;

/** What a range holds at these places. */
export function valuesWhere(from: RangeValue, pairs: readonly unknown[], context: Context): Scalar[] {
  const { range, places } = findAll(pairs, context);
  if (context.isExact && !from.isAlike(range)) refuse();
  return places.map(index => {
    const value = from.at(index);
    if (context.isExact && value instanceof CellError) throw value;
    return context.isExact && typeof value === 'boolean' ? refuse() : value;
  });
}

/** Most texts differ in length already. */
const hasText = (text: string, lowerCase: string) =>
  text.length === lowerCase.length && (text === lowerCase || text.toLowerCase() === lowerCase);

/** "*" stands for any text and "?" for one character. Goes back to the last "*" only, so it never takes long. */
export function isLike(text: string, pattern: string): boolean {
  let [at, in_] = [0, 0];
  let [star, resume] = [-1, 0];
  while (at < text.length) {
    if (pattern[in_] === '*') {
      star = in_++;
      resume = at;
    } else if (pattern[in_] === '?' || pattern[in_] === text[at]) {
      at++;
      in_++;
    } else if (star >= 0) {
      in_ = star + 1;
      at = ++resume;
    } else return false;
  }
  while (pattern[in_] === '*') in_++;
  return in_ === pattern.length;
}
