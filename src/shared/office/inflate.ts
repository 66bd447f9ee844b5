/**
 * Unpacks deflated bytes all at once, twice as fast as the stream that browsers have, and tells where their blocks begin.
 * Each block has codes of its own and refers to the 32 KB before it at most, so it can be copied to wherever the same
 * text stands before it.
 */
import { grown } from './grown.ts';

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

export interface Inflated {
  bytes: Uint8Array;
  /** In their order, with one more for the end of the last. */
  blocks: Block[];
}

/** `size` is expected; it fails when the bytes are damaged or become more than `most`. */
export function inflate(packed: Uint8Array, size: number, most = size): Inflated {
  const inflater = new Inflater(packed, Math.min(size, most), most);
  const blocks: Block[] = [];
  while (!inflater.isAtEnd) blocks.push(inflater.next());
  return { bytes: inflater.bytes, blocks: [...blocks, inflater.place(false)] };
}

const damaged = () => new Error('damaged');
const LONGEST = 258;

class Inflater {
  isAtEnd = false;
  private bit = 0;
  private start = 0;
  private buffer: Uint8Array;
  constructor(
    private readonly packed: Uint8Array,
    size: number,
    private readonly most: number,
  ) {
    this.buffer = new Uint8Array(size + LONGEST);
  }

  get bytes(): Uint8Array {
    return this.buffer.subarray(0, this.start);
  }
  place(isStored: boolean): Block {
    return { bit: this.bit, start: this.start, isStored };
  }

  /** Unpacks the block that begins here. */
  next(): Block {
    const place = this.place(false);
    this.isAtEnd = this.take(1) === 1;
    const kind = this.take(2);
    if (kind === 0) this.copyStored();
    else if (kind === 1) this.unpack(...fixedCodes());
    else if (kind === 2) this.unpack(...this.readCodes());
    else throw damaged();
    if (this.bit > this.packed.length * 8 || this.start > this.most) throw damaged();
    return { ...place, isStored: kind === 0 };
  }

  private copyStored() {
    this.bit = wholeByte(this.bit);
    const length = this.take(16);
    const from = (this.bit >> 3) + 2; // behind the length written again
    if (this.start + length > this.buffer.length - LONGEST) this.grow();
    this.buffer.set(this.packed.subarray(from, from + length), this.start);
    this.start += length;
    this.bit = (from + length) * 8;
  }

  private grow() {
    if (this.buffer.length > this.most + LONGEST) throw damaged();
    this.buffer = grown(this.buffer, this.buffer.length + 65_536); // as much as a stored block holds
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
    const codes = codesOf(own, symbol => symbol << BASE);
    const lengths: number[] = [];
    while (lengths.length < all) {
      const code = codes[bitsAt(this.packed, this.bit) & (codes.length - 1)]!;
      if (!code) throw damaged();
      this.bit += code & 15;
      const symbol = code >> BASE;
      if (symbol < 16) lengths.push(symbol);
      else {
        const repeated = symbol === 16 ? lengths.at(-1)! : 0;
        const times = symbol === 16 ? 3 + this.take(2) : symbol === 17 ? 3 + this.take(3) : 11 + this.take(7);
        for (let i = 0; i < times; i++) lengths.push(repeated);
      }
    }
    return [codesOf(lengths.slice(0, texts), textMeaning), codesOf(lengths.slice(texts), distanceMeaning)];
  }

  private unpack(texts: Codes, distances: Codes) {
    const { packed } = this;
    const [anyText, anyDistance, end] = [texts.length - 1, distances.length - 1, packed.length * 8];
    let { buffer, bit, start } = this;
    let room = buffer.length - LONGEST;
    for (;;) {
      const bits = bitsAt(packed, bit);
      const code = texts[bits & anyText]!;
      bit += code & 15;
      if (start > room) {
        this.grow();
        buffer = this.buffer;
        room = buffer.length - LONGEST;
      }
      if (code & LETTER) {
        buffer[start++] = code >> BASE;
        continue;
      }
      if (code & END) break;
      const until = start + (code >> BASE) + ((bits >>> (code & 15)) & further(code));
      bit += (code >> 4) & 15;
      const distance = distances[bitsAt(packed, bit) & anyDistance]!;
      bit += distance & 15;
      let from = start - (distance >> BASE) - (bitsAt(packed, bit) & further(distance));
      bit += (distance >> 4) & 15;
      if (!code || !distance || from < 0 || bit > end) throw damaged();
      while (start < until) buffer[start++] = buffer[from++]!;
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
 * is, the next four how many bits behind it are to be added to the number that stands above them.
 */
type Codes = Uint32Array;
const BASE = 8;
const further = (code: number) => (1 << ((code >> 4) & 15)) - 1;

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

const LETTER = 1 << 28;
const END = 1 << 29;
/** Numbers are written as the least of their group, and so many bits more. */
const groups = (least: number, bits: number[]) =>
  bits.map(
    (more, i) => ((least + bits.slice(0, i).reduce((sum, bits) => sum + 2 ** bits, 0)) << BASE) | (more << 4),
  );
const LENGTHS = groups(3, [
  ...[0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3, 4, 4, 4, 4, 5, 5, 5, 5],
]).concat(LONGEST << BASE);
const DISTANCES = groups(
  1,
  Array.from({ length: 30 }, (_, i) => Math.max(0, (i >> 1) - 1)),
);
/** Letters, the end of the block, and lengths of what is repeated. */
const textMeaning = (symbol: number) =>
  symbol < 256 ? LETTER | (symbol << BASE) : symbol === 256 ? END : (LENGTHS[symbol - 257] ?? 0);
const distanceMeaning = (symbol: number) => DISTANCES[symbol] ?? 0;

const fixedCodes = (): [Codes, Codes] => [
  codesOf(
    Array.from({ length: 288 }, (_, i) => (i < 144 ? 8 : i < 256 ? 9 : i < 280 ? 7 : 8)),
    textMeaning,
  ),
  codesOf(new Array(30).fill(5), distanceMeaning),
];
