import { runsOf } from '../runs.ts';
import { TextDecoder, TextEncoder, yieldNow } from '../web.ts';

/** Texts up to some ten thousand characters are written and read several times as fast as one of millions. */
export const ITEMS_A_LINE = 100;
/** Between two turns of the event loop. */
const ITEMS_AT_ONCE = 1_000;
const LINE_FEED = 10;

/**
 * An answer with a list so long that it would hold up the program if it were written in one go. The list travels as lines
 * of JSON, each with some of its items, and is back in its place when the page gets the answer.
 */
export class LongAnswer<T extends object> {
  constructor(
    readonly rest: Partial<T>,
    readonly list: string,
    readonly lines: Uint8Array,
  ) {}
}

/** Collects the items of such a list. Each call takes a moment only if its items are few. */
export class Lines {
  readonly #encoder = new TextEncoder();
  readonly #lines: Uint8Array[] = [];

  add(items: Iterable<unknown>): void {
    for (const run of runsOf(items, ITEMS_A_LINE))
      this.#lines.push(this.#encoder.encode(`${JSON.stringify(run)}\n`));
  }

  bytes(): Uint8Array {
    const all = new Uint8Array(this.#lines.reduce((sum, line) => sum + line.length, 0));
    let end = 0;
    for (const line of this.#lines) {
      all.set(line, end);
      end += line.length;
    }
    return all;
  }
}

/** The items may be made one by one. */
export async function toLongAnswer<T extends object>(
  rest: Partial<T>,
  list: keyof T & string,
  items: Iterable<unknown>,
): Promise<LongAnswer<T>> {
  const lines = new Lines();
  for (const run of runsOf(items, ITEMS_AT_ONCE)) {
    lines.add(run);
    if (run.length === ITEMS_AT_ONCE) await yieldNow();
  }
  return new LongAnswer<T>(rest, list, lines.bytes());
}

export function readLongAnswer<T extends object>({ rest, list, lines }: LongAnswer<T>): T {
  const decoder = new TextDecoder();
  const items: unknown[] = [];
  for (let start = 0; start < lines.length; ) {
    const end = lines.indexOf(LINE_FEED, start);
    for (const item of JSON.parse(decoder.decode(lines.subarray(start, end)))) items.push(item);
    start = end + 1;
  }
  return { ...rest, [list]: items } as T;
}
