/** Texts of both halves: the languages, the keys, and how a text gets its values. */
import type app from '../../locales/en/app.json';
import type calls from '../../locales/en/calls.json';
import type chat from '../../locales/en/chat.json';
import type composer from '../../locales/en/composer.json';
import type messages from '../../locales/en/messages.json';
import type panel from '../../locales/en/panel.json';
import type settings from '../../locales/en/settings.json';
import type shell from '../../locales/en/shell.json';

export const LOCALES = ['vi', 'en', 'pt', 'th', 'id'] as const;
export type Locale = (typeof LOCALES)[number];
export const isLocale = (value: unknown): value is Locale => LOCALES.includes(value as Locale);

type Dictionary = typeof app &
  typeof shell &
  typeof settings &
  typeof messages &
  typeof chat &
  typeof composer &
  typeof panel &
  typeof calls;
export type TextKey = keyof Dictionary;

export type Dicts = Partial<Record<string, Record<string, string>>>;

/** The text of a key, else the English one, else the key itself. Values enter literally and unescaped. */
export function lookUp(
  dicts: Dicts,
  locale: string,
  key: string,
  values: Record<string, unknown> = {},
): string {
  let text = dicts[locale]?.[key] ?? dicts.en?.[key] ?? key;
  for (const [name, value] of Object.entries(values))
    text = text.replaceAll(`{{${name}}}`, () => String(value));
  return text;
}
