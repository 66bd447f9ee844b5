const HALF_CHARACTER = /[\ud800-\udbff]$/;

/** The beginning of a text, with so many UTF-16 units at most; an emoji stays whole. */
export const cut = (text: string, most: number): string => text.slice(0, most).replace(HALF_CHARACTER, '');

/** The same for a reader, who sees that something is missing. */
export const shorten = (text: string, most: number): string =>
  text.length > most ? `${cut(text, most - 1)}…` : text;
