/**
 * ZIP packages, such as DOCX and XLSX files. What isn't touched is copied as it lies there, still compressed. Sizes are
 * bounded while unpacking, since a hostile package declares what it likes.
 */
import { TextDecoder, TextEncoder } from '../web.ts';
import { crc32 } from './crc32.ts';
import { type Content, deflated, inflated, joined, MOST_GROWTH, slicesOf } from './deflate-streams.ts';

export type ZipFault = 'damaged' | 'encrypted' | 'unsupported' | 'tooBig' | 'zipLimit';

/** `tooBig`: already the declared size is above the cap. `zipLimit`: the content turned out larger than allowed. */
export class ZipError extends Error {
  readonly code: ZipFault;
  constructor(code: ZipFault, name = '') {
    super(name ? `${code}: ${name}` : code);
    this.code = code;
  }
}

export interface ZipEntry {
  readonly name: string;
  readonly isFolder: boolean;
  /** As the package declares it; the real size may differ. */
  readonly size: number;
  readonly crc: number;
  readonly method: number;
  readonly isEncrypted: boolean;
  /** Date and time as MS-DOS wrote them: the date in the upper half. */
  readonly time: number;
  readonly packed: Uint8Array;
}

const LOCAL = 0x04034b50;
const CENTRAL = 0x02014b50;
const END = 0x06054b50;
const END_64 = 0x06064b50;
const LOCATOR_64 = 0x07064b50;
const STORED = 0;
const DEFLATED = 8;
const IN_EXTRA = 0xffffffff;
const UTF8_NAMES = 0x0800;

const view = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

/** Whether bytes begin as every package does. */
export const isZip = (bytes: Uint8Array): boolean =>
  bytes.length >= 4 && view(bytes).getUint32(0, true) === LOCAL;

export class ZipPackage {
  /** In the order of the package's directory. */
  readonly entries: readonly ZipEntry[];
  /** Bytes unpacked so far, by all reads together. */
  used = 0;
  private readonly byName = new Map<string, ZipEntry>();
  private readonly byLowerCase = new Map<string, ZipEntry>();

  constructor(
    entries: readonly ZipEntry[],
    /** Bound of `used`. */
    private readonly total = Number.POSITIVE_INFINITY,
  ) {
    this.entries = entries;
    for (const entry of entries) {
      if (entry.isFolder) continue;
      this.byName.set(entry.name, entry);
      const lower = entry.name.toLowerCase();
      if (!this.byLowerCase.has(lower)) this.byLowerCase.set(lower, entry);
    }
  }

  /** The file of this name, else one whose name differs in letter case only. */
  entry(name: string): ZipEntry | undefined {
    return this.byName.get(name) ?? this.byLowerCase.get(name.toLowerCase());
  }

  async bytes(entry: ZipEntry, cap?: number): Promise<Uint8Array> {
    // A package may declare any size, but hardly more than what it holds can become.
    return joined(this.pieces(entry, cap), Math.min(entry.size, entry.packed.length * MOST_GROWTH));
  }

  /** Unpacks an entry piece by piece, so that a long one is never whole in memory. */
  async *pieces(entry: ZipEntry, cap = Number.POSITIVE_INFINITY): AsyncGenerator<Uint8Array> {
    if (entry.isEncrypted) throw new ZipError('encrypted', entry.name);
    if (entry.size > cap) throw new ZipError('tooBig', entry.name);
    let length = 0;
    const take = (piece: Uint8Array) => {
      length += piece.length;
      this.used += piece.length;
      if (length > cap || this.used > this.total) throw new ZipError('zipLimit', entry.name);
      return piece;
    };
    if (entry.method === STORED) {
      yield take(entry.packed);
      return;
    }
    if (entry.method !== DEFLATED) throw new ZipError('unsupported', entry.name);
    try {
      for await (const piece of inflated(entry.packed)) yield take(piece);
    } catch (error) {
      throw error instanceof ZipError ? error : new ZipError('damaged', entry.name);
    }
  }

  /** Decoded as UTF-8, without its byte-order mark. */
  async text(entry: ZipEntry, cap?: number): Promise<string> {
    return new TextDecoder().decode(await this.bytes(entry, cap));
  }
}

