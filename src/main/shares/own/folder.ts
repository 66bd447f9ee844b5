/** Finds and opens what lies in a shared folder, and never leaves it. What is thrown is a `Refusal`. */
import { constants } from 'node:fs';
import { type FileHandle, lstat, readdir } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { codeOf, isGone } from '../../disk/errors.ts';
import { closeFar, openFar } from '../../disk/far-file.ts';
import { askFar } from '../../disk/far-folder.ts';
import { retryHeld } from '../../disk/replace-file.ts';
import { isInside, norm, realNative } from '../../library/paths.ts';
import { inPublicOrder, isShared, publicName, validateRel } from '../names.ts';
import { SHARE_MAX_FILE, type ShareVersion } from '../protocol.ts';
import { Refusal } from '../refusal.ts';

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

const refuse = (...why: ConstructorParameters<typeof Refusal>): never => {
  throw new Refusal(...why);
};

/**
 * Excel keeps an open workbook for itself, a cloud drive may not reach its cloud, and a server falls silent. That forbids
 * nobody anything, and without a time to wait the colleague's program goes on asking for others.
 */
const refuseHeld = () => refuse('busy', 0);

/** Shared folders may lie on a file server: everything that is read there is asked for like this. */
export const askDisk = <T>(path: string, question: () => Promise<T>): Promise<T> =>
  askFar(path, question).catch(error => {
    throw codeOf(error) === 'ETIMEDOUT' ? refuseHeld() : error;
  });

const realOf = (path: string) => askDisk(path, () => realNative(path));
export const statsOf = (path: string) => askDisk(path, () => lstat(path, { bigint: true }));

/** Where a shared folder really lies; null when it isn't there now. */
export const rootAt = (path: string): Promise<string | null> =>
  realOf(path).catch(error => {
    if (error instanceof Refusal) throw error;
    return null;
  });

/** Looks up a path from outside. The folder's own path must be a real one, found anew for each request. */
export async function checkShared(
  shareReal: string,
  path: unknown,
  want: SharedPath['kind'],
): Promise<SharedPath> {
  const names = validateRel(path) ?? refuse('denied');
  if (want === 'file' && !isShared(names.at(-1) ?? '')) refuse('denied');
  let wished = join(shareReal, ...names);
  const missing = (error: unknown) => {
    throw error instanceof Refusal ? error : new Refusal(isGone(error) ? 'notFound' : 'denied');
  };
  const real = await realOf(wished)
    .catch(async error => {
      if (!isGone(error)) throw error;
      wished = await asOnDisk(shareReal, names);
      return realOf(wished);
    })
    .catch(missing);
  // A link, a junction or a short name anywhere on the way leads to another path than the one that was asked for.
  if (norm(relative(shareReal, real)) !== norm(relative(shareReal, wished))) refuse('denied');
  const stats = await statsOf(real).catch(missing);
  if (want === 'file' ? !stats.isFile() : !stats.isDirectory()) refuse('denied');
  const { ino, dev } = stats;
  return { real, rel: names.join('/'), kind: want, ino, dev, ...versionOf(stats) };
}

/** Whether the way from one folder to what lies in it leads into another one. All are real paths. */
export const entersAny = (folders: string[], from: string, to: string): boolean =>
  folders.some(folder => isInside(folder, to) && !isInside(folder, from));

/** Finds names that are written otherwise there. */
async function asOnDisk(folder: string, way: string[]): Promise<string> {
  for (const name of way) {
    const names = await askDisk(folder, () => readdir(folder));
    const [found] = inPublicOrder(names.filter(each => norm(publicName(each)) === norm(name)));
    folder = join(folder, found ?? name);
  }
  return folder;
}

/** A named pipe that has taken the file's place would keep whoever opens it waiting. */
const READ = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

/** Opens a file that was checked. One that isn't the same any more, or not the `expected` version, has "changed". */
export async function openForRead(checked: SharedPath, expected?: ShareVersion): Promise<OpenedShareFile> {
  const file = await retryHeld(() => openFar(checked.real, READ)).catch(error =>
    isGone(error) ? refuse('changed') : refuseHeld(),
  );
  try {
    const stats = await askDisk(checked.real, () => file.stat({ bigint: true }));
    if (!stats.isFile() || !isSame(stats, checked) || !(await stillLeadsTo(checked))) refuse('changed');
    const { size, mtimeMs } = versionOf(stats);
    if (size > SHARE_MAX_FILE) refuse('tooBig');
    if (expected && (expected.size !== size || expected.mtimeMs !== mtimeMs)) refuse('changed');
    return { ...checked, file, size, mtimeMs };
  } catch (error) {
    await closeFar(checked.real, file);
    throw error;
  }
}

/** Somebody who may write there can make a folder on the way a link for a moment, thousands of times a second. */
const LOOKS = 4;

export async function stillLeadsTo({ real, ...checked }: SharedPath): Promise<boolean> {
  try {
    for (let look = 0; look < LOOKS; look++)
      if ((await realOf(real)) !== real || !isSame(await statsOf(real), checked)) return false;
    return true;
  } catch (error) {
    if (error instanceof Refusal) throw error;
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
export async function* bytesOf({ real, file, size }: OpenedShareFile, start = 0): AsyncGenerator<Buffer> {
  for (let at = start; at < size; ) {
    const buffer = Buffer.allocUnsafe(Math.min(BLOCK, size - at));
    const read = () => file.read(buffer, 0, buffer.length, at);
    const { bytesRead } = await askDisk(real, read).catch(refuseHeld);
    if (!bytesRead) refuse('changed');
    yield buffer.subarray(0, bytesRead);
    at += bytesRead;
  }
}
