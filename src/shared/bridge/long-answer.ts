import { runsOf } from '../runs.ts';
import { TextDecoder, TextEncoder } from '../web.ts';

/** Texts up to some ten thousand characters are written and read several times as fast as one of millions. */
export const ITEMS_A_LINE = 100;
const LINE_FEED = 10;

/**
 * An answer with a list so long that making it in one go would hold up the program, and holding it would take more memory
 * than the rest of it. Its lines go ahead, some at a time, and the list is back in its place when the page gets the answer.
 */
export class LongAnswer<T extends object> {
  constructor(
    readonly rest: Partial<T>,
    readonly list: keyof T & string,
    /** Each holds some of the items. They may be made when their turn comes. */
    readonly lines: Iterable<Uint8Array>,
  ) {}
}

const encoder = new TextEncoder();
const decoder = new TextDecoder('utf-8');

export const lineOf = (items: readonly unknown[]): Uint8Array => encoder.encode(`${JSON.stringify(items)}\n`);

export function* linesOf(items: Iterable<unknown>): Generator<Uint8Array> {
  for (const run of runsOf(items, ITEMS_A_LINE)) yield lineOf(run);
}

/** The items of one or more lines. */
export function itemsOf(lines: Uint8Array): unknown[] {
  const items: unknown[] = [];
  for (let start = 0; start < lines.length; ) {
    const end = lines.indexOf(LINE_FEED, start);
    items.push(...JSON.parse(decoder.decode(lines.subarray(start, end))));
    start = end + 1;
  }
  return items;
}
