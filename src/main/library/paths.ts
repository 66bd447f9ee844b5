/** What a path means to the library: which file it names, and whether it may be part of it. */
import { hash } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import systemPath, { type PlatformPath } from 'node:path';
import type { FmMove } from '../../shared/bridge/library.ts';
import { formatOf } from '../../shared/file-formats.ts';
import { BAD_NAME, splitExtension, WIN_RESERVED } from '../../shared/file-name.ts';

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
/** Whether a document may be called so for its whole life, on every system that it may get to. */
export const isGoodName = (name: string, longest: number): boolean =>
  name !== '' &&
  name.length <= longest &&
  !BAD_NAME.test(name) &&
  !WIN_RESERVED.test(name) &&
  !isHiddenName(name);

/** Equal for two paths of one file. */
export const norm = (path: string): string => (process.platform === 'win32' ? path.toLowerCase() : path);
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
/** The library takes no other files. */
export const isOfficeFile = (path: string): boolean => !!formatOf(extOf(path));

/** Follows every link; on Windows it also brings the letter case and the long names that the disk has. */
export const realNative = (path: string): Promise<string> => realpath(path);

/** Answers for each path what it is after these moves, be they its own or those of a folder above it. */
export function pathsAfter(moved: readonly FmMove[]): (path: string) => string {
  const places = new Map(moved.map(({ from, to }) => [norm(from), to]));
  return path => {
    for (let above = path; ; above = systemPath.dirname(above)) {
      const to = places.get(norm(above));
      if (to !== undefined) return to + path.slice(above.length);
      if (above === systemPath.dirname(above)) return path;
    }
  };
}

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
