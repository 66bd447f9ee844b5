export type Fields = Record<string, unknown>;

/** The fields of a value that came from outside; none unless it is an object. */
export const fields = (value: unknown): Fields =>
  typeof value === 'object' && value !== null ? (value as Fields) : {};
