/** More than anybody reads in a quote, a pin or a list, all of which carry it a second time. */
const MOST_SIGNS = 300;

/** The first signs of a text; an emoji stays whole. */
export const firstSigns = (text: string, count: number): string =>
  text.slice(0, count).replace(/[\uD800-\uDBFF]$/, '');

/** The beginning of a message, for whatever only points to it. */
export const excerptOf = (text: string): string =>
  text.length > MOST_SIGNS ? `${firstSigns(text, MOST_SIGNS)}…` : text;
