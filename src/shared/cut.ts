const HALF_CHARACTER = /[\ud800-\udbff]$/;

/** The beginning of a text, with so many UTF-16 units at most; an emoji stays whole. */
export const cut = (text: string, most: number): string => text.slice(0, most).replace(HALF_CHARACTER, '');
