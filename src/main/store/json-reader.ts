const QUOTE = 0x22;
const BACKSLASH = 0x5c;
const COMMA = 0x2c;
const COLON = 0x3a;
const OPEN_LIST = 0x5b;
const CLOSE_LIST = 0x5d;
const OPEN_OBJECT = 0x7b;
const CLOSE_OBJECT = 0x7d;

/**
 * Walks JSON as it lies on disk and gives out its values one by one. A file may so be larger than the longest string,
 * and the bytes of a value can be kept and written again as they are.
 *
 * After each step of `members` or `items` the reader stands before a value, which the caller takes in one of the
 * other ways before the next step.
 */
export class JsonReader {
  #at = 0;

  constructor(readonly source: Buffer) {}

  /** The keys of the object that follows. */
  *members(): Generator<string, void> {
    this.#expect(OPEN_OBJECT);
    if (this.#take(CLOSE_OBJECT)) return;
    do {
      const key = this.value();
      if (typeof key !== 'string') throw new SyntaxError('A key must be a text');
      this.#expect(COLON);
      yield key;
    } while (this.#take(COMMA));
    this.#expect(CLOSE_OBJECT);
  }

  /** One step for each item of the list that follows. */
  *items(): Generator<void, void> {
    this.#expect(OPEN_LIST);
    if (this.#take(CLOSE_LIST)) return;
    do yield;
    while (this.#take(COMMA));
    this.#expect(CLOSE_LIST);
  }

  /** The items of the list that follows, several at a time, as they stand between its brackets. */
  *runs(maxItems: number, maxBytes: number): Generator<Buffer, void> {
    let start = 0;
    let end = 0;
    let count = 0;
    for (const _ of this.items()) {
      const from = this.#skip();
      if (count === 0) start = from;
      end = this.#at;
      count++;
      if (count < maxItems && end - start < maxBytes) continue;
      yield this.source.subarray(start, end);
      count = 0;
    }
    if (count) yield this.source.subarray(start, end);
  }

  value(): unknown {
    return JSON.parse(this.bytes().toString());
  }

  bytes(): Buffer {
    const start = this.#skip();
    return this.source.subarray(start, this.#at);
  }

  /** Goes behind the value that follows, unchecked but for its end, and answers where it starts. */
  #skip(): number {
    const start = this.#next();
    const { source } = this;
    let at = start;
    let depth = 0;
    do {
      const byte = source[at++];
      if (byte === undefined) throw new SyntaxError('The file ends inside a value');
      if (byte === QUOTE) {
        while (at < source.length && source[at] !== QUOTE) at += source[at] === BACKSLASH ? 2 : 1;
        at++;
      } else if (byte === OPEN_OBJECT || byte === OPEN_LIST) depth++;
      else if (byte === CLOSE_OBJECT || byte === CLOSE_LIST) depth--;
      else if (depth === 0) while (!endsPlainValue(source[at])) at++;
    } while (depth > 0);
    this.#at = at;
    return start;
  }

  /** Nothing but blanks may follow the value. */
  end(): void {
    if (this.#next() < this.source.length) throw new SyntaxError('More than one value');
  }

  #next(): number {
    // Tab, line feed, carriage return, blank.
    while (this.#at < this.source.length && this.source[this.#at]! <= 0x20) this.#at++;
    return this.#at;
  }

  #take(byte: number): boolean {
    if (this.source[this.#next()] !== byte) return false;
    this.#at++;
    return true;
  }

  #expect(byte: number): void {
    if (!this.#take(byte)) throw new SyntaxError(`Expected ${String.fromCharCode(byte)} at byte ${this.#at}`);
  }
}

/** Numbers, true, false and null end before one of these. */
const endsPlainValue = (next: number | undefined): boolean =>
  next === undefined || next === COMMA || next === CLOSE_OBJECT || next === CLOSE_LIST || next <= 0x20;
