/**
 * Lets page modules run without a page, with English texts. They read their texts while they are loaded, so a test
 * imports this file first and them with `await import(…)`.
 */
import { readdirSync, readFileSync } from 'node:fs';

const texts = Object.assign(
  {},
  ...readdirSync('locales/en').map(area => JSON.parse(readFileSync(`locales/en/${area}`, 'utf8'))),
);
Object.assign(globalThis, {
  talvero: { getLocaleData: () => ({ locale: 'en', dicts: { en: texts } }), remember: async () => {} },
  document: { documentElement: { dataset: {} } }, // where the page looks for the user's pictures
});
