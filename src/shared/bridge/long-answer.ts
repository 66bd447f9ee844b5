import { TextDecoder, TextEncoder, yieldNow } from '../web.ts';

/** Texts up to some ten thousand characters are written and read several times as fast as one of millions. */
const ITEMS_A_LINE = 100;
/** Between two turns of the event loop. */
const ITEMS_AT_ONCE = 2_000;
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

  add(items: readonly unknown[]): void {
    for (let at = 0; at < items.length; at += ITEMS_A_LINE)
      this.#lines.push(this.#encoder.encode(`${JSON.stringify(items.slice(at, at + ITEMS_A_LINE))}\n`));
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

export async function toLongAnswer<T extends object>(
  answer: T,
  list: keyof T & string,
): Promise<LongAnswer<T>> {
  const { [list]: items, ...rest } = answer as T & Record<string, unknown[]>;
  const lines = new Lines();
  for (let at = 0; at < items.length; at += ITEMS_AT_ONCE) {
    lines.add(items.slice(at, at + ITEMS_AT_ONCE));
    if (at) await yieldNow();
  }
  return new LongAnswer<T>(rest as Partial<T>, list, lines.bytes());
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
