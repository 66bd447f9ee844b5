/**
 * Formulas with the signs of the window: as in its cells, 16.825 is sixteen thousand where commas stand before decimals, and semicolons
 * part values there. Files have points before decimals, and commas between values.
 */
import { isWhitespace, type Token, tokenize, tokenTypes } from '@borgar/fx/xlsx';
import { hasDecimalCommas, type Language } from '../../../shared/office/number-signs.ts';
import { withoutGroups } from '../numbers/amounts.ts';
import type { Env } from '../numbers/typed.ts';
import { LEDGER } from './ledger.ts';
import { asWritten, type Bracket, bracketsOf } from './texts.ts';

/** What one would type to get the formula of a file. Lists have the same signs everywhere. */
export function asTyped(formula: string, language: Language): string {
  const written = asWritten(formula);
  if (!hasDecimalCommas(language) || !/[.,]/.test(written)) return `=${written}`;
  const tokens = tokenize(written);
  const brackets = bracketsOf(tokens);
  const signs = tokens.map(({ type, value }, i) => {
    if (brackets[i]!.sign === '{') return value;
    if (value === ',') return ';';
    return type === tokenTypes.NUMBER ? value.replace(/(?<=\d)\.(?=\d)/, ',') : value;
  });
  return `=${signs.join('')}`;
}

/**
 * What a comma between two whole numbers is in a file; ";", which no file has, where that isn't clear. Without semicolons it may
 * part the values of a function, as many have learned, or stand before decimals: MAX(A1*2,5) has two values, and so has
 * MAX(A1*0,95,5).
 */
function signBetween(tokens: Token[], i: number, { name, commas, semicolons }: Bracket, isLocal: boolean) {
  const { repeats = 0, takes = [], least = 0 } = LEDGER.get(name) ?? {};
  const most = repeats || takes.at(-1) === 'numbers' ? 0 : takes.length; // MEDIAN takes as many as SUM
  // AND asks for conditions, and no number is one.
  if (!name || semicolons || most === 1 || takes[0] === 'answers') return '.';
  const beside = (at: number, step: number): string =>
    isWhitespace(tokens[at]) ? beside(at + step, step) : (tokens[at]?.value ?? '');
  const [before, next] = [beside(i - 2, -1), beside(i + 2, 1)];
  const [whole, decimals] = [tokens[i - 1]!.value, tokens[i + 1]!.value];
  if (decimals === '0') return ',';
  // Many put SUM around a single value, but not around a number.
  const isOne = commas === 1 && /^SUM(?:PRODUCT)?$/.test(name) && before + next !== '()';
  if (isLocal && isOne) return '.';
  // Nobody multiplies by 1, or writes 05 for 5.
  const isFactor = /^[*/]$/.test(before);
  const isPart =
    decimals[0] === '0'
      ? isFactor || /^[*/]$/.test(next)
      : isFactor && (/^[01]$/.test(whole) || next === '%');
  const isOneTooMany = most && commas >= most && /[-+*/^%<>=]/.test(before + next);
  if (!isPart && !isOneTooMany) return ',';
  return commas >= least && !decimals.endsWith('0') ? '.' : ';';
}

/** Some programs round to whole numbers where no digits are given; the others want to be told. */
const lacksDigits = ({ name, commas, semicolons }: Bracket) =>
  /^ROUND(?:UP|DOWN)?$/.test(name) && !commas && !semicolons;

/** What was typed, with the signs that files have. */
export function withFileSigns(typed: string, env: Env): string {
  const isUsual = hasDecimalCommas(env);
  const tokens = tokenize(withoutGroups(typed, env));
  const brackets = bracketsOf(tokens);
  const isLocal = isUsual || brackets.some(({ sign, semicolons }) => sign !== '{' && semicolons);
  return tokens
    .map(({ value }, i) => {
      const around = brackets[i]!;
      const inside = brackets[i - 1] ?? around;
      if (value === ')' && inside !== around && lacksDigits(inside)) return ',0)';
      if (!/^[,;]$/.test(value) || around.sign === '{') return value;
      if (value === ';') return ',';
      const [before, behind] = [tokens[i - 1], tokens[i + 1]];
      const isBetween = before?.type === tokenTypes.NUMBER && behind?.type === tokenTypes.NUMBER;
      if (!isBetween || before.value.includes('.')) return around.semicolons ? ';' : ','; // which stands for nothing there
      const sign = signBetween(tokens, i, around, isLocal);
      if (sign !== '.') return sign;
      around.commas--;
      // Where points stand before decimals, 500,000 has groups.
      return !isLocal && /^\d{3}(?!\d)/.test(behind.value) && before.value !== '0' ? '' : '.';
    })
    .join('');
}
