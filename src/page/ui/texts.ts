import type { Talvero } from '../../shared/bridge/index.ts';
import { type Dicts, isLocale, LOCALES, type Locale, lookUp, type TextKey } from '../../shared/texts.ts';
import { recall, remember } from './storage.ts';

/** The language chosen in the browser demo. */
const STORED = 'talvero-locale';

function demoLocale(): Locale {
  const stored = recall(STORED);
  const wanted = stored ?? navigator.language.slice(0, 2).toLowerCase();
  return isLocale(wanted) ? wanted : 'en';
}

/** The demo has no back end to ask, and the first screen needs its texts at once. */
function demoDictionary(locale: Locale): Record<string, string> {
  try {
    const request = new XMLHttpRequest();
    request.open('GET', `locales/${locale}.json`, false);
    request.send();
    return request.status === 0 || request.status === 200 ? JSON.parse(request.responseText) : {};
  } catch {
    return {};
  }
}

const bridge = (globalThis as { talvero?: Talvero }).talvero;
const data: { locale: string; dicts: Dicts } = bridge?.getLocaleData() ?? {
  locale: demoLocale(),
  dicts: Object.fromEntries(LOCALES.map(locale => [locale, demoDictionary(locale)])),
};

/** The interface language of this page load; a change loads the page again. */
export const currentLocale = data.locale;
/** The same, but the day comes before the month in English, too, as in every date of the interface. */
export const dateLocale = currentLocale === 'en' ? 'en-GB' : currentLocale;

/** The text of a key in the user's language. Values are not escaped: `html` does that. */
export const t = (key: TextKey, values?: Record<string, unknown>): string =>
  lookUp(data.dicts, currentLocale, key, values);

/** For what colleagues with another language may have written. */
export const inAllLanguages = (key: TextKey): string[] =>
  Object.keys(data.dicts).map(locale => lookUp(data.dicts, locale, key));

/** For keys made at run time, such as an error code behind its family; falls back to the key. */
export const textOf = (key: string, values?: Record<string, unknown>): string => t(key as TextKey, values);

/** The same for codes that may be newer than the texts. */
export function textOr(key: string, otherwise: string, values?: Record<string, unknown>): string {
  const text = textOf(key, values);
  return text === key ? otherwise : text;
}

export async function setLocale(code: string) {
  if (!isLocale(code)) return;
  if (bridge) await bridge.setLocale(code);
  else remember(STORED, code);
  location.reload();
}
