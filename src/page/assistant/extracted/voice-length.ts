/** The parts of a WebM file whose own parts are read: segment, tracks, a track, clusters and groups of blocks. */
const ENTERED = [0x18538067, 0x1654ae6b, 0xae, 0x1f43b675, 0xa0];
const CODEC = 0x86;
const CODEC_HEAD = 0x63a2;
const BLOCKS = [0xa1, 0xa3];
/** Packed once more, or several packets in one block: no recorder does that. */
const PACKED = 0x6d80;
const LACED = 0x06;

/**
 * How many seconds of sound a recording holds, counted by its packets; 0 for what no recorder of a colleague has made.
 * A few kilobytes can be hours of silence, which fill the memory when they are decoded, and may say that they are short.
 */
export function voiceLength(bytes: Uint8Array): number {
  let at = 0;
  let length = 0;
  /** The zeros in front tell how many bytes it has. Those of an id belong to it. */
  function readNumber(isId: boolean): number {
    const first = bytes[at]!;
    const end = at + Math.clz32(first) - 23;
    let value = isId ? first : first & (0xff >> (end - at));
    while (++at < end) value = value * 256 + (bytes[at] ?? 0);
    return value;
  }
  while (at < bytes.length) {
    const id = readNumber(true);
    const size = readNumber(false);
    if (ENTERED.includes(id)) continue;
    const part = bytes.subarray(at, at + size);
    at += size;
    const isStrange =
      id === PACKED ||
      (id === CODEC && String.fromCharCode(...part.subarray(0, 9)) !== 'A_OPUS') ||
      (id === CODEC_HEAD && part[9]! > 2) || // channels
      (BLOCKS.includes(id) && (part[0]! < 0x80 || (part[3]! & LACED) !== 0));
    if (isStrange) return 0;
    if (BLOCKS.includes(id)) length += packetLength(part.subarray(4)); // behind track, time and flags
  }
  return length / 1_000;
}

/** The milliseconds of an Opus packet, as its first byte tells them. */
function packetLength([head = 0, count = 0]: Uint8Array): number {
  const form = head >> 3;
  const frame =
    form < 12 ? [10, 20, 40, 60][form % 4]! : form < 16 ? [10, 20][form % 2]! : [2.5, 5, 10, 20][form % 4]!;
  return frame * [1, 2, 2, count & 63][head & 3]!;
}
