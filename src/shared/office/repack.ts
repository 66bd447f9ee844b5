/** Changes little of a large part without compressing all of it again, which would take seconds. */
import { crc32 } from './crc32.ts';
import { grown } from './grown.ts';
import { type Block, bitsAt, HEAD, type Inflated, inflate, REACH, wholeByte } from './inflate.ts';
import { DEFLATED, type PackedPart, pack, type ZipEntry, ZipError } from './zip.ts';

export interface Splice {
  start: number;
  end: number;
  content: Uint8Array;
}

/** The bytes with some pieces replaced, which lie in their order and don't overlap. */
export class SplicedBytes {
  constructor(
    readonly bytes: Uint8Array,
    readonly splices: readonly Splice[],
  ) {}

  /** What it's now, piece by piece. */
  [Symbol.iterator]() {
    return this.between(0, this.bytes.length);
  }
  between(start: number, end: number): Generator<Uint8Array> {
    return joined(this.piecesBetween(start, end));
  }
  private *piecesBetween(start: number, end: number): Generator<Uint8Array> {
    let at = start;
    for (const splice of this.splices) {
      if (splice.start < start || splice.end > end) continue;
      yield this.bytes.subarray(at, splice.start);
      yield splice.content;
      at = splice.end;
    }
    yield this.bytes.subarray(at, end);
  }
}

const CHUNK = 64 * 1024;

/** Whoever packs them takes as long for a piece of ten bytes as for a thousand times as many. */
function* joined(pieces: Iterable<Uint8Array>): Generator<Uint8Array> {
  let chunk = new Uint8Array(CHUNK);
  let used = 0;
  for (const piece of pieces) {
    if (used && used + piece.length > CHUNK) {
      yield chunk.subarray(0, used);
      chunk = new Uint8Array(CHUNK);
      used = 0;
    }
    if (piece.length > CHUNK) yield piece;
    else {
      chunk.set(piece, used);
      used += piece.length;
    }
  }
  if (used) yield chunk.subarray(0, used);
}

/** A large part that is about to change, with what copying most of it needs. It's unpacked in one go: not on the page. */
export function openPart(entry: ZipEntry, most: number): Inflated {
  if (entry.isEncrypted) throw new ZipError('encrypted', entry.name);
  if (entry.size > most) throw new ZipError('tooBig', entry.name);
  if (entry.method !== DEFLATED) return { bytes: entry.packed, blocks: [] };
  return inflate(entry.packed, entry.size, most);
}

/** Packs the changed content of an entry. What lies far enough from the changes stays as it was packed. */
export async function repack(
  entry: ZipEntry,
  blocks: readonly Block[],
  content: SplicedBytes,
): Promise<PackedPart> {
  if (!blocks.length) return pack(entry, content);
  const result = new BlockWriter(entry.packed.length + SPARE);
  let kept = 0;
  for (const { from, to } of stretches(blocks, content.splices)) {
    result.copy(entry.packed, blocks.slice(kept, from + 1));
    const { packed } = await pack(entry, content.between(blocks[from]!.start, blocks[to]!.start));
    const own = inflate(packed, blocks[to]!.start - blocks[from]!.start, Number.POSITIVE_INFINITY).blocks;
    const last = own.at(-2)!.bit;
    if (to < blocks.length - 1) packed[last >> 3]! &= ~(1 << (last & 7)); // it no longer is
    result.copy(packed, own);
    kept = to;
  }
  result.copy(entry.packed, blocks.slice(kept));
  let [size, crc] = [0, 0];
  for (const piece of content) {
    size += piece.length;
    crc = crc32(piece, crc);
  }
  return { ...entry, size, crc, packed: result.bytes };
}

/** From which block to which one each change reaches. Blocks close behind a change may repeat what stood there. */
function stretches(blocks: readonly Block[], splices: readonly Splice[]) {
  const found: { from: number; to: number }[] = [];
  const end = blocks.length - 1;
  let from = 0;
  for (const splice of splices) {
    while (from < end - 1 && blocks[from + 1]!.start <= splice.start) from++;
    let to = from + 1;
    while (to < end && blocks[to]!.start < splice.end + REACH) to++;
    const before = found.at(-1);
    if (before && from <= before.to) before.to = Math.max(before.to, to);
    else found.push({ from, to });
  }
  return found;
}

const SPARE = 64 * 1024;

/** Writes blocks one behind the other, wherever in a byte they begin. */
class BlockWriter {
  private buffer: Uint8Array;
  private bit = 0;
  constructor(expected: number) {
    this.buffer = new Uint8Array(expected);
  }

  get bytes(): Uint8Array {
    return this.buffer.subarray(0, wholeByte(this.bit) >> 3);
  }

  /** The last of the blocks only tells where the one before it ends. */
  copy(source: Uint8Array, blocks: readonly Block[]) {
    for (let i = 0; i < blocks.length - 1; i++) {
      let { bit, isStored } = blocks[i]!;
      if (isStored) {
        this.copyBits(source, bit, bit + HEAD);
        this.bit = wholeByte(this.bit);
        bit = wholeByte(bit + HEAD);
      }
      this.copyBits(source, bit, blocks[i + 1]!.bit);
    }
  }

  private copyBits(source: Uint8Array, from: number, to: number) {
    const needed = wholeByte(this.bit + to - from) >> 3;
    if (needed > this.buffer.length) this.buffer = grown(this.buffer, needed);
    const { buffer } = this;
    let { bit } = this;
    let at = from;
    const take = (count: number) => {
      buffer[bit >> 3]! |= (bitsAt(source, at) & ((1 << count) - 1)) << (bit & 7);
      bit += count;
      at += count;
    };
    take(Math.min(wholeByte(bit) - bit, to - at));
    for (const shift = at & 7; at + 8 <= to; at += 8, bit += 8)
      buffer[bit >> 3] = (source[at >> 3]! | (source[(at >> 3) + 1]! << 8)) >> shift;
    take(to - at);
    this.bit = bit;
  }
}
