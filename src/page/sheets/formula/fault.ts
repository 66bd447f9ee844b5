export type FormulaFault = 'blank' | 'open' | 'semicolon' | 'decimal' | 'sheet' | 'function' | 'signs';

const WORD = String.raw`[\p{L}_\\$][\p{L}\p{M}\p{N}_.\\?$]*`;
const COLUMNS = String.raw`\[(?:'.|[^'[\]]|\[(?:'.|[^'[\]])*\])*\]`;
/** The first that matches counts. */
const TOKENS = {
  text: /"(?:[^"]|"")*"/y,
  list: /\{[^{}]*\}/y,
  /** The name of a sheet, or of several, perhaps in another workbook. */
  sheet: new RegExp(String.raw`(?:\[[^[\]]*\])?(?:'(?:[^']|'')+'|${WORD}(?::${WORD})?)?!`, 'uy'),
  error: /#(?:[A-Z][A-Z_]*[?!]|N\/A|DIV\/0!)/y,
  call: new RegExp(String.raw`(${WORD})\s*\(`, 'uy'),
  word: new RegExp(`${WORD}(?:${COLUMNS})?`, 'uy'),
  columns: new RegExp(COLUMNS, 'uy'),
  number: /(?:\d+(?:\.\d*)?|\.\d+)(?:e[-+]?\d+)?/iy,
  operator: /<=|>=|<>|[-+*/^&=<>:]/y,
  sign: /[\s\S]/y,
} as const;
type Kind = keyof typeof TOKENS;

const CELL = /^\$?[a-z]{1,3}\$?\d+$/i;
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

/**
 * Why a formula, given without "=", would make other programs take the workbook for damaged, or not know it; null when
 * they only may find fault with what it says. Files part arguments by commas, and decimals by points, whatever the
 * language.
 */
export function formulaFault(formula: string): FormulaFault | null {
  // A text or a list without an end hides what is behind it.
  if (!/[\p{L}\p{N}#"'([{]/u.test(formula)) return 'blank';
  const open: ('call' | 'brackets')[] = [];
  let at = 0;
  /** What stands before: nothing that could be calculated, a value, or a place. */
  let before: 'none' | 'value' | 'place' | 'name' = 'none';
  let isBlank = false;
  let last: { kind: Kind; text: string } = { kind: 'sign', text: '' };
  while (at < formula.length) {
    const { kind, text } = next(formula, at);
    at += text.length;
    const isSign = kind === 'sign';
    if (isSign && !text.trim()) {
      isBlank = true;
      continue;
    }
    if (isSign && /["'{}[\]]/.test(text)) return 'open';
    if (isSign && text === ';') return 'semicolon';
    if (text === '!') return 'sheet';
    if (isSign && text === ')') {
      const inner = open.pop();
      if (!inner) return 'open';
      if (before === 'none' && (inner === 'brackets' || last.kind === 'operator')) return 'signs';
      before = 'place';
    } else if (isSign && text === ',') {
      const isDecimal = last.kind === 'number' && /^\d/.test(formula.slice(at));
      if (!open.length) return isDecimal ? 'decimal' : 'signs';
      if (before === 'none' && (open.at(-1) === 'brackets' || last.kind === 'operator')) return 'signs';
      before = 'none';
    } else if (isSign && text === '%') {
      if (before === 'none') return 'signs';
    } else if (kind === 'operator') {
      if (before === 'none' && !/^[-+]$/.test(text)) return 'signs';
      before = 'none';
    } else if (kind === 'columns' || (isSign && text !== '(')) return 'signs';
    else {
      // Between two places, a blank means the cells that both have.
      if (before === 'name' && isBlank && (kind === 'sheet' || kind === 'number')) return 'sheet';
      if (before !== 'none' && !(isBlank && before !== 'value' && !['number', 'text', 'list'].includes(kind)))
        return 'signs';
      before = 'none';
      if (kind === 'call' || isSign) open.push(isSign ? 'brackets' : 'call');
      else if (kind === 'word') before = CELL.test(text) ? 'place' : 'name';
      else if (kind !== 'sheet') before = 'value';
      if (kind === 'call' && PORTUGUESE.has(text.replace(/\s*\($/, '').toUpperCase())) return 'function';
    }
    last = { kind, text };
    isBlank = false;
  }
  if (open.length) return 'open';
  return before === 'none' ? 'signs' : null;
}

function next(formula: string, at: number): { kind: Kind; text: string } {
  for (const [kind, pattern] of Object.entries(TOKENS) as [Kind, RegExp][]) {
    pattern.lastIndex = at;
    const found = pattern.exec(formula);
    if (found) return { kind, text: found[0] };
  }
  throw new Error('unreachable');
}
