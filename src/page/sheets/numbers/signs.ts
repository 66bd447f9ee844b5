/** The signs that a language has in its numbers. */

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
