/** A vector takes a byte for each of its numbers: `scale` times the byte is about the number. */
export interface Quantized {
  scale: number;
  /** The length of the vector that the bytes stand for, so that a cosine from them is right. */
  norm: number;
}

export function quantize(vector: readonly number[], bytes: Int8Array, offset: number): Quantized {
  // Three hundred vectors follow each other, so these are the quickest loops.
  const { length } = vector;
  let largest = 0;
  for (let i = 0; i < length; i++) largest = Math.max(largest, Math.abs(vector[i]!));
  const scale = largest / 127 || 1;
  let squares = 0;
  for (let i = 0; i < length; i++) {
    const byte = Math.max(-127, Math.min(127, Math.round(vector[i]! / scale)));
    bytes[offset + i] = byte;
    squares += byte * byte;
  }
  return { scale, norm: Math.sqrt(squares) * scale || 1 };
}
