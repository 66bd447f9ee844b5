import { isRange, isWhitespace, parse, type Token, tokenTypes } from '@borgar/fx/xlsx';
import { decodeRange, inRange } from '../reader/references.ts';
import type { CellRef } from '../types.ts';
import { LEDGER } from './ledger.ts';
import { tokensOf } from './parse.ts';
import { asWritten, hasSemicolons, isInList } from './texts.ts';

export type FormulaFault =
  'blank' | 'long' | 'open' | 'semicolon' | 'decimal' | 'sheet' | 'function' | 'signs';

/** Of the office's languages, one has functions of its own. */
const PORTUGUESE = new Set(
  [
    'ABRANGE AGORA ANO ARRED ARREDONDAR.PARA.BAIXO ARREDONDAR.PARA.CIMA CONCATENAR CONT.NÚM CONT.SE CONT.SES CONT.VALORES',
    'CONTAR CONTAR.SE CONTAR.SE.S CONTAR.VAL CONTAR.VAZIO CORRESP DATA DESLOC DIA DIATRABALHO DIATRABALHOTOTAL DIREITA E',
    'ESCOLHER ESQUERDA FIMMÊS HOJE HORA ÍNDICE INDIRETO LOCALIZAR MAIOR MAIÚSCULA MÁXIMO MED MÉDIA MÉDIASE MÊS MENOR MÍNIMO',
    'MINÚSCULA MINUTO NÃO NÚM.CARACT OU PARTE PGTO PROC PROCH PROCURAR PROCV PROCX SE SEERRO SEGUNDO SES SOMA SOMARPRODUTO',
    'SOMASE SOMASES SUBSTITUIR TEXTO TIRAR TRUNCAR VALOR',
  ].flatMap(line => line.split(' ')),
);

/** Other programs refuse longer formulas. */
const LONGEST = 8192;
/** They also take fewer signs in a name than the tokenizer. */
const NAME = /^(?:[^!]*!)?[\p{L}_\\][\p{L}\p{M}\p{N}_.\\?]*$/u;

/**
 * Why a formula, given without "=", would make other programs take the workbook for damaged, or not know it; null when
 * they only may find fault with what it says. Files part arguments by commas, and decimals by points, whatever the
 * language.
 */
