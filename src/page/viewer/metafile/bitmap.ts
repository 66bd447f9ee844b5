const HEADER = 14;
const MOST_PIXELS = 40_000_000;
/** Nothing packs a picture better; one that claims more is empty, and only costs memory. */
const MOST_PACKED = 1000;

/** A bitmap without the header that makes it a file, as Windows keeps it in memory. Null when it can't be read. */
export async function readBitmap(info: Uint8Array, bits: Uint8Array, hasAlpha = false) {
  const view = new DataView(info.buffer, info.byteOffset, info.length);
  const isOld = view.getUint32(0, true) === 12;
  const width = isOld ? view.getUint16(4, true) : view.getInt32(4, true);
  const height = Math.abs(isOld ? view.getInt16(6, true) : view.getInt32(8, true));
  if (width < 1 || height < 1 || width * height > MOST_PIXELS) return null;
  const isPacked = !isOld && ![0, 3].includes(view.getUint32(16, true));
  const depth = view.getUint16(isOld ? 10 : 14, true);
  const whole = isPacked ? (width * height) / MOST_PACKED : (width * height * depth) / 8;
  if (bits.length < whole / 2) return null; // the end of one that was cut off may be missing
  if (hasAlpha && depth === 32) return withAlpha(bits, width, height);
  const file = new Uint8Array(HEADER + info.length + bits.length);
  const head = new DataView(file.buffer);
  head.setUint16(0, 0x424d);
  head.setUint32(2, file.length, true);
  head.setUint32(10, HEADER + info.length, true);
  file.set(info, HEADER);
  file.set(bits, HEADER + info.length);
  return createImageBitmap(new Blob([file], { type: 'image/bmp' })).catch(() => null);
}

/** The browser would take it for opaque. The lowest row comes first, and colours are already as faint as they show. */
function withAlpha(bits: Uint8Array, width: number, height: number) {
  const image = new ImageData(width, height);
  for (let at = 0; at < Math.min(bits.length, image.data.length); at += 4) {
    const alpha = bits[at + 3]!;
    const row = height - 1 - Math.floor(at / 4 / width);
    const to = 4 * (row * width + ((at / 4) % width));
    for (let part = 0; part < 3; part++)
      image.data[to + part] = alpha && (bits[at + 2 - part]! * 255) / alpha;
    image.data[to + 3] = alpha;
  }
  return createImageBitmap(image);
}
