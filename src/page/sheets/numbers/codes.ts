/** Number formats as texts: which code an id stands for, and what a code says without being applied. */
import type { BookEnv } from '../types.ts';
import { type Comparison, compare } from './compare.ts';

const ACCOUNT = (unit: string, decimals: string, dash: string) =>
  `_(${unit}* #,##0${decimals}_);_(${unit}* \\(#,##0${decimals}\\);_(${unit}* "-"${dash}_);_(@_)`;
/** A day that has no code of its own stands before its month, as everywhere else in the window, in every language. */
export const DAY_FMT = 'dd/mm/yyyy';

const BUILTIN_FMT = new Map<number, string>([
  [1, '0'],
  [2, '0.00'],
  [3, '#,##0'],
  [4, '#,##0.00'],
  [5, '"$"#,##0_);\\("$"#,##0\\)'],
  [6, '"$"#,##0_);[Red]\\("$"#,##0\\)'],
  [7, '"$"#,##0.00_);\\("$"#,##0.00\\)'],
  [8, '"$"#,##0.00_);[Red]\\("$"#,##0.00\\)'],
  [9, '0%'],
  [10, '0.00%'],
  [11, '0.00E+00'],
  [12, '# ?/?'],
  [13, '# ??/??'],
  [14, DAY_FMT],
  [15, 'd-mmm-yy'],
  [16, 'd-mmm'],
  [17, 'mmm-yy'],
  [18, 'h:mm AM/PM'],
  [19, 'h:mm:ss AM/PM'],
  [20, 'h:mm'],
  [21, 'h:mm:ss'],
  [22, `${DAY_FMT} h:mm`],
  [37, '#,##0 ;(#,##0)'],
  [38, '#,##0 ;[Red](#,##0)'],
  [39, '#,##0.00;(#,##0.00)'],
  [40, '#,##0.00;[Red](#,##0.00)'],
  [41, ACCOUNT('', '', '')],
  [42, ACCOUNT('"$"', '', '')],
  [43, ACCOUNT('', '.00', '??')],
  [44, ACCOUNT('"$"', '.00', '??')],
  [45, 'mm:ss'],
  [46, '[h]:mm:ss'],
  [47, 'mmss.0'],
  [48, '##0.0E+0'],
  [49, '@'],
]);
// East Asian dates.
for (const [first, last] of [
  [27, 36],
  [50, 58],
] as const)
  for (let id = first; id <= last; id++) BUILTIN_FMT.set(id, DAY_FMT);
/**
 * From here on, money with its sign. No workbook has so many formats; it gives these numbers of its own when it's saved.
 */
export const MONEY_FMTS = 30_000;
/** Those that no single character stands for. */
const LONG_SIGNS = ['Rp', 'R$'];
/** Without decimals; the next one is with them. */
export const moneyFmt = (sign: string): number =>
  MONEY_FMTS + 2 * (LONG_SIGNS.includes(sign) ? LONG_SIGNS.indexOf(sign) : sign.charCodeAt(0));

/** What an id means that the workbook itself doesn't define. */
export function builtinFmt(id: number): string {
  const sign = Math.floor((id - MONEY_FMTS) / 2);
  const money = sign < 0 ? '' : (LONG_SIGNS[sign] ?? String.fromCharCode(sign));
  if (/\p{Sc}|Rp/u.test(money)) return `"${money}"#,##0${id % 2 ? '.00' : ''}`;
  return BUILTIN_FMT.get(id) ?? 'General';
}

/** Charts store the usual dates, which have no code of their own, as Americans write them. */
export const chartFmt = (code: string): string => code.replace(/^m\/d\/yy(?:yy)?(?=$| h:mm$)/, DAY_FMT);

/** Quoted texts, escaped characters, and what stands in brackets. */
const LITERAL = /"[^"]*"?|\\.?|\[[^\]]*\]?/gs;

/** What a code says by its letters and signs alone. */
export const withoutLiterals = (code: string): string => code.replace(LITERAL, '');

/** The sections for positive numbers, negative ones, zero and texts. */
export function splitFmt(code: string): string[] {
  const sections = [''];
  let from = 0;
  const add = (text: string) => {
    const [rest, ...next] = text.split(';');
    sections[sections.length - 1] += rest!;
    sections.push(...next);
  };
  for (const { 0: literal, index } of code.matchAll(LITERAL)) {
    add(code.slice(from, index));
    sections[sections.length - 1] += literal;
    from = index + literal.length;
  }
  add(code.slice(from));
  return sections;
}

const CONDITION = /\[(<=|>=|<>|<|>|=)\s*(-?[\d.]+(?:e[+-]?\d+)?)\]/i;
/** For which numbers a section is, as in "[<=100]". */
export function conditionOf(section = ''): { operator: Comparison; limit: number } | null {
  const [, operator, limit] = CONDITION.exec(section) ?? [];
  return operator ? { operator: operator as Comparison, limit: Number(limit) } : null;
}
/** Undefined for a section without a condition. */
function holds(section: string | undefined, value: number): boolean | undefined {
  const condition = conditionOf(section);
  return condition ? compare(condition.operator, value, condition.limit) : undefined;
}

export function pickSection(sections: string[], value: number | string): string | undefined {
  if (typeof value === 'string')
    return sections.length >= 4 ? sections[3] : sections.find(section => section.includes('@'));
  const [first, second] = [holds(sections[0], value), holds(sections[1], value)];
  if (first !== undefined || second !== undefined) {
    if (first) return sections[0];
    if (second) return sections[1];
    if (first === undefined) return sections[0];
    return sections[second === undefined ? 1 : 2] ?? sections.at(-1);
  }
  if (value > 0 || sections.length === 1) return sections[0];
  return sections[value < 0 ? 1 : 2] ?? sections[0];
}

const NAMED_COLOR = new Map([
  ['black', '#000000'],
  ['blue', '#0000FF'],
  ['cyan', '#00FFFF'],
  ['green', '#00FF00'],
  ['magenta', '#FF00FF'],
  ['red', '#FF0000'],
  ['white', '#FFFFFF'],
  ['yellow', '#FFFF00'],
]);
const COLOR = /\[(?:(black|blue|cyan|green|magenta|red|white|yellow)|color\s*(\d{1,2}))\]/i;

/** The colour that a format gives a value, as in "[Red]". */
export function fmtColor(code: string, value: number | string, env: Pick<BookEnv, 'indexed'>): string | null {
  if (!code.includes('[')) return null;
  const [, name, number] = COLOR.exec(pickSection(splitFmt(code), value) ?? '') ?? [];
  if (name) return NAMED_COLOR.get(name.toLowerCase())!;
  const color = number && env.indexed[Number(number) + 7];
  return color ? `#${color}` : null;
}

const NO_DATE_PART = /"[^"]*"?|\\.?|\[(?!(?:h+|m+|s+)\])[^\]]*\]?|[_*].?/gis;

export const isDateFmt = (code: string): boolean =>
  code !== 'General' && code !== '@' && /[dmyhs]/i.test(code.replace(NO_DATE_PART, ''));
/** Whether a cell shows a time without a day. */
export function isTimeFmt(code: string): boolean {
  const parts = code.replace(NO_DATE_PART, '');
  return /[hs]/i.test(parts) && !/[dy]/i.test(parts);
}
