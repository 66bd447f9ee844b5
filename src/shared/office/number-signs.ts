/** The signs that a language has in its numbers. */
import { amountIn, otherSign } from './notation.ts';

export interface Language {
  /** Without one, numbers are as programs write them. */
  locale?: string;
  /** What stands before decimals, whatever the language. */
  decimal?: string | undefined;
}
/** Between groups, and before decimals. */
export type Signs = readonly [group: string, decimal: string];

export const hasDecimalCommas = ({ locale = '', decimal }: Language): boolean =>
  decimal ? decimal === ',' : ['vi', 'pt', 'id'].includes(locale);
export const signsIn = (language: Language): Signs => (hasDecimalCommas(language) ? ['.', ','] : [',', '.']);

/** A number without groups as the language writes it. */
export const inLanguage = (digits: string, language: Language): string =>
  digits.replace('.', signsIn(language)[1]);

/** The same as programs write it. With the signs of another language, it's no number then. */
export const fromLanguage = (text: string, language: Language): string =>
  hasDecimalCommas(language) ? text.replace(/[.,]/g, otherSign) : text;

/** The text of a number from a program that may have had another language; days and times are as they were. */
export function asWrittenHere(text: string, value: number, language: Language): string {
  const [digits = ''] = /\d[\d.,]*/.exec(text) ?? [];
  const size = Math.abs(value) * (text.includes('%') ? 100 : 1);
  const [group] = signsIn(language);
  const { v = Number.NaN } = amountIn(digits, { decimal: group }) ?? {};
  return Math.abs(v - size) < 1 ? text.replace(/(?<=\d)[.,](?=\d)/g, otherSign) : text;
}
