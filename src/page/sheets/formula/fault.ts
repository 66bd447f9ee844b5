import { isRange, isWhitespace, parse, type Token, tokenTypes } from '@borgar/fx/xlsx';
import { decodeRange, inRange } from '../reader/references.ts';
import type { CellRef } from '../types.ts';
import { LEDGER } from './ledger.ts';
import { tokensOf } from './parse.ts';
import { type Bracket, bracketsOf } from './texts.ts';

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
  for (const [i, around] of bracketsOf(tokens).entries()) {
    const fault = faultAt(tokens, i, around);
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

/** A formula with the brackets that are missing at its end, if nothing else is wrong with it. */
export function closed(formula: string): string {
  const whole = formula + ')'.repeat(Math.max(0, openIn(tokensOf(formula), '(', ')')));
  return formulaFault(whole) ? formula : whole;
}

/** They only ask where a cell is, or choose one of many. */
export const ASKS_PLACE = /^(?:ROWS?|COLUMNS?|OFFSET|INDEX|CELL|AREAS|ISFORMULA|FORMULATEXT)$/;
/** Whether the formula of a cell reads that cell: no program finds a result then. */
export function readsItself(formula: string, { r, c }: CellRef): boolean {
  const tokens = tokensOf(formula);
  const brackets = bracketsOf(tokens);
  return tokens.some((token, i) => {
    const range = isRange(token) && !token.value.includes('!') && decodeRange(token.value);
    return range && inRange(range, r, c) && !ASKS_PLACE.test(brackets[i]!.name);
  });
}

/** Whether a function lacks some of its values, or has two in place of one: other programs don't take that. */
export const hasWrongValues = (formula: string): boolean =>
  bracketsOf(tokensOf(formula)).some(({ name, commas }) => {
    const { takes = [], repeats = 0, least = 0 } = LEDGER.get(name) ?? {};
    const isSingle = takes.length === 1 && !repeats && takes[0] !== 'numbers';
    return commas + 1 < least || (isSingle && commas > 0);
  });

const openIn = (tokens: Token[], opening: string, closing: string): number =>
  tokens.reduce((open, { value }) => open + Number(value === opening) - Number(value === closing), 0);

function faultAt(tokens: Token[], i: number, { sign, name }: Bracket): FormulaFault | null {
  const { type, value, unterminated } = tokens[i]!;
  const [last, next] = [tokens[i - 1], tokens[i + 1]];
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
      const isCut = isWhitespace(last) && tokens[i - 2]?.type === tokenTypes.REF_NAMED;
      return value.includes('!') && (isCut || /^\d/.test(value)) ? 'sheet' : null;
    }
    case tokenTypes.REF_NAMED:
      return NAME.test(value) ? null : 'signs';
    case tokenTypes.REF_STRUCT:
      return value.startsWith('[') ? 'signs' : null;
  }
  if (/^[,;]$/.test(value) && sign !== '{') {
    if (value === ';') return 'semicolon';
    const isDecimal = !name && [last, next].every(side => side?.type === tokenTypes.NUMBER);
    if (isDecimal || !sign) return isDecimal ? 'decimal' : 'signs';
  }
  return /^[@#]$/.test(value) ? 'signs' : null;
}
