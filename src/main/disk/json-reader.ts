import { transcode } from 'node:buffer';
import { fstatSync, readSync } from 'node:fs';

const QUOTE = 0x22;
const BACKSLASH = 0x5c;
const COMMA = 0x2c;
const COLON = 0x3a;
const OPEN_LIST = 0x5b;
const CLOSE_LIST = 0x5d;
const OPEN_OBJECT = 0x7b;
const CLOSE_OBJECT = 0x7d;

const PIECE_BYTES = 2 ** 30;
/** How the records begin that this program writes. */
const NEXT_RECORD = Buffer.from(',{"id":"');

/** `toString()` alone takes several times as long for a text with accents, but reads a damaged one, too. */
export function fastText(utf8: Buffer): string {
  try {
    return transcode(utf8, 'utf8', 'utf16le').toString('utf16le');
  } catch {
    return utf8.toString();
  }
}

/** Items of a list, with the bytes between its brackets that they were made from. */
export interface Run {
  json: Buffer;
  items: unknown[];
}

/**
 * Walks a JSON file and gives out its values one by one. It is read in pieces, so it may be larger than the longest
 * buffer or string, and the bytes of a value can be kept and written again as they are.
 *
 * After each step of `members` or `items` the reader stands before a value, which the caller takes in one of the
 * other ways before the next step.
 */
export class JsonReader {
  readonly #file: number = -1;
  readonly #pieceBytes: number = 0;
  /** What was read and is still needed. */
  #bytes: Buffer = Buffer.alloc(0);
  #isAll = false;
  #at = 0;
  /** The value that is being taken begins here; what lies before is dropped when more is read. */
  #from = 0;

  /** Takes a file that the caller opens and closes, or its bytes. */
  constructor(source: number | Buffer, pieceBytes = PIECE_BYTES) {
    if (typeof source === 'number') {
      this.#file = source;
      this.#pieceBytes = Math.min(pieceBytes, fstatSync(source).size + 1);
    } else {
      this.#bytes = source;
      this.#isAll = true;
    }
  }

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

  /** The items of the list that follows, about so many bytes at a time. */
  *runs(bytes: number): Generator<Run, void> {
    this.#expect(OPEN_LIST);
    if (this.#take(CLOSE_LIST)) return;
    do {
      this.#next();
      this.#from = this.#at;
      yield this.#leap(bytes) ?? this.#walk(bytes);
    } while (this.#take(COMMA));
    this.#expect(CLOSE_LIST);
  }

  isObject(): boolean {
    return this.#next() === OPEN_OBJECT;
  }

  value(): unknown {
    return JSON.parse(this.bytes().toString());
  }

  bytes(): Buffer {
    this.#next();
    this.#from = this.#at;
    this.#skip();
    const bytes = this.#bytes.subarray(this.#from, this.#at);
    this.#from = this.#at;
    return bytes;
  }

  /** Nothing but blanks may follow the value. */
  end(): void {
    if (this.#next() !== undefined) throw new SyntaxError('More than one value');
  }

  /**
   * Goes to where a record seems to begin, without a look at each byte. What lies between are whole items exactly when
   * it can be read as a list; else it was a thing inside a record, or the list is shorter.
   */
  #leap(bytes: number): Run | undefined {
    while (!this.#isAll && this.#bytes.length - this.#at < 2 * bytes) this.#more();
    const end = this.#bytes.subarray(0, this.#at + 2 * bytes).indexOf(NEXT_RECORD, this.#at + bytes);
    if (end < 0) return;
    const json = this.#bytes.subarray(this.#at, end);
    try {
      const items = JSON.parse(`[${fastText(json)}]`);
      this.#at = end;
      return { json, items };
    } catch {
      return;
    }
  }

  #walk(bytes: number): Run {
    let length = 0;
    for (;;) {
      this.#skip();
      length = this.#at - this.#from;
      if (length >= bytes || this.#next() !== COMMA) break;
      this.#at++;
      this.#next();
    }
    const json = this.#bytes.subarray(this.#from, this.#from + length);
    return { json, items: listOf(json) };
  }

  /** Goes behind the value that begins here, unchecked but for its end. */
  #skip(): void {
    for (;;) {
      const end = endOfValue(this.#bytes, this.#at);
      // A number that ends with the bytes may go on.
      if (end && (this.#isAll || end < this.#bytes.length)) {
        this.#at = end;
        return;
      }
      if (this.#isAll) throw new SyntaxError('The file ends inside a value');
      this.#more();
    }
  }

  #more(): void {
    const rest = this.#bytes.subarray(this.#from);
    // Twice as much each time, or a long value would be walked through again for every piece.
    const bytes = Buffer.allocUnsafe(rest.length + Math.max(rest.length, this.#pieceBytes));
    rest.copy(bytes);
    const count = readSync(this.#file, bytes, rest.length, bytes.length - rest.length, null);
    this.#isAll = count === 0;
    this.#bytes = bytes.subarray(0, rest.length + count);
    this.#at -= this.#from;
    this.#from = 0;
  }

  /** The next byte that isn't blank; none at the end of the file. */
  #next(): number | undefined {
    for (;;) {
      // Tab, line feed, carriage return, blank.
      while (this.#at < this.#bytes.length && this.#bytes[this.#at]! <= 0x20) this.#at++;
      if (this.#at < this.#bytes.length || this.#isAll) return this.#bytes[this.#at];
      this.#more();
    }
  }

  #take(byte: number): boolean {
    if (this.#next() !== byte) return false;
    this.#at++;
    return true;
  }

  #expect(byte: number): void {
    if (!this.#take(byte)) throw new SyntaxError(`Expected ${String.fromCharCode(byte)}`);
  }
}

const listOf = (json: Buffer): unknown[] => JSON.parse(`[${json}]`);

/** Where the value ends that begins at a place; 0 when the bytes end before it does. */
function endOfValue(bytes: Buffer, start: number): number {
  let at = start;
  let depth = 0;
  do {
    const byte = bytes[at++];
    if (byte === undefined) return 0;
    if (byte === QUOTE) {
      while (at < bytes.length && bytes[at] !== QUOTE) at += bytes[at] === BACKSLASH ? 2 : 1;
      if (at++ >= bytes.length) return 0;
    } else if (byte === OPEN_OBJECT || byte === OPEN_LIST) depth++;
    else if (byte === CLOSE_OBJECT || byte === CLOSE_LIST) depth--;
    else if (depth === 0) while (!endsPlainValue(bytes[at])) at++;
  } while (depth > 0);
  return at;
}

/** Numbers, true, false and null end before one of these. */
const endsPlainValue = (next: number | undefined): boolean =>
  next === undefined || next === COMMA || next === CLOSE_OBJECT || next === CLOSE_LIST || next <= 0x20;
