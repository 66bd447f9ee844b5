import { TextDecoder, TextEncoder } from '../../../shared/web.ts';

/** The bytes of a text as UTF-8, whatever it was written in, without a byte-order mark. */
export function asUtf8(bytes: Uint8Array): Uint8Array {
  const mark = bytes.length > 1 ? (bytes[0]! << 8) | bytes[1]! : 0;
  if (mark === 0xfffe || mark === 0xfeff)
    return new TextEncoder().encode(new TextDecoder(mark === 0xfffe ? 'utf-16le' : 'utf-16be').decode(bytes));
  return mark === 0xefbb && bytes[2] === 0xbf ? bytes.subarray(3) : bytes;
}
