/** What a formula makes its result of. */
import { type AstExpression, parse, parseA1Ref, stringifyA1Ref } from '@borgar/fx/xlsx';
import { tokensOf } from '../formula/parse.ts';
import { asWritten } from '../formula/texts.ts';

interface Parts {
  /** Operators and functions. */
  steps: string[];
  /** Cells, and names of such. */
  read: string[];
}
type Arguments = readonly AstExpression[];

export const GIVES_DAY = /^(?:TODAY|NOW|DATE|EDATE|EOMONTH|WORKDAY)$/;
/** What only adds, or chooses. */
const ADDS =
  /^(?:[-+]|(?:SUM|AVERAGE|MAX|MIN)(?:IFS?)?|SUBTOTAL|MEDIAN|LARGE|SMALL|ABS|MOD|IF(?:S|ERROR|NA)?|CHOOSE|INDEX|[VHX]?LOOKUP|TIME)$/;

/** The arguments that functions give, or add up. All others tell which of them, when, or how many. */
const GIVEN: readonly [RegExp, (args: Arguments) => Arguments][] = [
  [GIVES_DAY, () => []],
  [/^(?:COUNT|X?MATCH|RANK)/, () => []],
  [/^(?:IF|CHOOSE)$/, args => args.slice(1)],
  [/^IFS$/, args => args.filter((_, i) => i % 2)],
  [/^(?:SUM|AVERAGE)IF$/, ([own, , other = own]) => [other!]],
  [/^(?:[A-Z]+IFS|LARGE|SMALL)$/, args => args.slice(0, 1)],
  [/^INDEX$/, ([table, , place]) => [columnOf(table!, place)]],
  [/^VLOOKUP$/, ([, table, place]) => [columnOf(table!, place)]],
  [/^HLOOKUP$/, args => args.slice(1, 2)],
  [/^XLOOKUP$/, args => args.slice(2, 4)],
  [/^LOOKUP$/, args => args.slice(-1)],
];
/** The whole table, where only another cell knows the column. */
function columnOf(table: AstExpression, place?: AstExpression): AstExpression {
  const found = table.type === 'ReferenceIdentifier' && parseA1Ref(table.value);
  if (!found || !('range' in found) || place?.type !== 'Literal') return table;
  const left = (found.range.left ?? 0) + Number(place.value) - 1;
  return { ...table, value: stringifyA1Ref({ ...found, range: { ...found.range, left, right: left } }) };
}

export function partsOf(formula: string): Parts {
  const parts: Parts = { steps: [], read: [] };
  const add = (node: AstExpression | null) => {
    if (!node || node.type === 'Literal') return; // some arguments are left out
    if (node.type === 'ReferenceIdentifier') parts.read.push(node.value);
    else if (node.type === 'CallExpression') {
      const name = asWritten(node.callee.name).toUpperCase();
      parts.steps.push(name);
      const [, given] = GIVEN.find(([names]) => names.test(name)) ?? [];
      for (const arg of given?.(node.arguments) ?? node.arguments) add(arg);
    } else {
      parts.steps.push('operator' in node ? node.operator : node.type);
      if ('arguments' in node) node.arguments.forEach(add);
    }
  };
  try {
    add(parse(tokensOf(formula)));
    return parts;
  } catch {
    return { steps: ['?'], read: [formula] }; // it isn't a formula, or one that is nested too deeply
  }
}
export const onlyAdds = (formula: string): boolean =>
  partsOf(formula).steps.every(step => ADDS.test(step) || GIVES_DAY.test(step));
