/** Reads a shared folder for colleagues, and never leaves it. What is thrown is a `Refusal`. */
import { constants, type Dirent } from 'node:fs';
import { type FileHandle, lstat, open, opendir } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { SHARE_LIST_DEFAULT, SHARE_MAX_DIR_READ, SHARE_MAX_FILE } from '../../../shared/protocol.ts';
import { isGone } from '../../library/answer.ts';
import { norm, realNative } from '../../library/paths.ts';
import { hiddenSegment, isShared, validateRel, validSegment } from '../names.ts';
import type { ShareEntry, SharePage, ShareVersion } from '../protocol.ts';
import { Refusal } from './refusal.ts';

/** Which file it is, whatever its name becomes. */
interface FileIdentity {
  ino: bigint;
  dev: bigint;
}

/** A file or folder that was found inside a shared one, exactly where its path says. */
export interface SharedPath extends FileIdentity, ShareVersion {
  real: string;
  /** The names on the way from the shared folder, joined by "/". */
  rel: string;
  kind: 'file' | 'dir';
}

/** Everything served of a file is read from this handle, and no more than `size` bytes. */
export interface OpenedShareFile extends SharedPath {
  file: FileHandle;
}

const refuse = (code: Refusal['code']): never => {
  throw new Refusal(code);
};

/** Looks up a path from outside. The folder's own path must be a real one, found anew for each request. */
export async function checkShared(
  shareReal: string,
  path: unknown,
  want: SharedPath['kind'],
): Promise<SharedPath> {
  const names = validateRel(path) ?? refuse('denied');
  if (want === 'file' && !isShared(names.at(-1) ?? '')) refuse('denied');
  const wished = join(shareReal, ...names);
  const missing = (error: unknown) => refuse(isGone(error) ? 'notFound' : 'denied');
  const real = await realNative(wished).catch(missing);
  // A link, a junction or a short name anywhere on the way leads to another path than the one that was asked for.
  if (norm(relative(shareReal, real)) !== norm(relative(shareReal, wished))) refuse('denied');
  const stats = await lstat(real, { bigint: true }).catch(missing);
  if (want === 'file' ? !stats.isFile() : !stats.isDirectory()) refuse('denied');
  const { ino, dev } = stats;
  return { real, rel: names.join('/'), kind: want, ino, dev, ...versionOf(stats) };
}

/** A named pipe that has taken the file's place would keep whoever opens it waiting. */
const READ = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

/** Opens a file that was checked. One that isn't the same any more, or not the `expected` version, has "changed". */
export async function openForRead(checked: SharedPath, expected?: ShareVersion): Promise<OpenedShareFile> {
  const file = await open(checked.real, READ).catch(error => refuse(isGone(error) ? 'changed' : 'denied'));
  try {
    const stats = await file.stat({ bigint: true });
    if (!stats.isFile() || !isSame(stats, checked) || !(await stillLeadsTo(checked))) refuse('changed');
    const { size, mtimeMs } = versionOf(stats);
    if (size > SHARE_MAX_FILE) refuse('tooBig');
    if (expected && (expected.size !== size || expected.mtimeMs !== mtimeMs)) refuse('changed');
    return { ...checked, file, size, mtimeMs };
  } catch (error) {
    await file.close();
    throw error;
  }
}

/** A folder on the way may have been a link just while something was looked up and read. */
async function stillLeadsTo({ real, ...checked }: SharedPath): Promise<boolean> {
  try {
    return (await realNative(real)) === real && isSame(await lstat(real, { bigint: true }), checked);
  } catch {
    return false; // moved or deleted by now
  }
}

/** Some versions of Windows tell more of a drive's number for a path than for an open file. */
const isSame = (a: FileIdentity, b: FileIdentity): boolean =>
  a.ino === b.ino && BigInt.asUintN(32, a.dev) === BigInt.asUintN(32, b.dev);

/** Broken archives leave files from before 1970, and a time on the network is never negative. */
export const versionOf = ({ size, mtimeMs }: { size: bigint; mtimeMs: bigint }): ShareVersion => {
  return { size: Number(size), mtimeMs: Math.max(0, Number(mtimeMs)) };
};

/** Bytes read and sent at once. */
const BLOCK = 262_144;

/** Throws when the file has become shorter than it was when it was opened. */
export async function* bytesOf({ file, size }: OpenedShareFile, start = 0): AsyncGenerator<Buffer> {
  for (let at = start; at < size; ) {
    const buffer = Buffer.allocUnsafe(Math.min(BLOCK, size - at));
    const { bytesRead } = await file.read(buffer, 0, buffer.length, at);
    if (!bytesRead) refuse('changed');
    yield buffer.subarray(0, bytesRead);
    at += bytesRead;
  }
}

interface Listed {
  name: string;
  key: string;
  isFolder: boolean;
}
const inOrder = (a: Listed, b: Listed): number =>
  Number(b.isFolder) - Number(a.isFolder) || Number(a.key > b.key) - Number(a.key < b.key);

/** One page of a folder: folders before files, each by name. Only what is on the page is looked at closely. */
export async function listDir(
  folder: SharedPath,
  { cursor = 0, limit = SHARE_LIST_DEFAULT } = {},
): Promise<SharePage> {
  const { found, truncated } = await readNames(folder.real);
  found.sort(inOrder);
  const end = cursor + limit;
  const entries = await Promise.all(found.slice(cursor, end).map(({ name }) => entryOf(folder.real, name)));
  if (!(await stillLeadsTo(folder))) refuse('denied');
  return {
    entries: entries.filter(entry => entry !== null),
    ...(end < found.length && { next: String(end) }),
    ...(truncated && { truncated }),
  };
}

async function readNames(folder: string): Promise<{ found: Listed[]; truncated?: true }> {
  const found: Listed[] = [];
  const entries = await opendir(folder, { bufferSize: 256 }).catch(() => refuse('denied'));
  let count = 0;
  try {
    for await (const entry of entries) {
      if (++count > SHARE_MAX_DIR_READ) return { found, truncated: true };
      const { name } = entry;
      if (!validSegment(name) || hiddenSegment(name)) continue;
      const isFolder = await isFolderIn(folder, entry);
      if (isFolder || (isFolder === false && isShared(name))) found.push({ name, key: norm(name), isFolder });
    }
  } catch {
    // The drive was unplugged, or the folder deleted: what was read so far is still true.
  }
  return { found };
}

/** Null for what is neither a file nor a folder. */
async function isFolderIn(folder: string, entry: Dirent): Promise<boolean | null> {
  // Windows also calls a document that still lies in the cloud a link; only a closer look tells.
  const kind = entry.isSymbolicLink() ? await lstat(join(folder, entry.name)).catch(() => entry) : entry;
  return kind.isDirectory() || (kind.isFile() ? false : null);
}

async function entryOf(folder: string, name: string): Promise<ShareEntry | null> {
  const stats = await lstat(join(folder, name), { bigint: true }).catch(() => null);
  if (stats?.isDirectory()) return { n: name, t: 'd' };
  if (!stats?.isFile() || !isShared(name)) return null; // replaced or gone meanwhile
  const { size, mtimeMs } = versionOf(stats);
  const m = Math.round(mtimeMs / 1_000) * 1_000;
  return { n: name, t: 'f', s: size, m, ...(size > SHARE_MAX_FILE && { big: true }) };
}
