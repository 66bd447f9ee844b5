/** Texts of both halves: the languages, the keys, and how a text gets its values. */
import type assistant from '../../locales/en/assistant.json';
import type calendar from '../../locales/en/calendar.json';
import type calls from '../../locales/en/calls.json';
import type chat from '../../locales/en/chat.json';
import type documents from '../../locales/en/documents.json';
import type jira from '../../locales/en/jira.json';
import type notes from '../../locales/en/notes.json';
import type settings from '../../locales/en/settings.json';
import type shares from '../../locales/en/shares.json';
import type shell from '../../locales/en/shell.json';
import type tasks from '../../locales/en/tasks.json';
import type today from '../../locales/en/today.json';

export const LOCALES = ['vi', 'en', 'pt', 'th', 'id'] as const;
export type Locale = (typeof LOCALES)[number];
export const isLocale = (value: unknown): value is Locale => LOCALES.includes(value as Locale);

type Dictionary = typeof assistant &
  typeof calendar &
  typeof calls &
  typeof chat &
  typeof documents &
  typeof jira &
  typeof notes &
  typeof settings &
  typeof shares &
  typeof shell &
  typeof tasks &
  typeof today;
export type TextKey = keyof Dictionary;

export type Dicts = Partial<Record<string, Record<string, string>>>;

/**
 * "{{name}}", or "{{count:file|files}}" for a number with the word that fits it; "{{count?file|files}}" is the word alone,
 * where the number stands apart.
 */
const PLACE = /\{\{(\w+)(?:([:?])([^|}]*)\|([^}]*))?\}\}/g;

/** The text of a key, else the English one, else the key itself. Values enter literally and unescaped. */
export function lookUp(
  dicts: Dicts,
  locale: string,
  key: string,
  values: Record<string, unknown> = {},
): string {
  const text = dicts[locale]?.[key] ?? dicts.en?.[key] ?? key;
  return text.replace(PLACE, (place, name: string, sign?: string, one?: string, many?: string) => {
    if (!Object.hasOwn(values, name)) return place;
    const value = String(values[name]);
    const word = value === '1' ? one : many;
    return sign ? (sign === '?' ? word! : `${value} ${word}`) : value;
  });
}
