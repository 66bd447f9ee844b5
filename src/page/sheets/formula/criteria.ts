import { type Comparison, compare, isBlank, type Scalar, toNumber, toText } from './values.ts';

export type Test = (value: Scalar) => boolean;

/** What COUNTIF and SUMIF look for: a number, a text, or one with an operator before it, such as ">5" or "<>An*". */
export function critMatch(criterion: Scalar): Test {
  if (typeof criterion === 'number') return value => value === criterion;
  const [, operator = '=', rest = ''] = /^(<=|>=|<>|<|>|=)?(.*)$/s.exec(toText(criterion))!;
  const op = operator as Comparison;
  const number = rest.trim() ? toNumber(rest) : Number.NaN;
  if (!Number.isNaN(number)) return value => typeof value === 'number' && compare(op, value, number);
  const wanted = rest.toLowerCase();
  if (op !== '=' && op !== '<>') return value => compare(op, toText(value).toLowerCase(), wanted);
  const isEqual: Test = !rest
    ? isBlank
    : /[*?]/.test(rest)
      ? value => isLike(toText(value).toLowerCase(), wanted)
      : value => hasText(toText(value), wanted);
  return op === '=' ? isEqual : value => !isEqual(value);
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
