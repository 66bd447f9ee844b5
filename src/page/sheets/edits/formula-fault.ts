export type FormulaFault = 'blank' | 'open' | 'semicolon';

const OPENING: Record<string, string> = { '(': ')', '{': '}', '[': ']' };

/**
 * Why a formula, given without "=", would make other programs take the workbook for damaged; null when they only may
 * find fault with what it says. Files part arguments by commas, whatever the language.
 */
export function formulaFault(formula: string): FormulaFault | null {
  // Texts, quoted names of sheets, and names of columns with their escapes.
  const bare = formula.replace(/"[^"]*"|'[^']*'/g, '0').replace(/\[(?:'.|[^'[\]])*\]/g, '');
  if (!/[\p{L}\p{N}#]/u.test(bare)) return /["'([{]/.test(bare) ? 'open' : 'blank';
  if (/["']/.test(bare)) return 'open';
  const expected: string[] = [];
  for (const sign of bare) {
    if (OPENING[sign]) expected.push(OPENING[sign]);
    else if (')}]'.includes(sign) && expected.pop() !== sign) return 'open';
    else if (sign === ';' && expected.at(-1) !== '}') return 'semicolon';
  }
  return expected.length ? 'open' : null;
}
