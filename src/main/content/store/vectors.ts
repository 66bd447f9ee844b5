import type { Passages } from './passages.ts';
import type { IndexFileRecord } from './records.ts';

/** A vector with a byte for each of its numbers: `scale` times the byte is about the number. */
interface PackedVector {
  bytes: Int8Array;
  scale: number;
  /** The length of what the bytes stand for, so that a cosine from them is right. */
  norm: number;
}

export function quantize(vector: readonly number[]): PackedVector {
  // Hundreds of vectors follow each other, so these are the quickest loops.
  const { length } = vector;
  const bytes = new Int8Array(length);
  let largest = 0;
  for (let i = 0; i < length; i++) largest = Math.max(largest, Math.abs(vector[i]!));
  const scale = largest / 127 || 1;
  let squares = 0;
  for (let i = 0; i < length; i++) {
    const byte = Math.max(-127, Math.min(127, Math.round(vector[i]! / scale)));
    bytes[i] = byte;
    squares += byte * byte;
  }
  return { bytes, scale, norm: Math.sqrt(squares) * scale || 1 };
}

/** In a row, as a record has them. */
export function joinVectors(
  all: readonly PackedVector[],
): Pick<IndexFileRecord, 'vectors' | 'scales' | 'norms'> {
  const dim = all[0]!.bytes.length;
  const vectors = new Int8Array(all.length * dim);
  for (const [i, { bytes }] of all.entries()) vectors.set(bytes, i * dim);
  return {
    vectors,
    scales: all.map(({ scale }) => scale),
    norms: all.map(({ norm }) => norm),
  };
}

/** What the index already knows of a document's passages, by their texts: most saves change only a few words. */
export async function knownVectors(
  before: IndexFileRecord | undefined,
  passages: Pick<Passages, 'read'>,
): Promise<Map<string, PackedVector>> {
  const known = new Map<string, PackedVector>();
  const texts = before?.n ? await passages.read(before) : null;
  if (!before || !texts) return known;
  const { n, vectors, scales, norms } = before;
  const dim = vectors.length / n;
  for (const [i, text] of texts.entries())
    known.set(text, {
      bytes: vectors.subarray(i * dim, (i + 1) * dim),
      scale: scales[i]!,
      norm: norms[i]!,
    });
  return known;
}
