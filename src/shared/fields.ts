export type Fields = Record<string, unknown>;

/** The fields of a value that came from outside; none unless it is an object. */
export const fields = (value: unknown): Fields =>
  typeof value === 'object' && value !== null ? (value as Fields) : {};

/** An argument that has to be a text. Anything else ends the call before something is stored. */
export function asText(value: unknown): string {
  if (typeof value !== 'string') throw new TypeError('a text was expected');
  return value;
}
export const asTexts = (value: unknown): string[] => (Array.isArray(value) ? value.map(asText) : []);
