/**
 * Finds the blocks of deflated bytes. Each has codes of its own and refers to the 32 KB before it at most, so it can be
 * copied to wherever the same text stands before it.
 */

export interface Block {
  /** Where it begins, in bits. */
  bit: number;
  /** How many unpacked bytes come before it. */
  start: number;
  /** What couldn't be compressed stands in it as it is, from the next whole byte on. */
  isStored: boolean;
}
/** Bits in front of each: whether it's the last one, and how it's written. */
export const HEAD = 3;

/** How far back a block may refer, in unpacked bytes. */
export const REACH = 32_768;

/** In their order, with one more for the end of the last. */
export function findBlocks(packed: Uint8Array): Block[] {
  const reader = new BlockReader(packed);
  const blocks: Block[] = [];
  while (!reader.isAtEnd) blocks.push(reader.next());
  return [...blocks, { bit: reader.bit, start: reader.start, isStored: false }];
}

const damaged = () => new Error('damaged');

class BlockReader {
  isAtEnd = false;
  bit = 0;
  start = 0;
  constructor(private readonly packed: Uint8Array) {}

  /** Answers the block that begins here, and goes to its end. */
  next(): Block {
    const { bit, start } = this;
    this.isAtEnd = this.take(1) === 1;
    const kind = this.take(2);
    if (kind === 0) {
      this.bit = wholeByte(this.bit);
      const length = this.take(16);
      this.bit += 16 + length * 8;
      this.start += length;
    } else if (kind === 1) this.passText(...fixedCodes());
    else if (kind === 2) this.passText(...this.readCodes());
    else throw damaged();
    if (this.bit > this.packed.length * 8) throw damaged();
    return { bit, start, isStored: kind === 0 };
  }

  private take(count: number): number {
    const value = bitsAt(this.packed, this.bit) & ((1 << count) - 1);
    this.bit += count;
    return value;
  }

  private readCodes(): [texts: Codes, distances: Codes] {
    const texts = this.take(5) + 257;
    const all = texts + this.take(5) + 1;
    // The lengths of the codes are written in codes themselves.
    const own = new Array<number>(ORDER.length).fill(0);
    for (let i = 0, count = this.take(4) + 4; i < count; i++) own[ORDER[i]!] = this.take(3);
    const codes = codesOf(own, symbol => symbol << 8);
    const lengths: number[] = [];
    while (lengths.length < all) {
      const code = codes[bitsAt(this.packed, this.bit) & (codes.length - 1)]!;
      if (!code) throw damaged();
      this.bit += code & 15;
      const symbol = code >> 8;
      if (symbol < 16) lengths.push(symbol);
      else {
        const repeated = symbol === 16 ? lengths.at(-1)! : 0;
        const times = symbol === 16 ? 3 + this.take(2) : symbol === 17 ? 3 + this.take(3) : 11 + this.take(7);
        for (let i = 0; i < times; i++) lengths.push(repeated);
      }
    }
    return [codesOf(lengths.slice(0, texts), textMeaning), codesOf(lengths.slice(texts), distanceMeaning)];
  }

  /** Only how long everything is matters. */
  private passText(texts: Codes, distances: Codes) {
    const { packed } = this;
    const [anyText, anyDistance, end] = [texts.length - 1, distances.length - 1, packed.length * 8];
    let { bit, start } = this;
    for (;;) {
      const bits = bitsAt(packed, bit);
      const code = texts[bits & anyText]!;
      const length = code & 15;
      bit += length;
      if (code & LETTER) {
        start++;
        continue;
      }
      if (code & END) break;
      const more = (code >> 4) & 15;
      start += (code >> 8) + ((bits >>> length) & ((1 << more) - 1));
      bit += more;
      const distance = distances[bitsAt(packed, bit) & anyDistance]!;
      if (!code || !distance || bit > end) throw damaged();
      bit += (distance & 15) + (distance >> 4);
    }
    this.bit = bit;
    this.start = start;
  }
}

/** The first bit of a byte, from here on. */
export const wholeByte = (bit: number): number => (bit + 7) & ~7;

/** At least the next 25 bits. */
export const bitsAt = (bytes: Uint8Array, bit: number): number => {
  const at = bit >>> 3;
  return (bytes[at]! | (bytes[at + 1]! << 8) | (bytes[at + 2]! << 16) | (bytes[at + 3]! << 24)) >>> (bit & 7);
};

/**
 * What the next bits begin with, by their value; 0 where nothing begins so. The lowest four bits tell how long the code
 * is, the next four how many bits belong to it besides. Above them stands its meaning.
 */
type Codes = Uint32Array;

function codesOf(lengths: number[], meaning: (symbol: number) => number): Codes {
  const longest = Math.max(1, ...lengths);
  const codes = new Uint32Array(1 << longest);
  for (let length = 1, code = 0; length <= longest; length++, code <<= 1)
    for (let symbol = lengths.indexOf(length); symbol >= 0; symbol = lengths.indexOf(length, symbol + 1)) {
      // Codes begin with their highest bit, all else with its lowest.
      let at = 0;
      for (let bit = 0; bit < length; bit++) at |= ((code >> bit) & 1) << (length - 1 - bit);
      for (; at < codes.length; at += 1 << length) codes[at] = length | meaning(symbol);
      code++;
    }
  return codes;
}

const ORDER = [16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15];

const LETTER = 1 << 20;
const END = 1 << 21;
/** How many bits follow the symbols from 257 on, which repeat a text, and its length. */
const LENGTH_BITS = [0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3, 4, 4, 4, 4, 5, 5, 5, 5, 0];
const LENGTHS = LENGTH_BITS.map((_, i) =>
  i === 28 ? 258 : LENGTH_BITS.slice(0, i).reduce((sum, bits) => sum + 2 ** bits, 3),
);
function textMeaning(symbol: number): number {
  if (symbol <= 256) return symbol < 256 ? LETTER : END;
  return ((LENGTHS[symbol - 257] ?? 0) << 8) | ((LENGTH_BITS[symbol - 257] ?? 0) << 4);
}
const distanceMeaning = (symbol: number) => Math.max(0, (symbol >> 1) - 1) << 4;

const fixedCodes = (): [Codes, Codes] => [
  codesOf(
    Array.from({ length: 288 }, (_, i) => (i < 144 ? 8 : i < 256 ? 9 : i < 280 ? 7 : 8)),
    textMeaning,
  ),
  codesOf(new Array(30).fill(5), distanceMeaning),
];
