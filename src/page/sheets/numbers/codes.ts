/** Number formats as texts: what a code says without being applied. */
import type { BookEnv } from '../types.ts';
import { type Comparison, compare } from './compare.ts';
import { DAY_FMT } from './format-ids.ts';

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
