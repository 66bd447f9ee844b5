/**
 * Formulas with the signs of the window: as in its cells, 16.825 is sixteen thousand where commas stand before decimals, and semicolons
 * part values there. Files have points before decimals, and commas between values.
 */
import { isWhitespace, tokenize, tokenTypes } from '@borgar/fx/xlsx';
import { hasDecimalCommas, type Language } from '../../../shared/office/number-signs.ts';
import { withoutGroups } from '../numbers/amounts.ts';
import type { Env } from '../numbers/typed.ts';
import { LEDGER } from './ledger.ts';
import { tokensOf } from './parse.ts';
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
/** Whether nothing has to be parted there. Many put SUM around a single value, but nobody looks for the largest of one. */
const isEnough = ({ name, commas }: Bracket) =>
  commas === 1 && (mostIn(name) === 1 || /^SUM(?:PRODUCT)?$/.test(name));

/** These are the languages whose decimals have commas. */
const hasSemicolons = (brackets: Bracket[]) =>
  brackets.some(({ sign, semicolons }) => sign !== '{' && semicolons);

/** What was typed, with the signs that files have. A comma that can only stand before decimals does so in every window. */
export function withFileSigns(typed: string, env: Env): string {
  const isUsual = hasDecimalCommas(env);
  const tokens = tokenize(withoutGroups(typed, env));
  const brackets = bracketsOf(tokens);
  const isLocal = hasSemicolons(brackets);
  return tokens
    .map(({ value }, i) => {
      const around = brackets[i]!;
      if (!/^[,;]$/.test(value) || around.sign === '{') return value;
      if (value === ';') return ',';
      const [before, behind] = [tokens[i - 1], tokens[i + 1]];
      const isBetween = before?.type === tokenTypes.NUMBER && behind?.type === tokenTypes.NUMBER;
      if (!isBetween || before.value.includes('.')) return isLocal ? ';' : ','; // which stands for nothing there
      // Outside of functions, it can't part values, but where points stand before decimals, 500,000 has groups.
      const hasGroups = !isUsual && /^\d{3}(?!\d)/.test(behind.value) && before.value !== '0';
      if (!around.name && !isLocal && hasGroups) return '';
      return isLocal || !around.name || (isUsual && isEnough(around)) ? '.' : ',';
    })
    .join('');
}

/**
 * What's wrong with a comma in a typed formula that may not mean what it's taken for. In MAX(A1*0,95,5) it stands before
 * decimals, and in MAX(A1*2,5) for whoever writes all numbers so, but not in ROUND(A1/3,2), even if somebody goes on there
 * with semicolons.
 */
export function unclearComma(typed: string, env: Env): 'decimal' | 'semicolon' | null {
  const isUsual = hasDecimalCommas(env);
  // A blank behind a comma tells.
  const tokens = tokensOf(withoutGroups(typed, env)).filter(
    (token, i, all) => !isWhitespace(token) || all[i - 1]!.value === ',',
  );
  const brackets = bracketsOf(tokens);
  const isLocal = hasSemicolons(brackets);
  const found = tokens.findIndex(({ value }, i) => {
    const around = tokens.slice(Math.max(0, i - 2), i + 3).map(token => token.value);
    const [before = '', whole = '', , decimals = '', next = ''] = around;
    const { name, commas, semicolons } = brackets[i]!;
    if (value !== ',' || !name || !/^-?\d+$/.test(whole) || !/^\d+$/.test(decimals)) return false;
    const most = mostIn(name);
    if (isLocal) return decimals.endsWith('000') || (most > 1 && !semicolons);
    if (decimals === '0' || (isUsual && isEnough(brackets[i]!))) return false;
    if (most && commas >= most && /[-+*/^%<>=]/.test(before + next)) return true;
    const isFactor = /^[*/]$/.test(before);
    const mayBePart = isUsual && !most && !decimals.endsWith('000');
    if (!isFactor && !/^[*/]$/.test(next)) return mayBePart && commas === 1;
    // Nobody multiplies by 1, or writes 05 for 5.
    const isPart = isFactor && (/^-?[01]$/.test(whole) || next === '%');
    return isPart || decimals.startsWith('0') || mayBePart;
  });
  if (found < 0) return null;
  return !isLocal && isEnough(brackets[found]!) ? 'decimal' : 'semicolon';
}
