import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Dicts, isLocale, LOCALES, type Locale, lookUp, type TextKey } from '../../shared/texts.ts';

/** Gives a text in the user's language. */
export type Translate = (key: TextKey, values?: Record<string, unknown>) => string;

/** The joined dictionaries of the build; a missing or damaged one stops the start. */
export const readDictionaries = (folder: string): Record<Locale, Record<string, string>> =>
  Object.fromEntries(
    LOCALES.map(locale => [locale, JSON.parse(readFileSync(join(folder, `${locale}.json`), 'utf8'))]),
  ) as Record<Locale, Record<string, string>>;

/** The interface language for a system's locale code, such as "pt-BR". */
export function systemLocale(code: string): Locale {
  const language = code.slice(0, 2).toLowerCase();
  return isLocale(language) ? language : 'en';
}

/** The back end's texts. */
export class I18n {
  constructor(
    public locale: Locale,
    private readonly dicts: Dicts,
  ) {}

  setLocale(locale: Locale) {
    this.locale = locale;
  }

  readonly t: Translate = (key, values) => lookUp(this.dicts, this.locale, key, values);

  getDicts() {
    return this.dicts;
  }
}