export function formulaFault(formula: string): FormulaFault | null {
  if (!/[\p{L}\p{N}#"'([{]/u.test(formula)) return 'blank';
  if (formula.length > LONGEST) return 'long';
  const tokens = tokensOf(formula);
  for (const [i, token] of tokens.entries()) {
    const fault = faultOf(token, tokens.slice(0, i), tokens[i + 1]);
    if (fault) return fault;
  }
  if (openIn(tokens, '(', ')') || openIn(tokens, '{', '}')) return 'open';
  try {
    parse(tokens);
    return null;
  } catch {
    return 'signs';
  }
}

/**
 * What can mean only one thing is put right: the brackets that are missing at the end, and outside of functions 1,5, and 500,000
 * where a point stands before decimals.
 */
export function righted(formula: string, hasDecimalCommas: boolean): string {
  const tokens = tokensOf(formula);
  const signs = tokens.map((token, i) => {
    const next = tokens[i + 1];
    const isComma = faultOf(token, tokens.slice(0, i), next) === 'decimal';
    if (!isComma) return token.value;
    const mayBeAmount = /^\d{3}(?!\d)/.test(next!.value) && tokens[i - 1]!.value !== '0'; // such as 500,000
    return !mayBeAmount ? '.' : hasDecimalCommas ? ',' : '';
  });
  const whole = signs.join('') + ')'.repeat(Math.max(0, openIn(tokens, '(', ')')));
  return formulaFault(whole) ? formula : whole;
}

/** The bracket that was opened last, and the name of the function whose values stand in it. */
function openedLast(before: Token[]): { at: number; name: string } {
  let open = 0;
  const at = before.findLastIndex(({ value }) => {
    open += Number(value === '(') - Number(value === ')');
    return open > 0;
  });
  const last = before.slice(0, Math.max(0, at)).findLast(token => !isWhitespace(token));
  const isCalled = last?.type === tokenTypes.FUNCTION || last?.type === tokenTypes.REF_NAMED;
  return { at, name: isCalled ? asWritten(last.value).toUpperCase() : '' };
}

/** They only ask where a cell is, or choose one of many. */
export const ASKS_PLACE = /^(?:ROWS?|COLUMNS?|OFFSET|INDEX|CELL|AREAS|ISFORMULA|FORMULATEXT)$/;
/** Whether the formula of a cell reads that cell: no program finds a result then. */
export function readsItself(formula: string, { r, c }: CellRef): boolean {
  const tokens = tokensOf(formula);
  return tokens.some((token, i) => {
    const range = isRange(token) && !token.value.includes('!') && decodeRange(token.value);
    return range && inRange(range, r, c) && !ASKS_PLACE.test(openedLast(tokens.slice(0, i)).name);
  });
}

/**
 * What's wrong with a comma in a typed formula that may not mean what it's taken for. In MAX(A1*0,95,5) it stands before
 * decimals, and in MAX(A1*2,5) for whoever writes all numbers so, but not in ROUND(A1/3,2), even if somebody goes on there
 * with semicolons.
 */
export function unclearComma(formula: string, hasDecimalCommas: boolean): 'decimal' | 'semicolon' | null {
  // A blank behind a comma tells.
  const tokens = tokensOf(formula).filter(
    (token, i, all) => !isWhitespace(token) || all[i - 1]!.value === ',',
  );
  const isLocal = hasSemicolons(tokens);
  const opened = tokens.map((_, i) => openedLast(tokens.slice(0, i)));
  const countBeside = (i: number, sign: string) =>
    tokens.filter((token, k) => token.value === sign && opened[k]!.at === opened[i]!.at).length;
  const found = tokens.findIndex(({ value }, i) => {
    const around = tokens.slice(Math.max(0, i - 2), i + 3).map(token => token.value);
    const [before = '', whole = '', , decimals = '', next = ''] = around;
    const { name } = opened[i]!;
    if (value !== ',' || !name || !/^-?\d+$/.test(whole) || !/^\d+$/.test(decimals)) return false;
    const { repeats = 0, takes = [] } = LEDGER.get(name) ?? {};
    const isList = repeats > 0 || takes.at(-1) === 'numbers'; // MEDIAN takes as many as SUM
    const most = isList ? 0 : takes.length; // 0 where that isn't known
    if (isLocal) return decimals.endsWith('000') || (most > 1 && !countBeside(i, ';'));
    if (decimals === '0') return false;
    if (most && countBeside(i, ',') >= most && /[-+*/^%<>=]/.test(before + next)) return true;
    const isFactor = /^[*/]$/.test(before);
    if (!isFactor && !/^[*/]$/.test(next)) return false;
    // Nobody multiplies by 1, or writes 05 for 5.
    const isPart = isFactor && (/^-?[01]$/.test(whole) || next === '%');
    return isPart || decimals.startsWith('0') || (hasDecimalCommas && isList && !decimals.endsWith('0'));
  });
  if (found < 0) return null;
  // SUM and INT have enough with one value, which is parted from nothing.
  const { repeats, takes } = LEDGER.get(opened[found]!.name) ?? {};
  const isEnough = !!repeats || takes?.length === 1;
  return isEnough && !isLocal && countBeside(found, ',') === 1 ? 'decimal' : 'semicolon';
}

const openIn = (tokens: Token[], opening: string, closing: string): number =>
  tokens.reduce((open, { value }) => open + Number(value === opening) - Number(value === closing), 0);

function faultOf({ type, value, unterminated }: Token, before: Token[], next?: Token): FormulaFault | null {
  const last = before.at(-1);
  if (next?.value === '(' && PORTUGUESE.has(value.toUpperCase())) return 'function';
  switch (type) {
    case tokenTypes.STRING:
      return unterminated ? 'open' : null;
    case tokenTypes.UNKNOWN:
      return /["'[\]]/.test(value) ? 'open' : 'signs';
    case tokenTypes.CONTEXT:
    case tokenTypes.CONTEXT_QUOTE:
      return 'sheet';
    case tokenTypes.REF_RANGE:
    case tokenTypes.REF_BEAM: {
      const isCut = isWhitespace(last) && before.at(-2)?.type === tokenTypes.REF_NAMED;
      return value.includes('!') && (isCut || /^\d/.test(value)) ? 'sheet' : null;
    }
    case tokenTypes.REF_NAMED:
      return NAME.test(value) ? null : 'signs';
    case tokenTypes.REF_STRUCT:
      return value.startsWith('[') ? 'signs' : null;
  }
  if (/^[,;]$/.test(value) && !isInList(before)) {
    if (value === ';') return 'semicolon';
    const { at, name } = openedLast(before);
    const isDecimal = !name && [last, next].every(side => side?.type === tokenTypes.NUMBER);
    if (isDecimal || at < 0) return isDecimal ? 'decimal' : 'signs';
  }
  return /^[@#]$/.test(value) ? 'signs' : null;
}
