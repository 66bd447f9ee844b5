import type { Dirent } from 'node:fs';
import { lstat, opendir } from 'node:fs/promises';
import { join } from 'node:path';
import { keep } from '../../../shared/maps.ts';
import { inPublicOrder, isShared, isVisible, publicName } from '../names.ts';
import {
  listedTime,
  SHARE_LIST_DEFAULT,
  SHARE_MAX_DIR_READ,
  SHARE_MAX_FILE,
  type ShareEntry,
  type SharePage,
} from '../protocol.ts';
import { Refusal } from '../refusal.ts';
import { askDisk, entersAny, type SharedPath, statsOf, stillLeadsTo, versionOf } from './folder.ts';
import { tick } from './limits.ts';

const KEPT = 8;
const KEPT_MS = 60_000;
/** Somebody who asks for the first page again and again doesn't keep this computer busy. */
const FRESH_MS = 1_000;

interface Reading {
  /** As they are on the disk, in the order in which colleagues see them: folders before files, each by name. */
  names: string[];
  truncated?: true;
  at: number;
}

/**
 * Lists shared folders page by page. All pages come from the reading that the first one began with: thousands of names
 * take a while, and none may be left out because another one went. Only what is on the page is looked at closely.
 */
export function createListing(now = tick) {
  const readings = new Map<string, Reading>();

  async function readingOf({ real }: SharedPath, isFirst: boolean): Promise<Reading> {
    const kept = readings.get(real);
    if (kept && now() - kept.at < (isFirst ? FRESH_MS : KEPT_MS)) return kept;
    const reading = { ...(await readNames(real)), at: now() };
    keep(readings, real, reading, KEPT);
    return reading;
  }

  return async function listDir(
    folder: SharedPath,
    { cursor = 0, limit = SHARE_LIST_DEFAULT, without = [] as string[] } = {},
  ): Promise<SharePage> {
    const { names, truncated } = await readingOf(folder, cursor === 0);
    const end = cursor + limit;
    const shown = names
      .slice(cursor, end)
      .filter(name => !entersAny(without, folder.real, join(folder.real, name)));
    const entries = await Promise.all(shown.map(name => entryOf(folder.real, name)));
    if (!(await stillLeadsTo(folder))) throw new Refusal('denied');
    if (end >= names.length) readings.delete(folder.real);
    return {
      entries: entries.filter(entry => entry !== null),
      ...(end < names.length && { next: String(end) }),
      ...(truncated && { truncated }),
    };
  };
}

async function readNames(folder: string): Promise<Omit<Reading, 'at'>> {
  const folders: string[] = [];
  const files: string[] = [];
  const entries = await entriesIn(folder, SHARE_MAX_DIR_READ + 1).catch(error => {
    throw error instanceof Refusal ? error : new Refusal('denied');
  });
  for (const entry of entries.slice(0, SHARE_MAX_DIR_READ)) {
    const { name } = entry;
    if (!isVisible(publicName(name))) continue;
    const isFolder = await isFolderIn(folder, entry);
    if (isFolder) folders.push(name);
    else if (isFolder === false && isShared(name)) files.push(name);
  }
  return {
    names: [...inPublicOrder(folders), ...inPublicOrder(files)],
    ...(entries.length > SHARE_MAX_DIR_READ && { truncated: true }),
  };
}

/** The first ones of a folder. */
export const entriesIn = (folder: string, most: number): Promise<Dirent[]> =>
  askDisk(folder, async () => {
    const entries: Dirent[] = [];
    const found = await opendir(folder, { bufferSize: 256 });
    try {
      for await (const entry of found) if (entries.push(entry) >= most) break;
    } catch {
      // The drive was unplugged, or the folder deleted: what was read so far is still true.
    }
    return entries;
  });

/** Null for what is neither a file nor a folder. */
export async function isFolderIn(folder: string, entry: Dirent): Promise<boolean | null> {
  // Windows also calls a document that still lies in the cloud a link; only a closer look tells.
  const look = () => lstat(join(folder, entry.name));
  const kind = entry.isSymbolicLink() ? await askDisk(folder, look).catch(() => entry) : entry;
  return kind.isDirectory() || (kind.isFile() ? false : null);
}

async function entryOf(folder: string, name: string): Promise<ShareEntry | null> {
  const stats = await statsOf(join(folder, name)).catch(() => null);
  const n = publicName(name);
  if (stats?.isDirectory()) return { n, t: 'd' };
  if (!stats?.isFile() || !isShared(name)) return null; // replaced or gone meanwhile
  const { size, mtimeMs } = versionOf(stats);
  return { n, t: 'f', s: size, m: listedTime(mtimeMs), ...(size > SHARE_MAX_FILE && { big: true }) };
}
