export type Fields = Record<string, unknown>;

/** The fields of a value that came from outside; none unless it is an object. */
export const fields = (value: unknown): Fields =>
  typeof value === 'object' && value !== null ? (value as Fields) : {};

/** The items of a value that came from outside; none unless it is a list. */
export const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** What a text says as JSON; undefined for one that is none. */
export function parsedJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

export const isText = (value: unknown): value is string => typeof value === 'string';

/** Every id made here has 36 characters, and another program may need a few more. */
const MAX_ID = 128;
/** Whether a value from outside can name a device, a group, a message or a thing in one. */
export const isId = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= MAX_ID;

/** A time that can be shown: what can't be breaks every list it is in. */
export const isTime = (value: unknown): value is number =>
  typeof value === 'number' && !Number.isNaN(new Date(value).getTime());

/** An argument that has to be a text. Anything else ends the call before something is stored. */
export function asText(value: unknown): string {
  if (typeof value !== 'string') throw new TypeError('a text was expected');
  return value;
}
export const asTexts = (value: unknown): string[] => (Array.isArray(value) ? value.map(asText) : []);

/** A text from outside, cut to its longest length; empty when it is none. */
export const plainText = (value: unknown, max?: number): string =>
  typeof value === 'string' ? value.slice(0, max) : '';
