/** Makes all cells of an OpenDocument spreadsheet readable for Excel, which else takes the workbook for damaged. */
import type { WorkBook } from '@e965/xlsx';
import { cut } from '../../../shared/cut.ts';
import { storedName } from '../../../shared/office/function-names.ts';
import { LONGEST_TEXT } from '../../../shared/office/limits.ts';

const QUOTED = `'(?:[^']|'')*'`;
const CELL = String.raw`\$?[A-Z]{1,3}\$?\d{1,7}`;
/** The spreadsheet library has turned what stands alone in a formula; of the rest each token is looked at. */
const TOKENS = new RegExp(
  [
    `"(?:[^"]|"")*"`,
    String.raw`\[(?:${QUOTED}|[^\]'])*\]`,
    String.raw`#[A-Z/\d]+[!?]?`,
    String.raw`${CELL}(?![\p{L}\p{N}_.(])`,
    String.raw`[\p{L}_][\p{L}\p{N}_.]*\s*\(?`,
  ].join('|'),
  'gu',
);
const IS_CELL = new RegExp(`^${CELL}$`);
/** A cell, a whole column or a whole row, perhaps of another sheet. */
const PLACE = new RegExp(String.raw`^(?:\$?(${QUOTED}|[^.'$[\]#:]+))?\.?(${CELL}|\$?[A-Z]{1,3}|\$?\d{1,7})$`);

/** A place in Excel's words; nothing for one that it can't say, as in another file. */
function placeOf(text: string): string | undefined {
  const [first, last, ...more] = text.split(/:(?=(?:[^']*'[^']*')*[^']*$)/);
  const [from, to] = [PLACE.exec(first!.trimEnd()), last === undefined ? null : PLACE.exec(last)];
  if (!from || more.length || (last !== undefined && !to) || (to?.[1] && to[1] !== from[1])) return;
  const sheet = from[1]?.startsWith("'") ? from[1] : from[1] && `'${from[1]}'`;
  return `${sheet ? `${sheet}!` : ''}${from[2]}${to ? `:${to[2]}` : ''}`;
}

/** Null for a formula that Excel has no words for. */
export function excelFormula(formula: string, names: ReadonlySet<string>): string | null {
  let isKnown = true;
  const turned = formula.replace(/^(?:oooc|msoxl):=/, '').replace(TOKENS, token => {
    if (token.startsWith('[')) {
      const place = placeOf(token.slice(1, -1));
      isKnown &&= !!place;
      return place ?? '';
    }
    // The library takes a semicolon in a text for one between arguments.
    if (token.startsWith('"')) isKnown &&= !/[,;]/.test(token);
    else if (token.endsWith('(')) {
      const name = token.slice(0, -1).trim();
      isKnown &&= !name.startsWith('ORG.');
      return `${storedName(name)}(`;
    } else if (!token.startsWith('#') && !IS_CELL.test(token)) isKnown &&= names.has(token.trim());
    return token;
  });
  return isKnown && !/[[\]]/.test(turned.replace(/"(?:[^"]|"")*"/g, '')) ? turned : null;
}

/** As the spreadsheet library writes it. */
const VALUE_ERROR = { t: 'e', v: 0x0f, w: '#VALUE!' };

/** A formula that can't be calculated any more leaves the value that it had. */
export function turnCells(book: WorkBook): void {
  const names = new Set(['TRUE', 'FALSE', ...(book.Workbook?.Names ?? []).map(({ Name }) => Name)]);
  for (const sheet of Object.values(book.Sheets))
    for (const [place, cell] of Object.entries(sheet)) {
      if (place.startsWith('!')) continue;
      if (cell.t === 's') cell.v = cut(String(cell.v), LONGEST_TEXT);
      // The library takes errors for 0. "#FMT" is a number that its format can't show.
      if (cell.t === 'n' && /^(?:#(?!FMT$)\p{Lu}|Err:\d)/u.test(cell.w)) Object.assign(cell, VALUE_ERROR);
      if (!cell.f) continue;
      const formula = excelFormula(cell.f, names);
      if (formula !== null) cell.f = formula;
      else {
        delete cell.f;
        delete cell.F;
      }
    }
}
