/** Numbers under codes that are made of digits, such as "#,##0.0#" or "000-00-0000". */

import { keptAt } from '../../../shared/maps.ts';
import type { Signs } from '../../../shared/office/number-signs.ts';
import { conditionOf, isDateFmt, pickSection, splitFmt } from './codes.ts';
import { formatFraction } from './fractions.ts';
import { fmtGeneral } from './general.ts';

/** A piece of text, or the place of a digit: 0, # or ?. */
type Part = { text: string } | { digit: string };

interface Section {
  /** Before the point and behind it. Without digits there is only text. */
  whole: Part[];
  decimals: Part[];
  hasPoint: boolean;
  isGrouped: boolean;
  /** By how many places the number is moved: percent signs enlarge it, commas at the end make it smaller. */
  shift: number;
  /** The whole number stands in the place of the first "digit". */
  isGeneral: boolean;
}

const TOKENS = /"([^"]*)"?|\\(.)|\[\$([^\]-]*)[^\]]*\]|\[[^\]]*\]|_(.)|\*(.)|(general)|([\s\S])/giu;

/** Null for codes of another kind: dates, fractions, exponents and texts. */
function read(code: string): Section | null {
  const section: Section = {
    whole: [],
    decimals: [],
    hasPoint: false,
    isGrouped: false,
    shift: 0,
    isGeneral: false,
  };
  let commas = 0;
  let hasDigit = false;
  for (const [, quoted, escaped, unit, room, , general, sign] of code.matchAll(TOKENS)) {
    const parts = section.hasPoint ? section.decimals : section.whole;
    const text = quoted ?? escaped ?? unit ?? (room && ' ');
    if (text) parts.push({ text });
    else if (general) {
      section.isGeneral = true;
      parts.push({ digit: '#' });
    } else if (!sign) continue;
    else if ('0#?'.includes(sign)) {
      // A comma between digits groups them.
      if (commas && !section.hasPoint) section.isGrouped = true;
      commas = 0;
      hasDigit = true;
      parts.push({ digit: sign });
    } else if (sign === ',' && hasDigit) commas++;
    else if (sign === '.' && !section.hasPoint) {
      section.hasPoint = true;
      section.shift -= 3 * commas;
      commas = 0;
    } else if (/[@/[]/.test(sign) || (/e/i.test(sign) && hasDigit)) return null;
    else {
      if (sign === '%') section.shift += 2;
      parts.push({ text: sign });
    }
  }
  section.shift -= 3 * commas;
  return section;
}

interface Code {
  sections: string[];
  known: Map<string, Section | null>;
}
const MOST_CODES = 1000;
const codes = new Map<string, Code>();

export function formatDigits(value: number, text: string, signs: Signs): string | null {
  if (!Number.isFinite(value)) return null;
  if (codes.size > MOST_CODES) codes.clear();
  const { sections, known } = keptAt(codes, text, () => ({ sections: splitFmt(text), known: new Map() }));
  const source = pickSection(sections, value) ?? '';
  const section = keptAt(known, source, () => (isDateFmt(source) ? null : read(source)));
  const written = section ? write(section, Math.abs(value), signs) : formatFraction(Math.abs(value), source);
  if (written === null) return null;
  const { digits, all } = typeof written === 'string' ? { digits: written, all: written } : written;
  // A number that is rounded to nothing has no minus.
  return value < 0 && /[1-9]/.test(digits.split('/')[0]!) && !isForNegative(sections, source)
    ? `-${all}`
    : all;
}

/** Such a section writes the minus itself, or leaves it out on purpose. */
function isForNegative(sections: string[], section: string): boolean {
  const [first, second, own] = [sections[0], sections[1], section].map(conditionOf);
  if (!first && !second) return sections.length > 1;
  if (own) return /^<=?$/.test(own.operator) && own.limit <= 0;
  return !!first?.operator.startsWith('>') && first.limit === 0;
}

/** The number as a whole, and all of its digits. */
function write(
  { whole, decimals, isGrouped, shift, isGeneral }: Section,
  size: number,
  [group, decimal]: Signs,
) {
  const written = (parts: Part[], digits = '') =>
    parts.map(part => ('text' in part ? part.text : digits)).join('');
  if (isGeneral) {
    const digits = fmtGeneral(size).replace('.', decimal);
    return { digits, all: written(whole, digits) };
  }
  const places = decimals.filter(isDigit).length;
  if (!places && !whole.some(isDigit))
    return { digits: String(size), all: written(whole) + written(decimals) };
  const digits = decimalDigits(size, places + shift).padStart(places + 1, '0');
  const point = digits.length - places;
  const before = digits.slice(0, point).replace(/^0+/, '');
  return {
    digits,
    all:
      writeWhole(whole, before, isGrouped ? group : '') +
      writeDecimals(decimals, digits.slice(point), decimal),
  };
}
const isDigit = (part: Part) => 'digit' in part;

/** From the point to the left; the first place takes all digits that are left. */
function writeWhole(parts: Part[], digits: string, group: string): string {
  let result = '';
  let [left, count, open] = [digits.length, 0, parts.filter(isDigit).length];
  const put = (digit: string) => {
    if (group && count && count % 3 === 0) result = (digit === ' ' ? ' ' : group) + result;
    result = digit + result;
    count++;
  };
  for (const part of parts.toReversed()) {
    if ('text' in part) {
      result = part.text + result;
      continue;
    }
    open--;
    if (left > 0) put(digits[--left]!);
    else if (part.digit !== '#') put(part.digit === '0' ? '0' : ' ');
    while (!open && left > 0) put(digits[--left]!);
  }
  return parts.some(isDigit) ? result : result + digits;
}

/** With their sign, unless none of the digits is seen. */
function writeDecimals(parts: Part[], digits: string, decimal: string): string {
  const zeros = /0*$/.exec(digits)!.index;
  let [result, at, hasDigits] = ['', 0, false];
  for (const part of parts)
    if ('text' in part) result += part.text;
    else {
      const digit = digits[at]!;
      const shown = at++ < zeros || part.digit === '0' ? digit : part.digit === '?' ? ' ' : '';
      if (shown) hasDigits = true;
      result += shown;
    }
  return hasDigits ? decimal + result : result;
}

/** All digits of a number up to so many decimals, rounded as it's written and not as a processor holds it. */
function decimalDigits(size: number, places: number): string {
  const [mantissa, exponent] = size.toExponential(14).split('e');
  const digits = mantissa!.replace('.', '');
  const kept = Number(exponent) + 1 + places;
  if (!size || kept < 0) return '0';
  if (kept >= digits.length) return digits + '0'.repeat(kept - digits.length);
  return String(Number(digits.slice(0, kept)) + Number(digits[kept]! >= '5'));
}
