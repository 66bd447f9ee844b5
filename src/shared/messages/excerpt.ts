import { shorten } from '../cut.ts';

/** More than anybody reads in a quote, a pin or a list, all of which carry it a second time. */
const MOST_SIGNS = 300;

/** The beginning of a message, for whatever only points to it. */
export const excerptOf = (text: string): string => shorten(text, MOST_SIGNS);
