import { createHash } from 'node:crypto';
import { lstat, open } from 'node:fs/promises';
import type { FmDuplicates, FmFile } from '../../../shared/bridge/library.ts';
import { addTo } from '../../../shared/maps.ts';
import { createReload } from '../../../shared/turns.ts';
import { MIB } from '../../../shared/units.ts';
import { yieldNow } from '../../../shared/web.ts';
import { isElsewhere } from '../../disk/room.ts';
import { READ_ITSELF } from '../open.ts';
import { entryOf, norm } from '../paths.ts';
import type { DocumentList } from './document-list.ts';
import type { List } from './list.ts';

const READ_BYTES = MIB;

/** The clumsiest drives tell the time of a change no more exactly. */
const TICK_MS = 2_000;

interface Hashed {
  hash: string;
  /** Another one after each change. */
  version: string;
}

interface Seen {
  file: FmFile;
  version: string;
  mtimeMs: number;
}

/** Knows which documents of the library are equal. */
export function createDuplicates({ scan, remoteRoots }: Pick<List, 'scan' | 'remoteRoots'>) {
  const search = createSearch();
  let groups: string[][] = [];
  /** If every desk read all equally long documents of a company's server at each start, it would do nothing else. */
  let comparesRemote = false;

  const findAll = createReload(async (): Promise<FmDuplicates> => {
    const list = await scan();
    const remote = comparesRemote ? [] : remoteRoots();
    const isLeft = (path: string) => remote.some(root => path.startsWith(entryOf(root, '')));
    const found = await search(list, ({ path }) => !isLeft(path));
    groups = found.groups.map(group => group.map(file => norm(file.path)));
    return remote.length ? { ...found, isPartial: true } : found;
  });

  return {
    /** Asked for after each change, while the last search may still be reading. */
    findDuplicates(everywhere = false): Promise<FmDuplicates> {
      comparesRemote ||= everywhere;
      return findAll();
    },
    /** The groups of the last search, by their paths' `norm`. */
    duplicateGroups: (): readonly string[][] => groups,
  };
}
export type Duplicates = ReturnType<typeof createDuplicates>;

/**
 * Finds documents of equal content on each drive, one search at a time. Only those of equal size are read, and only what
 * has changed since the last search.
 */
function createSearch() {
  /** By the documents' ids, of the last search and of this one. */
  let before = new Map<string, Hashed>();
  let now = new Map<string, Hashed>();

  /**
   * Those of equally long documents that can be compared, by their drives: what lies on another one is a backup, and to
   * remove it would make no room here.
   */
  async function byDrive(files: readonly FmFile[]): Promise<Iterable<Seen[]>> {
    const drives = new Map<bigint, Seen[]>();
    const known = new Set<string>();
    for (const file of files) {
      const stats = await lstat(file.path, { bigint: true }).catch(() => null);
      if (!stats) continue;
      const { dev, ino, blocks, mtimeMs, mtimeNs, ctimeNs } = stats;
      // All others that are as long would be fetched, too.
      if (isElsewhere(file.size, blocks)) continue;
      // A server may share a folder twice, and both be in the library. Whoever removed such a copy would lose the document.
      const identity = `${dev} ${ino}`;
      if (ino && known.has(identity)) continue;
      known.add(identity);
      addTo(drives, dev, { file, version: `${ino} ${mtimeNs} ${ctimeNs}`, mtimeMs: Number(mtimeMs) });
    }
    return drives.values();
  }

  /** Rejects for one that can't be read. */
  async function hashOf(
    { file: { id, path, size }, version, mtimeMs }: Seen,
    buffer: Buffer,
  ): Promise<string> {
    const known = before.get(id);
    const hash = known?.version === version ? known.hash : await hashFile(path, size, buffer);
    // Another change within the same tick would go unseen.
    if (Date.now() - mtimeMs > TICK_MS) now.set(id, { hash, version });
    return hash;
  }

  /** Those first that would free the most room. */
  return async (list: DocumentList, isWanted: (file: FmFile) => boolean): Promise<FmDuplicates> => {
    before = now;
    now = new Map();
    const groups: FmFile[][] = [];
    const buffer = Buffer.allocUnsafe(READ_BYTES);
    // What its chat has beside the original is there on purpose, until it's taken back.
    const isSent = ({ source }: FmFile) => source?.direction === 'out' && !source.isRecalled;
    const isCompared = (file: FmFile) => !isSent(file) && isWanted(file);
    for (const equallyLong of list.ofEqualSize()) {
      const sameSize = [...equallyLong].filter(isCompared);
      if (sameSize.length < 2) continue;
      for (const comparable of await byDrive(sameSize)) {
        if (comparable.length < 2) continue;
        const hashes = new Map<string, FmFile[]>();
        for (const seen of comparable) {
          const hash = await hashOf(seen, buffer).catch(() => null);
          if (hash) addTo(hashes, hash, seen.file);
          await yieldNow();
        }
        groups.push(...[...hashes.values()].filter(group => group.length > 1));
      }
    }
    const spare = (group: FmFile[]) => group[0]!.size * (group.length - 1);
    groups.sort((a, b) => spare(b) - spare(a));
    return { groups, reclaimable: groups.reduce((sum, group) => sum + spare(group), 0) };
  };
}

async function hashFile(path: string, size: number, buffer: Buffer): Promise<string> {
  const hash = createHash('sha256');
  const file = await open(path, READ_ITSELF);
  try {
    for (let length = 0; ; ) {
      const { bytesRead } = await file.read(buffer, 0, buffer.length, null);
      length += bytesRead;
      hash.update(buffer.subarray(0, bytesRead));
      // Most files end where they are expected to, and need no second look.
      if (!bytesRead || (length === size && bytesRead < buffer.length)) return hash.digest('hex');
    }
  } finally {
    await file.close();
  }
}
