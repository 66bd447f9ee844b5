/**
 * Lets page modules run without a page, with English texts. They read their texts while they are loaded, so a test
 * imports this file first and them with `await import(…)`.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { LOCALES } from '../../src/shared/texts.ts';

const textsOf = (locale: string) =>
  Object.assign(
    {},
    ...readdirSync(`locales/${locale}`).map(area =>
      JSON.parse(readFileSync(`locales/${locale}/${area}`, 'utf8')),
    ),
  );
const dicts = Object.fromEntries(LOCALES.map(locale => [locale, textsOf(locale)]));
Object.assign(globalThis, {
  talvero: { getLocaleData: () => ({ locale: 'en', dicts }), remember: async () => {} },
  document: { documentElement: { dataset: {} } }, // where the page looks for the user's pictures
});