/** Reads the directory only; contents are unpacked when asked for. Throws a `ZipError` when it isn't a whole package. */
export function openZip(bytes: Uint8Array, total?: number): ZipPackage {
  const end = findEnd(bytes);
  try {
    return new ZipPackage([...readDirectory(bytes, end)], total);
  } catch (error) {
    if (error instanceof RangeError) throw new ZipError('damaged'); // something points beyond the end
    throw error;
  }
}

function findEnd(bytes: Uint8Array): number {
  const data = view(bytes);
  const lowest = Math.max(0, bytes.length - 22 - 0xffff); // a comment of up to 65,535 bytes may follow
  for (let at = bytes.length - 22; at >= lowest; at--) if (data.getUint32(at, true) === END) return at;
  throw new ZipError(isLocked(bytes) ? 'encrypted' : 'damaged');
}

/** With a password, an Office file is one of the old kind that holds the package in "EncryptedPackage". */
const isLocked = (bytes: Uint8Array) =>
  bytes[0] === 0xd0 &&
  bytes[1] === 0xcf &&
  new TextDecoder('utf-16le').decode(bytes).includes('EncryptedPackage');

function* readDirectory(bytes: Uint8Array, end: number): Generator<ZipEntry> {
  const data = view(bytes);
  let count = data.getUint16(end + 10, true);
  let length = data.getUint32(end + 12, true);
  let start = data.getUint32(end + 16, true);
  let directoryEnd = end;
  if (end >= 20 && data.getUint32(end - 20, true) === LOCATOR_64) {
    // Some programs write the long form always, with the short one filled or not.
    const long = findLongEnd(data, end - 20);
    count = Number(data.getBigUint64(long + 32, true));
    length = Number(data.getBigUint64(long + 40, true));
    start = Number(data.getBigUint64(long + 48, true));
    directoryEnd = long;
  }
  // Something may stand before the package, which moves every place in it.
  const shift = directoryEnd - length - start;
  if (shift < 0) throw new ZipError('damaged');
  const decoder = new TextDecoder();
  let at = start + shift;
  for (let index = 0; index < count; index++) {
    if (data.getUint32(at, true) !== CENTRAL) throw new ZipError('damaged');
    const nameLength = data.getUint16(at + 28, true);
    const extraLength = data.getUint16(at + 30, true);
    const name = decoder.decode(bytes.subarray(at + 46, at + 46 + nameLength));
    const [size, packedSize, offset] = longSizes(data, at, at + 46 + nameLength, extraLength);
    const local = offset + shift;
    if (data.getUint32(local, true) !== LOCAL) throw new ZipError('damaged', name);
    const from = local + 30 + data.getUint16(local + 26, true) + data.getUint16(local + 28, true);
    if (from + packedSize > bytes.length) throw new ZipError('damaged', name);
    yield {
      name,
      isFolder: name.endsWith('/'),
      size,
      crc: data.getUint32(at + 16, true),
      method: data.getUint16(at + 10, true),
      isEncrypted: (data.getUint16(at + 8, true) & 1) === 1,
      time: data.getUint32(at + 12, true),
      packed: bytes.subarray(from, from + packedSize),
    };
    at += 46 + nameLength + extraLength + data.getUint16(at + 32, true);
  }
}

function findLongEnd(data: DataView, locator: number): number {
  const declared = Number(data.getBigUint64(locator + 8, true));
  if (declared + 56 <= locator && data.getUint32(declared, true) === END_64) return declared;
  const usual = locator - 56;
  if (usual >= 0 && data.getUint32(usual, true) === END_64) return usual;
  throw new ZipError('damaged');
}

