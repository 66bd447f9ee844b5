export interface Size {
  width: number;
  height: number;
}

/** Reads the size that a picture claims in its header, before anyone pays for decoding it; null for no known picture. */
export function pictureSize(bytes: Buffer): Size | null {
  try {
    const type = bytes.toString('latin1', 0, 12);
    if (type.startsWith('\x89PNG')) return { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) };
    if (type.startsWith('GIF8')) return { width: bytes.readUInt16LE(6), height: bytes.readUInt16LE(8) };
    if (type.startsWith('BM'))
      return { width: Math.abs(bytes.readInt32LE(18)), height: Math.abs(bytes.readInt32LE(22)) };
    if (type.startsWith('RIFF') && type.endsWith('WEBP')) return webpSize(bytes);
    if (type.startsWith('\xff\xd8')) return jpegSize(bytes);
  } catch {
    // A header that ends too early belongs to no picture.
  }
  return null;
}

function webpSize(bytes: Buffer): Size | null {
  switch (bytes.toString('latin1', 12, 16)) {
    case 'VP8 ':
      return { width: bytes.readUInt16LE(26) & 0x3fff, height: bytes.readUInt16LE(28) & 0x3fff };
    case 'VP8L': {
      const bits = bytes.readUInt32LE(21);
      return { width: (bits & 0x3fff) + 1, height: ((bits >> 14) & 0x3fff) + 1 };
    }
    case 'VP8X':
      return { width: bytes.readUIntLE(24, 3) + 1, height: bytes.readUIntLE(27, 3) + 1 };
    default:
      return null;
  }
}

function jpegSize(bytes: Buffer): Size | null {
  for (let at = 2; ; ) {
    const marker = bytes.readUInt16BE(at);
    if (marker === 0xffff) {
      at++; // a fill byte
      continue;
    }
    // Every start of a frame but the tables that share its range: Huffman, extensions, arithmetic coding.
    if (marker >= 0xffc0 && marker <= 0xffcf && ![0xffc4, 0xffc8, 0xffcc].includes(marker))
      return { width: bytes.readUInt16BE(at + 7), height: bytes.readUInt16BE(at + 5) };
    if (marker < 0xff00) return null;
    at += 2 + bytes.readUInt16BE(at + 2);
  }
}
