import { open } from 'node:fs/promises';
import { MIB } from '../shared/units.ts';

export interface Size {
  width: number;
  height: number;
}

/** Reads the size that a picture claims in its header, before anyone pays for decoding it; null for no known picture. */
export function pictureSize(bytes: Buffer): Size | null {
  try {
    const type = bytes.toString('latin1', 0, 12);
    if (type.startsWith('\x89PNG')) return { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) };
    if (type.startsWith('GIF8')) return gifSize(bytes);
    if (type.startsWith('BM'))
      return { width: Math.abs(bytes.readInt32LE(18)), height: Math.abs(bytes.readInt32LE(22)) };
    if (type.startsWith('RIFF') && type.endsWith('WEBP')) return webpSize(bytes);
    if (type.startsWith('\xff\xd8')) return jpegSize(bytes);
  } catch {
    // A header that ends too early belongs to no picture.
  }
  return null;
}

/** A thumbnail is drawn as it came, so it has to be one: 320 points wide, and of a long screenshot 10,000 high. */
const MAX_THUMBNAIL = 4_000_000;

/** What begins otherwise may be a drawing, which the browser reads as text whatever its bytes seem to say. */
const BASE64_PICTURE = /^data:image\/[\w.+-]+;base64,/;

/** Whether a data URL from a peer holds a small picture. */
export function isThumbnail(dataUrl: string): boolean {
  const [head] = BASE64_PICTURE.exec(dataUrl) ?? [];
  const size = head ? pictureSize(Buffer.from(dataUrl.slice(head.length), 'base64')) : null;
  return !!size && size.width * size.height <= MAX_THUMBNAIL;
}

/** Code units: a picture that arrives as a data URL must be shorter. */
const MAX_PORTRAIT = 300_000;

/** Whether what came for the picture of a person or a group is one, and is drawn without harm. */
export const isPortrait = (data: unknown): data is string =>
  typeof data === 'string' && data.length < MAX_PORTRAIT && isThumbnail(data);

/** Cameras put up to a few hundred kB before the size. */
const HEAD_BYTES = MIB;

/** The size that a file claims; null when it is no known picture, or can't be read. */
export async function pictureSizeOf(path: string): Promise<Size | null> {
  try {
    const file = await open(path);
    try {
      const head = Buffer.alloc(Math.min(HEAD_BYTES, (await file.stat()).size));
      await file.read(head, 0, head.length, 0);
      return pictureSize(head);
    } finally {
      await file.close();
    }
  } catch {
    return null;
  }
}

/** The browser makes room for the whole first frame, however little the head claims. */
function gifSize(bytes: Buffer): Size {
  const flags = bytes.readUInt8(10);
  let at = 13 + (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0); // behind the colours
  while (bytes.readUInt8(at) === 0x21) {
    at += 2; // an extension, in blocks that each begin with their length
    while (bytes.readUInt8(at)) at += 1 + bytes.readUInt8(at);
    at++;
  }
  return {
    width: Math.max(bytes.readUInt16LE(6), bytes.readUInt16LE(at + 1) + bytes.readUInt16LE(at + 5)),
    height: Math.max(bytes.readUInt16LE(8), bytes.readUInt16LE(at + 3) + bytes.readUInt16LE(at + 7)),
  };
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
    if (marker === 0xff01 || (marker >= 0xffd0 && marker <= 0xffd7)) {
      at += 2; // they have no length
      continue;
    }
    // Every start of a frame but the tables that share its range: Huffman, extensions, arithmetic coding.
    if (marker >= 0xffc0 && marker <= 0xffcf && ![0xffc4, 0xffc8, 0xffcc].includes(marker))
      return { width: bytes.readUInt16BE(at + 7), height: bytes.readUInt16BE(at + 5) };
    if (marker < 0xff00) return null;
    at += 2 + bytes.readUInt16BE(at + 2);
  }
}
