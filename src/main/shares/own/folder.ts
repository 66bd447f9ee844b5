/** Finds and opens what lies in a shared folder, and never leaves it. What is thrown is a `Refusal`. */
import { constants } from 'node:fs';
import { type FileHandle, lstat, open, readdir } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { SHARE_MAX_FILE } from '../../../shared/protocol.ts';
import { isGone } from '../../disk/errors.ts';
import { retryHeld } from '../../disk/replace-file.ts';
import { norm, realNative } from '../../library/paths.ts';
import { isShared, joined, validateRel } from '../names.ts';
import type { ShareVersion } from '../protocol.ts';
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

/** Looks up a path from outside. The folder's own path must be a real one, found anew for each request. */
export async function checkShared(
  shareReal: string,
  path: unknown,
  want: SharedPath['kind'],
): Promise<SharedPath> {
  const names = validateRel(path) ?? refuse('denied');
  if (want === 'file' && !isShared(names.at(-1) ?? '')) refuse('denied');
  let wished = join(shareReal, ...names);
  const missing = (error: unknown) => refuse(isGone(error) ? 'notFound' : 'denied');
  const real = await realNative(wished)
    .catch(async error => {
      if (!isGone(error) || names.every(hasOneSpelling)) throw error;
      wished = await asOnDisk(shareReal, names);
      return realNative(wished);
    })
    .catch(missing);
  // A link, a junction or a short name anywhere on the way leads to another path than the one that was asked for.
  if (norm(relative(shareReal, real)) !== norm(relative(shareReal, wished))) refuse('denied');
  const stats = await lstat(real, { bigint: true }).catch(missing);
  if (want === 'file' ? !stats.isFile() : !stats.isDirectory()) refuse('denied');
  const { ino, dev } = stats;
  return { real, rel: names.join('/'), kind: want, ino, dev, ...versionOf(stats) };
}

const hasOneSpelling = (name: string): boolean => name === name.normalize('NFD');

/** Finds names whose letters and marks are written apart there. */
async function asOnDisk(folder: string, names: string[]): Promise<string> {
  for (const name of names) {
    const isSameName = (each: string) => norm(joined(each)) === norm(name);
    const found = hasOneSpelling(name) ? name : (await readdir(folder)).find(isSameName);
    folder = join(folder, found ?? name);
  }
  return folder;
}

/**
 * Excel keeps an open workbook for itself, and a cloud drive may not reach its cloud. That forbids nobody anything, and
 * without a time to wait the colleague's program goes on asking for others.
 */
const refuseHeld = () => refuse('busy', 0);

/** A named pipe that has taken the file's place would keep whoever opens it waiting. */
const READ = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

/** Opens a file that was checked. One that isn't the same any more, or not the `expected` version, has "changed". */
export async function openForRead(checked: SharedPath, expected?: ShareVersion): Promise<OpenedShareFile> {
  const file = await retryHeld(() => open(checked.real, READ)).catch(error =>
    isGone(error) ? refuse('changed') : refuseHeld(),
  );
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

/** Somebody who may write there can make a folder on the way a link for a moment, thousands of times a second. */
const LOOKS = 4;

export async function stillLeadsTo({ real, ...checked }: SharedPath): Promise<boolean> {
  try {
    for (let look = 0; look < LOOKS; look++)
      if ((await realNative(real)) !== real || !isSame(await lstat(real, { bigint: true }), checked))
        return false;
    return true;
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
    const { bytesRead } = await file.read(buffer, 0, buffer.length, at).catch(refuseHeld);
    if (!bytesRead) refuse('changed');
    yield buffer.subarray(0, bytesRead);
    at += bytesRead;
  }
}