/** Unpacked size, packed size and place; those that don't fit 32 bits stand in an extra field, in this order. */
function longSizes(data: DataView, at: number, extra: number, extraLength: number): [number, number, number] {
  const sizes: [number, number, number] = [
    data.getUint32(at + 24, true),
    data.getUint32(at + 20, true),
    data.getUint32(at + 42, true),
  ];
  if (!sizes.includes(IN_EXTRA)) return sizes;
  for (let field = extra; field + 4 <= extra + extraLength; field += 4 + data.getUint16(field + 2, true)) {
    if (data.getUint16(field, true) !== 1) continue;
    let value = field + 4;
    for (const [index, size] of sizes.entries()) {
      if (size !== IN_EXTRA) continue;
      sizes[index] = Number(data.getBigUint64(value, true));
      value += 8;
    }
  }
  return sizes;
}

/** A part ready to be written. Every `ZipEntry` is one. */
export type PackedPart = Pick<ZipEntry, 'name' | 'size' | 'crc' | 'method' | 'time' | 'packed'> & {
  isEncrypted?: boolean;
};

/** Lays the parts out as a package, in their order. */
export function buildPackage(parts: readonly PackedPart[]): Uint8Array {
  const encoder = new TextEncoder();
  const names = parts.map(part => encoder.encode(part.name));
  const headers = names.reduce((sum, name) => sum + 30 + 46 + 2 * name.length, 22);
  const bytes = new Uint8Array(parts.reduce((sum, part) => sum + part.packed.length, headers));
  const data = view(bytes);
  const offsets: number[] = [];
  let at = 0;
  const header = (part: PackedPart, index: number) => {
    data.setUint16(at, 20, true); // the version that can unpack it
    data.setUint16(at + 2, UTF8_NAMES | (part.isEncrypted ? 1 : 0), true);
    data.setUint16(at + 4, part.method, true);
    data.setUint32(at + 6, part.time, true);
    data.setUint32(at + 10, part.crc, true);
    data.setUint32(at + 14, part.packed.length, true);
    data.setUint32(at + 18, part.size, true);
    data.setUint16(at + 22, names[index]!.length, true);
  };
  const put = (piece: Uint8Array) => {
    bytes.set(piece, at);
    at += piece.length;
  };
  for (const [index, part] of parts.entries()) {
    offsets.push(at);
    data.setUint32(at, LOCAL, true);
    at += 4;
    header(part, index);
    at += 26;
    put(names[index]!);
    put(part.packed);
  }
  const directory = at;
  for (const [index, part] of parts.entries()) {
    data.setUint32(at, CENTRAL, true);
    data.setUint16(at + 4, 20, true);
    at += 6;
    header(part, index);
    data.setUint32(at + 36, offsets[index]!, true);
    at += 40;
    put(names[index]!);
  }
  data.setUint32(at, END, true);
  data.setUint16(at + 8, parts.length, true);
  data.setUint16(at + 10, parts.length, true);
  data.setUint32(at + 12, at - directory, true);
  data.setUint32(at + 16, directory, true);
  return bytes;
}

/** Compresses a part. One that replaces an entry keeps that entry's name and time. */
export async function pack(part: { name: string; time?: number }, content: Content): Promise<PackedPart> {
  let size = 0;
  let crc = 0;
  function* measured() {
    for (const slice of slicesOf(content)) {
      size += slice.length;
      crc = crc32(slice, crc);
      yield slice;
    }
  }
  const packed = await joined(deflated(measured()));
  const time = part.time ?? dosTime(new Date());
  return { name: part.name, size, crc, method: DEFLATED, time, packed };
}

/** What takes the place of an entry; null when nothing does. */
export type Change = Content | null;

/** The same package with some entries changed by name; the rest isn't unpacked. */
export async function rewrite(zip: ZipPackage, changes: ReadonlyMap<string, Change>): Promise<Uint8Array> {
  const parts: PackedPart[] = [];
  for (const entry of zip.entries) {
    const change = changes.get(entry.name);
    if (change === undefined) parts.push(entry);
    else if (change !== null) parts.push(await pack(entry, change));
  }
  return buildPackage(parts);
}

/** Local time, as MS-DOS wrote it. */
export const dosTime = (date: Date): number =>
  (((date.getFullYear() - 1980) << 25) |
    ((date.getMonth() + 1) << 21) |
    (date.getDate() << 16) |
    (date.getHours() << 11) |
    (date.getMinutes() << 5) |
    (date.getSeconds() >> 1)) >>>
  0;
