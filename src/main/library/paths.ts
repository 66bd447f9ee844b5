/** What a path means to the library: which file it names, and whether it may be part of it. */
import { hash } from 'node:crypto';
import { realpath, statfs } from 'node:fs/promises';
import systemPath, { type PlatformPath } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { EXT_CAT } from '../../shared/file-categories.ts';
import { splitExtension } from '../../shared/file-name.ts';

export { EXT_CAT };
export const WIN = process.platform === 'win32';

/** Folders that hold programs and their data, never documents; in lower case. */
export const SKIP_DIRS: ReadonlySet<string> = new Set([
  'node_modules',
  '.git',
  'appdata',
  '$recycle.bin',
  'system volume information',
  'windows',
  'programdata',
]);
const PROGRAMS = 'program files';
/** Whether the library passes this folder by. */
export const isSkippedFolder = (name: string): boolean =>
  SKIP_DIRS.has(name.toLowerCase()) || name.toLowerCase().startsWith(PROGRAMS);
/** Hidden files, and the lock files that office programs leave beside an open document. */
export const isHiddenName = (name: string): boolean => name.startsWith('.') || name.startsWith('~$');

/** Equal for two paths of one file. */
export const norm = (path: string): string => (WIN ? path.toLowerCase() : path);
/** Under which a file's stars, tags and collections are kept, alike on every system. */
export const metaKey = (path: string): string => systemPath.resolve(path).toLowerCase();
/** The same for a path at all times, so the page, the cache and the content index find a file again. */
export const fileId = (path: string): string => hash('sha1', norm(path), 'hex').slice(0, 16);

/** The path of a folder's entry. `join` would look at each of its letters again, for every file of a scan. */
export const entryOf = (folder: string, name: string): string =>
  (folder.endsWith(systemPath.sep) ? folder : folder + systemPath.sep) + name;

/** In lower case and without the dot; empty for a name like ".profile". */
export const extOf = (path: string): string =>
  splitExtension(systemPath.basename(path)).extension.slice(1).toLowerCase();

/** Follows every link; on Windows it also brings the letter case and the long names that the disk has. */
export const realNative = (path: string): Promise<string> => realpath(path);

const asked = new Map<string, Promise<string | null>>();
/**
 * The real path of a root; null when it isn't there now. A file server that has gone answers after a minute, if ever, and
 * each question holds one of the few threads that all files share: so everybody waits for the same answer.
 */
export function realRoot(path: string): Promise<string | null> {
  let answer = asked.get(path);
  if (!answer) {
    answer = realNative(path)
      .catch(() => null)
      .finally(() => asked.delete(path));
    asked.set(path, answer);
  }
  return answer;
}

/** Whether a root hasn't answered yet. */
export const isAwaited = (path: string): boolean => asked.has(path);

/** Something else was asked of a root and isn't answered yet: whoever asks for it now waits for that first. */
export function askLater(path: string, question: Promise<unknown>): void {
  const settled = question.then(
    () => {},
    () => {},
  );
  const answer = settled.then(() => realNative(path)).catch(() => null);
  asked.set(
    path,
    answer.finally(() => asked.delete(path)),
  );
}

/** So long a disk may take to wake up. */
const AWAKE_MS = 10_000;
/** What a disk answers; undefined when it takes longer than it may. */
export async function inTime<T>(answer: Promise<T>, ms = AWAKE_MS): Promise<T | undefined> {
  const found = new AbortController();
  const late = pause(ms, undefined, { signal: found.signal }).catch(() => undefined);
  return Promise.race([answer, late]).finally(() => found.abort());
}
/** The same for whoever can do without: a root that takes longer isn't there. */
export const realRootWithin = async (path: string, ms?: number): Promise<string | null> =>
  (await inTime(realRoot(path), ms)) ?? null;

/** What Linux calls file systems whose files lie on other computers, or whose program may stop answering. */
const NETWORK = new Set([
  0x6969, // NFS
  0x517b, // SMB
  0xfe53_4d42,
  0xff53_4d42,
  0x6573_5546, // FUSE, as for SSH and WebDAV
  0x0102_1997, // folders of a virtual machine's host
  0x00c3_6400, // Ceph
]);
/** Whether a folder lies on another computer, by its real path. */
export const isNetwork = async (real: string): Promise<boolean> =>
  WIN ? real.startsWith('\\\\') : NETWORK.has((await inTime(statfs(real).catch(() => null)))?.type ?? 0);

/** Whether a path is the folder itself or lies below it. Both must be real paths. */
export function isInside(folder: string, path: string): boolean {
  const way = systemPath.relative(norm(folder), norm(path));
  return way.split(systemPath.sep, 1)[0] !== '..' && !systemPath.isAbsolute(way);
}

/** System folders and whole drives never become part of the library. */
export function forbiddenRoot(realPath: string, { parse }: PlatformPath = systemPath): boolean {
  const { root } = parse(realPath);
  const folders = realPath.slice(root.length).split(/[\\/]+/);
  return (
    !folders.join('') ||
    folders.some(name => {
      const folder = name.toLowerCase();
      return ['windows', 'appdata', 'programdata'].includes(folder) || folder.startsWith(PROGRAMS);
    })
  );
}
