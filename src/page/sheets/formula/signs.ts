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

/** How many values a function takes at most; 0 for any number, and where that isn't known. */
function mostIn(name: string): number {
  const { repeats = 0, takes = [] } = LEDGER.get(name) ?? {};
  return repeats || takes.at(-1) === 'numbers' ? 0 : takes.length; // MEDIAN takes as many as SUM
}

/**
 * Whether a comma between two whole numbers stands before decimals, and parts no values of a function. Without semicolons it may
 * do either, and many have learned formulas with commas: they mean two values by MAX(A1*2,5), but not by MAX(A1*0,95,5).
 */
function isBeforeDecimals(
  tokens: Token[],
  i: number,
  { name, commas, semicolons }: Bracket,
  isLocal: boolean,
) {
  const most = mostIn(name);
  if (!name || semicolons || most === 1) return true;
  const beside = (at: number, step: number): string =>
    isWhitespace(tokens[at]) ? beside(at + step, step) : (tokens[at]?.value ?? '');
  const [before, next] = [beside(i - 2, -1), beside(i + 2, 1)];
  const [whole, decimals] = [tokens[i - 1]!.value, tokens[i + 1]!.value];
  if (decimals === '0') return false;
  // Many put SUM around a single value, but not around a number.
  const isAlone = commas === 1 && !(before === '(' && next === ')');
  if (isLocal && isAlone && /^SUM(?:PRODUCT)?$/.test(name)) return true;
  if (most && commas >= most && /[-+*/^%<>=]/.test(before + next)) return true;
  // Nobody multiplies by 1, or writes 05 for 5.
  const isFactor = /^[*/]$/.test(before);
  if (decimals[0] === '0') return isFactor || /^[*/]$/.test(next);
  return isFactor && (/^[01]$/.test(whole) || next === '%');
}

/** What was typed, with the signs that files have. */
export function withFileSigns(typed: string, env: Env): string {
  const isUsual = hasDecimalCommas(env);
  const tokens = tokenize(withoutGroups(typed, env));
  const brackets = bracketsOf(tokens);
  const isLocal = isUsual || brackets.some(({ sign, semicolons }) => sign !== '{' && semicolons);
  return tokens
    .map(({ value }, i) => {
      const around = brackets[i]!;
      if (!/^[,;]$/.test(value) || around.sign === '{') return value;
      if (value === ';') return ',';
      const [before, behind] = [tokens[i - 1], tokens[i + 1]];
      const isBetween = before?.type === tokenTypes.NUMBER && behind?.type === tokenTypes.NUMBER;
      if (!isBetween || before.value.includes('.')) return around.semicolons ? ';' : ','; // which stands for nothing there
      if (!isBeforeDecimals(tokens, i, around, isLocal)) return ',';
      around.commas--;
      // Where points stand before decimals, 500,000 has groups.
      return !isLocal && /^\d{3}(?!\d)/.test(behind.value) && before.value !== '0' ? '' : '.';
    })
    .join('');
}
