/**
 * The container of old Office files: a small file system of sectors in chains. A hostile file may let a chain run in a
 * circle or claim any size, so nothing is ever longer than the file itself.
 */

const SIGNATURE = Buffer.from('d0cf11e0a1b11ae1', 'hex');
const HEADER = 512;
const ENTRY = 128;
const LISTED_IN_HEADER = 109;
/** From here on, sector numbers have a special meaning: the end of a chain, a free sector and so on. */
const SPECIAL = 0xfffffffa;
const STREAM = 2;

export const isCompoundFile = (bytes: Uint8Array): boolean =>
  bytes.length > HEADER && SIGNATURE.equals(bytes.subarray(0, SIGNATURE.length));

interface Entry {
  type: number;
  start: number;
  size: number;
  left: number;
  right: number;
  child: number;
}

/** Answers the streams that lie on the top level, by name. Contents are put together when asked for. */
export function openCompoundFile(file: Buffer): (name: string) => Buffer | null {
  if (!isCompoundFile(file)) throw new Error('not a compound file');
  const sectorSize = file.readUInt16LE(30) === 12 ? 4096 : 512;
  const sectorAt = (number: number): Buffer =>
    // Version 4 leaves the rest of the header's sector empty.
    file.subarray((number + 1) * sectorSize, (number + 2) * sectorSize);

  /** The sectors of a chain, in their order. `next` maps each to the one behind it. */
  function chain(start: number, next: Uint32Array): number[] {
    const sectors: number[] = [];
    for (let sector = start; sector < SPECIAL; sector = next[sector]!) {
      if (sector >= next.length || sectors.length >= next.length) throw new Error('a damaged sector chain');
      sectors.push(sector);
    }
    return sectors;
  }
  const join = (sectors: number[]) => Buffer.concat(sectors.map(sectorAt));

  const next = numbers(Buffer.concat(tableSectors(file, sectorAt).map(sectorAt)));
  const directory = join(chain(file.readUInt32LE(48), next));
  const root = entryAt(directory, 0);
  const names = topLevel(directory, root.child);
  const smallLimit = file.readUInt32LE(56);
  const smallSize = 64;
  let small: { content: Buffer; next: Uint32Array } | undefined;

  return name => {
    const entry = names.get(name);
    if (!entry) return null;
    if (entry.size >= smallLimit) return join(chain(entry.start, next)).subarray(0, entry.size);
    small ??= {
      content: join(chain(root.start, next)),
      next: numbers(join(chain(file.readUInt32LE(60), next))),
    };
    const { content } = small;
    const pieces = chain(entry.start, small.next).map(sector =>
      content.subarray(sector * smallSize, (sector + 1) * smallSize),
    );
    return Buffer.concat(pieces).subarray(0, entry.size);
  };
}

const numbers = (bytes: Buffer): Uint32Array => {
  const list = new Uint32Array(bytes.length >> 2);
  for (let index = 0; index < list.length; index++) list[index] = bytes.readUInt32LE(index * 4);
  return list;
};

/** Where the table of all chains lies: the first places stand in the header, more in a chain of their own. */
function tableSectors(file: Buffer, sectorAt: (number: number) => Buffer): number[] {
  const found: number[] = [];
  const most = file.length / HEADER;
  const take = (list: Buffer) => {
    for (const sector of numbers(list)) if (sector < SPECIAL) found.push(sector);
  };
  take(file.subarray(76, 76 + LISTED_IN_HEADER * 4));
  for (let sector = file.readUInt32LE(68); sector < SPECIAL && found.length <= most; ) {
    const list = sectorAt(sector);
    if (list.length < HEADER) break;
    take(list.subarray(0, -4));
    sector = list.readUInt32LE(list.length - 4);
  }
  if (found.length > most) throw new Error('a damaged sector table');
  return found;
}

const entryAt = (directory: Buffer, index: number): Entry => ({
  type: directory[index * ENTRY + 66]!,
  left: directory.readUInt32LE(index * ENTRY + 68),
  right: directory.readUInt32LE(index * ENTRY + 72),
  child: directory.readUInt32LE(index * ENTRY + 76),
  start: directory.readUInt32LE(index * ENTRY + 116),
  size: directory.readUInt32LE(index * ENTRY + 120),
});

/** Embedded documents lie in folders and have streams of the same names, so only the tree below the root counts. */
function topLevel(directory: Buffer, first: number): Map<string, Entry> {
  const names = new Map<string, Entry>();
  const seen = new Set<number>();
  const waiting = [first];
  for (let index = waiting.pop(); index !== undefined; index = waiting.pop()) {
    if ((index + 1) * ENTRY > directory.length || seen.has(index)) continue;
    seen.add(index);
    const entry = entryAt(directory, index);
    waiting.push(entry.left, entry.right);
    const length = Math.min(64, directory.readUInt16LE(index * ENTRY + 64));
    const name = directory.toString('utf16le', index * ENTRY, index * ENTRY + Math.max(0, length - 2));
    if (entry.type === STREAM) names.set(name, entry);
  }
  return names;
}
